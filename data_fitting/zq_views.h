// Views through which constructions, searches, evaluators and integrators see a task and their surroundings.
#pragma once
#include <algorithm>
#include <cmath>
#include <type_traits>

#include "qor/zq_kernels.h"
#include "support/resources.h"

// What differs between the precisions.
template <class T> struct Prec {
  static constexpr bool is_double = std::is_same_v<T, double>;
  static constexpr double akima_threshold = is_double ? 1e-10 : 1e-6;         // for the sum of the weights
  static constexpr T lookup_tolerance = is_double ? T(0x1p-40) : T(0x1p-12);  // between a site and its breakpoint
};

inline bool is_partition(i64 hint) {
  return hint == ZQ_NO_HINT || hint == ZQ_X_NON_UNIFORM || hint == ZQ_X_QUASI_UNIFORM || hint == ZQ_X_UNIFORM;
}
inline bool is_layout(i64 hint) {
  return hint == ZQ_NO_HINT || hint == ZQ_LAYOUT_ROWS || hint == ZQ_LAYOUT_COLUMNS || hint == ZQ_LAYOUT_SEPARATE;
}

// Calls f with the whole of a task whose precision isn't known.
template <class F> auto with_precision(SplineTaskHead* task, F f) {
  return task->precision ? f(static_cast<SplineTask<double>*>(task)) : f(static_cast<SplineTask<float>*>(task));
}

// The step of `n` evenly spaced points between two ends.
template <class T> T even_step(const T* ends, i64 n) { return n < 2 ? T(0) : (ends[1] - ends[0]) / T(n - 1); }

// The breakpoints; a uniform grid holds only its two ends.
template <class T> struct Grid {
  const T* x;
  i64 nx;
  bool uniform;
  T h = 0;  // the step of a uniform grid, else 0

  Grid(const T* x, i64 nx, i64 x_hint) : x(x), nx(nx), uniform(x_hint & ZQ_X_UNIFORM) {
    if (uniform) h = even_step(x, nx);
  }
  explicit Grid(const SplineTask<T>& task) : Grid(task.x, task.nx, task.x_hint) {}

  T at(i64 i) const { return uniform ? std::fma(h, T(i), x[0]) : x[i]; }
  T last() const { return uniform ? x[1] : x[nx - 1]; }
};

// The last cell has the number nx.
inline bool cells_fit_i32(i64 nx) { return nx <= INT32_MAX; }

template <class T> i64 function_count(const SplineTask<T>& task) { return std::max<i64>(task.ny, 1); }

// Are the first n arrays there?
template <class T> bool all_present(T* const* arrays, i64 n) {
  if (n > 0 && !arrays) return false;
  for (i64 i = 0; i < n; ++i) {
    if (!arrays[i]) return false;
  }
  return true;
}
template <class T> bool has_values(const SplineTask<T>& task) {
  return all_present(task.y, task.y_hint == ZQ_LAYOUT_COLUMNS ? 1 : function_count(task));
}

// One function's values at the breakpoints.
template <class T> struct Values {
  const T* p;
  i64 stride;

  Values(T* const* y, i64 y_hint, i64 ny, i64 function)
      : p(y_hint == ZQ_LAYOUT_COLUMNS ? y[0] + function : y[function]), stride(y_hint == ZQ_LAYOUT_COLUMNS ? ny : 1) {}
  Values(const SplineTask<T>& task, i64 function) : Values(task.y, task.y_hint, function_count(task), function) {}

  T operator[](i64 i) const { return p[i * stride]; }
};

// The knots t[0..nx] of a Subbotin quadratic; piece i runs from t[i] to t[i+1] around breakpoint i. The interior ones
// are the caller's, or evenly spaced between the two that the caller gives, or midpoints.
template <class T> struct Knots {
  Grid<T> grid;
  const T* ic;
  bool even;
  T step = 0;

  Knots(const Grid<T>& grid, const T* ic, i64 ic_type) : grid(grid), ic(ic), even(ic && (ic_type & 12) == 12) {
    if (even) step = even_step(ic, grid.nx - 1);
    // This construction has its own rounding of a uniform grid's step.
    if (grid.uniform) this->grid.h = (grid.x[1] - grid.x[0]) * (1 / T(grid.nx - 1));
  }

  T at(i64 i) const {
    if (i == 0) return grid.x[0];
    if (i == grid.nx) return grid.last();
    if (!ic) return (grid.at(i) + grid.at(i - 1)) * T(0.5);
    return even ? std::fma(T(i - 1), step, ic[0]) : ic[i];
  }
};
