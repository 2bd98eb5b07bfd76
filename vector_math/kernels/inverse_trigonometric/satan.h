// What the arctangents of floats share. The angle of (b, a), both positive, is reduced to one with a small tangent.
#pragma once
#include "vector_math/kernels/inverse_trigonometric/atan.h"

inline namespace inverse_trigonometric {

// A constant for each of five angles: 0, atan 1/2, pi/4, atan 2 and pi/2. reduced() numbers them from -3 to 1, and
// shuffled() counts modulo 8.
class OfAngles {
  alignas(32) float at_[8];

 public:
  constexpr OfAngles(float zero, float half, float one, float two, float up) : at_{two, up, 0, 0, 0, zero, half, one} {}
  F8 operator[](I8 angle) const { return shuffled<8>(at_, angle); }
};

// The nearest of them. What remains has the tangent top/bottom, at most 3/8.
struct Reduced {
  F8 top, bottom;
  I8 angle;
};
inline Reduced reduced(F8 a, F8 b) {
  static constexpr OfAngles tangents(0, 0.5f, 1, 2, 1);  // for the last, a and b change places
  auto below = [&](float tangent) { return I8(_mm256_cmp_ps(a, tangent * b, _CMP_LT_OQ)); };
  I8 up = I8(_mm256_cmp_ps(a, 2.6875f * b, _CMP_GT_OQ));
  I8 angle = below(0.375f) + below(0x1.70a3d8p-1f) + below(1.75f) - up;
  F8 tangent = tangents[angle];
  return {fma(-tangent, b, F8(I8(a) & ~up)), fma(tangent, a, F8(I8(b) & ~up)), angle};
}

constexpr float most = 0x1.fffffep+122f;  // up to there no quotient leaves the range of floats

inline F8 reciprocal(F8 x) { return _mm256_rcp_ps(x); }  // the processor's estimate, to some 11 bits

// (atan(t)/t - 1)/s for s = t^2 up to 9/64, as terms for s^2.
inline Terms<F8> terms(F8 s2) {
  return {fma(s2, all(-0x1.1e9c9cp-3f), all(-0x1.5554d8p-2f)), fma(s2, all(0x1.5c2652p-4f), all(0x1.995476p-3f))};
}

}  // namespace inverse_trigonometric
