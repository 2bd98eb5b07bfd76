// Views through which constructions, searches, evaluators and integrators see a task.
#pragma once
#include <algorithm>
#include <cmath>
#include <type_traits>

#include "qor/zq_kernels.h"
#include "support/resources.h"

inline namespace fitting {

template <class T> inline constexpr bool is_double = std::is_same_v<T, double>;

// The breakpoints of a uniform grid are computed, so a caller may miss one by this much and still mean it. It is a
// distance in the units of x, whatever they are.
template <class T> inline constexpr T uniform_tolerance = is_double<T> ? T(0x1p-40) : T(0x1p-12);

inline bool is_layout(i64 hint) {
  return hint == ZQ_NO_HINT || hint == ZQ_LAYOUT_ROWS || hint == ZQ_LAYOUT_COLUMNS || hint == ZQ_LAYOUT_SEPARATE;
}

// The last cell has the number nx.
inline bool cells_fit_i32(i64 nx) { return nx <= INT32_MAX; }

// The step of `n` evenly spaced points between two ends.
template <class T> T uniform_step(const T* ends, i64 n) { return n < 2 ? T(0) : (ends[1] - ends[0]) / T(n - 1); }

// Points begin .. begin + n - 1 of `count` such points. The last one is the end that was given, which a sum of steps
// may miss by rounding.
template <class T> void space_evenly(const T* ends, T step, i64 count, i64 begin, i64 n, T* point) {
  if (n <= 0) return;       // then there may be no ends either
  const T first = ends[0];  // a copy, which the stores can't change
  for (i64 i = 0; i < n; ++i) point[i] = std::fma(T(begin + i), step, first);
  const i64 last = count - 1 - begin;
  if (count > 1 && 0 <= last && last < n) point[last] = ends[1];
}

// The breakpoints; a uniform grid holds only its two ends.
template <class T> struct Grid {
  const T* x;
  i64 nx;
  bool uniform;
  T h;  // the step of a uniform grid, else 0

  Grid(const T* x, i64 nx, i64 x_hint, T h) : x(x), nx(nx), uniform(x_hint & ZQ_X_UNIFORM), h(h) {}
  explicit Grid(const SplineTask<T>& task) : Grid(task.x, task.nx, task.x_hint, 0) {
    if (uniform) h = uniform_step(x, nx);
  }

  T at(i64 i) const { return uniform ? std::fma(h, T(i), x[0]) : x[i]; }
  T last() const { return uniform ? x[1] : x[nx - 1]; }
  T width(i64 interval) const { return uniform ? h : x[interval + 1] - x[interval]; }

  // Breakpoint i as some formulas take it: with the product i h rounded too.
  T twice_rounded_at(i64 i) const { return uniform ? T(i) * h + x[0] : x[i]; }
};

// A task that was created without functions counts as having one.
template <class T> i64 function_count(const SplineTask<T>& task) { return std::max<i64>(task.ny, 1); }

// How many pointers to values the task has.
template <class T> i64 y_length(const SplineTask<T>& task) {
  return task.y_hint == ZQ_LAYOUT_COLUMNS ? 1 : function_count(task);
}

// Are the first n arrays there?
template <class T> bool all_present(T* const* arrays, i64 n) {
  return n <= 0 || (arrays && std::find(arrays, arrays + n, nullptr) == arrays + n);
}
template <class T> bool has_values(const SplineTask<T>& task) { return all_present(task.y, y_length(task)); }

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
  bool uniform;
  T step = 0;

  Knots(const Grid<T>& grid, const T* ic, i64 ic_type)
      : grid(grid), ic(ic), uniform(ic && (ic_type & ZQ_IC_UNIFORM_KNOTS) == ZQ_IC_UNIFORM_KNOTS) {
    if (uniform) step = uniform_step(ic, grid.nx - 1);
    // These splines have their own rounding of a uniform grid's step.
    if (grid.uniform) this->grid.h = (grid.x[1] - grid.x[0]) * (1 / T(grid.nx - 1));
  }

  T at(i64 i) const {
    if (i == 0) return grid.x[0];
    if (i == grid.nx) return grid.last();
    if (!ic) return (grid.at(i) + grid.at(i - 1)) * T(0.5);
    return uniform ? std::fma(T(i - 1), step, ic[0]) : ic[i];
  }
};

}  // namespace fitting
