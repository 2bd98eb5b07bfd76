// sin x and cos x together, in double precision.
#pragma once
#include "vector_math/kernels/trigonometric/dsine.h"

inline namespace trigonometric {

struct DSinCos : TwoResults<double> {
  static constexpr char name[] = "vdSinCos";
  int rare(double x, double& sine, double& cosine) const {
    if (!std::isfinite(x)) {
      without_angle(x, sine);
      return without_angle(x, cosine);
    }
    SineCosine both = sincos_scalar(x);
    sine = both.sine;
    cosine = both.cosine;
    return PUX_STATUS_OK;
  }

 protected:
  // The results for x from the steps of |x|.
  static void from_table(const Angle<D4>& angle, D4 x, D4& sine, D4& cosine) {
    sine = times_sign(sine_near<Order::both>(angle, 0), x);
    cosine = sine_near<Order::both>(angle, 1);
  }

  // By so many parts of pi, and sin r = r + r^3 p(r^2) from p's coefficients.
  template <int parts> static L4 from_polynomial(D4 x, D4& sine, D4& cosine, const auto& coefficients) {
    auto sine_of = [&](D4 r) { return fma(r * r * polynomial(r * r, coefficients), r, r); };

    // |x| = n pi + r, and sin |x| = (-1)^n sin r.
    auto [half_turns, n] = nearest_integer(abs(x), inverse_pi<double>);
    D4 r = minus_multiple_of_pi<parts>(abs(x), n);
    sine = negated_by(sign_if_odd(half_turns) ^ sign_bit(x), sine_of(r));

    // c = +-pi/2 - r on the side of r, and cos x = +-(-1)^n sin c. Two parts of pi tell the side.
    D4 side = minus_multiple_of_pi<2>(abs(x), n);
    D4 c = minus_multiple_of_pi<parts>(-abs(x), -(n + with_sign(all(0.5), side)));
    cosine = x == 0 ? all(1.0) : negated_by(sign_if_odd(half_turns) ^ sign_bit(side), sine_of(c));
    return ~(abs(x) <= 0x1p+23);
  }
};

// High and low accuracy do large angles alike.
struct DSinCosWithLargeAngles : DSinCos {
  static constexpr bool has_slow_lanes = true;
  L4 slow_lanes(D4 x, D4& sine, D4& cosine) const {
    from_table(reduce_large(abs(x)), x, sine, cosine);
    return infinite_or_nan(x);
  }
};

// Largest error found: 0.51 ulp at 0x1.90656cb2a9cf2p+25.
struct DSinCosHA : DSinCosWithLargeAngles {
  L4 lanes(D4 x, D4& sine, D4& cosine) const {
    from_table(reduce_small(abs(x)), x, sine, cosine);
    return ~(abs(x) <= small_angle_limit);
  }
};

// Largest error found: 3.44 ulp at -0x1.e4958fb346e38p-4.
struct DSinCosLA : DSinCosWithLargeAngles {
  static constexpr double coefficients[] = {-0x1.9f0d60811aac8p-41, 0x1.60e6857a2f22p-33,   -0x1.ae63546002231p-26,
                                            0x1.71de38030feap-19,   -0x1.a01a019a5b86dp-13, 0x1.111111110a4a6p-7,
                                            -0x1.55555555554a7p-3};
  L4 lanes(D4 x, D4& sine, D4& cosine) const { return from_polynomial<3>(x, sine, cosine, coefficients); }
};

// Largest relative error found: 6.9e-9 at -0x1.2bd5a8e8f88a3p+3.
struct DSinCosEP : DSinCos {
  L4 lanes(D4 x, D4& sine, D4& cosine) const { return from_polynomial<2>(x, sine, cosine, sine_coefficients_ep); }
};

}  // namespace trigonometric
