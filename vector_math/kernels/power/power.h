// The ways to x^y that an array of exponents and a single one share.
#pragma once
#include "vector_math/exports.h"
#include "vector_math/kernels/logarithmic/logarithmic.h"
#include "vector_math/kernels/power/scalar_power.h"

inline namespace power {

// The vector paths take positive normal numbers; in single precision only those below the largest.
inline L4 rare_base(D4 x) { return not_between(x, 0x1p-1022, 0x1.fffffffffffffp+1023); }
inline I8 rare_base(F8 x) { return not_between(x, 0x1p-126f, 0x1.fffffcp+127f); }

// High accuracy in double precision: x^y = 2^(steps/128 + f). The product y log2 x is formed from halves, so that its
// head is exact.
struct D4Halves {
  D4 high, low;
  explicit D4Halves(D4 v) : high(D4(L4(v) & -0x8000000)), low(v - high) {}
};
struct Product {
  D4 head, f;
  L4 steps;
};
[[gnu::always_inline]] inline Product precise_product(D4 x, D4 y) {
  constexpr double to_128ths = 0x1.8p+45;
  L4 row = ((L4(x) >> 41 & 0x7ff) + 1) >> 1;
  FourRows at = row;
  D4 exponent = D4(((U4(x) + 0x8020000000000) >> 52) | U4(all(0x1p52))) - (0x1p52 + 1023);  // one more from row 512 on
  D4 m = D4((L4(x) & 0xfffffffffffff) | L4(all(1.0)));

  D4 reciprocal = pick(power_reciprocal, at), near = reciprocal * m, error = fma(reciprocal, m, -near);
  auto [log_head, log_rest] = rows(power_log2, at);
  D4 whole = exponent + log_head, r = near - 0x1.715474p+0, u = r + error;
  D4 sum = r + whole, total = error + sum;
  D4 small = log_rest + ((r + (whole - sum)) + (error + (sum - total)));
  D4 curve = polynomial(u, -0x1.b4ea0e9419f52p-6, 0x1.7a334ddfc9f86p-5, -0x1.550472a8bb463p-4, 0x1.47fd462b3b816p-3,
                        -0x1.62e4346694107p-2, 0x1.9c3a6966457eep-24);
  small = fma(curve, u, small);
  D4 log = small + total, rest = small - (log - total);

  D4Halves a(log), b(y);
  D4 head = b.high * a.high, cross = fma(b.low, a.high, fma(b.high, a.low, b.low * a.low));
  D4 shifted = head + to_128ths;
  return {head, (head - (shifted - to_128ths)) + (y * rest + cross), L4(shifted)};
}

// 2^(steps/128 + f) to the last bit.
[[gnu::always_inline]] inline D4 precise_exp2(L4 steps, D4 f) {
  auto [power, rest] = rows(exp2_128_split, steps & 127);
  D4 f2 = f * f, high = polynomial(f, 0x1.5d87fe78a6731p-10, 0x1.3b2ab6fba4e77p-7) * (f2 * f2);
  D4 middle = polynomial(f, 0x1.c6b08d704a0bfp-5, 0x1.ebfbdff82c58ep-3) * f2;
  D4 more = power * (f * 0x1.62e42fefa39efp-1) + (power * middle + (power * high + rest));
  return scale<7>(power + more, steps);
}

// Plain double precision: e^z by a straight line between steps of ln 2/2048, whose powers of two `table` holds.
template <auto& table> D4 linear_exp(D4 z) {
  D4 w = z * 0x1.71547652b82fep+11, shifted = (w - 0.5) + to_integer, f = w - (shifted - to_integer);
  D4 power = pick(table, L4(shifted) & 2047);
  return scale<11>(fma(f * 0x1.62f3904051fa1p-12, power, power), L4(shifted));
}

// In double precision this is the quickest way, in single precision the most accurate one.
inline L4 linear_power(D4 x, D4 y, D4& result) {
  auto [row, R, r] = reduced<1.0, 0x1p-10>(x);
  D4 curve = polynomial(r, -0x1.0000148058ee1p-2, 0x1.55555555543c5p-2, -0x1.ffffffffff81fp-2);
  D4 z = y * (centred_exponent(x, R) * ln2 + ((r + r * r * curve) + pick(ln_centred, {row, 512})));
  result = linear_exp<exp2_2048>(z);
  return rare_base(x) | beyond(z, 0x1.6232affffffffp+9);
}
inline I8 linear_power(F8 x, F8 y, F8& result) {
  auto [row, R, r] = reduced<1.0f, 0x1p-10f>(x);
  EightRows at(row, 512);
  F8 exponent = to_floating((I8(x) >> 23) - 127 - (row <= 724));
  auto product = [](D4 y, D4 exponent, D4 r, D4 log) {
    return y * (exponent * ln2 + ((r + ln_curve_ep(r) * (r * r)) + log));
  };
  D4 low = product(lower(y), lower(exponent), lower(r), pick(ln_centred, at.low));
  D4 high = product(upper(y), upper(exponent), upper(r), pick(ln_centred, at.high));
  result = narrowed(linear_exp<exp2_2048_levelled>(low), linear_exp<exp2_2048_levelled>(high));
  return rare_base(x) | ((high_words(L4(low), L4(high)) & 0x7fffffff) > 0x4059fe36);  // |z| from 150 ln 2 on
}

// The quickest way in single precision: no table. `curve` gives (ln(1 + f) - f)/f^2.
template <auto& curve> I8 quick_power(F8 x, F8 y, F8& result) {
  constexpr float ln2_head = 0x1.62e4p-1f, ln2_rest = 0x1.7f7d1cp-20f;
  auto [exponent, f] = centred(x);
  F8 log = fma(all(ln2_head), exponent, fma(exponent, all(ln2_rest), fma(f * curve(f), f, f)));
  F8 z = log * y, shifted = fma(z, all(0x1.715476p+0f), all(to_integer_f)), n = shifted - to_integer_f;
  F8 r = fma(-n, all(ln2_f), z);
  result = scale<0>(polynomial(r, 0x1.52c758p-3f, 0x1.01e5acp-1f, 0x1.0007bcp+0f, 1.0f), I8(shifted));
  return rare_base(x) | beyond(z, 0x1.5d34p+6f);
}

}  // namespace power
