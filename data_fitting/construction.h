// What the constructions share: how they check a task, divide it among threads, read its data and write coefficients.
#pragma once
#include <cstring>

#include "data_fitting/search/buckets.h"
#include "data_fitting/views.h"
#include "vector_math/lanes.h"

inline namespace fitting {

// What holds a spline at one end.
enum class End { none, not_a_knot, free, first_derivative, second_derivative, periodic };
enum class Side { left, right };

struct Ends {
  End left, right;

  End at(Side side) const { return side == Side::left ? left : right; }
  bool are_periodic() const { return left == End::periodic; }
  bool are_derivatives() const { return left == End::first_derivative || left == End::second_derivative; }
};

// Takes a boundary condition apart. Both ends are `none` if it isn't one of a cubic spline's.
inline Ends ends_of(i64 bc_type) {
  switch (bc_type) {
    case ZQ_BC_NOT_A_KNOT:
      return {End::not_a_knot, End::not_a_knot};
    case ZQ_BC_FREE_END:
      return {End::free, End::free};
    case ZQ_BC_1ST_1ST:
      return {End::first_derivative, End::first_derivative};
    case ZQ_BC_1ST_2ND:
      return {End::first_derivative, End::second_derivative};
    case ZQ_BC_2ND_1ST:
      return {End::second_derivative, End::first_derivative};
    case ZQ_BC_2ND_2ND:
      return {End::second_derivative, End::second_derivative};
    case ZQ_BC_PERIODIC:
      return {End::periodic, End::periodic};
    default:
      return {End::none, End::none};
  }
}

// The derivative that the caller gives at one end.
template <class T> T boundary_value(const SplineTask<T>& task, Side side) {
  return task.bc[side == Side::left ? 0 : 1];
}

// Refuses a task without the arrays that every construction reads and writes, or whose coefficients have room for
// another order. An order of 0 was never set, unless it came with steps or look-ups.
template <class T> i32 check_arrays(const SplineTask<T>& task, i64 order) {
  if (!has_values(task)) return ZQ_ERR_Y;
  if (!all_present(task.coeff, function_count(task))) return ZQ_ERR_COEFF;
  const bool has_steps = task.type >= ZQ_TYPE_LOOKUP && task.type <= ZQ_TYPE_STEP_LEFT;
  const bool never_set = task.order == 0 && !has_steps;
  return task.order == order || never_set ? ZQ_OK : ZQ_ERR_ORDER;
}

// What the constructions of cubics differ in when they check a task.
struct CubicNeeds {
  i64 min_nx;
  bool inner_derivatives = false;      // in ic; and in bc[0] the one at periodic ends
  bool condition_is_optional = false;  // ZQ_BC_NONE will do
};

// The first refusal, or ZQ_OK.
template <class T> i32 check_cubic(const SplineTask<T>& task, CubicNeeds needs) {
  if (task.nx < needs.min_nx) return ZQ_ERR_NX;
  if (!is_layout(task.y_hint)) return ZQ_ERR_YHINT;
  const Ends ends = ends_of(task.bc_type);
  if (ends.left == End::none && !(needs.condition_is_optional && task.bc_type == ZQ_BC_NONE)) return ZQ_ERR_BC_TYPE;
  // Two types must come with a value for periodic ends, also where the construction reads none.
  const bool periodic_value = needs.inner_derivatives || task.type == ZQ_TYPE_STANDARD || task.type == ZQ_TYPE_HERMITE;
  if (!task.bc && (ends.are_derivatives() || (ends.are_periodic() && periodic_value))) return ZQ_ERR_BC;
  if (const i32 refusal = check_arrays(task, ZQ_ORDER_CUBIC)) return refusal;
  return needs.inner_derivatives && !task.ic ? ZQ_ERR_IC : ZQ_OK;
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

// The intervals begin .. end - 1 of some functions: one item of a threaded construction.
struct Tile {
  i64 first_function, end_function;
  i64 begin, end;
};

// Cuts the intervals begin .. end - 1 of all functions into tiles of up to `length` intervals.
class Tiling {
  static constexpr i64 functions_per_tile = 4;
  i64 functions_, begin_, end_, length_, tiles_per_function_;

 public:
  Tiling(i64 functions, i64 begin, i64 end, i64 length)
      : functions_(functions),
        begin_(begin),
        end_(end),
        length_(length),
        tiles_per_function_(std::max<i64>((end - begin + length - 1) / length, 1)) {}

  i64 count() const { return (functions_ + functions_per_tile - 1) / functions_per_tile * tiles_per_function_; }
  Tile operator[](i64 item) const {
    const i64 function = item / tiles_per_function_ * functions_per_tile;
    const i64 begin = begin_ + item % tiles_per_function_ * length_;
    return {function, std::min(function + functions_per_tile, functions_), begin, std::min(begin + length_, end_)};
  }
};

// The next n elements, or as many as there are lanes.
template <class T> inline Register<T> load_next(const T* p, i64 n, T idle = 0) {
  return n >= Lanes<T>::count ? Lanes<T>::load(p) : Lanes<T>::load(p, int(n), idle);
}
// The widths of the intervals, or a function's values, from i on.
template <class T> inline Register<T> load_widths(const T* x, i64 i, i64 n) {
  return load_next(x + i + 1, n, T(1)) - load_next(x + i, n);
}
template <class T> inline Register<T> load_values(const Values<T>& y, i64 i, i64 n) {
  if (y.stride == 1) return load_next(y.p + i, n);
  return Lanes<T>::gather([&](i64 lane) { return y[i + std::min(lane, n - 1)]; });
}

// Writes the coefficients of the next n intervals, or of as many as there are lanes, given a register of each.
template <class T, int count> inline void store_rows(T* out, i64 n, const Register<T> (&rows)[count]) {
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

}  // namespace fitting
