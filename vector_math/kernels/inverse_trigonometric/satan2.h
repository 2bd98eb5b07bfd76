// atan2(a, b) in single precision, and what atan x shares with it.
#pragma once
#include "vector_math/kernels/inverse_trigonometric/flush_safe.h"
#include "vector_math/kernels/inverse_trigonometric/satan.h"

inline namespace inverse_trigonometric {

// The breakpoints' angles in two parts.
constexpr FloatPerBreakpoint satan_heads(0, 0x1.dac67p-2f, 0x1.921fbp-1f, 0x1.1b6e2p+0f, 0x1.921fbp+0f);
constexpr FloatPerBreakpoint satan_rests(0, 0x1.586edp-28f, 0x1.5110bp-23f, -0x1.b451p-22f, 0x1.5110bp-22f);

// High accuracy: the head of a breakpoint's angle, atan t, and the sum of all rests.
inline F8 beyond_breakpoint(I8 breakpoint, F8 t, F8 rests) {
  F8 s = t * t;
  auto [odd, even] = atan_terms(s * s);
  return satan_heads[breakpoint] + (t + fma(s * fma(s, even, odd), t, rests));
}

// Largest error found: 0.99 ulp at (0x1.44999p-124, 0x1.b06086p-123).
struct SAtan2HA : Atan2<float> {
  static constexpr float least = 0x1p-124f;

  I8 lanes(F8 a, F8 b, F8& y) const {
    constexpr Pair<float> half_turn = {0x1.921fcp+1f, -0x1.5777a6p-20f};
    auto [top, bottom, breakpoint] = nearest_breakpoint(abs(a), abs(b));

    // top/bottom = t + t_rest. Each residual corrects the quotient before it.
    F8 inverse = reciprocal<2>(bottom), first = inverse * top;
    F8 t = fma(fma(-bottom, first, top), inverse, first), t_rest = fma(-t, bottom, top) * inverse;

    // On the left, pi - angle = half_turn.head - (angle - half_turn.rest).
    F8 rests = t_rest + satan_rests[breakpoint] + only(I8(b) >> 31, all(-half_turn.rest));
    y = in_quadrant(beyond_breakpoint(breakpoint, t, rests), a, b, half_turn.head);
    return either_outside(a, b, least);
  }
  static I8 fragile(F8 a, F8 b) { return tiny_or_outside(a, b, least, largest_coordinate<float>); }
};

// Low accuracy: atan(t)/t = 1 + s odd(s^2) + s^2 even(s^2) for s = t^2 up to 1.
inline OddAndEven<F8> atan_terms_la(F8 s2) {
  return {polynomial(s2, -0x1.fe4c62p-7f, -0x1.30ec52p-4f, -0x1.22c3fp-3f, -0x1.555492p-2f),
          polynomial(s2, 0x1.64598p-9f, 0x1.578708p-5f, 0x1.b2c8e8p-4f, 0x1.996f3ep-3f)};
}
inline F8 plus_satan_la(F8 offset, F8 t) {
  F8 s = t * t, s2 = s * s;
  auto [odd, even] = atan_terms_la(s2);
  return fma(t, fma(s, odd, fma(even, s2, all(1.0f))), offset);
}

// Largest error found: 3.49 ulp at (0x1.27e79cp-3, 0x1.25e18ap-3).
using SAtan2LA = Atan2FromTwoBreakpoints<float, rounded_quotient, plus_satan_la>;

// Enhanced performance: one of Newton's steps for 1/x, and four terms for atan(t)/t.
inline F8 newton_inverse(F8 x) {
  F8 r = estimated_inverse(x);
  return r * fma(-x, r, all(2.0f));
}
inline F8 newton_quotient(F8 top, F8 bottom) { return top * newton_inverse(bottom); }
inline F8 plus_satan_ep(F8 offset, F8 t) {
  F8 s = t * t, s2 = s * s;
  F8 odd = polynomial(s2, -0x1.64904p-5f, -0x1.4d5146p-2f), even = polynomial(s2, 0x1.3c9036p-3f, 0x1.ffe28ap-1f);
  return fma(t, fma(s, odd, even), offset);
}

// Largest relative error found: 2.3e-4 at (0x1.f235ccp-29, 0x1.883edp-17).
struct SAtan2EP : Atan2FromTwoBreakpoints<float, newton_quotient, plus_satan_ep> {
  static constexpr int together = 2;  // more would spill
};

}  // namespace inverse_trigonometric
