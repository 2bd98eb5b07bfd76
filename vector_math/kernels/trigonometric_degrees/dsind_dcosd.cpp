// The sine and cosine of degrees in double precision.
#include "vector_math/kernels/trigonometric/dsine.h"
#include "vector_math/kernels/trigonometric_degrees/degrees.h"

namespace {

// The sine of up to 90 degrees, from the nearest even number b of them. With S = sin b and C = cos b pi/180,
//   sin(b + r) = S + C r + C s + S c,  where s = sin(r degrees) 180/pi - r and c = cos(r degrees) - 1.
D4 sine_near_even(D4 a) {
  auto [steps, n] = nearest_integer(a, 0.5);
  D4 r = fma(n, all(-2.0), a);
  auto [sine, sine_rest, slope, slope_rest] = rows(sine_of_even_degrees, L4(steps) & 63);

  D4 square = r * r, fourth = square * square;
  D4 s = r * square *
         fma(polynomial(square, 0x1.c0342fcd0b7bdp-66, -0x1.941f74445580ep-48), fourth,
             polynomial(square, 0x1.a91b5773960e3p-31, -0x1.a9e2d241ad4f7p-15));
  D4 c = square * fma(polynomial(square, 0x1.f83ab5c6aceb4p-63, -0x1.619b85bbcad0cp-45), fourth,
                      polynomial(square, 0x1.09b116a83dc8ep-28, -0x1.3f6a1db141fbap-13));

  // `slope` has 24 bits, so its product with r's head is exact.
  D4 r_head = without_last_bits<24>(r);
  auto [sum, lost] = fast_two_sum(sine, slope * r_head);
  D4 small = fma(sine, c, fma(slope + slope_rest, s, sine_rest));
  return (fma(slope_rest, r, fma(slope, r - r_head, small)) + lost) + sum;
}

template <bool cosine> struct SindOrCosd : Unary<double> {
  static constexpr const char* name = cosine ? "vdCosd" : "vdSind";
  static constexpr bool even = cosine;
};

// Largest error found: 0.51 ulp for dSind at -0x1.81c4e91b4d6c5p-3.
// Tiny sines, whose rests underflow, are up to 0.9 ulp off.
template <bool cosine> struct HighAccuracy : SindOrCosd<cosine> {
  static constexpr double limit = few_turns<double>;
  static constexpr bool caps_size = true;
  static constexpr int together = 2;  // more would spill the table's rows
  static D4 of_small(D4 a) { return sine_near<Order::alone>(in_steps<512>(a), cosine); }
  static D4 of_any(D4 a) { return of_small(without_most_turns(a)); }
};

// The others take one polynomial for up to 90 degrees, and the table of even degrees beyond their limit.
template <bool cosine> struct FromPolynomial : SindOrCosd<cosine> {
  static constexpr double limit = cosine ? 0x1p+52 : 0x1p+26;
  static constexpr bool caps_size = false;
  static D4 of_any(D4 a) {
    a = without_most_turns(a);
    auto [n, sign] = half_turns_in<cosine>(a);
    D4 r = fma(n, all(-180.0), a);
    return negated_by(sign, times_sign(sine_near_even(abs(r)), r)) + 0.0;  // no zero is negative
  }
};

// sin(r degrees) = r pi/180 + r^3 p(r^2), and cos r = sin(90 - |r|).
// Largest error found: 2.81 ulp for dSind at -0x1.6400402ccf996p+19.
template <bool cosine> struct LowAccuracy : FromPolynomial<cosine> {
  static D4 of_small(D4 a) {
    auto [n, sign] = half_turns_in<false>(a);
    D4 rest = fma(n, all(-180.0), a), r = cosine ? 90 - abs(rest) : rest, square = r * r;
    D4 p = polynomial(square, 0x1.418b2e061313fp-148, -0x1.1ad015de54da1p-128, 0x1.74138adfb4176p-109,
                      -0x1.6b7119b6266bcp-90, 0x1.f4a604c74a65cp-72, -0x1.c368d9fa8e64p-54, 0x1.dad94eae10cc8p-37,
                      -0x1.dbb820d942f78p-21);
    r = negated_by(sign, r);

    // Within 2^-26 radians of a peak, the result is exactly 1 in size.
    L4 at_peak = cosine ? abs(rest) <= 0x1.ca5dc1a63c1f7p-21 : abs(rest) > 0x1.67ffffc6b447cp+6;
    return at_peak ? with_sign(all(1.0), r) : fma(square * p, r, r * degree<double>);
  }
};

// In radians, sin r = r + r^3 p(r^2). Largest relative error found: 6.9e-9 for dSind at 0x1.1996da14a11c6p+16.
template <bool cosine> struct EnhancedPerformance : FromPolynomial<cosine> {
  static D4 of_small(D4 a) {
    auto [n, sign] = half_turns_in<cosine>(a);
    D4 r = fma(n, all(-180.0), a) * degree<double>, square = r * r;
    D4 p =
        polynomial(square, 0x1.5d4567513da77p-19, -0x1.9f67d9395d587p-13, 0x1.110ea968a0185p-7, -0x1.55554ad3eaf1fp-3);
    r = negated_by(sign, r);
    return cosine ? square * p * r + r : fma(square * p, r, r);
  }
};

}  // namespace

PUX_UNARY(dSind, L9LAynn, OfDegrees<LowAccuracy<false>>)
PUX_UNARY(dSind, L9HAynn, OfDegrees<HighAccuracy<false>>)
PUX_UNARY(dSind, L9EPnnn, OfDegrees<EnhancedPerformance<false>>)
PUX_RECORD(d, Sind, L9LAynn, L9HAynn, L9EPnnn, 3.673, 9.823, 2.536)
PUX_UNARY(dCosd, L9LAynn, OfDegrees<LowAccuracy<true>>)
PUX_UNARY(dCosd, L9HAynn, OfDegrees<HighAccuracy<true>>)
PUX_UNARY(dCosd, L9EPnnn, OfDegrees<EnhancedPerformance<true>>)
PUX_RECORD(d, Cosd, L9LAynn, L9HAynn, L9EPnnn, 3.542, 9.678, 2.637)
