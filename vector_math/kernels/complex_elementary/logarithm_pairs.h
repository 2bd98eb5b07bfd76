// Logarithms and angles in pairs.
#pragma once
#include "vector_math/kernels/complex_elementary/pairs.h"
#include "vector_math/kernels/inverse_trigonometric/angle.h"
#include "vector_math/kernels/logarithmic/reduction.h"

inline namespace complex_elementary {

// (ln(1 + r) - r)/r^2 by Taylor's series, for |r| up to 2^-9.
inline D4 log1p_series(D4 r) { return polynomial(r, -1.0 / 6, 1.0 / 5, -1.0 / 4, 1.0 / 3, -0.5); }

// ln x, from x and from x - 1, which has more bits near 1.
inline Pair<D4> ln(Pair<D4> x, Pair<D4> minus_one) {
  // The head is 2^k (1 + r)/c with ln c in a table, so ln x = (k ln 2 - ln c) + ln(1 + r) + rest/head.
  auto [row, R, r] = reduced<1.0, 0x1p-10>(x.head);
  auto [log_head, log_rest] = rows(ln_biased, {row, first_ln_row});
  D4 k = biased_exponent(x.head);
  Pair<D4> large = {fma(k, all(table_ln2<double>.head), log_head), fma(k, all(table_ln2<double>.rest), log_rest)};
  Pair<D4> from_table = large + Pair<D4>{r, r * r * log1p_series(r) + x.rest * reciprocal<1>(x.head)};

  // ln(1 + d + rest) = ln(1 + d) + rest (1 - d)
  L4 near_one = abs(minus_one.head) < 0x1p-10;
  D4 d = only(near_one, minus_one.head), rest = minus_one.rest;  // powers of a large d would overflow
  return select(near_one, fast_two_sum(d, fma(d * d, log1p_series(d), rest - d * rest)), from_table);
}
inline Pair<D4> log1p(Pair<D4> x) { return ln(exactly(1.0) + x, x); }

// The angle of (x, y) for y >= 0, but not of (0, 0).
inline Pair<D4> atan2(Pair<D4> y, Pair<D4> x) {
  constexpr double negligible = 0x1p-400;  // it keeps x = 0 from being a divisor, and changes no other x
  auto [head, rest] = angle(y.head, x.head + negligible);
  // The rests add (x dy - y dx)/(x^2 + y^2).
  D4 correction = (x.head * y.rest - y.head * x.rest) * estimated_inverse(fma(x.head, x.head, y.head * y.head));
  return fast_two_sum(head, rest + correction);
}

// The sizes of coordinates whose quotient t is no less than 2^-300: atan2's series cubes it.
constexpr SizeRange for_angles = {0x1p-180, 0x1p+120};

// x^2 + y^2 - 1 for x >= y >= 0, given the squares, where the sum is near 1. It errs by some 2^-158: of the two-sums
// only the last rests are rounded.
inline Pair<D4> norm_minus_one(Pair<D4> x_squared, Pair<D4> y_squared) {
  auto [difference, first_lost] = fast_two_sum(all(-1.0), x_squared.head);
  auto [large, second_lost] = two_sum(difference, y_squared.head);
  auto [small, third_lost] = two_sum(x_squared.rest, y_squared.rest);
  auto [sum, fourth_lost] = two_sum(large, small);
  return normalized(Pair<D4>{sum, fourth_lost + ((first_lost + second_lost) + third_lost)});
}

// ln(x^2 + y^2)/2 + i atan2(y, x)
inline Unrounded ln(Complex<D4> z) {
  L4 rare = extreme(z, for_angles) | ((z.re == 0) & (z.im == 0));
  auto [x, y] = harmless(z, rare);
  D4 larger = max(abs(x), abs(y)), smaller = min(abs(x), abs(y));
  Pair<D4> large_square = two_product(larger, larger), small_square = two_product(smaller, smaller);

  // |z|^2 - 1 must keep 64 bits. It's exact if one of its terms vanishes.
  Pair<D4> minus_one = norm_minus_one(large_square, small_square);
  rare |= (abs(minus_one.head) < 0x1p-94) & (larger != 1) & (smaller != 0);
  return {ln(large_square + small_square, minus_one) * 0.5, times_sign(atan2(exactly(abs(y)), exactly(x)), y), rare};
}

// The same for numbers whose larger part is beyond those sizes: ln 4^k z = ln z + 2k ln 2.
inline Unrounded ln_of_extreme(Complex<D4> z) {
  if (!bits(extreme(z, for_angles))) return not_done(z);
  auto [value, k, rare] = near_one(z);
  auto [log, angle, in_doubt] = ln(value);
  D4 octaves = D4(U4(2 * k) + U4(all(to_integer))) - to_integer;
  rare |= in_doubt | (abs(octaves) < 100);  // near |z| = 1 the sum would cancel
  return {log + exactly(octaves) * Pair<D4>{all(ln2<double>), all(ln2_rest<double>)}, angle, rare};
}

// The same for the lanes that lie on an axis, where nothing is squared.
inline Unrounded ln_on_axis(Complex<D4> z) {
  L4 rare = extreme(z, {0x1p-1000, 0x1p+1000}) | ((z.re == 0) == (z.im == 0));
  auto [x, y] = harmless(z, rare);
  D4 modulus = abs(x + y), angle = y == 0 ? only(x < 0, all(pi<double>)) : all(pi<double> / 2);
  return {ln(exactly(modulus), exactly(modulus - 1)), exactly(with_sign(angle, y)), rare};
}

}  // namespace complex_elementary
