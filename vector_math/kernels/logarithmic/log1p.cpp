// ln(1 + x) in both precisions. What is lost when the sum is rounded joins the small rest that its reduction leaves.
#include "vector_math/exports.h"
#include "vector_math/kernels/logarithmic/logarithmic.h"

namespace {

// What the vector paths serve: up to `common` the sum's scale is a normal number.
template <class T> struct Numbers;
template <> struct Numbers<float> {
  static constexpr char name[] = "vsLog1p";
  static constexpr float common = 0x1p+118f;
};
template <> struct Numbers<double> {
  static constexpr char name[] = "vdLog1p";
  static constexpr double common = 0x1.ffffffffffp+1012;
};

// ln x for the large arguments that the vector paths leave.
double rare_log1p(double x) { return rare_ln(x); }
float rare_log1p(float x) {
  constexpr float ln2_head = 0x1.62e4p-1f, ln2_rest = 0x1.7f7d1cp-20f;
  auto [exponent, m, m_rest, reciprocal, row] = scalar_reduced<10, 7>(x);
  auto [log_head, log_rest] = log1pf_rare[row];
  float octaves = exponent * ln2_head, head = octaves + log_head;
  float rest = (exponent * ln2_rest + log_rest) + (log_head - (head - octaves));

  float a = std::fma(m, reciprocal, -1.0f), b = reciprocal * m_rest, r = a + b, p = 0;
  for (float c : {-0x1.000b4p-3f, 0x1.249c02p-3f, -0x1.555556p-3f, 0x1.99999ap-3f, -0.25f, 0x1.555556p-2f, -0.5f})
    p = std::fma(p, r, c);
  float sum = rest + b, total = (head + a) + sum;
  return total + ((r * (r * p) + (b - (sum - rest))) + (sum - (total - (head + a))));
}

template <class T> struct Log1p : Unary<T> {
  static constexpr auto& name = Numbers<T>::name;
  static constexpr T least = -1 + std::numeric_limits<T>::epsilon() / 2;
  static Mask<T> rare_lanes(Register<T> x) { return (x < least) | ~(x <= Numbers<T>::common); }
  int rare(T x, T& y) const {
    return rare_log(x + 1, y, [](T sum) { return rare_log1p(sum); });
  }
};

// The factor is R by a power of two, and (1 + x) factor = 1 + r + factor * rest. If the sum is cut, r is exact.
template <class T, class Row> struct ReducedSum {
  Register<T> sum, factor, rest;
  Reduced<T, Row> by;
};
template <class T, bool cut> [[gnu::always_inline]] inline auto reduced_sum(Register<T> x) {
  Register<T> sum = x + 1, head = cut ? short_sum<T>(x) : sum;
  auto by = reduced<T(1), OfSum<T>::unit>(head);
  return ReducedSum<T, decltype(by.row)>{sum, scaled_reciprocal<T>(by.R, sum), lost_by(head, x), by};
}

// Largest errors found: 0.62 ulp in float, 0.74 in double.
template <class T> struct Log1pHA : Log1p<T> {
  using V = Register<T>;
  using F = OfSum<T>;

  Mask<T> lanes(V x, V& y) const {
    auto [sum, factor, rest, by] = reduced_sum<T, true>(x);
    V off = factor * rest, r = by.r + off, r_lost = off - (r - by.r);
    auto [log_head, log_rest] = rows(F::logs, {by.row, F::first});
    V exponent = biased_exponent(sum), head = fma(exponent, all(F::ln2_head), log_head);
    V total = r + head, lost = r - (total - head), small = fma(exponent, all(F::ln2_rest), log_rest);
    if constexpr (sizeof(T) == 4)
      small = (small + lost) + fma(r * r, F::curve(r), r_lost);
    else
      small = lost + fma(r * r, F::curve(r), r_lost + small);
    y = with_sign(total + small, x);
    return this->rare_lanes(x);
  }
};

// In float the others reduce the sum as ln does its argument.
template <auto& curve> struct FloatFast : Log1p<float> {
  I8 lanes(F8 x, F8& y) const {
    F8 sum = x + 1;
    auto [exponent, f] = centred(sum);
    F8 r = f + lost_by(sum, x) * centred_scale(sum);
    y = with_sign(fma(exponent, all(ln2_f), fma(r * curve(r), r, r)), x);
    return I8(U8(sum) + 0x1000000) < 0x1800000;  // not positive, or from 2^127 on
  }
};
F8 curve_ep(F8 f) { return ln_curve_ep(f); }
using FloatLA = FloatFast<ln_curve_la>;  // largest error found: 2.0 ulp
using FloatEP = FloatFast<curve_ep>;     // largest relative error: 1.4e-4

// Largest error found: 2.2 ulp.
struct DoubleLA : Log1p<double> {
  L4 lanes(D4 x, D4& y) const {
    auto [sum, factor, rest, by] = reduced_sum<double, true>(x);
    D4 r = fma(factor, rest, by.r), log = fma(r * r, ln_curve(r), r) + pick(ln_centred, {by.row, 512});
    y = with_sign(centred_exponent(sum, by.R) * ln2 + log, x);
    return rare_lanes(x);
  }
};

// Largest relative error: 3.3e-10.
struct DoubleEP : Log1p<double> {
  L4 lanes(D4 x, D4& y) const {
    auto [sum, factor, rest, by] = reduced_sum<double, false>(x);
    D4 r = fma(factor, rest, by.r);
    D4 log = centred_exponent(sum, by.R) * ln2 + (r + pick(ln_centred, {by.row, 512}));
    y = with_sign(fma(r * r, ln_curve_ep(r), log), x);
    return rare_lanes(x);
  }
};

}  // namespace

PUX_UNARY(sLog1p, L9LAynn, FloatLA)
PUX_UNARY(sLog1p, L9HAynn, Log1pHA<float>)
PUX_UNARY(sLog1p, L9EPnnn, FloatEP)
PUX_RECORD(s, Log1p, L9LAynn, L9HAynn, L9EPnnn, 2.084, 4.33, 1.723)

PUX_UNARY(dLog1p, L9LAynn, DoubleLA)
PUX_UNARY(dLog1p, L9HAynn, Log1pHA<double>)
PUX_UNARY(dLog1p, L9EPnnn, DoubleEP)
PUX_RECORD(d, Log1p, L9LAynn, L9HAynn, L9EPnnn, 3.5, 4.5, 3.0)
