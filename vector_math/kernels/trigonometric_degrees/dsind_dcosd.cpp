// The sine and cosine of degrees in double precision.
#include "vector_math/kernels/trigonometric/dsine.h"
#include "vector_math/kernels/trigonometric_degrees/degrees.h"

namespace {

using Angles = Degrees<double>;

// The sine of up to 90 degrees, from the nearest even one.
D4 sine_near_even(D4 a) {
  D4 steps = fma(a, all(0.5), all(to_integer)), r = fma(steps - to_integer, all(-2.0), a);
  auto [sine, sine_rest, slope, slope_rest] = rows(sine_of_even_degrees, L4(steps) & 63);

  // sin r / degree - r and cos r - 1
  D4 square = r * r, fourth = square * square;
  D4 s = r * square *
         fma(polynomial(square, 0x1.c0342fcd0b7bdp-66, -0x1.941f74445580ep-48), fourth,
             polynomial(square, 0x1.a91b5773960e3p-31, -0x1.a9e2d241ad4f7p-15));
  D4 c = square * fma(polynomial(square, 0x1.f83ab5c6aceb4p-63, -0x1.619b85bbcad0cp-45), fourth,
                      polynomial(square, 0x1.09b116a83dc8ep-28, -0x1.3f6a1db141fbap-13));

  D4 head = D4(L4(r) >> 24 << 24), line = slope * head, sum = sine + line, lost = line - (sum - sine);
  D4 small = fma(sine, c, fma(slope + slope_rest, s, sine_rest));
  return (fma(slope_rest, r, fma(slope, r - head, small)) + lost) + sum;
}

template <bool cosine> struct Wave : Unary<double> {
  static constexpr const char* name = cosine ? "vdCosd" : "vdSind";
  static constexpr bool even = cosine, clamps = false;

  static D4 any(D4 a) {
    a = Angles::few_turns(a);
    auto [n, turned] = Angles::half_turns<cosine>(a);
    D4 r = fma(n, all(-180.0), a);
    return D4(L4(sine_near_even(abs(r))) ^ sign_bit(r) ^ turned) + 0.0;  // no zero is negative
  }
};

// Largest error found: 0.51 ulp.
template <bool cosine> struct WaveHA : Wave<cosine> {
  static constexpr double limit = Angles::few;
  static constexpr bool clamps = true;
  static constexpr int together = 2;  // more would spill the table's rows
  static D4 near(D4 a) { return sine_near<Order::alone>(Angles::steps<512>(a), cosine); }
  static D4 any(D4 a) { return near(Angles::few_turns(a)); }
};

// The cosine is the sine of what is left to a quarter turn. At the top either is exactly 1. Largest error found: 2.8
// ulp.
template <bool cosine> struct WaveLA : Wave<cosine> {
  static constexpr double limit = cosine ? 0x1p+52 : 0x1p+26;
  static D4 near(D4 a) {
    auto [n, turned] = Angles::half_turns<false>(a);
    D4 rest = fma(n, all(-180.0), a), r = cosine ? 90 - abs(rest) : rest, square = r * r;
    L4 top = cosine ? abs(rest) <= 0x1.ca5dc1a63c1f7p-21 : abs(rest) > 0x1.67ffffc6b447cp+6;
    D4 p = polynomial(square, 0x1.418b2e061313fp-148, -0x1.1ad015de54da1p-128, 0x1.74138adfb4176p-109,
                      -0x1.6b7119b6266bcp-90, 0x1.f4a604c74a65cp-72, -0x1.c368d9fa8e64p-54, 0x1.dad94eae10cc8p-37,
                      -0x1.dbb820d942f78p-21);
    r = D4(L4(r) ^ turned);
    return top ? with_sign(all(1.0), r) : fma(square * p, r, r * Angles::degree);
  }
};

// Largest relative error: 6.9e-9.
template <bool cosine> struct WaveEP : Wave<cosine> {
  static constexpr double limit = WaveLA<cosine>::limit;
  static D4 near(D4 a) {
    auto [n, turned] = Angles::half_turns<cosine>(a);
    D4 r = fma(n, all(-180.0), a) * Angles::degree, square = r * r;
    D4 p =
        polynomial(square, 0x1.5d4567513da77p-19, -0x1.9f67d9395d587p-13, 0x1.110ea968a0185p-7, -0x1.55554ad3eaf1fp-3);
    r = D4(L4(r) ^ turned);
    return cosine ? square * p * r + r : fma(square * p, r, r);
  }
};

}  // namespace

PUX_UNARY(dSind, L9LAynn, OfDegrees<WaveLA<false>>)
PUX_UNARY(dSind, L9HAynn, OfDegrees<WaveHA<false>>)
PUX_UNARY(dSind, L9EPnnn, OfDegrees<WaveEP<false>>)
PUX_RECORD(d, Sind, L9LAynn, L9HAynn, L9EPnnn, 3.673, 9.823, 2.536)
PUX_UNARY(dCosd, L9LAynn, OfDegrees<WaveLA<true>>)
PUX_UNARY(dCosd, L9HAynn, OfDegrees<WaveHA<true>>)
PUX_UNARY(dCosd, L9EPnnn, OfDegrees<WaveEP<true>>)
PUX_RECORD(d, Cosd, L9LAynn, L9HAynn, L9EPnnn, 3.542, 9.678, 2.637)
