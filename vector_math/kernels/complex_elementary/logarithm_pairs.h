// Logarithms and angles in two parts.
#pragma once
#include "vector_math/kernels/complex_elementary/pairs.h"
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

  auto [d, d_rest] = beyond_one;
  return select(abs(d) < 0x1p-10, fast_two_sum(d, fma(d * d, slope_of_ln(d), d_rest - d * d_rest)), any);
}
inline Pair<D4> ln_of_one_plus(Pair<D4> x) { return ln(Pair<D4>{all(1.0), D4{}} + x, x); }

// The angle of (x, y), y > 0.
using inverse_trigonometric::angle;
inline Pair<D4> angle(Pair<D4> y, Pair<D4> x) {
  auto [head, rest] = angle(y.head, x.head);
  D4 turned = (x.head * y.rest - y.head * x.rest) * estimated_inverse(fma(x.head, x.head, y.head * y.head));
  return fast_two_sum(head, rest + turned);
}

// x, but a NaN if (x, y) is so far from 0 that a square could overflow, or if that of a positive y could lose bits.
inline D4 in_range(D4 x, D4 y) { return (max(x, y) < 0x1p+500) & ((y > 0x1p-400) | (y == 0)) ? x : all(double(NAN)); }

// Where |z| is so close to 1 that squares in pairs lack bits, the logarithm is a NaN.
inline Complex<Pair<D4>> ln(Complex<D4> z) {
  D4 a = abs(z.re), b = abs(z.im), more = in_range(max(a, b), min(a, b)), less = min(a, b);
  Pair<D4> large = two_product(more, more), small = two_product(less, less);
  Pair<D4> beyond_one = (large - Pair<D4>{all(1.0), D4{}}) + small;
  beyond_one.head = (abs(beyond_one.head) > 0x1p-40) | (beyond_one.head == 0) ? beyond_one.head : all(double(NAN));
  return {ln(large + small, beyond_one) * 0.5, times_sign(angle(Pair<D4>{b, D4{}}, Pair<D4>{z.re, D4{}}), z.im)};
}

}  // namespace complex_elementary
