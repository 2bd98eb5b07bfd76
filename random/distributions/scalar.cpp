// Functions of single numbers, for the steps that distributions take one by one.
#include <bit>

#include "random/distributions/frame.h"
#include "scalar_ln_tables.h"

// Adding it rounds to a whole number, up or down as the rounding mode says.
static constexpr double units = 0x1.8p52;

double __kivdFloor(double x) {
  const double size = std::abs(x);
  if (size < 1) return x < 0 ? -1 : x == 0 ? x : 0;
  if (size < 0x1p51) {
    const double whole = (x + units) - units;
    return x < whole ? whole - 1 : whole;
  }
  const bool has_half = size < 0x1p52 && std::bit_cast<u64>(x) & 1;
  return has_half ? x - 0.5 : x + 0;
}

double __kivdSqrt(double x) { return _mm_cvtsd_f64(_mm_sqrt_sd(_mm_setzero_pd(), _mm_set_sd(x))); }

// x = 2^n m, and m is next to 1 + j/64: ln x = n ln 2 - ln B + ln(B m), with B near the inverse of that point and B m
// near 1.
double __kivdLn(double x) {
  int n = -1023;
  if (x < 0x1p-1022) {
    if (x == 0) return ln_zero<double>;
    x *= 0x1p52;
    n -= 52;
  }
  constexpr u64 significand = 0x000FFFFFFFFFFFFF, upper_half = 0x7FFFFFFFFFE00000;
  const u64 word = std::bit_cast<u64>(x), m_word = (word & significand) | std::bit_cast<u64>(1.0);
  n += int(word >> 52);
  const double m = std::bit_cast<double>(m_word), m_head = std::bit_cast<double>(m_word & upper_half);
  const int j = std::bit_cast<u64>(m + (0x1p42 - 2033.0 / 2048)) >> 4 & 0x7F;

  const double B = inverse_table[j];
  const double head = m_head * B - 1, tail = (m - m_head) * B, r = tail + head;  // head is exact
  const double r2 = r * r, r5 = r2 * r2 * r;
  const double upper = ((0x1.24998090dc555p-3 * r - 0x1.555c54dd57d75p-3) * r + 0x1.9999998867a53p-3) * r5;
  const double lower = ((-0x1.fffffff201e13p-3 * r + 0x1.55555555555a7p-2) * r - 0x1.000000000001cp-1) * r2;

  const double(&ln_2)[2] = ln_table[64];
  double sum = (ln_table[j][0] + head) + n * ln_2[0], rest = ln_table[j][1] + n * ln_2[1];
  const bool near_1 = 64 * n + j == 0;  // the sum is just the head
  (near_1 ? sum : rest) += tail;
  return ((upper + lower) + rest) + sum;
}

float __kivsLn(float x) { return float(__kivdLn(x)); }
