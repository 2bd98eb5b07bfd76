// Angles that come as half turns: what sin(pi x) and cos(pi x) share.
#pragma once
#include <array>

#include "vector_math/exports.h"
#include "vector_math/kernels/arithmetic/arithmetic.h"
#include "vector_math/kernels/trigonometric/reduction.h"

inline namespace trigonometric_pi {

// x is an integer and a rest, whose sine and cosine are those of x up to these signs: negated after an odd integer. But
// a sine of zero has the sign of x, and a cosine of zero none.
template <class V, class Sign> struct HalfTurns {
  V rest;
  Sign sine, cosine;
};

// The sign bit for odd integers, of any size.
inline I8 sign_if_odd(F8 n) { return odd(F8(_mm256_cvtps_epi32(n))); }
inline L4 sign_if_odd(D4 n) {
  D4 size = abs(n);
  return odd(min(size < 0x1p+52 ? size + 0x1p+52 : size, all(0x1p+53)));
}

template <class V> auto half_turns(V x) {
  V n = rounded<to_nearest>(x), rest = x - n;
  auto negated = sign_if_odd(n);
  return HalfTurns{rest, rest == 0 ? sign_bit(x) : negated, negated & (abs(rest) != 0.5f)};
}

// The sine or cosine of a rest, up to the sign, from coefficients for sin(pi r)/r. The cosine is the sine of what the
// rest lacks to a quarter turn.
template <bool cosine, class V, class... C> V curve(V rest, C... coefficients) {
  V r = cosine ? 0.5f - abs(rest) : rest;
  return r * polynomial(r * r, coefficients...);
}

// Such coefficients for double precision.
inline constexpr std::array sine_curve = {0x1.9d46b06ce620ep-21, -0x1.6f7ad23b5cd51p-16, 0x1.e8f3677c334d3p-12,
                                          -0x1.e3074dfb5bb14p-8, 0x1.50783485523f4p-4,   -0x1.32d2cce627c9ep-1,
                                          0x1.466bc6775aa7dp+1,  -0x1.4abbce625be52p+2,  0x1.921fb54442d18p+1};

// The sine or cosine with high accuracy for single precision.
template <bool cosine> F8 accurate(F8 rest) {
  auto half = [](D4 rest) {
    return curve<cosine>(rest, 0x1.3e17cab1bde11p-4, -0x1.325359954a527p-1, 0x1.4668f1db6b48fp+1, -0x1.4abbc31a4beb9p+2,
                         0x1.921fb52778e79p+1);
  };
  return narrowed(half(lower(rest)), half(upper(rest)));
}

}  // namespace trigonometric_pi
