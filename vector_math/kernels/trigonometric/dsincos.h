// sin x and cos x together, in double precision.
#pragma once
#include "vector_math/kernels/trigonometric/dsine.h"

inline namespace trigonometric {

struct DSinCos : TwoResults<double> {
  static constexpr char name[] = "vdSinCos";
  int rare(double x, double& sine, double& cosine) const {
    if (!std::isfinite(x)) return without_angle(x, sine), without_angle(x, cosine);
    SineCosine both = sincos_scalar(x);
    return sine = both.sine, cosine = both.cosine, PUX_STATUS_OK;
  }

  // From an angle of |x|.
  static void accurate(const Angle<D4>& angle, D4 x, D4& sine, D4& cosine) {
    sine = D4(L4(sine_near<Order::both>(angle, 0)) ^ sign_bit(x));
    cosine = sine_near<Order::both>(angle, 1);
  }

  // |x| = n pi + r, and sin x is sin r up to the sign. So is cos x for an r half a turn further on, towards zero.
  template <int parts, class Curve> static L4 quick(D4 x, D4& sine, D4& cosine, Curve curve) {
    D4 a = abs(x), half_turns = fma(a, all(0x1.45f306dc9c883p-2), all(to_integer)), n = half_turns - to_integer;
    D4 r = plus_pi<2>(a, -n);
    L4 side = sign_bit(r);
    D4 other = plus_pi<parts>(-a, n + D4(L4(all(0.5)) | side));
    if constexpr (parts == 3) r = fma(-n, all(pi_in_parts[2]), r);

    auto sine_of = [&](D4 r) { return L4(fma(r * r * curve(r * r), r, r)); };
    sine = D4(sine_of(r) ^ odd(half_turns) ^ sign_bit(x));
    cosine = x == 0 ? all(1.0) : D4(sine_of(other) ^ odd(half_turns) ^ side);
    return ~(a <= 0x1p+23);
  }
};

struct DSinCosAccurate : DSinCos {
  static constexpr bool has_slow_lanes = true;
  L4 slow_lanes(D4 x, D4& sine, D4& cosine) const {
    accurate(reduced(abs(x)), x, sine, cosine);
    return beyond(x, std::numeric_limits<double>::max());
  }
};

// Largest error found: 0.51 ulp.
struct DSinCosHA : DSinCosAccurate {
  L4 lanes(D4 x, D4& sine, D4& cosine) const {
    accurate(near_steps(abs(x)), x, sine, cosine);
    return ~(abs(x) <= few_steps);
  }
};

// Largest error found: 3.3 ulp.
struct DSinCosLA : DSinCosAccurate {
  L4 lanes(D4 x, D4& sine, D4& cosine) const {
    return quick<3>(x, sine, cosine, [](D4 square) {
      return polynomial(square, -0x1.9f0d60811aac8p-41, 0x1.60e6857a2f22p-33, -0x1.ae63546002231p-26,
                        0x1.71de38030feap-19, -0x1.a01a019a5b86dp-13, 0x1.111111110a4a6p-7, -0x1.55555555554a7p-3);
    });
  }
};

// Largest relative error: 6.9e-9.
struct DSinCosEP : DSinCos {
  L4 lanes(D4 x, D4& sine, D4& cosine) const { return quick<2>(x, sine, cosine, sine_curve_ep); }
};

}  // namespace trigonometric
