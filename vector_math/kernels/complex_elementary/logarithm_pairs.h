// Logarithms and angles in two parts.
#pragma once
#include "vector_math/kernels/complex_elementary/pairs.h"
#include "vector_math/kernels/inverse_trigonometric/angle.h"
#include "vector_math/kernels/logarithmic/logarithmic.h"

inline namespace complex_elementary {

// (ln(1 + r) - r) / r^2 for |r| up to 1/512.
inline D4 slope_of_ln(D4 r) { return polynomial(r, -1.0 / 6, 1.0 / 5, -1.0 / 4, 1.0 / 3, -0.5); }

// ln x, from x and from x - 1, which has more bits near 1.
inline Pair<D4> ln(Pair<D4> x, Pair<D4> beyond_one) {
  auto [row, R, r] = reduced<1.0, 0x1p-10>(x.head);
  auto [log_head, log_rest] = rows(ln_biased, {row, 512});
  D4 exponent = biased_exponent(x.head);
  Pair<D4> octaves = {fma(exponent, all(ln2_head), log_head), fma(exponent, all(ln2_rest), log_rest)};
  Pair<D4> any = octaves + Pair<D4>{r, r * r * slope_of_ln(r) + x.rest * reciprocal<1>(x.head)};

  L4 near_one = abs(beyond_one.head) < 0x1p-10;
  D4 d = only(near_one, beyond_one.head), d_rest = beyond_one.rest;  // powers of a large number would overflow
  return select(near_one, fast_two_sum(d, fma(d * d, slope_of_ln(d), d_rest - d * d_rest)), any);
}
inline Pair<D4> ln_of_one_plus(Pair<D4> x) { return ln(Pair<D4>{all(1.0), D4{}} + x, x); }

// The angle of (x, y) for y >= 0, but not of (0, 0).
using inverse_trigonometric::angle;
inline Pair<D4> angle(Pair<D4> y, Pair<D4> x) {
  constexpr double negligible = 0x1p-400;  // beside any x but 0, by which no division is made
  auto [head, rest] = angle(y.head, x.head + negligible);
  D4 turned = (x.head * y.rest - y.head * x.rest) * estimated_inverse(fma(x.head, x.head, y.head * y.head));
  return fast_two_sum(head, rest + turned);
}

inline Unrounded ln(Complex<D4> z) {
  L4 rare = extreme(z) | ((z.re == 0) & (z.im == 0));
  auto [x, y] = harmless(z, rare);
  D4 more = max(abs(x), abs(y)), less = min(abs(x), abs(y));
  Pair<D4> large = two_product(more, more), small = two_product(less, less);

  // |z|^2 - 1 errs by some 2^-104, unless one of its terms vanishes.
  Pair<D4> beyond_one = (large - exactly(1.0)) + small;
  rare |= (abs(beyond_one.head) < 0x1p-40) & (more != 1) & (less != 0);
  return {ln(large + small, beyond_one) * 0.5, times_sign(angle(exactly(abs(y)), exactly(x)), y), rare};
}

// The same for the lanes that lie on an axis.
inline Unrounded ln_on_axis(Complex<D4> z) {
  L4 rare = extreme(z, {0x1p-1000, 0x1p+1000}) | ((z.re == 0) == (z.im == 0));
  auto [x, y] = harmless(z, rare);
  D4 modulus = abs(x + y),
     angle = y == 0 ? only(x < 0, all(std::numbers::pi_v<double>)) : all(std::numbers::pi_v<double> / 2);
  return {ln(exactly(modulus), exactly(modulus - 1)), exactly(with_sign(angle, y)), rare};
}

}  // namespace complex_elementary
