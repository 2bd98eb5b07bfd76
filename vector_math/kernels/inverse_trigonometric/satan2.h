// atan2(a, b) in single precision, and what atan x shares with it.
#pragma once
#include "vector_math/kernels/inverse_trigonometric/satan.h"

inline namespace inverse_trigonometric {

// The five angles in two parts.
constexpr OfAngles heads(0, 0x1.dac67p-2f, 0x1.921fbp-1f, 0x1.1b6e2p+0f, 0x1.921fbp+0f);
constexpr OfAngles rests(0, 0x1.586edp-28f, 0x1.5110bp-23f, -0x1.b451p-22f, 0x1.5110bp-22f);

// 1/x to float's precision.
inline F8 inverse(F8 x) {
  F8 r = reciprocal(x), e = fma(-x, r, all(1.0f));
  return fma(fma(e, e, e), r, r);
}

// atan(t + rest) + angle, for small t.
inline F8 sum(F8 t, F8 rest, I8 angle) {
  F8 s = t * t;
  auto [odd, even] = terms(s * s);
  return heads[angle] + (t + fma(s * fma(s, even, odd), t, rest));
}

// The same terms for s up to 1.
inline Terms<F8> more_terms(F8 s2) {
  return {polynomial(s2, -0x1.fe4c62p-7f, -0x1.30ec52p-4f, -0x1.22c3fp-3f, -0x1.555492p-2f),
          polynomial(s2, 0x1.64598p-9f, 0x1.578708p-5f, 0x1.b2c8e8p-4f, 0x1.996f3ep-3f)};
}

// atan(t)/t in twelve bits.
inline F8 few_terms(F8 s) {
  F8 s2 = s * s;
  return fma(s, fma(s2, all(-0x1.64904p-5f), all(-0x1.4d5146p-2f)), fma(s2, all(0x1.3c9036p-3f), all(0x1.ffe28ap-1f)));
}

// Largest error found: 0.85 ulp.
struct SAtan2HA : Atan2<float> {
  I8 lanes(F8 a, F8 b, F8& y) const {
    auto [top, bottom, angle] = reduced(abs(a), abs(b));
    F8 r = inverse(bottom), near = r * top, t = fma(fma(-bottom, near, top), r, near);
    F8 rest = fma(-t, bottom, top) * r + rests[angle] + F8((I8(b) >> 31) & I8(all(0x1.5777a6p-20f)));
    y = placed(sum(t, rest, angle), a, b, 0x1.921fcp+1f);  // half a turn and that
    return either_outside(a, b, 0x1p-124f, most);
  }
  static I8 fragile(F8 a, F8 b) { return outside_or_tiny(a, b, 0x1p-124f, most); }
};

// Largest error found: 3.3 ulp.
struct SAtan2LA : Atan2<float> {
  I8 lanes(F8 a, F8 b, F8& y) const {
    y = angle(a, b, abs(a) >= abs(b));
    return either_outside(a, b, 0x1p-125f, most);
  }
  // From a quarter turn if `up`, else from 0.
  static F8 angle(F8 a, F8 b, I8 up) {
    auto [top, bottom] = folded(abs(a), abs(b), up);
    F8 t = top / bottom, s = t * t, s2 = s * s;
    auto [odd, even] = more_terms(s2);
    F8 size = fma(t, fma(s, odd, fma(even, s2, all(1.0f))), only(up, all(quarter_turn<float>)));
    return placed(size, a, b, half_turn<float>);
  }
};

// Largest relative error: 2.3e-4.
struct SAtan2EP : Atan2<float> {
  I8 lanes(F8 a, F8 b, F8& y) const {
    y = angle(a, b, abs(a) >= abs(b));
    return either_outside(a, b, 0x1p-125f, most);
  }
  static F8 angle(F8 a, F8 b, I8 up) {
    auto [top, bottom] = folded(abs(a), abs(b), up);
    F8 r = reciprocal(bottom), t = top * (r * fma(-bottom, r, all(2.0f)));
    return placed(fma(t, few_terms(t * t), only(up, all(quarter_turn<float>))), a, b, half_turn<float>);
  }
};

}  // namespace inverse_trigonometric
