// The five breakpoints of the arctangents of floats: 0, 1/2, 1, 2 and infinity.
#pragma once
#include "vector_math/kernels/inverse_trigonometric/atan.h"

inline namespace inverse_trigonometric {

// A constant for each of them. nearest_breakpoint() numbers them from -3 to 1, and shuffled() counts modulo 8.
class FloatPerBreakpoint {
  alignas(32) float at_[8];

 public:
  constexpr FloatPerBreakpoint(float zero, float half, float one, float two, float infinity)
      : at_{two, infinity, 0, 0, 0, zero, half, one} {}
  F8 operator[](I8 breakpoint) const { return shuffled<8>(at_, breakpoint); }
};

// The one for positive a and b, and t = top/bottom, at most 3/8 in size.
struct FloatReduction {
  F8 top, bottom;
  I8 breakpoint;
};
inline FloatReduction nearest_breakpoint(F8 a, F8 b) {
  // Each comparison gives -1 or 0, and raises no flag for a NaN.
  auto below = [&](float ratio) { return I8(_mm256_cmp_ps(a, ratio * b, _CMP_LT_OQ)); };
  I8 steep = I8(_mm256_cmp_ps(a, 2.6875f * b, _CMP_GT_OQ));
  I8 breakpoint = below(0.375f) + below(0.72f) + below(1.75f) - steep;

  // (a - c b)/(b + c a). For steep lanes, c = 1 and the first terms are left out: -b/a.
  static constexpr FloatPerBreakpoint tangents(0, 0.5f, 1, 2, 1);
  F8 c = tangents[breakpoint];
  return {fma(-c, b, only(~steep, a)), fma(c, a, only(~steep, b)), breakpoint};
}

// atan(t)/t = 1 + s odd(s^2) + s^2 even(s^2) for s = t^2 up to 9/64.
inline OddAndEven<F8> atan_terms(F8 s2) {
  return {polynomial(s2, -0x1.1e9c9cp-3f, -0x1.5554d8p-2f), polynomial(s2, 0x1.5c2652p-4f, 0x1.995476p-3f)};
}

}  // namespace inverse_trigonometric
