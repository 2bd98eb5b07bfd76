// The standard quadratic spline: one piece to an interval, with a continuous derivative. The value in the middle of
// the first interval settles that of every other.
#pragma once
#include "data_fitting/construction.h"

inline namespace fitting {

template <class T> void build_standard(const SplineTask<T>& task, i64 function) {
  const Grid<T> grid(task);
  const Values<T> y(task, function);
  T* c = task.coeff[function];
  T middle = task.bc[0], h = 0;
  for (i64 i = 0; i < task.nx - 1; ++i, c += ZQ_ORDER_QUADRATIC) {
    const T previous_h = h;
    h = grid.width(i);
    const T left = y[i], right = y[i + 1];
    if (i > 0) {
      // The slopes of the two parabolas agree at breakpoint i if
      // (middle - (3 y[i] + y[i + 1]) / 4) / h = ((y[i - 1] + 3 y[i]) / 4 - previous middle) / previous h.
      const T ratio = grid.uniform ? T(1) : h / previous_h;
      middle = T(0.25) * (3 * left + right) + ratio * (T(0.25) * (y[i - 1] + 3 * left) - middle);
    }
    // The parabola through the values at 0, h / 2 and h.
    c[0] = left;
    c[1] = (4 * (middle - left) - (right - left)) / h;
    c[2] = 2 * ((right - middle) - (middle - left)) / (h * h);
  }
}

}  // namespace fitting
