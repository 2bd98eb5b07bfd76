// The arc tangent, of a number and of a quotient.
#include <algorithm>

#include "vector_math/service/extended/extended.h"

using namespace extended;

namespace {

constexpr NearZero near_zero = {
    -18,
    -12,
    -0x1.5555555545555556p-2L,
    {-0x1.555555555554b956p-2L, 0x1.999997750752b25cp-3L},
    {-0x1.555555555555552p-2L, 0x1.99999999993751c6p-3L, -0x1.249248f92b0dd0e6p-3L, 0x1.c70a43b3b2644758p-4L}};

// atan q = q + q series(q^2) for |q| < 1/128.
long double series(long double z) { return TwoChains::sum(z, z * z, near_zero.c4); }

constexpr long double three_quarters_pi = 0x1.2d97c7f3321d235p+1L;
constexpr auto& angles = qor_pux_core_atanl_table_128;  // row i has the tangent i/128, up to pi/4
// Past row 128 the table goes on around the half circle: for j up to 128, row 256 - j holds pi/2 -
// atan(j/128), row 256 + j holds pi/2 + atan(j/128) and row 512 - j holds pi - atan(j/128).
constexpr int row_of_half_pi = 256, row_of_pi = 512;

// 1/(head + rest) to about twice the working precision.
template <int bits> Split reciprocal(long double head, long double rest) {
  const Split r = split<bits>(1 / (head + rest));
  return {r.whole, r.head, reciprocal_rest(head, rest, r)};
}

// atan a = atan b + atan((a - b)/(1 + a b)) with b = j/128, for 2^-7 <= a < 2^11. From 1 on, b is close to 1/a.
long double from_table(long double a) {
  const Split v = split<16>(a);
  const long double steps = rounded<0>(128 * (a < 1 ? a : 1 / a)), b = steps / 128;
  int i = int(steps);
  long double n, n_rest, divisor, divisor_rest;
  if (a < 1) {
    n = leading<16>(a - b);
    n_rest = (a - b) - n;
    divisor = 1 + b * v.head;
    divisor_rest = b * v.rest;
  } else {
    // Here atan a = pi/2 - atan b + atan((a b - 1)/(a + b)). For a = 3, steps is 43, the row 213,
    // n = 129/128 - 1 = 1/128 and the quotient 1/427. For a above 256, steps is 0, which leaves
    // row 256 and the quotient -1/a.
    i = row_of_half_pi - i;
    n = v.head * b - 1;
    n_rest = v.rest * b;
    divisor = leading<16>(v.head + b);
    divisor_rest = (b - (divisor - v.head)) + v.rest;
  }
  const Split r = reciprocal<16>(divisor, divisor_rest);
  const long double q = n * r.head, q_rest = n_rest * r.whole + r.rest * n, whole = q + q_rest;
  const long double low = q_rest + whole * series(whole * whole);
  const long double sum = leading<32>(q + angles[i][0]);
  // The innermost difference recovers what rounding the sum dropped. The small parts are added to
  // each other first, so that they lose little before they meet the sum.
  return sum + ((low + angles[i][1]) + ((angles[i][0] - sum) + q));
}

// The angle of (x, y) for numbers that are neither 0 nor far apart: angles[base], plus or minus atan(small/large).
long double angle(long double small, long double large, int gap, int base, int direction) {
  if (gap > 12) {
    const long double u = small / large, p = series(u * u);
    // Beside pi/2 or pi the error of a rounded quotient hardly counts. With base 0 the quotient is
    // itself the leading part of the result, so it is formed in two parts below; direction is 1
    // there and can be left out.
    if (base != 0) return (direction * (u + p * u) + angles[base][1]) + angles[base][0];
    const Split s = split<32>(small), l = split<32>(large), r = reciprocal<32>(l.head, l.rest);
    return r.head * s.head + ((r.rest * s.whole + s.rest * r.head) + p * u);
  }
  const long double steps = rounded<0>((128 * small) / large), b = steps / 128;
  const Split s = split<16>(small), l = split<16>(large);
  const long double n = s.head - b * l.head, n_rest = s.rest - l.rest * b;
  const Split r = reciprocal<16>(l.head + s.head * b, s.rest * b + l.rest);
  const long double q = n * r.head, q_rest = r.rest * (n + n_rest) + n_rest * r.head, whole = q + q_rest;
  const long double low = q_rest + whole * series((q_rest * whole + q * q_rest) + q * q);

  // For y = 2 and x = -1 the base is 256, the direction 1 and steps 64: row 320, with n = 0.
  const auto& [head, rest] = angles[base + direction * int(steps)];
  const long double signed_q = direction * q, sum = head + signed_q;
  return sum + ((rest + direction * low) + ((head - sum) + signed_q));
}

// The same for any numbers but NaNs, by their magnitudes.
long double upper_angle(long double y, long double x, bool left) {
  // This has to come before the test for x == 0: when both are zero, the sign of x chooses between
  // 0 and pi.
  if (y == 0 || (infinite(x) && !infinite(y))) return left ? inexact(2 * half_pi) : 0;
  if (infinite(x)) return inexact(left ? three_quarters_pi : half_pi / 2);
  if (x == 0 || infinite(y)) return inexact(half_pi);

  const int smaller = std::min(exponent(x), exponent(y)), larger = std::max(exponent(x), exponent(y));
  // A power of two keeps the quotient, and it moves both numbers away from the ends of the range
  // before they are multiplied and inverted. Subnormals become normal, so that their exponents
  // give a true gap.
  const long double scale = larger < -8191 ? 0x1p8192L : smaller >= 8192 ? 0x1p-8192L : 1;
  x *= scale;
  y *= scale;
  // Equal numbers count as steep: steps is then 128, and row 256 - 128 gives pi/4, or row 256 +
  // 128 gives 3 pi/4 on the left.
  const bool steep = !(x > y);
  const long double small = steep ? x : y, large = steep ? y : x;
  const int gap = exponent(large) - exponent(small);
  if (gap > -negligible) return steep ? inexact(half_pi) : left ? inexact(2 * half_pi) : y / x;
  return angle(small, large, gap, steep ? row_of_half_pi : left ? row_of_pi : 0, steep == left ? 1 : -1);
}

}  // namespace

[[gnu::flatten]] long double qor_pux_kernel_atanl_scalar(long double x) {
  // A NaN has to leave first, since its large exponent would otherwise lead to pi/2.
  if (not_a_number(x)) return x;
  if (exponent(x) < -7) return odd(x, near_zero);
  const long double a = magnitude(x);
  if (exponent(x) < 11) return sign(x) * from_table(a);
  if (exponent(x) >= 65) return sign(x) * inexact(half_pi);
  // From 2^11 to 2^65, atan a = pi/2 + atan(-1/a), and two terms after u are enough for so small a
  // u.
  const long double u = -1 / a;
  const long double p = u + (near_zero.c2[1] * u * u + near_zero.c2[0]) * (u * u) * u;
  return sign(x) * ((p + angles[row_of_half_pi][1]) + angles[row_of_half_pi][0]);
}

[[gnu::flatten]] long double qor_pux_kernel_atan2l_scalar(long double y, long double x) {
  if (not_a_number(x) || not_a_number(y)) return y * x;
  return sign(y) * upper_angle(magnitude(y), magnitude(x), negative(x));
}
