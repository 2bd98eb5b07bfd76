// What the pieces of all kinds of spline have in common. pieces.h says what the operations mean.
#pragma once
#include "data_fitting/integration/block.h"
#include "data_fitting/integration/sums.h"

namespace integration {

// Most kinds have a piece for each interval. On a uniform grid breakpoints and widths are computed, and not always with
// the same rounding.
template <class T> class Intervals {
 protected:
  const Spline<T>& s_;
  const Grid<T>& grid_ = s_.grid;
  const T* c_ = nullptr;  // the coefficients of the selected function

  // On a uniform grid (k + 1) h - k h, with the second product rounded, or both.
  T width(i64 k) const { return grid_.uniform ? fma(T(k + 1), grid_.h, -(T(k) * grid_.h)) : grid_.width(k); }
  T rounded_width(i64 k) const { return grid_.uniform ? T(k + 1) * grid_.h - T(k) * grid_.h : grid_.width(k); }

 public:
  explicit Intervals(const Spline<T>& spline) : s_(spline) {}
  static constexpr bool has_memory() { return true; }
  static constexpr bool takes_spans = true;

  void select(i64 function) { c_ = s_.coeff[function]; }
  i64 piece(i64 cell, T) const { return std::clamp<i64>(cell - 1, 0, grid_.nx - 2); }

  i64 right_piece() const { return grid_.nx - 2; }
  i64 inner_piece(i64 k) const { return k; }
  i64 start(i64 k) const { return k; }
  i64 end(i64 k) const { return k + 1; }
  T breakpoint(i64 i) const { return grid_.twice_rounded_at(i); }
  T callback_limit(i64 i) const { return grid_.at(i); }
  static constexpr bool sums_inner_part_apart = false;
};

// Coefficient i of interval k, or of as many intervals from there on as V has lanes.
template <class V, int N, class T> V coefficient(const T* c, i64 k, int i) {
  return lanes<V>([c = c + k * N + i](i64 lane) { return c[lane * N]; });
}

template <class T> inline constexpr T third = T(1) / 3;

// The mean of a quadratic between offsets s and t: c0 + c1 (s + t) / 2 + c2 ((s + t)^2 - s t) / 3.
template <class T> T quadratic_mean(const T* c, T s, T t) {
  const T sum = s + t;
  return fma(c[2] * -third<T>, fma(-sum, sum, s * t), fma(c[1] * T(0.5), sum, c[0]));
}

}  // namespace integration
