// erfcinv x and the inverse of the normal distribution function, -sqrt(2) erfcinv(2x), in both precisions. Between the
// poles of erfcinv, 0 and 2, it's (1 - x) g(y), where y is the distance to the next one.
//
// Largest errors found, for EP relative ones:
//   sErfcInv    LA: 3.08 ulp at 0x1.0004c8p-1
//   sErfcInv    HA: 0.502 ulp at 0x1.02bb54p-1
//   sErfcInv    EP: 6.7e-5 at 0x1.0ffffcp-1
//   dErfcInv    LA: 2.79 ulp at 0x1.0000042c3bf6bp-2
//   dErfcInv    HA: 0.509 ulp at 0x1.85fbe26f512fcp-58
//   dErfcInv    EP: 7.3e-9 at 0x1.0da358f1767dap-1
//   sCdfNormInv LA: 2.90 ulp at 0x1.af683p-6
//   sCdfNormInv HA: 0.502 ulp at 0x1.0107bcp-5
//   sCdfNormInv EP: 6.7e-5 at 0x1.07f2c4p-2
//   dCdfNormInv LA: 2.73 ulp at 0x1.c08b4fe9b2ff8p-6
//   dCdfNormInv HA: 0.508 ulp at 0x1.06d84a92c89ecp-740
//   dCdfNormInv EP: 7.3e-9 at 0x1.0da35e11ad8c4p-2
#include <cmath>
#include <limits>

#include "vector_math/constants.h"
#include "vector_math/kernels/inverse_error/inverse_error.h"
#include "vector_math/kernels/logarithmic/scalar_logarithm.h"
#include "vector_math/rare.h"
#include "vector_math/two_part.h"

namespace {

constexpr Pair<double> sqrt2 = {0x1.6a09e667f3bcdp+0, -0x1.bdd3413b26456p-54};

// The middle of the sixteenth of an octave in which x lies.
D4 middle_of_sixteenth(D4 x) {
  constexpr int bits_within = Format<double>::fraction_bits - sixteenths.bits;
  return D4(L4(without_last_bits<bits_within>(x)) | i64(1) << (bits_within - 1));
}

// The results for tiny arguments y = 2^exponent m of erfcinv, in double precision for both types. For floats they are a
// rational function of w = sqrt(-ln y). Logarithm and root are those of a number close by and a short series, whose
// errors show in the last bits of some results.
template <bool normal> D4 float_tail(D4 m, D4 exponent) {
  // -ln y = -(exponent ln 2 + ln middle + ln(1 + r)) for m = middle (1 + r)
  D4 middle = middle_of_sixteenth(m), r = (m - middle) / middle;
  D4 p = polynomial(r, -0x1.55b1e471daaddp-3, 0x1.99f951aac2647p-3, -0x1.fffff815eef03p-3, 0x1.555551dbfc1ddp-2, -0.5);
  D4 ln_middle = pick(ln_of_middles, interval_of<sixteenths>(m));
  D4 log = -(fma(all(ln2<double>), exponent, ln_middle) + fma(r * p, r, r));

  // w = sqrt(middle) sqrt(1 + r) for -ln y = middle (1 + r)
  middle = middle_of_sixteenth(log);
  r = (log - middle) / middle;
  D4 w = sqrt(middle) * polynomial(r, 0x1.c07909e448b69p-6, -0x1.4036cad71ed67p-5, 0x1.fffff941190dp-5,
                                   -0x1.fffffe05c4ffbp-4, 0.5, 1.0);

  D4 numerator = polynomial(w, 0x1.00030858a3e1fp+0, 0x1.8e4d27c5ea7c2p+4, 0x1.fc271651a35cdp+6, 0x1.48acb938984efp+7,
                            0x1.73b9fa8902aacp+6, 0x1.6587c5f919f2cp+5, -0x1.4a4387d25dbbap-1);
  D4 denominator = polynomial(w, 1.0, 0x1.8e6f1de947e93p+4, 0x1.02df4ff643849p+7, 0x1.91bc57a32a049p+7,
                              0x1.85a49e4b657d3p+7, 0x1.d1e6a5778b0d8p+6, 0x1.6f5a7fffc17fbp+5);
  return numerator * w * (normal ? -sqrt2.head : 1) / denominator;
}

// For doubles a table has z = erfcinv y as a function of -ln y, whose rest counts too.
template <bool normal> D4 double_tail(D4 m, D4 exponent) {
  // -ln y = -exponent ln 2 - ln m, for an m next to 1
  L4 upper = m * 0.7 >= 1;
  m = upper ? m / 2 : m;
  exponent = upper ? exponent + 1 : exponent;
  D4 ln_m = Lanes<double>::gather([&](int k) { return rare_ln(m[k]); });
  auto [sum, sum_rest] = fast_two_sum(-exponent * table_ln2<double>.head, -ln_m);
  auto [log, log_rest] = fast_two_sum(sum, sum_rest - exponent * table_ln2<double>.rest);

  // z^2 is nearly -ln y, so z's slope is 1/(2z).
  auto [z, rest] =
      accurate_g(erfcinv_tail, {interval_of<tail_intervals>(log), distance_from_middle<ha_fit<double>>(log)});
  D4 z_rest = rest + log_rest / (2 * z);
  if (!normal) return z + z_rest;

  auto [product, product_rest] = two_product(z, all(sqrt2.head));
  return -(product + (product_rest + (z * sqrt2.rest + z_rest * sqrt2.head)));
}

template <class T, bool normal> struct Inverse : Unary<T> {
  using V = Register<T>;
  using M = Mask<T>;
  using Tables = ::Tables<T, normal>;
  static constexpr const char* names[2][2] = {{"vsErfcInv", "vdErfcInv"}, {"vsCdfNormInv", "vdCdfNormInv"}};
  static constexpr const char* name = names[normal][sizeof(T) == 8];

  // The tables serve from about where 1 - x is no longer 1 to the last number before the upper pole.
  static constexpr T upper_pole = normal ? 1 : 2;
  static constexpr T first = T(sizeof(T) == 8 ? 0x1.00001p-53 : 0x1.000002p-24);
  static constexpr T last = upper_pole - upper_pole * std::numeric_limits<T>::epsilon() / 2;

  template <class U> static U erfcinv_argument(U x) { return normal ? x + x : x; }
  template <class U> static U factor(U x) { return normal ? erfcinv_argument(x) - 1 : 1 - x; }
  static V factor_rest(V x, V head) { return normal ? erfcinv_argument(x) - (head + 1) : (1 - head) - x; }
  static V distance(V x) {
    V y = erfcinv_argument(x);
    return M(y) < M(all(T(1))) ? y : 2 - y;  // patterns are compared, which raises no flag for a NaN
  }
  static M rare_lanes(V x) { return not_between(x, first, last); }

  static constexpr auto tail = sizeof(T) == 4 ? float_tail<normal> : double_tail<normal>;

  // Probabilities below `first`. Subnormal ones stay rare.
  static constexpr bool has_slow_lanes = true;
  M slow_lanes(V x, V& y) const {
    M rare = not_between(x, std::numeric_limits<T>::min(), first);
    if (!bits(~rare)) return rare;
    auto of_normal = [](D4 y) { return tail(significand(y), biased_exponent(y) - Format<double>::max_exponent); };
    y = via_double(of_normal, erfcinv_argument(rare ? all(first) : x));
    return rare;
  }
  int rare(T x, T& y) const {
    if (std::isnan(x)) {
      y = x * x;
      return PUX_STATUS_OK;
    }
    if (x > 0 && x < upper_pole) {
      auto [m, exponent] = decompose(double(erfcinv_argument(x)));
      y = T(tail(all(m), all(double(exponent)))[0]);
      return PUX_STATUS_OK;
    }
    if (x == 0 || x == upper_pole) {
      y = std::copysign(raise_divide_by_zero<T>(), factor(x));
      return PUX_STATUS_SINGULARITY;
    }
    y = raise_invalid<T>();
    return PUX_STATUS_DOMAIN;
  }
};
template <class T> using ErfcInv = Inverse<T, false>;
template <class T> using CdfNormInv = Inverse<T, true>;

template <class F> struct InverseHA : F {
  using typename F::V, typename F::M, typename F::Tables;
  using T = typename F::A;

  // Without these bits the factor's head is so short that its rest is exact, and in double so is the heads' product.
  static constexpr int factor_spare_bits = sizeof(T) == 8 ? 27 : 12, g_spare_bits = sizeof(T) == 8 ? 27 : 0;

  M lanes(V x, V& y) const {
    auto [g, g_rest] = accurate_g<g_spare_bits>(Tables::ha, place<ha_fit<T>>(F::distance(x)));
    V factor = F::factor(x), factor_head = without_last_bits<factor_spare_bits>(factor);
    // g factor_head + (g_rest factor + g factor_rest)
    y = fma(g, factor_head, fma(factor, g_rest, g * F::factor_rest(x, factor_head)));
    return F::rare_lanes(x);
  }
};

}  // namespace

PUX_UNARY(sErfcInv, L9LAynn, InverseLA<ErfcInv<float>>)
PUX_UNARY(sErfcInv, L9HAynn, InverseHA<ErfcInv<float>>)
PUX_UNARY(sErfcInv, L9EPnnn, InverseEP<ErfcInv<float>>)
PUX_RECORD(s, ErfcInv, L9LAynn, L9HAynn, L9EPnnn, 2.6, 3.6, 1.6)

PUX_UNARY(dErfcInv, L9LAynn, InverseLA<ErfcInv<double>>)
PUX_UNARY(dErfcInv, L9HAynn, InverseHA<ErfcInv<double>>)
PUX_UNARY(dErfcInv, L9EPnnn, InverseEP<ErfcInv<double>>)
PUX_RECORD(d, ErfcInv, L9LAynn, L9HAynn, L9EPnnn, 13.2, 18.7, 5.5)

PUX_UNARY(sCdfNormInv, L9LAynn, InverseLA<CdfNormInv<float>>)
PUX_UNARY(sCdfNormInv, L9HAynn, InverseHA<CdfNormInv<float>>)
PUX_UNARY(sCdfNormInv, L9EPnnn, InverseEP<CdfNormInv<float>>)
PUX_RECORD(s, CdfNormInv, L9LAynn, L9HAynn, L9EPnnn, 2.7, 3.7, 1.7)

PUX_UNARY(dCdfNormInv, L9LAynn, InverseLA<CdfNormInv<double>>)
PUX_UNARY(dCdfNormInv, L9HAynn, InverseHA<CdfNormInv<double>>)
PUX_UNARY(dCdfNormInv, L9EPnnn, InverseEP<CdfNormInv<double>>)
PUX_RECORD(d, CdfNormInv, L9LAynn, L9HAynn, L9EPnnn, 13.3, 18.8, 5.6)
