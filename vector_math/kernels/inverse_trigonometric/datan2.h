// atan2(a, b) in double precision, and what atan x shares with it.
#pragma once
#include "vector_math/kernels/inverse_trigonometric/datan.h"
#include "vector_math/kernels/inverse_trigonometric/flush_safe.h"

inline namespace inverse_trigonometric {

// High accuracy: atan c + atan t - excess, from 1/bottom to some 34 bits.
inline D4 beyond_breakpoint(const DoubleReduction& reduction, D4 rough_inverse, D4 excess) {
  // atan c in two parts.
  static constexpr DoublePerBreakpoint heads(0x1.dac670561bb4fp-2, pi<double> / 4, 0x1.f730bd281f69bp-1,
                                             pi<double> / 2);
  static constexpr DoublePerBreakpoint rests(0x1.a2b7f222f65e2p-56, pi_rest<double> / 4, 0x1.007887af0cbbdp-56,
                                             pi_rest<double> / 2);
  auto [top, bottom, breakpoint] = reduction;

  // top/bottom = t + t_rest
  D4 inverse = reciprocal<1>(bottom, rough_inverse);
  D4 t = top * inverse, t_rest = inverse * fma(-t, bottom, top);

  D4 s = t * t;
  auto [odd, even] = atan_terms(s * s);
  return heads[breakpoint] + (t + fma(t, s * fma(s, even, odd), t_rest + rests[breakpoint] - excess));
}

// Largest error found: 0.94 ulp at (0x1.3ad35de471edep-1020, 0x1.555566468938dp+0).
struct DAtan2HA : Atan2<double> {
  L4 lanes(D4 a, D4 b, D4& y) const {
    // On the left, pi - angle = pi<double> - (angle - what that lacks), of which 15 bits will do.
    constexpr double short_pi_rest = 0x1.1a64p-53;
    DoubleReduction reduction = nearest_breakpoint(abs(a), abs(b));
    D4 angle = beyond_breakpoint(reduction, reciprocal<2>(reduction.bottom), only(b < 0, all(short_pi_rest)));
    y = in_quadrant(angle, a, b, pi<double>);
    return either_outside(a, b);
  }
  static L4 fragile(D4 a, D4 b) { return tiny_or_outside(a, b, least_coordinate<double>, largest_coordinate<double>); }
};

// Low accuracy: atan t = t + t p, with p = s p1 + s^2 p2 + s^3 p3 + s^4 p4 for s = t^2 up to 1. The four are
// polynomials in s^4.
inline D4 plus_datan_la(D4 offset, D4 t) {
  D4 s = t * t, s2 = s * s, s4 = s2 * s2;
  D4 p1 = polynomial(s4, -0x1.2e67c93954c23p-10, -0x1.a5e83b081f69cp-6, -0x1.ad261eaa09954p-5, -0x1.745d009bada94p-4,
                     -0x1.55555555553c5p-2);
  D4 p2 = polynomial(s4, 0x1.ced0a36665209p-13, 0x1.14f4c661116a5p-6, 0x1.7ec0fbc50683bp-5, 0x1.3b12a49295651p-4,
                     0x1.999999997ee34p-3);
  D4 p3 = polynomial(s4, -0x1.4fdb537abc7a3p-16, -0x1.2b2ec618e4badp-7, -0x1.4efa2e563c1bcp-5, -0x1.11084009435ep-4,
                     -0x1.2492491ee55c7p-3);
  D4 p4 = polynomial(s4, 0x1.f5a1dae82afb3p-9, 0x1.169980cb6ad4fp-5, 0x1.e1749bd612dcfp-5, 0x1.c71c707f7d5b5p-4);
  D4 p = fma(fma(s, p3, p2), s2, fma(s, p1, s4 * p4));
  return fma(p, t, t) + offset;
}

// Largest error found: 3.32 ulp at (0x1.22d52423d6553p+8, 0x1.2284f1b9b2d7fp+8).
using DAtan2LA = Atan2FromTwoBreakpoints<double, rounded_quotient, plus_datan_la>;

// Enhanced performance: a quotient to some 34 bits, and ten terms for atan(t)/t.
inline D4 rough_quotient(D4 top, D4 bottom) { return top * reciprocal<2>(bottom); }
inline D4 plus_datan_ep(D4 offset, D4 t) {
  D4 ratio = ten_terms(t * t, {0x1.ffffffeb5a845p-1, -0x1.55553391ce4c9p-2, 0x1.999069c08617cp-3, -0x1.2414862594647p-3,
                               0x1.c0236e7018ba7p-4, -0x1.56fcd7489159ap-4, 0x1.d6ee2dace07afp-5, -0x1.f791909cb44c4p-6,
                               0x1.5e36a8ced7474p-7, -0x1.c95b5ab286a02p-10});
  return fma(ratio, t, offset);
}

// Largest relative error found: 2.5e-9 at (0x1.2a626d7b4bep-1, 0x1.e67e78e817cdp+1).
using DAtan2EP = Atan2FromTwoBreakpoints<double, rough_quotient, plus_datan_ep>;

}  // namespace inverse_trigonometric
