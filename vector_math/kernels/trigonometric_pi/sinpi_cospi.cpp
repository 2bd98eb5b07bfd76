// sin(pi x) and cos(pi x).
#include "vector_math/kernels/trigonometric_pi/half_turns.h"
#include "vector_math/two_part.h"

namespace {

// One of them, from a function that gives it for |r| up to 1/2.
template <class T, bool cosine, Register<T> of_rest(Register<T>)> struct SinpiOrCospi : Unary<T> {
  void lanes(Register<T> x, Register<T>& y) const {
    auto [r, sine_sign, cosine_sign] = near_integer(x);
    y = negated_by(cosine ? cosine_sign : sine_sign, of_rest(r));
  }
};

// From the coefficients of one polynomial.
template <class T, bool cosine, const auto& coefficients> Register<T> of_coefficients(Register<T> r) {
  return polynomial_sinpi<cosine>(r, coefficients);
}
template <class T, bool cosine, const auto& coefficients>
using FromPolynomial = SinpiOrCospi<T, cosine, of_coefficients<T, cosine, coefficients>>;

// Largest error found: 0.62 ulp for sSinpi at 0x1.ffe97ep-2.
template <bool cosine> using FloatHA = SinpiOrCospi<float, cosine, sinpi_via_double<cosine>>;

// It also serves for enhanced performance. Largest error found: 2.5 ulp for sSinpi at 0x1.002ec8p-1.
constexpr float float_coefficients[] = {0x1.3ep-4f, -0x1.32535ap-1f, 0x1.4668f2p+1f, -0x1.4abbc4p+2f, pi<float>};
template <bool cosine> using FloatLA = FromPolynomial<float, cosine, float_coefficients>;

// sin(pi r) = 3r - 4r^3 + r (1 - 4r^2) p(r^2), to which 2r comes last.
// Largest error found: 0.92 ulp at 0x1.3f5f021d3063p-11.
inline D4 accurate_sinpi(D4 r) {
  D4 p = polynomial(r * r, -0x1.9bbc10847e5fbp-23, 0x1.6c36992204019p-18, -0x1.e3423701010dep-14, 0x1.db7a43ef40de2p-10,
                    -0x1.490a4b733e92fp-6, 0x1.288a7a8a88cb9p-3, -0x1.33e31eceb2105p-1, 0x1.21fb54442d184p-3);
  D4 twice = r + r, minus_twice = -2 * r;                                 // a product keeps a NaN's sign
  D4 q = fma(minus_twice, twice, fma(minus_twice, twice, all(1.0)) * p);  // (1 - 4r^2) p - 4r^2
  return twice + fma(r, q, r);
}
using DoubleSinHA = SinpiOrCospi<double, false, accurate_sinpi>;

// cos(pi r) = u (1 + v) with s = 4r^2, u = 1 - s and v = s q(s), each in two parts.
// Largest error found: 0.94 ulp at -0x1.dffaea1815e7ep+2.
inline D4 accurate_cospi(D4 r) {
  constexpr double q_rest = 0x1.4e8b079d82907p-57;  // of its constant term
  auto [s, s_rest] = two_product(r + r, r + r);
  D4 q = polynomial(s, 0x1.1f9520d0e58d8p-41, -0x1.1e560d3f812bep-34, 0x1.b267f6f753722p-28, -0x1.f309e72a791e2p-22,
                    0x1.9f05cafefd80ep-16, -0x1.d4fcd83114201p-11, 0x1.472be12243485p-6, -0x1.de9e64df22ef3p-3);
  D4 u = 1 - s, u_rest = 1 - u - s - s_rest;
  auto [v, lost] = two_product(s, q);
  D4 v_rest = fma(q, s_rest, s * q_rest) + lost;
  return u + fma(u, v, fma(v, u_rest, fma(v_rest, u_rest + u, u_rest)));
}
using DoubleCosHA = SinpiOrCospi<double, true, accurate_cospi>;

// Largest error found: 2.53 ulp for dCospi at 0x1.60cb6a43755c9p-22.
template <bool cosine> using DoubleLA = FromPolynomial<double, cosine, sinpi_coefficients>;

// Largest relative error found: 5.2e-11 for dSinpi at -0x1.31eef5330c369p+6.
constexpr double ep_coefficients[] = {-0x1.cc9e2457440bap-8, 0x1.501422dfc7159p-4,  -0x1.32d12f805be4p-1,
                                      0x1.466bc06d54f0bp+1,  -0x1.4abbce51d46ffp+2, pi<double>};
template <bool cosine> using DoubleEP = FromPolynomial<double, cosine, ep_coefficients>;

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
PUX_UNARY(dSinpi, L9HAynn, DoubleSinHA)
PUX_UNARY(dSinpi, L9EPnnn, DoubleEP<false>)
PUX_RECORD(d, Sinpi, L9LAynn, L9HAynn, L9EPnnn, 3.056, 9.309, 2.668)
PUX_UNARY(dCospi, L9LAynn, DoubleLA<true>)
PUX_UNARY(dCospi, L9HAynn, DoubleCosHA)
PUX_UNARY(dCospi, L9EPnnn, DoubleEP<true>)
PUX_RECORD(d, Cospi, L9LAynn, L9HAynn, L9EPnnn, 3.304, 8.852, 2.678)
