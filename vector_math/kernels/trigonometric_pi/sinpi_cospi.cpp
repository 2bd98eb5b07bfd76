// sin(pi x) and cos(pi x).
#include <tuple>

#include "vector_math/kernels/trigonometric_pi/half_turns.h"

namespace {

// One of them, from a function that gives it for the rest.
template <bool cosine, class V, class Of> V wave(V x, Of of) {
  auto turns = half_turns(x);
  auto sign = cosine ? turns.cosine : turns.sine;
  return V(decltype(sign)(of(turns.rest)) ^ sign);
}

// Largest error found: 0.62 ulp.
template <bool cosine> struct FloatHA : Unary<float> {
  void lanes(F8 x, F8& y) const { y = wave<cosine>(x, accurate<cosine>); }
};

// Largest error found: 2.5 ulp. It also serves for enhanced performance.
template <bool cosine> struct FloatLA : Unary<float> {
  void lanes(F8 x, F8& y) const {
    y = wave<cosine>(x, [](F8 rest) {
      return curve<cosine>(rest, 0x1.3ep-4f, -0x1.32535ap-1f, 0x1.4668f2p+1f, -0x1.4abbc4p+2f, 0x1.921fb6p+1f);
    });
  }
};

// sin(pi r) = 3r - 4r^3 + r (1 - 4r^2) p(r^2), to which 2r comes last. Largest error found: 0.89 ulp.
struct SinHA : Unary<double> {
  void lanes(D4 x, D4& y) const {
    y = wave<false>(x, [](D4 r) {
      D4 p = polynomial(r * r, -0x1.9bbc10847e5fbp-23, 0x1.6c36992204019p-18, -0x1.e3423701010dep-14,
                        0x1.db7a43ef40de2p-10, -0x1.490a4b733e92fp-6, 0x1.288a7a8a88cb9p-3, -0x1.33e31eceb2105p-1,
                        0x1.21fb54442d184p-3);
      D4 twice = r + r, minus_twice = -2 * r;  // a product keeps a NaN's sign
      D4 bend = fma(minus_twice, twice, fma(minus_twice, twice, all(1.0)) * p);
      return twice + fma(r, bend, r);
    });
  }
};

// cos(pi r) = (1 - s)(1 + s q(s)) with s = 4r^2, the factors in two parts. Largest error found: 0.90 ulp.
struct CosHA : Unary<double> {
  void lanes(D4 x, D4& y) const {
    y = wave<true>(x, [](D4 r) {
      D4 twice = r + r, s = twice * twice, s_rest = fma(twice, twice, -s);
      D4 q = polynomial(s, 0x1.1f9520d0e58d8p-41, -0x1.1e560d3f812bep-34, 0x1.b267f6f753722p-28, -0x1.f309e72a791e2p-22,
                        0x1.9f05cafefd80ep-16, -0x1.d4fcd83114201p-11, 0x1.472be12243485p-6, -0x1.de9e64df22ef3p-3);
      D4 first = 1 - s, first_rest = 1 - first - s - s_rest;
      D4 second = s * q, second_rest = fma(q, s_rest, s * 0x1.4e8b079d82907p-57) + fma(s, q, -second);
      D4 small = fma(second_rest, first_rest + first, first_rest);
      return first + fma(first, second, fma(second, first_rest, small));
    });
  }
};

// Largest error found: 2.5 ulp.
template <bool cosine> struct DoubleLA : Unary<double> {
  void lanes(D4 x, D4& y) const {
    y = wave<cosine>(
        x, [](D4 rest) { return std::apply([=](auto... c) { return curve<cosine>(rest, c...); }, sine_curve); });
  }
};

// Largest relative error: 5.2e-11.
template <bool cosine> struct DoubleEP : Unary<double> {
  void lanes(D4 x, D4& y) const {
    y = wave<cosine>(x, [](D4 rest) {
      return curve<cosine>(rest, -0x1.cc9e2457440bap-8, 0x1.501422dfc7159p-4, -0x1.32d12f805be4p-1,
                           0x1.466bc06d54f0bp+1, -0x1.4abbce51d46ffp+2, 0x1.921fb54442d18p+1);
    });
  }
};

}  // namespace

PUX_UNARY(sSinpi, L9LAynn, FloatLA<false>)
PUX_UNARY(sSinpi, L9HAynn, FloatHA<false>)
PUX_UNARY(sSinpi, L9EPnnn, FloatLA<false>)
PUX_RECORD(s, Sinpi, L9LAynn, L9HAynn, L9EPnnn, 1.326, 2.843, 1.144)
PUX_UNARY(sCospi, L9LAynn, FloatLA<true>)
PUX_UNARY(sCospi, L9HAynn, FloatHA<true>)
PUX_UNARY(sCospi, L9EPnnn, FloatLA<true>)
PUX_RECORD(s, Cospi, L9LAynn, L9HAynn, L9EPnnn, 1.4, 2.9, 1.2)
PUX_UNARY(dSinpi, L9LAynn, DoubleLA<false>)
PUX_UNARY(dSinpi, L9HAynn, SinHA)
PUX_UNARY(dSinpi, L9EPnnn, DoubleEP<false>)
PUX_RECORD(d, Sinpi, L9LAynn, L9HAynn, L9EPnnn, 3.056, 9.309, 2.668)
PUX_UNARY(dCospi, L9LAynn, DoubleLA<true>)
PUX_UNARY(dCospi, L9HAynn, CosHA)
PUX_UNARY(dCospi, L9EPnnn, DoubleEP<true>)
PUX_RECORD(d, Cospi, L9LAynn, L9HAynn, L9EPnnn, 3.304, 8.852, 2.678)
