// The logarithm from a table of short reciprocals, for itself and the inverse hyperbolic functions.
#pragma once
#include "vector_math/service/extended/extended.h"

namespace extended {

// The interval of [1, 2) that holds x 2^-exponent(x): the table row.
inline int interval(const long double& x) { return significand(x) >> 55 & 255; }

// -ln c for row j, as the two tables split it.
struct MinusLog {
  double head, rest;
};
inline MinusLog minus_log(int j) { return {qor_pux_core_logl_table_256[j][0], qor_pux_core_logl_table_256[j][1]}; }
inline MinusLog minus_log_short(int j) { return {qor_pux_core_log_table_256[j][1], qor_pux_core_log_table_256[j][0]}; }

// ln(2^k (head + rest)), a number in row j's interval: k ln 2 - ln c + ln(1 + r) with 1 + r = c (head + rest).
template <auto table = minus_log> long double log_step(long double head, long double rest, long double k, int j) {
  constexpr long double series[] = {-0x1.0000000000000082p-1L, 0x1.55555555555557d4p-2L,  -0x1.ffffffffdfcdca5cp-3L,
                                    0x1.9999999968f2c292p-3L,  -0x1.5555f7bcd787bdbap-3L, 0x1.2492fd977e254448p-3L};
  constexpr long double ln2_head = 0x1.62e42ffp-1L, ln2_excess = 0x1.718432a1b0e26p-35L;
  const long double c = qor_pux_core_rcp_table_256[j];
  const long double r_head = head * c - 1, r_rest = rest * c, r = r_head + r_rest, z = r * r;
  const long double more = z * chain<0, 2>(z, series) + r * (chain<1, 2>(z, series) * z);
  const auto [log_head, log_rest] = table(j);
  const long double low = (more + r_rest) + (k * -ln2_excess + log_rest);
  return (r_head + (k * ln2_head + log_head)) + low;
}

// ln(head + rest)
template <auto table = minus_log> long double log_of_sum(long double head, long double rest) {
  const long double sum = head + rest;
  const double nearest = double(sum);
  const u64 bits = std::bit_cast<u64>(nearest) - (nearest > sum);  // of the double below, much faster to get at
  const int k = int(bits >> 52) - 1023;
  const long double scale = power2(-k);
  return log_step<table>(head * scale, rest * scale, k, bits >> 44 & 255);
}

// ln(2^more x) for a normal x > 0; the step's exact part gets `bits` bits after the point.
template <int bits, auto table = minus_log> long double log_of(long double x, int more) {
  const Split m = split_at<bits>(encoded(significand(x), exponent_bias));
  return log_step<table>(m.head, m.rest, exponent(x) + more, interval(x));
}

}  // namespace extended
