// erfinv x in both precisions: x g(y), where y = 1 - |x| is the distance to the pole.
//
// Largest errors found, for EP relative ones:
//   sErfInv LA: 3.19 ulp at 0x1.fff672p-2
//   sErfInv HA: 0.502 ulp at 0x1.c4a0f8p-2
//   sErfInv EP: 6.7e-5 at 0x1.e0000ap-2
//   dErfInv LA: 2.25 ulp at -0x1.7fffffc02a503p-1
//   dErfInv HA: 0.504 ulp at 0x1.fbfffdfd74275p-2
//   dErfInv EP: 7.3e-9 at -0x1.e4b94fa78b2e3p-2
#include <bit>
#include <cmath>
#include <limits>

#include "vector_math/kernels/inverse_error/inverse_error.h"

namespace {

// x sqrt(pi)/2, which erfinv x is near 0.
float near_zero(float x) {
  constexpr double half_root_pi = 0x1.c5bf891b4ef6bp-1;
  return float(double(x) * half_root_pi);
}

double near_zero(double x) {
  constexpr Pair<double> half_root_pi = {0x1.c5cp-1, -0x1.db92c4255618fp-19};
  constexpr double scale = 0x1p256;  // all is so much larger at first, lest rests underflow
  constexpr double least_normal = scale * std::numeric_limits<double>::min();
  auto short_head = [](double v) { return v * 0x1.800000001p+36 - v * 0x1.8p+36; };  // its products are exact

  double scaled = x * scale, head = short_head(scaled);
  double product = head * half_root_pi.head;
  double rest = (scaled - head) * half_root_pi.head + scaled * half_root_pi.rest;
  if (double result = product + rest; std::abs(result) >= least_normal) return result / scale;

  // A subnormal result is rounded by adding the least normal number. Its bits are then the fraction of that sum, even
  // if the processor flushes such numbers.
  double offset = std::copysign(least_normal, x), sum_head = short_head((product + rest) + offset);
  double sum = sum_head + (rest + (product - (sum_head - offset)));
  return std::bit_cast<double>(pattern(sum) & (Format<double>::sign_mask | Format<double>::fraction_mask));
}

template <class T> struct ErfInv : Unary<T> {
  using V = Register<T>;
  using M = Mask<T>;
  using Tables = ::Tables<T, false>;
  static constexpr const char* name = sizeof(T) == 8 ? "vdErfInv" : "vsErfInv";

  // The tables serve from about where y is no longer 1 to the last number before the pole.
  static constexpr T first = T(sizeof(T) == 8 ? 0x1.00001p-53 : 0x1p-24);
  static constexpr T last = 1 - std::numeric_limits<T>::epsilon() / 2;

  static V distance(V x) { return 1 - abs(x); }
  static V factor(V x) { return x; }
  static M rare_lanes(V x) { return outside(x, first, last); }

  int rare(T x, T& y) const {
    if (std::isnan(x)) {
      y = x + x;
      return PUX_STATUS_OK;
    }
    if (std::abs(x) < 1) {
      y = near_zero(x);
      return PUX_STATUS_OK;
    }
    if (std::abs(x) == 1) {
      y = std::copysign(raise_divide_by_zero<T>(), x);
      return PUX_STATUS_SINGULARITY;
    }
    y = sizeof(T) == 8 ? std::numeric_limits<T>::quiet_NaN() : raise_invalid<T>();
    return PUX_STATUS_DOMAIN;
  }
};

template <class T> struct ErfInvHA : ErfInv<T> {
  using typename ErfInv<T>::V, typename ErfInv<T>::M, typename ErfInv<T>::Tables;

  M lanes(V x, V& result) const {
    // What the rounding of y loses joins t, whose unit is the lower end of y's octave.
    V y = 1 - abs(x), y_rest = (1 - y) - abs(x);
    M octave = M(y) & M(all(std::numeric_limits<T>::infinity()));
    V inverse_octave = V(2 * M(all(T(1))) - octave);
    Place<V> at = place<ha_fit<T>>(y);
    at.t = fma(y_rest, inverse_octave, at.t);

    auto [g, g_rest] = accurate_g(Tables::ha, at);
    result = fma(x, g, x * g_rest);
    return this->rare_lanes(x);
  }
};

// This one does all arguments between the poles: the row of y = 1 holds g's limit.
struct DoubleEP : InverseEP<ErfInv<double>> {
  L4 lanes(D4 x, D4& y) const {
    InverseEP::lanes(x, y);
    return abs(x) >= 1;
  }
};

}  // namespace

PUX_UNARY(sErfInv, L9LAynn, InverseLA<ErfInv<float>>)
PUX_UNARY(sErfInv, L9HAynn, ErfInvHA<float>)
PUX_UNARY(sErfInv, L9EPnnn, InverseEP<ErfInv<float>>)
PUX_RECORD(s, ErfInv, L9LAynn, L9HAynn, L9EPnnn, 2.5, 3.5, 1.5)

PUX_UNARY(dErfInv, L9LAynn, InverseLA<ErfInv<double>>)
PUX_UNARY(dErfInv, L9HAynn, ErfInvHA<double>)
PUX_UNARY(dErfInv, L9EPnnn, DoubleEP)
PUX_RECORD(d, ErfInv, L9LAynn, L9HAynn, L9EPnnn, 13.116, 18.596, 5.398)
