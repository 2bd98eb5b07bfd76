// The cube root.
#include "vector_math/estimates.h"
#include "vector_math/kernels/cube_root/cube_root.h"

namespace {

// ((1 + r)^(1/3) - 1)/r, by the binomial series.
template <class T>
constexpr T series[] = {T(1. / 3),    T(-1. / 9),      T(5. / 81),      T(-10. / 243),
                        T(22. / 729), T(-154. / 6561), T(374. / 19683), T(-935. / 59049)};

// 2^k (head + rest)(1 + r series(r))
template <int terms, class T> Register<T> accurate_root(CubeReduction<T> reduction) {
  auto [r, head, rest, e] = reduction;
  return scaled<1>(head * r * partial_sum<terms>(r, series<T>) + rest + head, e);
}

// The same number with a head of half the bits. Of two such numbers, the head of the product is exact.
Pair<double> with_short_head(Pair<double> v) {
  auto [upper, lower] = veltkamp_split(v.head);
  return {upper, v.rest + lower};
}
Pair<double> product_of_short(Pair<double> a, Pair<double> b) {
  return {a.head * b.head, fma(b.rest, a.head, fma(b.head, a.rest, a.rest * b.rest))};
}

// The root of a positive number. An estimate s of m^(-1/3) leaves t = 1 - s^3 m, and with g = s^2 m the root of m is
// g (1 - t)^(-2/3) = g + g t (2/3 + t p(t)).
double rare_root(double x) {
  auto [k, octave, m] = scalar_thirds(x);
  double s = cbrt_seed[int(intervals * (m - 1))];
  auto [m_head, m_rest] = veltkamp_split<double, 10>(m);  // with the 8 bits of s, g's head has 26
  Pair<double> g = {s * s * m_head, s * s * m_rest};
  Pair<double> t = with_short_head({fma(-g.head, s, 1.0), -(s * g.rest)});

  // slope = 2/3 + t p(t), and step = g t slope
  constexpr Pair<double> two_thirds = {0x1.5555555555555p-1, 0x1.5555555555555p-55};
  double whole_t = t.head + t.rest;
  Pair<double> slope = fast_two_sum(two_thirds.head, polynomial(whole_t, cbrt_series) * whole_t);
  slope.rest += two_thirds.rest;
  Pair<double> step = product_of_short(g, with_short_head(product_of_short(t, with_short_head(slope))));

  // The root of x is 2^k 2^(octave/3) (g + step).
  auto [root_head, root_rest] = with_short_head(fast_two_sum(g.head, step.head));
  auto [factor_head, factor_rest] = cbrt_octave[octave];
  Pair<double> y = product_of_short({factor_head, factor_rest}, {root_head, g.rest + (step.rest + root_rest)});
  return times_power_of_two(y.head + y.rest, k);
}

// That of a subnormal float, which 8^42 makes normal.
float rare_root(float x) { return accurate_root<4>(reduced(all(x * 0x1p126f), cbrtf_centre))[0] * 0x1p-42f; }

template <class T> struct Cbrt : Unary<T> {
  void rare(T x, T& y) const {
    if (x == 0)
      y = x;  // where subnormals count as zeros, they come out as they are
    else
      y = std::isfinite(x) ? std::copysign(rare_root(std::abs(x)), x) : x + x;
  }
};

// In single precision the processor's estimate of 1/m, cut to 5 bits of fraction, takes the place of 1/c. It may be 1,
// or just below 1/2, so the last bit of its exponent picks the row too.
[[gnu::always_inline]] inline CubeReduction<float> reduced_by_estimate(F8 x) {
  Thirds<float> e = exponent_in_thirds<float>(x);
  F8 m = one_plus_fraction<float>(x);
  F8 inverse = without_last_bits<Format<float>::fraction_bits - interval_bits>(estimated_inverse(m));
  auto [head, rest] = rows(cbrtf_reciprocal, table_row<interval_bits + 1>(e, inverse));
  return {fma(m, inverse, all(-1.0f)), head, rest, e};
}

// Largest error found: 0.53 ulp at 0x1.f0b454p-115.
struct FloatHA : Cbrt<float> {
  I8 lanes(F8 x, F8& y) const {
    y = with_sign(accurate_root<4>(reduced_by_estimate(x)), x);
    return not_normal<float>(x);
  }
};

// It serves enhanced performance as well. Largest error found: 2.78 ulp at 0x1.717002p-115.
struct FloatLA : Cbrt<float> {
  I8 lanes(F8 x, F8& y) const {
    auto [r, head, rest, e] = reduced_by_estimate(x);
    y = with_sign(scaled<1>(r * head * polynomial(r, -0x1.d3488p-4f, 0x1.554c3ep-2f) + head, e), x);
    return not_normal<float>(x);
  }
};

// Largest error found: 0.53 ulp at 0x1.0ff892d040bfdp+1022.
struct DoubleHA : Cbrt<double> {
  L4 lanes(D4 x, D4& y) const {
    y = with_sign(accurate_root<8>(reduced(x, cbrt_centre)), x);
    return not_normal<double>(x);
  }
};

// Without the table's second part.
template <int terms> struct DoubleFromHead : Cbrt<double> {
  L4 lanes(D4 x, D4& y) const {
    auto [r, head, rest, e] = reduced(x, cbrt_centre);
    y = with_sign(scaled<1>(r * head * partial_sum<terms>(r, series<double>) + head, e), x);
    return not_normal<double>(x);
  }
};
using DoubleLA = DoubleFromHead<7>;  // largest error found: 1.50 ulp at 0x1.b76a1bf884a43p+997
using DoubleEP = DoubleFromHead<3>;  // largest relative error found: 2.4e-9 at 0x1.0000000000157p-472

}  // namespace

PUX_UNARY(sCbrt, L9LAynn, FloatLA)
PUX_UNARY(sCbrt, L9HAynn, FloatHA)
PUX_UNARY(sCbrt, L9EPnnn, FloatLA)
PUX_RECORD(s, Cbrt, L9LAynn, L9HAynn, L9EPnnn, 5.274, 5.648, 5.242)

PUX_UNARY(dCbrt, L9LAynn, DoubleLA)
PUX_UNARY(dCbrt, L9HAynn, DoubleHA)
PUX_UNARY(dCbrt, L9EPnnn, DoubleEP)
PUX_RECORD(d, Cbrt, L9LAynn, L9HAynn, L9EPnnn, 7.792, 8.508, 7.22)
