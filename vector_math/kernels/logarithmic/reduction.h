// The range reductions of the logarithms, for registers of positive normal numbers. An argument becomes a power of two
// and either a significand near 1, for a polynomial alone, or a number whose logarithm a table holds and a small rest.
#pragma once
#include <limits>

#include "logarithmic_tables.h"
#include "vector_math/constants.h"
#include "vector_math/estimates.h"
#include "vector_math/scalar.h"
#include "vector_math/two_part.h"

inline namespace logarithmic {

// All but the positive normal numbers. The comparisons raise the invalid flag for any NaN.
template <class V> MaskOf<V> not_positive_normal(V x) {
  using Limits = std::numeric_limits<ElementOf<V>>;
  return (x < Limits::min()) | ~(x <= Limits::max());
}

// x's significand, from `unit` to twice that, for a power of two as the unit.
template <class V> V significand(V x, ElementOf<V> unit = 1) {
  return V((MaskOf<V>(x) & Format<ElementOf<V>>::fraction_mask) | MaskOf<V>(all(unit)));
}

// An integer from 0 to 2^52 as a double: it's the fraction of its sum with 2^52.
inline D4 plus_2_to_52(U4 integer) { return D4(integer | pattern(0x1p52)); }

// The exponent field of a positive x.
inline F8 biased_exponent(F8 x) { return to_floating(I8(x) >> 23); }
inline D4 biased_exponent(D4 x) { return plus_2_to_52(U4(x) >> 52) - 0x1p52; }

// Without a table

// x = 2^exponent (1 + f) with f from -1/3 to 1/3, so that both parts vanish around 1.
struct CentredFloats {
  F8 exponent, f;
};
constexpr u32 least_centred = pattern(2.0f / 3);
inline CentredFloats centred(F8 x) {
  U8 above_least = U8(x) - least_centred;
  return {to_floating(I8(above_least) >> 23), F8((above_least & Format<float>::fraction_mask) + least_centred) - 1};
}

// 2^-exponent for that exponent, but 0 for 127.
inline F8 centred_scale(F8 x) { return F8(pattern(1.0f) - ((U8(x) - least_centred) & ~Format<float>::fraction_mask)); }

// (ln(1 + f) - f)/f^2 for such an f, to the degrees that the accuracies need.
inline F8 ln_series_ep(F8 f) { return polynomial(f, 0x1.c25266p-3f, -0x1.11d1fcp-2f, 0x1.54e2c0p-2f, -0.5f); }
inline F8 ln_series_of_degree_6(F8 f) {
  return polynomial(f, -0x1.36d444p-3f, 0x1.5b70d6p-3f, -0x1.5126bp-3f, 0x1.95f702p-3f, -0x1.000c3ap-2f, 0x1.555dcep-2f,
                    -0.5f);
}
inline F8 ln_series_la(F8 f) {
  return polynomial(f, 0x1.1b09dap-3f, -0x1.35b3c6p-3f, 0x1.1f9624p-3f, -0x1.515a6ep-3f, 0x1.99c32p-3f, -0x1.000b1cp-2f,
                    0x1.555528p-2f, -0.5f);
}

// ln x = exponent ln 2 + (f + f^2 series(f)). The head of ln 2 has exact products with all exponents.
constexpr Pair<float> short_ln2 = {0x1.62e4p-1f, 0x1.7f7d1cp-20f};
template <F8 series(F8 f)> F8 polynomial_ln(F8 x) {
  auto [exponent, f] = centred(x);
  return fma(exponent, all(short_ln2.head), fma(exponent, all(short_ln2.rest), fma(f * series(f), f, f)));
}

// With a table, after Tang

// The integer next to c/m, by the processor's estimate of 1/m.
inline I8 nearest_quotient(float c, F8 m) {
  F8 inverse = estimated_inverse(m);
  return I8(_mm256_cvtps_epi32(c == 1 ? inverse : c * inverse));
}
inline I4 nearest_quotient(float c, D4 m) {
  __m128 inverse = _mm_rcp_ps(_mm256_cvtpd_ps(m));
  return I4(_mm_cvtps_epi32(c == 1 ? inverse : c * inverse));
}

// The significand of x, taken as m from `unit` to twice that, times an integer R near c/m is c + r, where r is small
// and exact. So log m = log(c/R) + log(1 + r/c), and a table has the first. The usual c and unit give R from 512 to
// 1024.
template <class T, class Row> struct LogReduction {
  Row row;  // R as an integer
  Register<T> R, r;
};
template <auto c = 1.0, auto unit = 0x1p-10, class T = decltype(c)> auto reduced(Register<T> x) {
  Register<T> m = significand(x, unit);
  auto row = nearest_quotient(float(c), m);
  Register<T> R = to_floating(row);
  return LogReduction<T, decltype(row)>{row, R, fma(m, R, all(-c))};
}

// The R that a table begins with.
constexpr int least_row(double c, double unit) { return int(c / (2 * unit)); }
constexpr int first_ln_row = least_row(1, 0x1p-10);

// There are two kinds of tables. Those named *_biased have two parts and go with biased_exponent(), whose bias they
// take back. Those named *_centred keep their logarithms small: up to R = 512 sqrt 2 they leave an octave to the
// exponent.
constexpr int last_upper_row = 724;
inline D4 centred_exponent(D4 x, D4 R) {
  return plus_2_to_52((U4(x) >> 52) - U4(R <= last_upper_row)) - (0x1p52 + Format<double>::max_exponent);
}

// ln 2 as the biased tables hold it: both parts are so short that their products with an exponent are exact.
template <class T> inline constexpr Pair<T> table_ln2 = {0x1.62e42fefap-1, 0x1.cf79abc9ep-40};
template <> inline constexpr Pair<float> table_ln2<float> = {0x1.62e4p-1f, 0x1.7f7cp-20f};

// (ln(1 + r) - r)/r^2 for the usual r: its first two terms, and four.
inline D4 ln_series_ep(D4 r) { return polynomial(r, 0x1.55555555543c5p-2, -0x1.ffffffffff81fp-2); }
inline D4 ln_series(D4 r) {
  return fma(r * r, polynomial(r, 0x1.9999cacdb4d0ap-3, -0x1.0000148058ee1p-2), ln_series_ep(r));
}

// ln x = exponent ln 2 + (r + r^2 series(r) + ln(1/R)), with no second parts.
template <D4 series(D4 r)> D4 plain_ln(D4 x) {
  auto [row, R, r] = reduced(x);
  return centred_exponent(x, R) * ln2<double> + ((r + r * r * series(r)) + pick(ln_centred, {row, first_ln_row}));
}

// ln x as a sum that misses it by 2^-62 at most.
inline Pair<D4> accurate_ln(D4 x) {
  auto [row, R, r] = reduced(x);
  auto [log_head, log_rest] = rows(ln_biased, {row, first_ln_row});
  // ln x = (exponent ln 2 + ln(1/R)) + r + r^2 series(r), where the head of the first sum is exact.
  D4 exponent = biased_exponent(x);
  D4 head = fma(exponent, all(table_ln2<double>.head), log_head);
  D4 rest = fma(exponent, all(table_ln2<double>.rest), log_rest);
  auto [sum, lost] = fast_two_sum(head, r);
  return {sum, r * r * ln_series(r) + (rest + lost)};
}

// For ln(1 + x): the sum is reduced, and what its rounding has lost joins r.

template <class T> struct Log1pConstants;

template <> struct Log1pConstants<float> {
  static constexpr float unit = 0x1p-8f;   // for reduced()
  static constexpr i32 spare = 0xff;       // bits of the sum without which its product with R is exact
  static constexpr float tiny = 0x1p-12f;  // for smaller x, R is a power of two and no bit is spared

  static constexpr auto& logs = log1pf_biased;
  static constexpr int first_row = least_row(1, unit);
  static F8 series(F8 r) { return polynomial(r, 0x1.555672p-2f, -0x1.00006cp-1f); }  // (ln(1 + r) - r)/r^2
};

template <> struct Log1pConstants<double> {
  static constexpr double unit = 0x1p-10;
  static constexpr i64 spare = 0x3ff;
  static constexpr double tiny = 0x1p-31;

  static constexpr auto& logs = ln_biased;
  static constexpr int first_row = first_ln_row;
  static D4 series(D4 r) { return ln_series(r); }
};

// 1 + x without the spare bits.
template <class T> Register<T> short_sum(Register<T> x) {
  using C = Log1pConstants<T>;
  return Register<T>(Mask<T>(x + 1) & (~C::spare | (abs(x) < C::tiny)));
}

// 1 + x - sum, for a sum near 1 + x: the second part of a fast two-sum, with the operands put in order.
template <class V> V sum_error(V sum, V x) {
  V one = V{} + 1;
  return (max(x, one) - sum) + min(x, one);
}

// R times the power of two that makes it a reciprocal of x.
template <class T> Register<T> scaled_reciprocal(Register<T> R, Register<T> x) {
  Mask<T> exponent = Mask<T>(x) & Mask<T>(all(std::numeric_limits<T>::infinity()));
  return R * Register<T>(Mask<T>(all(T(1))) + Mask<T>(all(Log1pConstants<T>::unit)) - exponent);
}

}  // namespace logarithmic
