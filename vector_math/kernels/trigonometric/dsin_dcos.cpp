// sin x and cos x in double precision.
#include "vector_math/kernels/trigonometric/dsine.h"

namespace {

template <bool cosine> struct Wave : Unary<double> {
  static constexpr const char* name = cosine ? "vdCos" : "vdSin";
  int rare(double x, double& y) const {
    if (!std::isfinite(x)) return without_angle(x, y);
    SineCosine both = sincos_scalar(x);
    return y = cosine ? both.cosine : both.sine, PUX_STATUS_OK;
  }
};

// From an angle of |x|.
template <bool cosine> inline D4 accurate(const Angle<D4>& angle, D4 x) {
  if constexpr (cosine) return sine_near<Order::alone>(angle, 1);
  return D4(L4(sine_near<Order::alone>(angle, 0)) ^ sign_bit(x));
}
template <bool cosine> struct Accurate : Wave<cosine> {
  static constexpr bool has_slow_lanes = true;
  L4 slow_lanes(D4 x, D4& y) const {
    y = accurate<cosine>(reduced(abs(x)), x);
    return beyond(x, std::numeric_limits<double>::max());
  }
};

// Largest error found: 0.51 ulp.
template <bool cosine> struct WaveHA : Accurate<cosine> {
  static constexpr int together = 2;  // more would spill the table's rows
  L4 lanes(D4 x, D4& y) const {
    y = accurate<cosine>(near_steps(abs(x)), x);
    return ~(abs(x) <= few_steps);
  }
};

// |x| = r - n pi, with n half an odd number for the cosine. Either function is then sin r, up to the sign.
template <bool cosine, int parts, class Curve> inline L4 quick(D4 x, D4& y, Curve curve) {
  D4 a = abs(x), ahead = cosine ? 0x1.921fb54442d18p+0 - a : a;
  D4 half_turns = fma(ahead, all(0x1.45f306dc9c883p-2), all(to_integer)), n = to_integer - half_turns;
  if constexpr (cosine) {
    D4 r = plus_pi<parts>(-a, n + 0.5), square = r * r;
    y = a <= 0x1p-53 ? all(1.0) : D4(L4(fma(curve(square), square * r, r)) ^ odd(half_turns));
    return ~(a <= 0x1.000003243f6a9p+23);
  } else {
    D4 r = plus_pi<parts>(a, n), square = r * r;
    y = D4(L4(fma(square * curve(square), r, r)) ^ odd(half_turns) ^ sign_bit(x));
    return ~(a <= 0x1p+24);
  }
}

// Largest error found: 3.3 ulp.
struct SinLA : Accurate<false> {
  L4 lanes(D4 x, D4& y) const {
    return quick<false, 3>(x, y, [](D4 square) {
      return polynomial(square, -0x1.9f1517e9f65fp-41, 0x1.60e6bee01d83ep-33, -0x1.ae6355aaa4a53p-26,
                        0x1.71de3806add1ap-19, -0x1.a01a019a659ddp-13, 0x1.111111110a573p-7, -0x1.55555555554a8p-3);
    });
  }
};
struct CosLA : Accurate<true> {
  L4 lanes(D4 x, D4& y) const {
    return quick<true, 3>(x, y, [](D4 square) {
      return polynomial(square, -0x1.9f0d60811aac8p-41, 0x1.60e6857a2f22p-33, -0x1.ae63546002231p-26,
                        0x1.71de38030feap-19, -0x1.a01a019a5b87bp-13, 0x1.111111110a4a8p-7, -0x1.55555555554a7p-3);
    });
  }
};

// Largest relative error: 6.9e-9.
template <bool cosine> struct WaveEP : Wave<cosine> {
  L4 lanes(D4 x, D4& y) const { return quick<cosine, 2>(x, y, sine_curve_ep); }
};

}  // namespace

PUX_UNARY(dSin, L9LAynn, SinLA)
PUX_UNARY(dSin, L9HAynn, WaveHA<false>)
PUX_UNARY(dSin, L9EPnnn, WaveEP<false>)
PUX_RECORD(d, Sin, L9LAynn, L9HAynn, L9EPnnn, 3.5, 5.5, 2.5)
PUX_UNARY(dCos, L9LAynn, CosLA)
PUX_UNARY(dCos, L9HAynn, WaveHA<true>)
PUX_UNARY(dCos, L9EPnnn, WaveEP<true>)
PUX_RECORD(d, Cos, L9LAynn, L9HAynn, L9EPnnn, 3.5, 5.5, 2.5)
