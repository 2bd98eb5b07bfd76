// Minimum and maximum. Both go on from what the task's arrays hold. A value takes the place of another only if it is
// less, or greater: never a NaN, nor a zero of the other sign.
#include <algorithm>

#include "statistics/task/checks.h"
#include "statistics/task/observations.h"

namespace {

// Finds each selected variable's least and greatest value, starting from what the result arrays
// already hold, so the caller must have filled these. The checks in find_extremes come first; then
// the storage decides the way. Where a variable's values lie side by side, scan_row takes one
// variable at a time; otherwise scan_columns takes a register of variables at once, in blocks of
// observations that hand on through the arrays.
template <class T> struct Extremes {
  T *minimum, *maximum;  // null: not wanted
};

// Of equal zeros the first counts: the one from before, or else the row's.
template <class T> T as_found(T value, T before, const T* row, i64 n) {
  if (value != 0) return value;
  return before == 0 ? before : *std::find(row, row + n, T(0));
}

template <class T> void scan_row(const T* row, i64 n, T* minimum, T* maximum) {
  constexpr int lanes = Lanes<T>::count, M = 4;  // so many comparisons are under way at once
  T low = minimum ? *minimum : T(0), high = maximum ? *maximum : T(0);
  Register<T> least[M], greatest[M];
  // Every lane starts from the earlier value, so registers that a short row never reaches change
  // nothing when they are folded in.
  std::fill_n(least, M, all(low));
  std::fill_n(greatest, M, all(high));
  auto compare = [&](int m, i64 j) {
    const Register<T> v = Lanes<T>::load(row + j);
    least[m] = min(v, least[m]);
    greatest[m] = max(v, greatest[m]);
  };
  i64 j = 0;
  // With 8 lanes and n = 45, this loop takes 32 values, the next one 8, and the scalar one the
  // last 5.
  for (; j + M * lanes <= n; j += M * lanes) {
#pragma GCC unroll 4
    for (int m = 0; m < M; ++m) compare(m, j + m * lanes);  // unrolled, for else the registers would live in memory
  }
  for (; j + lanes <= n; j += lanes) compare(0, j);
  auto take = [&](T l, T h) {
    if (low > l) low = l;
    if (h > high) high = h;
  };
  for (int m = 1; m < M; ++m) {
    least[0] = min(least[m], least[0]);
    greatest[0] = max(greatest[m], greatest[0]);
  }
  for (int lane = 0; lane < lanes; ++lane) take(least[0][lane], greatest[0][lane]);
  for (; j < n; ++j) take(row[j], row[j]);
  // The array still holds the earlier value here, which as_found needs to choose between zeros.
  if (minimum) *minimum = as_found(low, *minimum, row, n);
  if (maximum) *maximum = as_found(high, *maximum, row, n);
}

template <class T> void scan_columns(const SSTask& task, const Observations<T>& x, Extremes<T> extremes) {
  for (i64 first = 0, next; first < x.n; first = next) {
    next = std::min(first + x.cached_columns(), x.n);
    for_elements<T>(x.p, [&](auto at) {
      Register<T> least{}, greatest{};
      if (extremes.minimum) least = at.load(extremes.minimum);
      if (extremes.maximum) greatest = at.load(extremes.maximum);
      for (i64 j = first; j < next; ++j) {
        const Register<T> v = at.load(x.x + j * x.p);
        least = min(v, least);
        greatest = max(v, greatest);
      }
      for (int lane = 0; lane < at.live; ++lane) {
        // Variables that aren't selected are compared along with their neighbours, but their
        // elements must stay as they were.
        if (!is_selected(task, at.i + lane)) continue;
        if (extremes.minimum) extremes.minimum[at.i + lane] = least[lane];
        if (extremes.maximum) extremes.maximum[at.i + lane] = greatest[lane];
      }
    });
  }
}

template <class T> i32 find_extremes(const SSTask* task, u64 estimates, u64 method) {
  if (const i32 status = check_observations(task, {Check::storage_pointer, Check::storage_bit})) return status;
  const bool minimum = estimates & SS_EST_MINIMUM, maximum = estimates & SS_EST_MAXIMUM;
  if (minimum && !task->minimum) return SS_ERR_MINIMUM;
  if (maximum && !task->maximum) return SS_ERR_MAXIMUM;
  if (!(method & (SS_METHOD_FAST | SS_METHOD_ONE_PASS))) return SS_ERR_METHOD;
  if (!task->dimension) return SS_ERR_DIMENSION;
  if (!task->observation_count) return SS_ERR_OBSERVATION_COUNT;
  // With nothing to scan the arrays stay untouched. Past this point n is at least 1.
  if (variable_count(*task) < 1 || observation_count(*task) < 1) return SS_OK;
  if (const i32 status = check_observations(task, {Check::values})) return status;

  // No weights are passed, so even an observation of weight 0 counts.
  const Observations<T> x = observations_of<T>(*task, nullptr);
  const Extremes<T> extremes{minimum ? task->minimum : SSArray(), maximum ? task->maximum : SSArray()};
  if (!x.rows) {
    scan_columns(*task, x, extremes);
    return SS_OK;
  }
  for (i64 i = 0; i < x.p; ++i) {
    if (is_selected(*task, i)) {
      scan_row(x.x + i * x.n, x.n, minimum ? extremes.minimum + i : nullptr, maximum ? extremes.maximum + i : nullptr);
    }
  }
  return SS_OK;
}

}  // namespace

#define SS_DEFINE(P, T)                                                               \
  i32 _kiv##P##SSMinmax(SSTask* task, u64 estimates, u64 method, const SSServices*) { \
    return find_extremes<T>(task, estimates, method);                                 \
  }
SS_PRECISIONS(SS_DEFINE)
