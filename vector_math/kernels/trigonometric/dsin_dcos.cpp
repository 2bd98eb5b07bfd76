// sin x and cos x in double precision.
#include "vector_math/kernels/trigonometric/dsine.h"

namespace {

template <bool cosine> struct SinOrCos : Unary<double> {
  static constexpr const char* name = cosine ? "vdCos" : "vdSin";
  int rare(double x, double& y) const {
    if (!std::isfinite(x)) return without_angle(x, y);
    SineCosine both = sincos_scalar(x);
    y = cosine ? both.cosine : both.sine;
    return PUX_STATUS_OK;
  }
};

// The result for x from the steps of |x|.
template <bool cosine> D4 from_table(const Angle<D4>& angle, D4 x) {
  return cosine ? sine_near<Order::alone>(angle, 1) : times_sign(sine_near<Order::alone>(angle, 0), x);
}

// High and low accuracy do large angles alike.
template <bool cosine> struct WithLargeAngles : SinOrCos<cosine> {
  static constexpr bool has_slow_lanes = true;
  L4 slow_lanes(D4 x, D4& y) const {
    y = from_table<cosine>(reduce_large(abs(x)), x);
    return infinite_or_nan(x);
  }
};

// Largest error found: 0.51 ulp for dCos at -0x1.04c2225d78fe5p+16.
template <bool cosine> struct HighAccuracy : WithLargeAngles<cosine> {
  static constexpr int together = 2;  // more would spill the table's rows
  L4 lanes(D4 x, D4& y) const {
    y = from_table<cosine>(reduce_small(abs(x)), x);
    return ~(abs(x) <= small_angle_limit);
  }
};

// The others reduce by so many parts of pi, and take sin r = r + r^3 p(r^2) from p's coefficients.

// |x| = n pi + r, and sin |x| = (-1)^n sin r.
template <int parts> L4 polynomial_sine(D4 x, D4& y, const auto& coefficients) {
  auto [half_turns, n] = nearest_integer(abs(x), inverse_pi<double>);
  D4 r = minus_multiple_of_pi<parts>(abs(x), n), square = r * r;
  y = negated_by(sign_if_odd(half_turns) ^ sign_bit(x), fma(square * polynomial(square, coefficients), r, r));
  return ~(abs(x) <= 0x1p+24);
}

// pi/2 - |x| = n pi + r, and cos x = (-1)^n sin r.
template <int parts> L4 polynomial_cosine(D4 x, D4& y, const auto& coefficients) {
  constexpr double limit = 0x1p+23 + pi<double> / 2;  // so that |pi/2 - |x|| is at most 2^23
  constexpr double tiny = 0x1p-53;                    // up to here the result is 1, which the polynomial would miss
  auto [half_turns, n] = nearest_integer(pi<double> / 2 - abs(x), inverse_pi<double>);
  D4 r = minus_multiple_of_pi<parts>(-abs(x), n - 0.5), square = r * r;
  D4 sine = fma(polynomial(square, coefficients), square * r, r);
  y = abs(x) <= tiny ? all(1.0) : negated_by(sign_if_odd(half_turns), sine);
  return ~(abs(x) <= limit);
}

// Largest error found: 3.42 ulp at 0x1.e0bca13ff5267p+14.
struct SinLA : WithLargeAngles<false> {
  static constexpr double coefficients[] = {-0x1.9f1517e9f65fp-41, 0x1.60e6bee01d83ep-33,  -0x1.ae6355aaa4a53p-26,
                                            0x1.71de3806add1ap-19, -0x1.a01a019a659ddp-13, 0x1.111111110a573p-7,
                                            -0x1.55555555554a8p-3};
  L4 lanes(D4 x, D4& y) const { return polynomial_sine<3>(x, y, coefficients); }
};

// Largest error found: 3.5 ulp at -0x1.5fdbb8ec42a6fp+16.
struct CosLA : WithLargeAngles<true> {
  static constexpr double coefficients[] = {-0x1.9f0d60811aac8p-41, 0x1.60e6857a2f22p-33,   -0x1.ae63546002231p-26,
                                            0x1.71de38030feap-19,   -0x1.a01a019a5b87bp-13, 0x1.111111110a4a8p-7,
                                            -0x1.55555555554a7p-3};
  L4 lanes(D4 x, D4& y) const { return polynomial_cosine<3>(x, y, coefficients); }
};

// Largest relative error found: 6.9e-9 for dSin at -0x1.840e986f32ab5p+0.
struct SinEP : SinOrCos<false> {
  L4 lanes(D4 x, D4& y) const { return polynomial_sine<2>(x, y, sine_coefficients_ep); }
};
struct CosEP : SinOrCos<true> {
  L4 lanes(D4 x, D4& y) const { return polynomial_cosine<2>(x, y, sine_coefficients_ep); }
};

}  // namespace

PUX_UNARY(dSin, L9LAynn, SinLA)
PUX_UNARY(dSin, L9HAynn, HighAccuracy<false>)
PUX_UNARY(dSin, L9EPnnn, SinEP)
PUX_RECORD(d, Sin, L9LAynn, L9HAynn, L9EPnnn, 3.5, 5.5, 2.5)
PUX_UNARY(dCos, L9LAynn, CosLA)
PUX_UNARY(dCos, L9HAynn, HighAccuracy<true>)
PUX_UNARY(dCos, L9EPnnn, CosEP)
PUX_RECORD(d, Cos, L9LAynn, L9HAynn, L9EPnnn, 3.5, 5.5, 2.5)
