// The exponential from a table of 2^(i/256), for itself and the hyperbolic functions.
#pragma once
#include "vector_math/service/extended/extended.h"

namespace extended {

// a = n ln 2/256 + r. With n = 256 k + j and |j| <= 128, e^a = 2^k 2^(j/256) e^r.
struct Exponent {
  int n;
  Split r;  // |r| < ln 2/500
  int k() const { return (n + 128) >> 8; }
  const double (&row() const)[2] { return qor_pux_core_expl_table_256[(n + 128) & 255]; }  // 2^(j/256)
  const double (&inverse_row() const)[2] { return qor_pux_core_expl_table_256[256 - ((n + 128) & 255)]; }
};

// `head` shortens r.
template <class Head> Exponent reduce(long double a, Head head) {
  // Cody and Waite: ln 2/256 = step_head - step_excess, and the product of n and the head is exact.
  constexpr double step_head = 0x1.62e42ffp-9, step_excess = 0x1.718432a1b0e26p-43;
  const long double n = rounded<0>(a * (256 * log2_e<double>));
  const long double high = a - n * step_head, low = n * step_excess;
  const long double r_head = head(high + low), r_rest = (high - r_head) + low;
  return {int(n), {r_head + r_rest, r_head, r_rest}};
}
inline Exponent reduce(long double a) {
  return reduce(a, [](long double r) { return 0x1.00000001p+32 * r - 0x1p+32L * r; });
}

// e^r = 1 + r + even + odd in the powers of r.
constexpr long double exp_series[] = {0x1.555555555540527cp-3L, 0x1.555555555541d22p-5L, 0x1.111116887cd7b904p-7L,
                                      0x1.6c16c87372663782p-10L};
inline long double odd_terms(long double r, long double z) { return ((exp_series[0] + exp_series[2] * z) * z) * r; }
inline long double even_terms(long double z) { return z * (0.5L + (exp_series[1] + exp_series[3] * z) * z); }

// 2^(j/256) e^r = high + low, where e^r = 1 + head + more.
inline CompensatedSum power(const double (&row)[2], long double head, long double more) {
  const long double small = (head + more) * row[1] + more * row[0];
  const long double high = row[0] + head * row[0], error = (row[0] - high) + head * row[0];
  return {high, small + (row[1] + error)};
}

}  // namespace extended
