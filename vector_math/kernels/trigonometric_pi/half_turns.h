// Angles that come as half turns: what sin(pi x) and cos(pi x) share.
#pragma once
#include "vector_math/exports.h"
#include "vector_math/kernels/trigonometric/trigonometric.h"

inline namespace trigonometric_pi {

// The sign bit for the odd ones among integers of any size. A float beyond 2^31 converts to an even integer, and raises
// the invalid flag. A double gets its last place at 1 by the addition of 2^52, unless it is there, or beyond.
inline I8 parity(F8 n) { return sign_if_odd(F8(_mm256_cvtps_epi32(n))); }
inline L4 parity(D4 n) {
  D4 size = abs(n);
  return sign_if_odd(min(size < 0x1p+52 ? size + 0x1p+52 : size, all(0x1p+53)));
}

// x = n + r, exactly. sin(pi x) and cos(pi x) are (-1)^n sin(pi r) and (-1)^n cos(pi r); but a sine of zero has x's
// sign, and a cosine of zero none.
template <class V> struct NearInteger {
  V r;
  MaskOf<V> sine_sign, cosine_sign;
};
template <class V> NearInteger<V> near_integer(V x) {
  V n = rounded<to_nearest>(x), r = x - n;
  MaskOf<V> sign = parity(n);
  return {r, r == 0 ? sign_bit(x) : sign, sign & (abs(r) != 0.5f)};
}

// sin(pi r) = r p(r^2), or cos(pi r) = sin(pi (1/2 - |r|)), from p's coefficients.
template <bool cosine, class V> V polynomial_sinpi(V r, const auto& coefficients) {
  if constexpr (cosine) r = 0.5f - abs(r);
  return r * polynomial(r * r, coefficients);
}

// Those for all the bits of a double.
constexpr double sinpi_coefficients[] = {0x1.9d46b06ce620ep-21, -0x1.6f7ad23b5cd51p-16, 0x1.e8f3677c334d3p-12,
                                         -0x1.e3074dfb5bb14p-8, 0x1.50783485523f4p-4,   -0x1.32d2cce627c9ep-1,
                                         0x1.466bc6775aa7dp+1,  -0x1.4abbce625be52p+2,  pi<double>};

// High accuracy for floats, in double precision.
template <bool cosine> F8 sinpi_via_double(F8 r) {
  static constexpr double coefficients[] = {0x1.3e17cab1bde11p-4, -0x1.325359954a527p-1, 0x1.4668f1db6b48fp+1,
                                            -0x1.4abbc31a4beb9p+2, 0x1.921fb52778e79p+1};
  return via_double([](D4 r) { return polynomial_sinpi<cosine>(r, coefficients); }, r);
}

}  // namespace trigonometric_pi
