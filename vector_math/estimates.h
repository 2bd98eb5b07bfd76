// The processor's estimates of 1/x and 1/sqrt(x). Their relative error is at most 1.5/2^12, but their bits differ from
// one processor to another, and so may the last bits of results that start from them. They take subnormal numbers for 0
// and raise no flag.
//
// Largest errors were measured with the estimates of two makers. Those that comments name are the larger ones, and an
// argument may reach its error with one maker's estimates only.
#pragma once
#include "vector_math/lanes.h"

inline F8 estimated_inverse(F8 x) { return _mm256_rcp_ps(x); }
inline F8 estimated_inverse_root(F8 x) { return _mm256_rsqrt_ps(x); }

// The processor estimates only floats: here 1 and the upper 20 bits of x's fraction, in the upper half of each lane.
// The lower half holds infinity, which leaves zeros there. x's exponent and sign join the estimate afterwards.
inline D4 estimated_inverse(D4 x) {
  U4 one_to_two = (U4(x) << 3 & 0x007ffff8'00000000) | 0x3f800000'7f800000;
  U8 inverse = U8(estimated_inverse(F8(one_to_two)));
  return D4(U4(inverse >> 3) - (U4(x) & 0xfff00000'00000000) + 0x77f00000'00000000);
}

// From x rounded to a float, in whose range it must lie.
inline D4 estimated_inverse_root_as_float(D4 x) { return _mm256_cvtps_pd(_mm_rsqrt_ps(_mm256_cvtpd_ps(x))); }

// The estimate y has a relative error e = 1 - xy, so 1/x = y (1 + e + e^2 + ...), here up to e^order.
template <int order, class V> V reciprocal(V x, V y) {
  if constexpr (order == 0) return y;
  V e = fma(-x, y, V{} + 1), series = e;
  for (int k = 1; k < order; ++k) series = fma(series, e, e);
  return fma(series, y, y);
}
template <int order, class V> V reciprocal(V x) { return reciprocal<order>(x, estimated_inverse(x)); }
