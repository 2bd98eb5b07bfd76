// Functions of single numbers, for the steps that distributions take one by one.
#include <bit>
#include <limits>

#include "random/distributions/frame.h"
#include "scalar_ln_tables.h"

double __kivdFloor(double x) {
  constexpr double two_52h = 0x1.8p52;  // adding it rounds to a whole number, up or down as the rounding mode says
  const double size = std::abs(x);
  if (size < 1) return x < 0 ? -1 : x == 0 ? x : 0;
  if (size < 0x1p51) {
    const double whole = (x + two_52h) - two_52h;
    return x < whole ? whole - 1 : whole;
  }
  // From 2^51 to 2^52 the last bit is a half. Beyond, all are whole; the addition quiets a NaN.
  const bool has_half = size < 0x1p52 && std::bit_cast<u64>(x) & 1;
  return has_half ? x - 0.5 : x + 0;
}

double __kivdSqrt(double x) { return _mm_cvtsd_f64(_mm_sqrt_sd(_mm_setzero_pd(), _mm_set_sd(x))); }

// x = 2^n m, and m is next to 1 + j/64: ln x = n ln 2 - ln B + ln(1 + r), with B = B_Tbl[j] near the inverse of that
// point, and r = B m - 1.
double __kivdLn(double x) {
  constexpr int fraction_bits = 52, bias = 1023, last_point = 64;
  int n = -bias;
  if (x < std::numeric_limits<double>::min()) {
    if (x == 0) return ln_zero<double>;
    x *= 0x1p52;
    n -= 52;
  }
  constexpr u64 emask = (u64(1) << fraction_bits) - 1;
  constexpr u64 hi_mask = 0x7FFFFFFFFFE00000;  // 32 significant bits, whose product with B is exact
  const u64 word = std::bit_cast<u64>(x), m_word = (word & emask) | std::bit_cast<u64>(1.0);
  n += int(word >> fraction_bits);
  const double m = std::bit_cast<double>(m_word), m_head = std::bit_cast<double>(m_word & hi_mask);

  // j = round(1024 (m - 1) + 7.5) / 16. Adding 2^42 leaves that integer in the last bits.
  constexpr double Magic = 0x1p42 - 1 + 7.5 / 1024;
  const int j = std::bit_cast<u64>(m + Magic) / 16 % (2 * last_point);

  const double B = B_Tbl[j];
  const double head = m_head * B - 1, tail = (m - m_head) * B, r = tail + head;

  // ln(1 + r) - r = c2 r^2 + ... + c7 r^7, in two independent chains
  constexpr double c2 = -0x1.000000000001cp-1, c3 = 0x1.55555555555a7p-2, c4 = -0x1.fffffff201e13p-3;
  constexpr double c5 = 0x1.9999998867a53p-3, c6 = -0x1.555c54dd57d75p-3, c7 = 0x1.24998090dc555p-3;
  const double r2 = r * r, r5 = r2 * r2 * r;
  const double upper = ((c7 * r + c6) * r + c5) * r5, lower = ((c4 * r + c3) * r + c2) * r2;

  // T_Tbl[j] is -ln B in two parts; its last row is ln 2.
  const double(&LOG_2)[2] = T_Tbl[last_point];
  double sum = (T_Tbl[j][0] + head) + n * LOG_2[0], rest = T_Tbl[j][1] + n * LOG_2[1];
  const bool near_1 = last_point * n + j == 0;  // the sum is just the head, and may cancel with the tail
  (near_1 ? sum : rest) += tail;
  return ((upper + lower) + rest) + sum;
}

float __kivsLn(float x) { return float(__kivdLn(x)); }
