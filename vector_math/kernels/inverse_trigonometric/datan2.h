// atan2(a, b) in double precision, and what atan x shares with it.
#pragma once
#include "vector_math/kernels/inverse_trigonometric/datan.h"

inline namespace inverse_trigonometric {

// The angle, less an excess, from an inverse of the bottom to 34 bits.
inline D4 high_accuracy(const NearPlace& near, D4 r, D4 excess) {
  static constexpr OfPlaces heads(0x1.dac670561bb4fp-2, 0x1.921fb54442d18p-1, 0x1.f730bd281f69bp-1,
                                  0x1.921fb54442d18p+0);
  static constexpr OfPlaces rests(0x1.a2b7f222f65e2p-56, 0x1.1a62633145c07p-55, 0x1.007887af0cbbdp-56,
                                  0x1.1a62633145c07p-54);
  auto [top, bottom, place] = near;
  r = fma(fma(-r, bottom, all(1.0)), r, r);
  D4 t = top * r, rest = r * fma(-t, bottom, top) + rests[place] - excess, s = t * t;
  auto [odd, even] = terms(s * s);
  return heads[place] + (t + fma(t, s * fma(s, even, odd), rest));
}

// atan(t)/t to 28 bits.
inline D4 quick_slope(D4 s) {
  return ten_terms(s, {0x1.ffffffeb5a845p-1, -0x1.55553391ce4c9p-2, 0x1.999069c08617cp-3, -0x1.2414862594647p-3,
                       0x1.c0236e7018ba7p-4, -0x1.56fcd7489159ap-4, 0x1.d6ee2dace07afp-5, -0x1.f791909cb44c4p-6,
                       0x1.5e36a8ced7474p-7, -0x1.c95b5ab286a02p-10});
}

// Up to these bounds no inverse leaves the range of numbers.
constexpr double least = 0x1p-1020, most = 0x1.fffffffffffffp+992;

// Largest error found: 0.77 ulp.
struct DAtan2HA : Atan2<double> {
  L4 lanes(D4 a, D4 b, D4& y) const {
    NearPlace near = near_place(abs(a), abs(b));
    D4 excess = only(b < 0, all(0x1.1a64p-53));  // what half_turn lacks
    y = placed(high_accuracy(near, reciprocal<2>(near.bottom), excess), a, b, half_turn<double>);
    return either_outside(a, b, least, most);
  }
  static L4 fragile(D4 a, D4 b) { return outside_or_tiny(a, b, least, most); }
};

// Largest error found: 2.6 ulp.
struct DAtan2LA : Atan2<double> {
  L4 lanes(D4 a, D4 b, D4& y) const {
    L4 up = abs(a) >= abs(b);
    auto [top, bottom] = folded(abs(a), abs(b), up);
    D4 t = top / bottom, s = t * t, s2 = s * s, s4 = s2 * s2;
    D4 third = polynomial(s4, -0x1.4fdb537abc7a3p-16, -0x1.2b2ec618e4badp-7, -0x1.4efa2e563c1bcp-5,
                          -0x1.11084009435ep-4, -0x1.2492491ee55c7p-3);
    D4 second = polynomial(s4, 0x1.ced0a36665209p-13, 0x1.14f4c661116a5p-6, 0x1.7ec0fbc50683bp-5, 0x1.3b12a49295651p-4,
                           0x1.999999997ee34p-3);
    D4 first = polynomial(s4, -0x1.2e67c93954c23p-10, -0x1.a5e83b081f69cp-6, -0x1.ad261eaa09954p-5,
                          -0x1.745d009bada94p-4, -0x1.55555555553c5p-2);
    D4 fourth = polynomial(s4, 0x1.f5a1dae82afb3p-9, 0x1.169980cb6ad4fp-5, 0x1.e1749bd612dcfp-5, 0x1.c71c707f7d5b5p-4);
    D4 p = fma(fma(s, third, second), s2, fma(s, first, s4 * fourth));
    y = placed(fma(p, t, t) + only(up, all(quarter_turn<double>)), a, b, half_turn<double>);
    return either_outside(a, b, least, most);
  }
};

// Largest relative error: 2.5e-9.
struct DAtan2EP : Atan2<double> {
  L4 lanes(D4 a, D4 b, D4& y) const {
    L4 up = abs(a) >= abs(b);
    auto [top, bottom] = folded(abs(a), abs(b), up);
    D4 t = top * reciprocal<2>(bottom);
    y = placed(fma(quick_slope(t * t), t, only(up, all(quarter_turn<double>))), a, b, half_turn<double>);
    return either_outside(a, b, least, most);
  }
};

}  // namespace inverse_trigonometric
