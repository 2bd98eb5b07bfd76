// erfcinv x and the inverse of the normal distribution function, -sqrt(2) erfcinv(2x), in both precisions. Between the
// poles of erfcinv, 0 and 2, it's (1 - x) erfcinv(y)/(1 - y), where y is the distance to the next one.
#include <cmath>
#include <initializer_list>

#include "vector_math/kernels/inverse_error/inverse_error.h"
#include "vector_math/kernels/logarithmic/logarithmic.h"
#include "vector_math/scalar.h"

namespace {

double polynomial(double x, std::initializer_list<double> coefficients) {
  double p = 0;
  for (double c : coefficients) p = std::fma(p, x, c);
  return p;
}

// The middle of the sixteenth of an octave where x > 0 lies.
double middle(double x) { return std::bit_cast<double>((std::bit_cast<u64>(x) >> 48 << 48) | (u64(1) << 47)); }

constexpr double sqrt2 = 0x1.6a09e667f3bcdp+0, sqrt2_rest = -0x1.bdd3413b26456p-54;

// The result for a tiny argument y of erfcinv. In float it's a rational function of sqrt(-ln y). Logarithm and root are
// those of a number close by and a short series, whose errors show in the last bits of some results.
template <bool normal> float tail(float y) {
  auto [m, exponent] = decompose(double(y));
  double near = middle(m), r = (m - near) / near;
  double curve =
      polynomial(r, {-0x1.55b1e471daaddp-3, 0x1.99f951aac2647p-3, -0x1.fffff815eef03p-3, 0x1.555551dbfc1ddp-2, -0.5});
  double log = -(std::fma(ln2, exponent, ln_sixteenths[int(16 * near) - 16]) + std::fma(r * curve, r, r));

  near = middle(log), r = (log - near) / near;
  double root = sqrt(all(near))[0] * polynomial(r, {0x1.c07909e448b69p-6, -0x1.4036cad71ed67p-5, 0x1.fffff941190dp-5,
                                                    -0x1.fffffe05c4ffbp-4, 0.5, 1});
  double above =
      polynomial(root, {0x1.00030858a3e1fp+0, 0x1.8e4d27c5ea7c2p+4, 0x1.fc271651a35cdp+6, 0x1.48acb938984efp+7,
                        0x1.73b9fa8902aacp+6, 0x1.6587c5f919f2cp+5, -0x1.4a4387d25dbbap-1});
  double below = polynomial(root, {1, 0x1.8e6f1de947e93p+4, 0x1.02df4ff643849p+7, 0x1.91bc57a32a049p+7,
                                   0x1.85a49e4b657d3p+7, 0x1.d1e6a5778b0d8p+6, 0x1.6f5a7fffc17fbp+5});
  return float(above * root * (normal ? -sqrt2 : 1) / below);
}

// In double a table has it for -ln y, whose rest counts too.
template <bool normal> double tail(double y) {
  auto [m, exponent] = decompose(y);
  if (m * 0.7 >= 1) {  // so that m is next to 1
    m /= 2;
    ++exponent;
  }
  double part = -rare_ln(m), whole = -exponent * ln2_head, sum = whole + part;
  double lost = ((whole - sum) + part) - exponent * ln2_rest, log = sum + lost, log_rest = lost - (log - sum);
  auto curve = accurate_curve(erfcinv_tail, place<double, 4>(all(log)));
  double z = curve.head[0], rest = curve.rest[0] + log_rest / (2 * z);
  if (!normal) return z + rest;
  double product = z * -sqrt2;
  return product - (std::fma(z, sqrt2, product) + (z * sqrt2_rest + rest * sqrt2));
}

template <class T, bool normal> struct Inverse : Unary<T> {
  using V = Register<T>;
  using M = Mask<T>;
  using Curves = ::Curves<T, normal>;
  static constexpr const char* names[] = {"vsErfcInv", "vdErfcInv", "vsCdfNormInv", "vdCdfNormInv"};
  static constexpr const char* name = names[2 * normal + (sizeof(T) == 8)];
  static constexpr T least = T(sizeof(T) == 8 ? 0x1.00001p-53 : 0x1.000002p-24), end = normal ? 1 : 2;
  static constexpr T last = end - end * std::numeric_limits<T>::epsilon() / 2;

  static V argument(V x) { return normal ? x + x : x; }  // of erfcinv
  static V distance(V x) {
    V y = argument(x);
    return M(y) < M(all(T(1))) ? y : 2 - y;
  }
  static V factor(V x) { return normal ? argument(x) - 1 : 1 - x; }
  static V factor_rest(V x, V head) { return normal ? argument(x) - (head + 1) : (1 - head) - x; }
  static M rare_lanes(V x) { return outside(x, least, last) | M(x); }  // nor is a negative x done

  int rare(T x, T& y) const {
    if (std::isnan(x)) return y = x * x, PUX_STATUS_OK;
    if (x > 0 && x < end) return y = tail<normal>(normal ? x + x : x), PUX_STATUS_OK;
    if (x == 0 || x == end) return y = (normal ? x + x - 1 : 1 - x) / 0, PUX_STATUS_SINGULARITY;
    return y = raise_invalid<T>(), PUX_STATUS_DOMAIN;
  }
};
template <class T> using ErfcInv = Inverse<T, false>;
template <class T> using CdfNormInv = Inverse<T, true>;

// Largest errors found: 0.501 ulp in float, 0.503 in double.
template <class F> struct InverseHA : F {
  using typename F::V, typename F::M, typename F::Curves;

  M lanes(V x, V& y) const {
    constexpr bool wide = sizeof(typename F::A) == 8;
    constexpr int spare = wide ? 27 : 0, factor_spare = wide ? 27 : 12;  // they make the heads' product exact
    auto [head, rest] = accurate_curve<spare>(Curves::ha, place(Curves::ha, F::distance(x)));
    V factor = F::factor(x), factor_head = cut<factor_spare>(factor), factor_rest = F::factor_rest(x, factor_head);
    y = fma(head, factor_head, fma(factor, rest, head * factor_rest));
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
