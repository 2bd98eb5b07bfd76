// What the arcsines and arccosines share. From |x| = 1/2 on, asin |x| = pi/2 - 2 asin sqrt((1 - |x|)/2).
#pragma once
#include <cmath>

#include "vector_math/kernel.h"

inline namespace inverse_trigonometric {

// The elements beyond 1: no angle has such a sine or cosine.
template <class T> struct Arcsine : Unary<T> {
  int rare(T x, T& y) const {
    y = (x - x) / (x - x);
    return std::isnan(x) ? PUX_STATUS_OK : PUX_STATUS_DOMAIN;
  }
  static Mask<T> rare_lanes(Register<T> x) { return beyond(x, T(1)); }
};

// `far` lanes are those from 1/2 on; `square` is that of the sine whose angle is computed.
template <class V> struct Argument {
  MaskOf<V> far;
  V half_gap, square;
};
template <class V> Argument<V> argument(V x) {
  V half = V{} + 0.5f, half_gap = fma(-half, abs(x), half);
  return {abs(x) >= half, half_gap, min(x * x, half_gap)};
}

// Where the arccosine starts: at a quarter turn, or for far lanes at none or half a turn.
template <class V> V start(V x, MaskOf<V> far, V quarter) { return quarter - only(far, times_sign(quarter, x)); }

// The processor's estimate of 1/sqrt(y). A limit keeps it finite for y = 0.
inline F8 inverse_root_estimate(F8 y) { return _mm256_rsqrt_ps(max(y, all(0x1p-32f))); }
inline D4 inverse_root_estimate(D4 y) { return _mm256_cvtps_pd(_mm_rsqrt_ps(_mm256_cvtpd_ps(max(y, all(0x1p-64))))); }

// 2 sqrt(y) = head - excess, from such an estimate.
template <class V> struct Root { V head, excess; };
inline Root<F8> twice_root(F8 y, F8 estimate) {
  F8 twice = y + y, leading = F8(I8(twice) & -0x2000), head = estimate * leading, rest = estimate * (twice - leading);
  F8 error = fma(estimate, head, all(-2.0f)) + estimate * rest;
  return {head, fma((head + rest) * error, fma(error, all(-0x1.800008p-4f), all(0x1.000002p-2f)), -rest)};
}
inline Root<D4> twice_root(D4 y, D4 estimate) {
  D4 twice = y + y, head = twice * estimate, error = fma(twice, estimate * estimate, all(-2.0));
  D4 p = polynomial(error, -0x1.18000993b24c3p-6, 0x1.400006f70d42dp-5, -0x1.7fffffffffe97p-4, 0x1.fffffffffff9dp-3);
  return {head, fma(head * error, p, -fma(twice, estimate, -head))};
}

// -2 sqrt(y), to fewer bits or to all.
inline F8 quick_root(F8 y) {
  F8 estimate = inverse_root_estimate(y), root = (y + y) * estimate, error = fma(estimate, root, all(-2.0f));
  return fma(root * error, all(0x1.000002p-2f), -root);
}
inline D4 quick_root(D4 y) {
  D4 estimate = inverse_root_estimate(y), root = (y + y) * estimate, error = fma(estimate, root, all(-2.0));
  return fma(root * error, fma(error, all(-0x1.7fffffffffe97p-4), all(0x1.fffffffffff9dp-3)), -root);
}
inline F8 root(F8 y) { return -2 * _mm256_sqrt_ps(y); }
inline D4 root(D4 y) { return -2 * _mm256_sqrt_pd(y); }

// c1 + c2 x + ... + c5 x^4.
inline F8 curve(F8 x, float c1, float c2, float c3, float c4, float c5) {
  F8 upper = fma(x, all(c5), all(c4)), lower = fma(x, all(c3), all(c2));
  return fma(fma(x * x, upper, lower), x, all(c1));
}

// c[0] + c[1] x + ..., in pairs of terms. High accuracy takes the lowest two one by one.
template <bool high_accuracy, int terms> [[gnu::always_inline]] inline D4 curve(D4 x, const double (&c)[terms]) {
  auto pair = [&](int k) { return fma(x, all(c[k + 1]), all(c[k])); };
  D4 x2 = x * x, upper = pair(4);
  if constexpr (terms == 12) upper = fma(x2 * x2, fma(x2, pair(10), pair(8)), fma(x2, pair(6), upper));
  upper = fma(x2, upper, pair(2));
  return high_accuracy ? fma(x, fma(x, upper, all(c[1])), all(c[0])) : fma(x2, upper, pair(0));
}

}  // namespace inverse_trigonometric
