// The reduction of any angle by multiples of pi/4.
#include "extended_tables.h"
#include "vector_math/service/extended/reduction.h"

using namespace extended;

static long double clear_low_bits(long double x, int bits) {
  return encoded(significand(x) >> bits << bits, sign_exponent(x));
}

// r[0] gets 52 bits, so that a double holds it.
static void store(double* r, long double head, long double rest) {
  r[0] = double(leading<52>(head + rest));
  r[1] = double((head - r[0]) + rest);
}

// From 2^30 on, after Payne and Hanek: x is multiplied by just those bits of 4/pi that matter for the product modulo 8.
static int reduce_large(long double x, int offset, double* r) {
  const long double scaled = x * 0x1p-217L, xh = clear_low_bits(scaled, 32), xl = scaled - xh;
  const int i = (exponent(x) - 34) / 31, remainder = (exponent(x) - 34) % 31;
  const long double* t = four_over_pi + i;

  CompensatedSum sum = {0, 0};
  if (remainder >= 17) {  // the first products still hold a multiple of 8, in the top 40 bits of their sum
    const long double a = t[0] * xl, b = t[1] * xh, both = a + b, error = (a - both) + b;
    sum = {both - clear_low_bits(both + error, 24), error};
    ++t;
  }
  sum.add(t[0] * xl);
  sum.add(t[1] * xh);

  const i64 whole = i64(((sum.high + sum.low) + t[1] * xl) + t[2] * xh);
  const int count = int(u32(whole) + u32(offset));
  sum.high -= whole;
  const long double renormalised = sum.low + sum.high;
  sum = {renormalised, (sum.high - renormalised) + sum.low};
  if (count & 1) sum.high -= 1;

  sum.add(t[1] * xl);
  for (int k = 2; k < 4; ++k) {
    sum.add(t[k] * xh);
    sum.add(t[k] * xl);
  }
  sum.add(t[4] * xh);
  sum.add(t[5] * xh + t[4] * xl);
  sum.add(t[6] * xh + t[5] * xl);
  const long double last = t[7] * xh + t[6] * xl;

  const long double fraction = sum.high + last, head = leading<32>(fraction);
  const long double rest = ((sum.high - head) + last) + sum.low;
  store(r, head * quarter_pi_head, (head + rest) * quarter_pi_rest + rest * quarter_pi_head);
  return count;
}

[[gnu::flatten]] int qor_pux_kernel_reduce_pi04l(long double x, int offset, double* r) {
  if (exponent(x) >= 30) return reduce_large(x, offset, r);

  const u32 octants = u32(x * four_over_pi_rounded), count = octants + u32(offset);
  const auto [high, low] = subtract_multiple(x, octants + (count & 1));
  store(r, high, low);
  return int(count);
}
