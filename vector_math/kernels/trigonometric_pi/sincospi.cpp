// sin(pi x) and cos(pi x) together. One kernel serves for every accuracy.
#include "vector_math/kernels/trigonometric_pi/half_turns.h"

namespace {

// Largest error found: 0.62 ulp.
struct FloatSinCos : TwoResults<float> {
  void lanes(F8 x, F8& sine, F8& cosine) const {
    auto turns = half_turns(x);
    sine = F8(I8(accurate<false>(turns.rest)) ^ turns.sine);
    cosine = F8(I8(accurate<true>(turns.rest)) ^ turns.cosine);
  }
};

// Largest error found: 0.91 ulp.
struct DoubleSinCos : TwoResults<double> {
  // sin(pi r)/r in two parts, from r^2 in two parts.
  static Pair<D4> slope(D4 square, D4 square_rest) {
    constexpr double pi = sine_curve[8], pi_rest = 0x1.18e38e04f47b9p-54;
    constexpr double second = sine_curve[7], second_rest = -0x1.15d7c17744d75p-53;
    D4 upper{};
#pragma GCC unroll 8
    for (int i = 0; i < 7; ++i) upper = (upper + sine_curve[i]) * square;
    upper += second_rest;

    D4 bend = square * second, sum = bend + pi;
    D4 sum_rest = (bend - (sum - pi)) + fma(square, all(second), -bend);
    return {sum, upper * square + ((square_rest * second + pi_rest) + (square_rest * upper + sum_rest))};
  }

  // r times a slope, without the rounding of the product.
  static D4 times(D4 r, D4 r_rest, Pair<D4> slope) {
    D4 product = r * slope.head;
    return (r * slope.rest + (fma(r, slope.head, -product) + r_rest * slope.head)) + product;
  }

  void lanes(D4 x, D4& sine, D4& cosine) const {
    auto turns = half_turns(x);
    D4 r = turns.rest, size = abs(r);
    Pair<D4> s = slope(r * r, fma(r, r, -(r * r)));
    D4 large = r * 0x1p+256;  // which keeps the parts of the smallest results normal numbers
    sine = D4(L4(times(large, D4{}, s) * 0x1p-256) ^ turns.sine);

    D4 c = 0.5 - size, c_rest = (0.5 - c) - size;  // cos(pi r) = sin(pi (c + c_rest))
    auto [head, rest] = slope(c * c, fma(c, c, -(c * c)) + (c + c) * c_rest);
    D4 sum = head + rest;
    cosine = D4(L4(times(c, c_rest, {sum, (head - sum) + rest})) ^ turns.cosine);
  }
};

}  // namespace

PUX_TWO_RESULTS(sSinCospi, EXHAynn, FloatSinCos)
PUX_RECORD(s, SinCospi, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
PUX_TWO_RESULTS(dSinCospi, EXHAynn, DoubleSinCos)
PUX_RECORD(d, SinCospi, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
