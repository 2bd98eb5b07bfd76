// The hyperbolic sine and cosine, alone and together.
#include "vector_math/service/extended/exponential.h"

using namespace extended;

namespace {

// The functions together switch series where the cosine does.
constexpr NearZero sinh_near_zero(int two, int four) {
  return {two,
          four,
          0x1.555555555aaaaaaap-3L,
          {0x1.555555555554e666p-3L, 0x1.111111d41d420e5cp-7L},
          {0x1.5555555555555556p-3L, 0x1.111111111111b93p-7L, 0x1.a01a019e4342328cp-13L, 0x1.71e05454478f9276p-19L}};
}
// The second takes the limits -18 and -11 of cosh_near_zero. The coefficients are the same in
// both.
constexpr NearZero sinh_alone = sinh_near_zero(-17, -10), sinh_with_cosh = sinh_near_zero(-18, -11);
constexpr NearZero cosh_near_zero = {
    -18,
    -11,
    0x1.0000000001aaaaaap-1L,
    {0x1.ffffffffffffe7bcp-2L, 0x1.555555aaaaaab2dcp-5L},
    {0x1.fffffffffffffff6p-2L, 0x1.55555555555a371cp-5L, 0x1.6c16c167c6e8c37p-10L, 0x1.a01d9e4f17b1c06ap-16L}};

// For 2^-5 <= |x| < 1/2: x + x^3 (1/6 + ...) and 1 + x^2/2 + x^4 (1/24 + ...), 1/6 and 1/24 as a short head and the
// first coefficient of the rest.
constexpr float sixth = 0x1.5554p-3f, twenty_fourth = 0x1.5554p-5f;
// The first entry is what the short head lacks: 0x1.5554p-3 + 0x1.5555...p-19 = 1/6. The later
// ones continue with 1/120 and so on.
constexpr long double sinh_series[] = {0x1.55555555555554c8p-19L, 0x1.1111111111111112p-7L,  0x1.a01a01a01a01993cp-13L,
                                       0x1.71de3a556c855cf2p-19L, 0x1.ae64567f18cc7a7cp-26L, 0x1.612461b6b4a25158p-33L,
                                       0x1.ae7dfc79472f22bap-41L, 0x1.970696db49480d72p-49L};
constexpr long double cosh_series[] = {0x1.5555555555567f5cp-21L, 0x1.6c16c16c16c1685ap-10L, 0x1.a01a01a01a0eea1ap-16L,
                                       0x1.27e4fb776d3fad4cp-22L, 0x1.1eed8f4cc95ef01ap-29L, 0x1.93964d9203858574p-37L,
                                       0x1.b04d22a3610e15bp-45L};

template <class Order> long double sinh_from_series(long double x) {
  const Split v = split_at<15>(x);
  // y_rest is the part of x^2 that v.head * v.head misses. It enters rest times sixth, while the
  // large product sixth * v.head^2 is made of short factors and stays exact.
  const long double y = x * x, y_rest = square(v).rest;
  const long double rest = Order::sum(y, y * y, sinh_series) + sixth * y_rest;
  return times_one_plus(v, sixth * (v.head * v.head), rest);
}

template <class Order> long double cosh_from_series(long double x) {
  const Split v = split_at<15>(x);
  const long double y = x * x, y_head = v.head * v.head, y_rest = square(v).rest;
  const long double rest = Order::sum(y, y * y, cosh_series) + twenty_fourth * y_rest;
  // With y = y_head + y_rest, y^2 = y_head^2 + y_rest (y_head + y). The first part is in term. The
  // second is split here: rest * y brings y_rest * y, and the middle product brings y_rest *
  // y_head.
  const long double small = (rest * y + (twenty_fourth * y_head) * y_rest) + y_rest / 2;
  // x^2/2 is at least 2^-11 here, so a head of 15 bits can be added to 1 without rounding. What
  // the head leaves of y_head / 2 + term goes into the small sum.
  const long double term = (twenty_fourth * y_head) * y_head, head = rounded<15>(y_head / 2 + term);
  return (1 + head) + (small + ((y_head / 2 - head) + term));
}

struct SinhCosh {
  long double sinh, cosh;
};

// For 1/2 <= a < 26.17, from e^a/2 and e^-a/2.
SinhCosh from_exponentials(long double a) {
  const auto reduced = reduce(a);
  const auto& r = reduced.r;
  // e^r - 1 is r.head + odd + even. For e^-r the odd part and r.head change sign and the even part
  // stays, so one evaluation of the series serves both powers.
  const long double z = r.whole * r.whole, odd = odd_terms(r.whole, z) + r.rest, even = even_terms(z);
  auto half_power = [&](const double(&row)[2], long double head, long double more, int k) {
    // head * row[0] is smaller than row[0], so error recovers what the addition rounds off. The k
    // - 1 in the scale is the division by 2.
    const long double high = row[0] + head * row[0], error = (row[0] - high) + head * row[0];
    const long double low = (row[1] + error) + ((row[0] + row[1]) * more + head * row[1]);
    return CompensatedSum{high * power2(k - 1), low * power2(k - 1)};
  };
  const CompensatedSum plus = half_power(reduced.row(), r.head, even + odd, reduced.k());
  const CompensatedSum minus = half_power(reduced.inverse_row(), -r.head, even - odd, -reduced.k());

  const long double difference = plus.high - minus.high, sum = plus.high + minus.high;
  // The larger term is plus.high, so subtracting from it first recovers the rounding error of the
  // main operation. At a = 0.5 the halves are 0.824 and 0.303, which gives sinh 0.521 and cosh
  // 1.128.
  return {difference + ((plus.low - minus.low) + ((plus.high - difference) - minus.high)),
          sum + ((plus.low + minus.low) + ((plus.high - sum) + minus.high))};
}

// From 26.17 on both are e^a/2 to the last bit.
constexpr long double one_exponential_from = 0x1.a2a8p+4L;
// About 11357.2, which is 16385 ln 2: the halving lets a go ln 2 beyond the logarithm of the
// largest long double.
constexpr long double largest = 0x1.62e9bb80635d81d2p+13L;  // whose results are finite
long double half_exponential(long double a) {
  const auto reduced = reduce(a);
  const auto& r = reduced.r;
  const long double z = r.whole * r.whole;
  const CompensatedSum y = power(reduced.row(), r.head, (r.rest + odd_terms(r.whole, z)) + even_terms(z));
  // Close to the upper limit a / ln 2 is about 16385, and 2^16384 is no long double. The factor
  // 2^(k-1) is therefore applied as 2^(k-33) and then 2^32, so that just the final product comes
  // near the limit.
  return ((y.high + y.low) * power2(reduced.k() - 33)) * 0x1p32L;
}

// The product 2^20000 is beyond the range of long double. opaque hides the operand from the
// compiler, so the multiplication is done at run time.
long double overflow() { return opaque(0x1p10000L) * 0x1p10000L; }

}  // namespace

[[gnu::flatten]] long double qor_pux_kernel_sinhl_scalar(long double x) {
  if (exponent(x) < -5) return odd(x, sinh_alone);
  if (exponent(x) < -1) return sinh_from_series<TwoChains>(x);
  // Infinities and NaNs must leave before the exponential ranges. The two tests above can't catch
  // them, since their exponent is the largest.
  if (exponent(x) == not_finite) return x;
  const long double a = magnitude(x);
  return sign(x) * (a < one_exponential_from ? from_exponentials(a).sinh
                    : a <= largest           ? half_exponential(a)
                                             : overflow());
}

[[gnu::flatten]] long double qor_pux_kernel_coshl_scalar(long double x) {
  // The addition still yields 1 in round to nearest, but it is inexact unless x is zero.
  if (exponent(x) < negligible) return 1 + magnitude(x);
  if (exponent(x) < -5) return 1 + cosh_near_zero.terms(x);
  if (exponent(x) < -1) return cosh_from_series<TwoChains>(x);
  // The sign turns minus infinity into plus infinity, and a NaN remains a NaN.
  if (exponent(x) == not_finite) return x * sign(x);
  const long double a = magnitude(x);
  return a < one_exponential_from ? from_exponentials(a).cosh : a <= largest ? half_exponential(a) : __builtin_infl();
}

[[gnu::flatten]] void qor_pux_kernel_sinhcoshl_scalar(long double x, long double* s, long double* c) {
  const long double a = magnitude(x);
  if (exponent(x) < -5) {
    *s = odd<Horner>(x, sinh_with_cosh);
    *c = 1 + (exponent(x) < negligible ? a : cosh_near_zero.terms<Horner>(x));
  } else if (exponent(x) < -1) {
    *s = sinh_from_series<Horner>(x);
    *c = cosh_from_series<Horner>(x);
  } else if (exponent(x) == not_finite) {
    *s = x;
    *c = x * sign(x);
  } else if (a < one_exponential_from) {
    const auto [sinh, cosh] = from_exponentials(a);
    *s = sinh * sign(x);
    *c = cosh;
  } else {
    // In this range e^-a no longer counts, so one value serves both results. Just the sinh gets
    // the sign of x.
    const long double y = a <= largest ? half_exponential(a) : overflow();
    *s = y * sign(x);
    *c = y;
  }
}
