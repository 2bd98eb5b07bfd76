// What the inverse hyperbolic functions share. Each is ln(1 + y) for a y that keeps all its digits where it's small.
// There are no divisions or roots, only the processor's estimates of them and series for their errors.
#pragma once
#include "vector_math/kernels/logarithmic/logarithmic.h"
#include "vector_math/scalar.h"

inline namespace hyperbolic {

// The NaN where a function has no value; only in single precision it raises the invalid flag.
template <class T> T undefined() { return sizeof(T) == 4 ? raise_invalid<T>() : std::numeric_limits<T>::quiet_NaN(); }

// x without its last bits. Products of short numbers are exact.
template <int bits> F8 shortened(F8 x) { return F8(I8(x) & (-1 << bits)); }
template <int bits> D4 shortened(D4 x) { return D4(L4(x) & (i64(-1) << bits)); }

// sqrt(s + s_rest) = (head + rest) / sqrt(1 - error), from the estimate of 1/sqrt(s).
template <class V> struct Root { V head, rest, error; };
inline F8 inverse_root(F8 x) { return shortened<16>(_mm256_rsqrt_ps(x)); }
inline D4 inverse_root(D4 x) { return shortened<41>(_mm256_cvtps_pd(_mm_rsqrt_ps(_mm256_cvtpd_ps(x)))); }
template <class V> Root<V> root(V s, V s_rest) {
  constexpr int spare = sizeof(s[0]) == 4 ? 16 : 24;
  V start = shortened<spare>(s), inverse = inverse_root(start);
  V head = start * inverse, rest = (s_rest + (s - start)) * inverse;
  return {head, rest, fma(-rest, inverse, fma(-head, inverse, V{} + 1))};
}

// 1/sqrt(1 - e) - 1.
inline F8 root_series(F8 e) { return e * polynomial(e, 0.3125f, 0.375f, 0.5f); }
inline D4 root_series(D4 e) { return e * polynomial(e, 0x1.f8p-3, 0x1.18p-2, 0.3125, 0.375, 0.5); }

// For large x the functions are ln 2x, that is ln(x/2^30) and 31 octaves, whatever y is.
template <class V> auto large(V x) { return x >= 0x1p30f; }
template <class V, class M> V or_large(V sum, V x, M large) { return large ? x * 0x1p-30f : sum; }
template <class V, class M> V with_octaves(V exponent, M large) { return large ? exponent + 31 : exponent; }
template <class V, class M> V unless(M large, V v) { return V(M(v) & ~large); }

// How they take ln(1 + y + y_rest), or ln 2x.
template <class T> using Logarithm = Register<T>(Register<T> y, Register<T> y_rest, Register<T> x, Mask<T> large);

template <class T> Register<T> ln_ha(Register<T> y, Register<T> y_rest, Register<T> x, Mask<T> large) {
  using V = Register<T>;
  using F = OfSum<T>;
  V head = short_sum<T>(y), sum = or_large(head, x, large);
  auto by = reduced<T(1), F::unit>(sum);
  V reciprocal = scaled_reciprocal<T>(by.R, sum), off = unless(large, lost_by(head, y)) * reciprocal;
  V r = by.r + off, r_rest = fma(reciprocal, unless(large, y_rest), off - (r - by.r));

  auto [log_head, log_rest] = rows(F::logs, {by.row, F::first});
  V exponent = with_octaves(biased_exponent(sum), large);
  V octaves = fma(exponent, all(F::ln2_head), log_head), rest = fma(exponent, all(F::ln2_rest), log_rest);
  V total = octaves + r, lost = r - (total - octaves);
  return total + (fma(r * r, F::curve(r), r_rest) + (rest + lost));
}

template <F8 curve(F8)> F8 quick_ln(F8 y, F8 y_rest, F8 x, I8 large) {
  F8 head = y + 1, sum = or_large(head, x, large), rest = unless(large, y_rest + lost_by(head, y));
  F8 scale = centred_scale(sum), r = fma(sum, scale, all(-1.0f)) + rest * scale;
  return fma(with_octaves(centred(sum).exponent, large), all(ln2_f), fma(r * curve(r), r, r));
}
inline F8 ln_la(F8 y, F8 y_rest, F8 x, I8 large) { return quick_ln<ln_curve_la>(y, y_rest, x, large); }
inline F8 ln_ep(F8 y, F8 y_rest, F8 x, I8 large) { return quick_ln<ln_curve_ep>(y, y_rest, x, large); }

// In double, y_rest doesn't count for these: it's ln(1 + r + r_rest) and two numbers to be added.
struct Terms {
  D4 r, r_rest, log, octaves;
};
template <bool cut> Terms terms(D4 y, D4 x, L4 large) {
  D4 head = cut ? short_sum<double>(y) : y + 1, sum = or_large(head, x, large);
  auto by = reduced<1.0, 0x1p-10>(sum);
  D4 off = unless(large, lost_by(head, y)) * scaled_reciprocal<double>(by.R, sum), r = by.r + off;
  D4 exponent = with_octaves(centred_exponent(sum, by.R), large);
  return {r, off - (r - by.r), pick(ln_centred, {by.row, 512}), exponent * ln2};
}
inline D4 ln_la(D4 y, D4, D4 x, L4 large) {
  auto [r, r_rest, log, octaves] = terms<true>(y, x, large);
  return octaves + (log + fma(r * r, ln_curve(r), r));
}
inline D4 ln_ep(D4 y, D4, D4 x, L4 large) {
  auto [r, r_rest, log, octaves] = terms<false>(y, x, large);
  return fma(r * r, ln_curve_ep(r), octaves + (r + log));
}

}  // namespace hyperbolic
