// What the constructions share: how they check a task, read its data and write coefficients.
#pragma once
#include <cstring>

#include "data_fitting/zq_views.h"
#include "vector_math/lanes.h"

// What holds a spline at one end.
enum class End { not_a_knot, free, first_derivative, second_derivative, periodic, open };
struct Ends {
  End left, right;
  bool have_values() const { return left == End::first_derivative || left == End::second_derivative; }
};

// Takes a boundary condition apart; false when it isn't one of a cubic spline's.
inline bool ends_of(i64 bc_type, Ends& ends) {
  switch (bc_type) {
    case ZQ_BC_NOT_A_KNOT:
      ends = {End::not_a_knot, End::not_a_knot};
      return true;
    case ZQ_BC_FREE_END:
      ends = {End::free, End::free};
      return true;
    case ZQ_BC_1ST_1ST:
      ends = {End::first_derivative, End::first_derivative};
      return true;
    case ZQ_BC_1ST_2ND:
      ends = {End::first_derivative, End::second_derivative};
      return true;
    case ZQ_BC_2ND_1ST:
      ends = {End::second_derivative, End::first_derivative};
      return true;
    case ZQ_BC_2ND_2ND:
      ends = {End::second_derivative, End::second_derivative};
      return true;
    case ZQ_BC_PERIODIC:
      ends = {End::periodic, End::periodic};
      return true;
    default:
      return false;
  }
}

// Refuses a task without the arrays that every construction reads and writes.
template <class T> i32 check_arrays(const SplineTask<T>& task) {
  if (!has_values(task)) return ZQ_ERR_Y;
  return all_present(task.coeff, function_count(task)) ? ZQ_OK : ZQ_ERR_COEFF;
}

// Does the function end with the value it starts with?
template <class T> bool is_closed(const SplineTask<T>& task, i64 function) {
  const Values<T> y(task, function);
  return y[0] == y[task.nx - 1];
}
template <class T> bool are_closed(const SplineTask<T>& task) {
  for (i64 j = 0; j < function_count(task); ++j) {
    if (!is_closed(task, j)) return false;
  }
  return true;
}

// The next n elements, or as many as there are lanes.
template <class T> Register<T> load_next(const T* p, i64 n, T idle = 0) {
  return n >= Lanes<T>::count ? Lanes<T>::load(p) : Lanes<T>::load(p, int(n), idle);
}
// The widths of the intervals, or a function's values, from i on.
template <class T> Register<T> load_widths(const T* x, i64 i, i64 n) {
  return load_next(x + i + 1, n, T(1)) - load_next(x + i, n);
}
template <class T> Register<T> load_values(const Values<T>& y, i64 i, i64 n) {
  if (y.stride == 1) return load_next(y.p + i, n);
  return Lanes<T>::gather([&](i64 lane) { return y[i + std::min(lane, n - 1)]; });
}

// Writes the coefficients of the next n intervals, or of as many as there are lanes, given a register of each.
template <class T, int count> void store_rows(T* out, i64 n, const Register<T> (&rows)[count]) {
  if (n < Lanes<T>::count) {
    std::memcpy(out, rows, n * count * sizeof(T));
    return;
  }
#pragma GCC unroll 4
  for (int i = 0; i < count; ++i) Lanes<T>::store(out + i * Lanes<T>::count, rows[i]);
}
inline void store_lines(double* out, i64 n, D4 c0, D4 c1) {
  const D4 even = _mm256_unpacklo_pd(c0, c1), odd = _mm256_unpackhi_pd(c0, c1);
  store_rows(out, n, {_mm256_permute2f128_pd(even, odd, 0x20), _mm256_permute2f128_pd(even, odd, 0x31)});
}
inline void store_lines(float* out, i64 n, F8 c0, F8 c1) {
  const F8 low = _mm256_unpacklo_ps(c0, c1), high = _mm256_unpackhi_ps(c0, c1);
  store_rows(out, n, {_mm256_permute2f128_ps(low, high, 0x20), _mm256_permute2f128_ps(low, high, 0x31)});
}
inline void store_cubics(double* out, i64 n, D4 c0, D4 c1, D4 c2, D4 c3) {
  const D4 even01 = _mm256_unpacklo_pd(c0, c1), even23 = _mm256_unpacklo_pd(c2, c3);
  const D4 odd01 = _mm256_unpackhi_pd(c0, c1), odd23 = _mm256_unpackhi_pd(c2, c3);
  store_rows(out, n,
             {_mm256_permute2f128_pd(even01, even23, 0x20), _mm256_permute2f128_pd(odd01, odd23, 0x20),
              _mm256_permute2f128_pd(even01, even23, 0x31), _mm256_permute2f128_pd(odd01, odd23, 0x31)});
}
inline void store_cubics(float* out, i64 n, F8 c0, F8 c1, F8 c2, F8 c3) {
  const D4 low01 = D4(_mm256_unpacklo_ps(c0, c1)), low23 = D4(_mm256_unpacklo_ps(c2, c3));
  const D4 high01 = D4(_mm256_unpackhi_ps(c0, c1)), high23 = D4(_mm256_unpackhi_ps(c2, c3));
  // Intervals 0 and 4, 1 and 5, ...
  const F8 at0 = F8(_mm256_unpacklo_pd(low01, low23)), at1 = F8(_mm256_unpackhi_pd(low01, low23));
  const F8 at2 = F8(_mm256_unpacklo_pd(high01, high23)), at3 = F8(_mm256_unpackhi_pd(high01, high23));
  store_rows(out, n,
             {_mm256_permute2f128_ps(at0, at1, 0x20), _mm256_permute2f128_ps(at2, at3, 0x20),
              _mm256_permute2f128_ps(at0, at1, 0x31), _mm256_permute2f128_ps(at2, at3, 0x31)});
}
