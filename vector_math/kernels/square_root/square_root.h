// What the square roots share: an estimate of 1/sqrt(x), and the ways to refine it.
#pragma once
#include "vector_math/estimates.h"
#include "vector_math/exports.h"
#include "vector_math/rare.h"
#include "vector_math/two_part.h"

inline namespace square_root {

// The estimate for any positive normal double. With x = 4^k m, the processor gets the leading bits of m as a float from
// 1/2 to 2, and -k goes to the result's exponent.
inline D4 inverse_root_seed(D4 x) {
  constexpr int extra_bits = Format<double>::fraction_bits - Format<float>::fraction_bits;
  constexpr u64 parity_and_fraction = 0xffffff;               // of a float: the last exponent bit, and below
  constexpr u64 halved_exponent = u64(0x3ff) << 52;           // of a pattern shifted by one bit
  constexpr u64 rebias = u64((1023 - 127) + 1023 / 2) << 52;  // from float to double, and the bias of k
  U4 m = ((U4(x) >> extra_bits) & parity_and_fraction) | pattern(0.5f);
  return D4((U4(estimated_inverse_root(F8(m))) << extra_bits) + rebias - ((U4(x) >> 1) & halved_exponent));
}

// Above this, the square of that estimate could be subnormal, and so be flushed.
constexpr double largest_seeded = 0x1.ffp+1021;

// With the error e = 1 - x r^2 of an estimate r, 1/sqrt(x) = r (1 - e)^(-1/2). That factor is 1 + e series(e) to the
// last bit of a double, and inverse_root_factor_ep(e) to 34 bits.
inline D4 seed_error(D4 x, D4 r) { return fma(-x, r * r, all(1.0)); }
inline D4 inverse_root_series(D4 e) {
  return polynomial(e, 0x1.1800032338cbbp-2, 0x1.40000b13001d9p-2, 0x1.80000000000f6p-2, 0x1.ffffffffffe71p-2);
}
inline D4 inverse_root_factor_ep(D4 e) {
  return polynomial(e, 0x1.80000c4cd9197p-2, 0x1.000004379adb7p-1, 0x1.fffffffffff4fp-1);
}

// Goldschmidt's iteration improves two numbers together: g near sqrt(x), and h near 1/(2 sqrt(x)).
template <class V> struct Goldschmidt { V g, h; };

// To 11 bits in float. In double a step of the third order brings them to 33.
inline Goldschmidt<F8> goldschmidt_start(F8 x) {
  F8 r = estimated_inverse_root(x);
  return {x * r, 0.5f * r};
}
inline Goldschmidt<D4> goldschmidt_start(D4 x) {
  D4 r = inverse_root_seed(x), g = x * r, h = 0.5 * r;
  // With e = 1/2 - g h, both lack the factor (1 - 2e)^(-1/2) = 1 + e + 3/2 e^2 + ...
  D4 e = fma(-g, h, all(0.5)), c = e * fma(all(1.5), e, all(1.0));
  return {fma(c, g, g), fma(c, h, h)};
}

// Both with twice the bits.
template <class V> Goldschmidt<V> goldschmidt_step(Goldschmidt<V> near) {
  auto [g, h] = near;
  V e = fma(-g, h, V{} + 0.5f);
  return {fma(e, g, g), fma(e, h, h)};
}

// Newton's step for the root alone: g + (x - g^2) h.
inline F8 newton_root(F8 x, Goldschmidt<F8> near) { return fma(fma(-near.g, near.g, x), near.h, near.g); }

}  // namespace square_root
