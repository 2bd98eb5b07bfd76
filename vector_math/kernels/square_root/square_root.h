// What the square roots share: the processor's estimate of 1/sqrt(x) and the ways to refine it.
#pragma once
#include <bit>
#include <cmath>

#include "vector_math/kernel.h"
#include "vector_math/scalar.h"

inline namespace square_root {

// The lanes that don't lie between two positive numbers: NaN and negative numbers among them. Patterns are compared,
// which raises no flag. Counted down from `least`, those inside are the largest unsigned numbers; with their leading
// bits changed they compare as signed ones.
template <class T> Mask<T> not_between(Register<T> x, T least, T most) {
  auto leading = pattern(T(-0.0)), start = pattern(least) - 1, inside = start - pattern(most);
  using Signed = std::make_signed_t<decltype(leading)>;
  return Mask<T>((start ^ leading) - std::conditional_t<sizeof(T) == 4, U8, U4>(x)) < Signed(inside ^ leading);
}

// x, but NaN in the rare lanes: what follows raises no flag there.
template <class V, class M> V silent(V x, M rare) { return V(M(x) | rare); }

// The processor's estimate of 1/sqrt(x) for a positive normal x, to some 11 bits. It has one for floats only: of a
// double it gets the leading bits as a float m from 1/2 to 2, where x = 4^k m, and k goes to the result's exponent.
inline F8 inverse_root(F8 x) { return _mm256_rsqrt_ps(x); }
inline D4 inverse_root(D4 x) {
  constexpr u64 last_of_exponent_and_fraction = 0xffffff, exponent = 0x3ff0000000000000, rebias = u64(511 + 896) << 52;
  U4 m = ((U4(x) >> 29) & last_of_exponent_and_fraction) | pattern(0.5f);
  return D4((U4(inverse_root(F8(m))) << 29) + rebias - ((U4(x) >> 1) & exponent));
}

// For the error e = 1 - x r^2 of such an estimate r of a double, 1/sqrt(x) is r (1 + e correction(e)), or with fewer
// bits r quick_correction(e).
inline D4 correction(D4 e) {
  return polynomial(e, 0x1.1800032338cbbp-2, 0x1.40000b13001d9p-2, 0x1.80000000000f6p-2, 0x1.ffffffffffe71p-2);
}
inline D4 quick_correction(D4 e) {
  return polynomial(e, 0x1.80000c4cd9197p-2, 0x1.000004379adb7p-1, 0x1.fffffffffff4fp-1);
}

// Numbers near sqrt(x) and 1/(2 sqrt(x)), to 11 bits in float and 33 in double.
template <class V> struct Roots { V root, half_inverse; };

inline Roots<F8> roots(F8 x) {
  F8 r = inverse_root(x);
  return {x * r, 0.5f * r};
}
inline Roots<D4> roots(D4 x) {
  D4 r = inverse_root(x), root = x * r, half_inverse = 0.5 * r;
  D4 e = fma(-root, half_inverse, all(0.5)), c = e * fma(all(1.5), e, all(1.0));
  return {fma(c, root, root), fma(c, half_inverse, half_inverse)};
}

// Both with twice the bits.
template <class V> Roots<V> refined(Roots<V> r) {
  V e = fma(-r.root, r.half_inverse, V{} + 0.5f);
  return {fma(e, r.root, r.root), fma(e, r.half_inverse, r.half_inverse)};
}

// sqrt(x) from them and what x and the root's square still differ by.
inline F8 corrected(F8 x, Roots<F8> r) { return fma(fma(-r.root, r.root, x), r.half_inverse, r.root); }

// The leading 26 bits of v: products of two such are exact.
inline double leading_half(double v) {
  double t = v * 0x1.0000002p+27;
  return t - (t - v);
}

}  // namespace square_root
