// The tangent.
#include "extended_tables.h"
#include "vector_math/service/extended/reduction.h"

using namespace extended;

namespace {

// Computes tan x. After special values and |x| < 2^-10, reduce takes the nearest multiple of pi/2
// off |x|, and the remainder r is made positive, its sign kept for the end. After an even multiple
// the result is tan r, after an odd one -cot r. If r is below pi/64 a series gives it directly.
// Otherwise r is a table point j pi/64 plus a remainder, and an addition formula joins the two.
constexpr NearZero near_zero = {
    -19,
    -12,
    0x1.5555555556666888p-2L,
    {0x1.5555555555554e6cp-2L, 0x1.1111117f98d6ba34p-3L},
    {0x1.5555555555555556p-2L, 0x1.1111111111111112p-3L, 0x1.ba1ba1ba1b46f5aap-5L, 0x1.664f5aa9c95c82bap-6L}};

// tan r = r + r P(r^2) and 1/r - cot r = r C(r^2) for |r| < pi/64.
constexpr long double p[] = {0x1.5555555555555556p-2L, 0x1.1111111111111378p-3L, 0x1.ba1ba1ba1aebd04ep-5L,
                             0x1.664f488c94b7db0ap-6L, 0x1.226df7f28a070186p-7L, 0x1.d8359bf46ef903eep-9L};
constexpr long double c[] = {0x1.5555555555555556p-2L,  0x1.6c16c16c16c16c18p-6L,  0x1.1566abc01155fac6p-9L,
                             0x1.bbd779337f552468p-13L, 0x1.66a8ee053de8e126p-16L, 0x1.22b6d9d5bd83c6eap-19L};

Split p_of(Split r) {
  const long double z = r.whole * r.whole;
  return split<16>(TwoChains::sum(z, z * z, p));
}

long double tangent_of(Split r) {
  const Split q = p_of(r);
  return times_one_plus(r, q.head, q.rest);
}

long double minus_cotangent_of(Split r) {
  const long double z = square(r).whole, w = z * z;
  // The terms with even and odd index are summed separately in powers of w = r^4, the odd ones
  // getting the missing factor z.
  const long double v = r.whole * chain<0, 2>(w, c) + r.whole * (z * chain<1, 2>(w, c));
  const Split y = split<16>(1 / r.whole);
  // 1/r is above 20 here and dominates, so its short head is subtracted last, after the small
  // parts have been joined.
  return (v - reciprocal_rest(r.head, r.rest, y)) - y.head;
}

// With t = tan r, a = j pi/64 and s = tan a + cot a: tan(a + r) = tan a + s t / (cot a - t),
long double tangent_of(int j, Split r) {
  const Split q = p_of(r);
  // high + low is tan r = r + r q. It is then cut again into a 16-bit head and a rest, so that
  // products with the head stay short.
  const long double high = r.head + q.head * r.head, low = (q.rest * r.whole + q.head * r.rest) + r.rest;
  const long double head = leading<16>(high + low), rest = (high - head) + low;
  const auto& s = tangent_plus_cotangent[j];
  const long double numerator = s[0] * head, numerator_rest = (head + rest) * s[1] + s[0] * rest;

  const long double divisor = cotangent[j][0] - head, divisor_rest = cotangent[j][1] - rest;
  const Split y = split<16>(1 / (divisor_rest + divisor));
  const long double y_rest = reciprocal_rest(divisor, divisor_rest, y);
  const long double quotient = numerator * y.head;
  const long double quotient_rest = y_rest * (numerator + numerator_rest) + numerator_rest * y.head;
  // sum - tangent[j][0] is the part of the quotient that arrived in sum, and error is the part
  // that was rounded off.
  const long double sum = quotient + tangent[j][0], error = quotient - (sum - tangent[j][0]);
  return sum + (error + (quotient_rest + tangent[j][1]));
}

// and -cot(a + r) = s t / (tan a + t) - cot a.
long double minus_cotangent_of(int j, Split r) {
  const long double z = square(r).whole, w = z * z;
  // This rest holds tan r without r.head, so r.head + rest takes the place of t below.
  const long double rest = r.rest + (r.whole * (z * chain<0, 2>(w, p)) + r.whole * (w * chain<1, 2>(w, p)));
  const auto& s = tangent_plus_cotangent[j];
  const long double product = s[0] * r.head, product_rest = (r.head + rest) * s[1] + s[0] * rest;
  // A numerator of 15 bits times y.head of 15 bits is exact. What it loses goes into
  // numerator_rest.
  const long double numerator = rounded<15>(product + product_rest);
  const long double numerator_rest = product_rest + (product - numerator);

  const long double divisor = r.head + tangent[j][0], divisor_rest = rest + tangent[j][1];
  const Split y = split_at<15>(1 / (divisor_rest + divisor));
  const long double y_rest = reciprocal_rest(divisor, divisor_rest, y);
  const long double quotient_rest = y_rest * (numerator + numerator_rest) + numerator_rest * y.head;
  return (y.head * numerator - cotangent[j][0]) + (quotient_rest - cotangent[j][1]);
}

}  // namespace

[[gnu::flatten]] long double qor_pux_kernel_tanl_scalar(long double x) {
  if (exponent(x) == not_finite) return invalid(x);
  if (exponent(x) < -10) return odd(x, near_zero);

  auto [octants, r] = reduce<16>(magnitude(x));
  const double r_sign = signs[r.whole < 0];
  // With r positive, j can't be negative and the tables need to cover just the angles up to pi/4.
  r = {r.whole * r_sign, r.head * r_sign, r.rest * r_sign};
  const bool odd_quadrant = (octants + 1) & 2;

  // The conversion truncates, so the remainder isn't negative apart from rounding. For x = 2.5, r
  // is 0.6416 after the change of sign, r * 64 / pi = 13.07 and j = 13, which leaves 0.0035.
  const int j = int(r.whole * (64 * inverse_pi<long double>));
  long double y;
  if (j == 0) {
    y = odd_quadrant ? minus_cotangent_of(r) : tangent_of(r);
  } else {
    // pi/64 is pi/4 divided by 16. Its head has few enough bits that the product with j is exact.
    // whole must be computed again after both parts have changed.
    r.head -= j * (quarter_pi_head / 16);
    r.rest -= j * (quarter_pi_rest / 16);
    r.whole = r.head + r.rest;
    y = odd_quadrant ? minus_cotangent_of(j, r) : tangent_of(j, r);
  }
  return y * (sign(x) * r_sign);
}
