// What the inverse hyperbolic functions share. Each is ln(1 + y) for a y that keeps all its digits where it's small.
// There are no divisions or roots, only the processor's estimates of them and series for their errors.
#pragma once
#include <limits>

#include "vector_math/constants.h"
#include "vector_math/estimates.h"
#include "vector_math/kernels/logarithmic/reduction.h"
#include "vector_math/scalar.h"
#include "vector_math/two_part.h"

inline namespace hyperbolic {

// The NaN where a function has no value; only in single precision it raises the invalid flag.
template <class T> T undefined() { return sizeof(T) == 4 ? raise_invalid<T>() : std::numeric_limits<T>::quiet_NaN(); }

// Square roots

// An estimate of 1/sqrt(x) with 8 bits in float and 12 in double.
inline F8 short_inverse_root(F8 x) { return without_last_bits<16>(estimated_inverse_root(x)); }
inline D4 short_inverse_root(D4 x) { return without_last_bits<41>(estimated_inverse_root_as_float(x)); }

// For an estimate q of 1/sqrt(s), sqrt(s) = s q/sqrt(1 - e) with e = 1 - s q^2.
template <class V> struct EstimatedRoot {
  V head, rest;  // s q
  V e;
};
template <class V> EstimatedRoot<V> estimated_root(V s, V s_rest) {
  constexpr int spare_bits = sizeof(ElementOf<V>) == 4 ? 16 : 24;  // without them, s q^2 is exact
  V s_head = without_last_bits<spare_bits>(s), q = short_inverse_root(s_head);
  V head = s_head * q, rest = (s_rest + (s - s_head)) * q;
  return {head, rest, fma(-rest, q, fma(-head, q, V{} + 1))};
}

// 1/sqrt(1 - e) - 1, by the binomial series.
inline F8 root_series(F8 e) { return e * polynomial(e, 0.3125f, 0.375f, 0.5f); }
inline D4 root_series(D4 e) { return e * polynomial(e, 0x1.f8p-3, 0x1.18p-2, 0.3125, 0.375, 0.5); }

// Logarithms

// From x = 2^30 on, the 1 beside x^2 doesn't count any more, and acosh x = asinh x = ln 2x = ln(x/2^30) + 31 ln 2.
constexpr int large_exponent = 30;
template <class V> MaskOf<V> is_large(V x) { return x >= power_of_two<float>(large_exponent); }
template <class V> V log_argument(V one_plus_y, V x, MaskOf<V> large) {
  return large ? x * power_of_two<float>(-large_exponent) : one_plus_y;
}
template <class V> V log_exponent(V exponent, MaskOf<V> large) {
  return large ? exponent + (large_exponent + 1) : exponent;
}

// ln(1 + y + y_rest), but ln 2x in the lanes that are `large`.
template <class T> using Logarithm = Register<T>(Register<T> y, Register<T> y_rest, Register<T> x, Mask<T> large);

// By Tang's method: the argument is 2^exponent (1 + r)/R, and a table has ln R.
template <class T> Register<T> ln_ha(Register<T> y, Register<T> y_rest, Register<T> x, Mask<T> large) {
  using V = Register<T>;
  using F = Log1pConstants<T>;
  V head = short_sum<T>(y), argument = log_argument(head, x, large);
  auto reduction = reduced<T(1), F::unit>(argument);
  // What the head lacks of 1 + y + y_rest joins r.
  V reciprocal = scaled_reciprocal<T>(reduction.R, argument);
  auto [r, r_lost] = fast_two_sum(reduction.r, only(~large, sum_error(head, y)) * reciprocal);
  V r_rest = fma(reciprocal, only(~large, y_rest), r_lost);

  // exponent ln 2 - ln R, in two parts
  auto [log_head, log_rest] = rows(F::logs, {reduction.row, F::first_row});
  V exponent = log_exponent(biased_exponent(argument), large);
  V base = fma(exponent, all(table_ln2<T>.head), log_head), base_rest = fma(exponent, all(table_ln2<T>.rest), log_rest);
  // + ln(1 + r)
  auto [sum, sum_rest] = fast_two_sum(base, r);
  return sum + (fma(r * r, F::series(r), r_rest) + (base_rest + sum_rest));
}

// The other accuracies in float need no table: the argument is 2^exponent (1 + r) with r from -1/3 to 1/3, and
// ln(1 + r) = r + r^2 p(r).
template <F8 p(F8)> F8 ln_by_polynomial(F8 y, F8 y_rest, F8 x, I8 large) {
  F8 head = y + 1, rest = only(~large, y_rest + sum_error(head, y)), argument = log_argument(head, x, large);
  F8 scale = centred_scale(argument), r = fma(argument, scale, all(-1.0f)) + rest * scale;
  return fma(log_exponent(centred(argument).exponent, large), all(ln2<float>), fma(r * p(r), r, r));
}
inline F8 ln_la(F8 y, F8 y_rest, F8 x, I8 large) { return ln_by_polynomial<ln_series_la>(y, y_rest, x, large); }
inline F8 ln_ep(F8 y, F8 y_rest, F8 x, I8 large) { return ln_by_polynomial<ln_series_ep>(y, y_rest, x, large); }

// In double they take Tang's method with a plainer table, and ignore y_rest. The logarithm is
// of_exponent + of_table + ln(1 + r + r_rest), where `head` is 1 + y with more or fewer of its bits.
struct LogTerms {
  D4 of_exponent, of_table, r, r_rest;
};
inline LogTerms log_terms(D4 head, D4 y, D4 x, L4 large) {
  D4 argument = log_argument(head, x, large);
  auto reduction = reduced(argument);
  D4 reciprocal = scaled_reciprocal<double>(reduction.R, argument);
  auto [r, r_rest] = fast_two_sum(reduction.r, only(~large, sum_error(head, y)) * reciprocal);
  D4 exponent = log_exponent(centred_exponent(argument, reduction.R), large);
  return {exponent * ln2<double>, pick(ln_centred, {reduction.row, first_ln_row}), r, r_rest};
}
inline D4 ln_la(D4 y, D4, D4 x, L4 large) {
  auto [of_exponent, of_table, r, r_rest] = log_terms(short_sum<double>(y), y, x, large);
  return of_exponent + (of_table + fma(r * r, ln_series(r), r));
}
inline D4 ln_ep(D4 y, D4, D4 x, L4 large) {
  auto [of_exponent, of_table, r, r_rest] = log_terms(y + 1, y, x, large);
  return fma(r * r, ln_series_ep(r), of_exponent + (r + of_table));
}

}  // namespace hyperbolic
