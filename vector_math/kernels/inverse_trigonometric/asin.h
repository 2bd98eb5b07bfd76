// What the arcsines and arccosines share. Below |x| = 1/2 a polynomial gives asin |x|. From there on,
//   asin |x| = pi/2 - 2 asin sqrt(y)  with  y = (1 - |x|)/2,
// and the same polynomial gives asin sqrt(y).
#pragma once
#include <cmath>

#include "vector_math/constants.h"
#include "vector_math/estimates.h"
#include "vector_math/kernel.h"

inline namespace inverse_trigonometric {

// The kernel for a formula that serves from -1 to 1. No angle has a sine or cosine beyond.
template <class T, Register<T> formula(Register<T>)> struct OnUnitInterval : Unary<T> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    y = formula(x);
    return beyond(x, T(1));
  }
  int rare(T x, T& y) const {
    y = (x - x) / (x - x);
    return std::isnan(x) ? PUX_STATUS_OK : PUX_STATUS_DOMAIN;
  }
};

// `outer` lanes are those from 1/2 on. `square` is the polynomial's argument: y for them, x^2 for the others.
template <class V> struct ArcsineArgument {
  MaskOf<V> outer;
  V y, square;
};
template <class V> ArcsineArgument<V> arcsine_argument(V x) {
  V half = V{} + 0.5f, y = fma(-half, abs(x), half);
  return {abs(x) >= half, y, min(x * x, y)};
}

// acos x is pi/2 - asin x for inner lanes, and 2 asin sqrt(y) or pi less that for outer ones. This is the constant
// term, in the units of `quarter_turn`.
template <class V> V arccosine_offset(V x, MaskOf<V> outer, V quarter_turn) {
  return quarter_turn - only(outer, times_sign(quarter_turn, x));
}

// The processor's estimate of 1/sqrt(y). A limit, below all other y, keeps it finite for y = 0.
inline F8 finite_inverse_root(F8 y) { return estimated_inverse_root(max(y, all(0x1p-32f))); }
inline D4 finite_inverse_root(D4 y) { return estimated_inverse_root_as_float(max(y, all(0x1p-64))); }

// With such an estimate r, h = 2 y r and e = h r - 2, the binomial series gives
//   2 sqrt(y) = h (1 + e/2)^(-1/2) = h - h e p(e),  p(e) = 1/4 - 3e/32 + ...
// These are p's coefficients, slightly adjusted, the highest first.
constexpr float root_series_f[] = {-0x1.800008p-4f, 0x1.000002p-2f};
constexpr double root_series[] = {-0x1.18000993b24c3p-6, 0x1.400006f70d42dp-5, -0x1.7fffffffffe97p-4,
                                  0x1.fffffffffff9dp-3};

// 2 sqrt(y) = head - excess, for high accuracy.
template <class V> struct TwiceRoot { V head, excess; };
inline TwiceRoot<F8> twice_root(F8 y, F8 r) {
  F8 twice = y + y, leading = without_last_bits<13>(twice);
  F8 h = r * leading, h_rest = r * (twice - leading), e = fma(r, h, all(-2.0f)) + r * h_rest;
  return {h, fma((h + h_rest) * e, polynomial(e, root_series_f), -h_rest)};
}
inline TwiceRoot<D4> twice_root(D4 y, D4 r) {
  D4 twice = y + y, h = twice * r, h_rest = fma(twice, r, -h), e = fma(twice, r * r, all(-2.0));
  return {h, fma(h * e, polynomial(e, root_series), -h_rest)};
}

// -2 sqrt(y), rounded, or from the first terms of that series.
template <class V> V minus_twice_root(V y) { return -2 * sqrt(y); }
template <class V> V rough_minus_twice_root(V y) {
  V r = finite_inverse_root(y), h = (y + y) * r, e = fma(r, h, V{} - 2);
  if constexpr (std::is_same_v<V, F8>)
    return fma(h * e, all(root_series_f[1]), -h);
  else
    return fma(h * e, polynomial(e, root_series[2], root_series[3]), -h);
}

// c[0] + c[1] x + ..., by Estrin's scheme, for 5 floats and for 6 or 12 doubles. With `horner_last`, the lowest two
// terms of the doubles come one by one, which is more accurate; that of the floats always does.
template <bool horner_last> F8 estrin(F8 x, const float (&c)[5]) {
  auto pair = [&](int k) { return fma(x, all(c[k + 1]), all(c[k])); };
  return fma(fma(x * x, pair(3), pair(1)), x, all(c[0]));
}
template <bool horner_last, int terms> [[gnu::always_inline]] inline D4 estrin(D4 x, const double (&c)[terms]) {
  auto pair = [&](int k) { return fma(x, all(c[k + 1]), all(c[k])); };
  D4 x2 = x * x, upper = pair(4);
  if constexpr (terms == 12) upper = fma(x2 * x2, fma(x2, pair(10), pair(8)), fma(x2, pair(6), upper));
  upper = fma(x2, upper, pair(2));
  return horner_last ? fma(x, fma(x, upper, all(c[1])), all(c[0])) : fma(x2, upper, pair(0));
}

}  // namespace inverse_trigonometric
