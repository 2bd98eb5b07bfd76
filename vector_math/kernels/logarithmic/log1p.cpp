// ln(1 + x) in both precisions. What is lost when the sum is rounded joins the small rest that its reduction leaves.
#include <cfloat>

#include "vector_math/exports.h"
#include "vector_math/kernels/logarithmic/scalar_logarithm.h"

namespace {

// ln x for the large arguments that the vector paths leave.
double rare_ln_of_sum(double x) { return rare_ln(x); }
float rare_ln_of_sum(float x) {
  // head + rest = exponent ln 2 - ln reciprocal
  auto [exponent, m_head, m_rest, reciprocal, row] = scalar_reduced<10, 7>(x);
  auto [log_head, log_rest] = log1pf_rare[row];
  auto [head, head_lost] = fast_two_sum(exponent * short_ln2.head, log_head);
  float rest = (exponent * short_ln2.rest + log_rest) + head_lost;

  // m reciprocal = 1 + r, and ln(1 + r) = r + r^2 p(r).
  float r_head = fma(m_head, reciprocal, -1.0f), r_rest = reciprocal * m_rest, r = r_head + r_rest;
  float p =
      polynomial(r, -0x1.000b4p-3f, 0x1.249c02p-3f, -0x1.555556p-3f, 0x1.99999ap-3f, -0.25f, 0x1.555556p-2f, -0.5f);
  auto [small, small_lost] = fast_two_sum(rest, r_rest);
  auto [sum, sum_lost] = fast_two_sum(head + r_head, small);
  return sum + ((r * (r * p) + small_lost) + sum_lost);
}

template <class T> struct Log1p : Unary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsLog1p" : "vdLog1p";
  static constexpr std::array<Plateau<T>, 1> plateaus = {{{next_larger(T(-1)), -std::numeric_limits<T>::infinity()}}};
  static constexpr T least = -1 + std::numeric_limits<T>::epsilon() / 2;
  // Up to here, scaled_reciprocal() multiplies by a normal number.
  static constexpr T largest = T(sizeof(T) == 4 ? 0x1p+118 : 0x1.ffffffffffp+1012);

  static Mask<T> rare_lanes(Register<T> x) { return (x < least) | ~(x <= largest); }
  int rare(T x, T& y) const {
    return any_logarithm(x + 1, y, [](T sum) { return rare_ln_of_sum(sum); });
  }
};

// With the sum 1 + x = head + rest, and a reciprocal that is R times a power of two, (1 + x) reciprocal is
// 1 + r + rest reciprocal. If the head is cut short, r is exact.
template <class T, class Row> struct SumReduction {
  Register<T> sum, reciprocal, rest;
  LogReduction<T, Row> of_head;
};
enum Head { rounded_head, short_head };
template <class T, Head kind> [[gnu::always_inline]] inline auto reduced_sum(Register<T> x) {
  Register<T> sum = x + 1, head = kind == short_head ? short_sum<T>(x) : sum;
  auto of_head = reduced<T(1), Log1pConstants<T>::unit>(head);
  return SumReduction<T, decltype(of_head.row)>{sum, scaled_reciprocal<T>(of_head.R, sum), sum_error(head, x), of_head};
}

// Largest errors found: 0.63 ulp at 0x1.001566p-9 in float, 0.75 ulp at -0x1.fedbb7acf844p-11 in double.
template <class T> struct Log1pHA : Log1p<T> {
  using V = Register<T>;
  using C = Log1pConstants<T>;

  Mask<T> lanes(V x, V& y) const {
    auto [sum, reciprocal, rest, of_head] = reduced_sum<T, short_head>(x);
    auto [r, r_lost] = fast_two_sum(of_head.r, reciprocal * rest);
    // ln(1 + x) = (exponent ln 2 + ln(1/R)) + r + r^2 series(r), where the head of the first sum is exact.
    auto [log_head, log_rest] = rows(C::logs, {of_head.row, C::first_row});
    V exponent = biased_exponent(sum);
    auto [head, lost] = fast_two_sum(fma(exponent, all(table_ln2<T>.head), log_head), r);
    V small = fma(exponent, all(table_ln2<T>.rest), log_rest);
    if constexpr (sizeof(T) == 4)
      small = (small + lost) + fma(r * r, C::series(r), r_lost);
    else
      small = lost + fma(r * r, C::series(r), r_lost + small);
    y = with_sign(head + small, x);
    return this->rare_lanes(x);
  }
};

// In float the others have no table: 1 + x = 2^exponent (1 + r).
template <F8 series(F8 f)> struct FloatWithoutTable : Log1p<float> {
  I8 lanes(F8 x, F8& y) const {
    F8 sum = x + 1;
    auto [exponent, f] = centred(sum);
    F8 r = f + sum_error(sum, x) * centred_scale(sum);
    y = with_sign(fma(exponent, all(ln2<float>), fma(r * series(r), r, r)), x);
    // Rare are sums that aren't positive, and those from 2^127 on, which turn negative two binades up.
    return I8(U8(sum) + 2 * pattern(FLT_MIN)) < i32(3 * pattern(FLT_MIN));
  }
};
using FloatLA = FloatWithoutTable<ln_series_la>;  // largest error found: 1.96 ulp at 0x1.559efep-2
using FloatEP = FloatWithoutTable<ln_series_ep>;  // largest relative error found: 1.5e-4 at 0x1.555556p-2

// exponent ln 2 + (r + r^2 series(r) + ln(1/R)). Largest error found: 2.59 ulp at 0x1.fffe119273cp-12.
struct DoubleLA : Log1p<double> {
  L4 lanes(D4 x, D4& y) const {
    auto [sum, reciprocal, rest, of_head] = reduced_sum<double, short_head>(x);
    D4 r = fma(reciprocal, rest, of_head.r);
    D4 of_significand = fma(r * r, ln_series(r), r) + pick(ln_centred, {of_head.row, first_ln_row});
    y = with_sign(centred_exponent(sum, of_head.R) * ln2<double> + of_significand, x);
    return rare_lanes(x);
  }
};

// (exponent ln 2 + r + ln(1/R)) + r^2 series(r). Largest relative error found: 3.4e-10 at -0x1.2001fffe1caedp-10.
struct DoubleEP : Log1p<double> {
  L4 lanes(D4 x, D4& y) const {
    auto [sum, reciprocal, rest, of_head] = reduced_sum<double, rounded_head>(x);
    D4 r = fma(reciprocal, rest, of_head.r);
    D4 linear = centred_exponent(sum, of_head.R) * ln2<double> + (r + pick(ln_centred, {of_head.row, first_ln_row}));
    y = with_sign(fma(r * r, ln_series_ep(r), linear), x);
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
