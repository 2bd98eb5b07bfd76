// sin(pi x) and cos(pi x) together. One kernel serves for every accuracy.
#include "vector_math/kernels/trigonometric_pi/half_turns.h"
#include "vector_math/two_part.h"

namespace {

// Largest error found: 0.62 ulp at 0x1.ffe97ep-2.
struct FloatSinCos : TwoResults<float> {
  void lanes(F8 x, F8& sine, F8& cosine) const {
    auto [r, sine_sign, cosine_sign] = near_integer(x);
    sine = negated_by(sine_sign, sinpi_via_double<false>(r));
    cosine = negated_by(cosine_sign, sinpi_via_double<true>(r));
  }
};

// sin(pi r)/r = c0 + c1 s + s u(s) for s = r^2. The sum, s, c0 and c1 are in two parts; c1's rest joins u.
inline Pair<D4> sinpi_over_r(Pair<D4> s) {
  constexpr int higher_terms = 7;
  constexpr Pair<double> c1 = {sinpi_coefficients[higher_terms], -0x1.15d7c17744d75p-53};
  constexpr Pair<double> c0 = {sinpi_coefficients[higher_terms + 1], 0x1.18e38e04f47b9p-54};
  D4 u = sinpi_coefficients[0] * s.head;
#pragma GCC unroll 8
  for (int i = 1; i < higher_terms; ++i) u = (u + sinpi_coefficients[i]) * s.head;
  u += c1.rest;

  auto [product, product_lost] = two_product(s.head, all(c1.head));
  auto [sum, sum_lost] = fast_two_sum(all(c0.head), product);
  return {sum, u * s.head + ((s.rest * c1.head + c0.rest) + (s.rest * u + (sum_lost + product_lost)))};
}

// a b, with a single rounding that counts.
inline D4 rounded_product(Pair<D4> a, Pair<D4> b) {
  auto [product, lost] = two_product(a.head, b.head);
  return (a.head * b.rest + (lost + a.rest * b.head)) + product;
}

// Largest error found: 0.96 ulp at 0x1.cf6ea8a407563p+3.
struct DoubleSinCos : TwoResults<double> {
  static constexpr int together = 2;  // more would spill
  void lanes(D4 x, D4& sine, D4& cosine) const {
    auto [r, sine_sign, cosine_sign] = near_integer(x);

    constexpr double scale = 0x1p+256;  // which keeps the parts of the smallest results normal numbers
    Pair<D4> sine_over_r = sinpi_over_r(two_product(r, r));
    sine = negated_by(sine_sign, rounded_product({r * scale, D4{}}, sine_over_r) * (1 / scale));

    // cos(pi r) = sin(pi c) for c = 1/2 - |r|, in two parts.
    D4 c = 0.5 - abs(r), c_rest = (0.5 - c) - abs(r);
    auto [square, lost] = two_product(c, c);
    Pair<D4> cosine_over_c = normalized(sinpi_over_r({square, lost + (c + c) * c_rest}));
    cosine = negated_by(cosine_sign, rounded_product({c, c_rest}, cosine_over_c));
  }
};

}  // namespace

PUX_TWO_RESULTS(sSinCospi, EXHAynn, FloatSinCos)
PUX_RECORD(s, SinCospi, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
PUX_TWO_RESULTS(dSinCospi, EXHAynn, DoubleSinCos)
PUX_RECORD(d, SinCospi, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
