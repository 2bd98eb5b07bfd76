// Numbers in two parts, and the error-free transformations that give them. T is a number or a register; all of it needs
// rounding to nearest, and results that neither overflow nor lose their second part to underflow.
#pragma once
#include <limits>

#include "vector_math/lanes.h"

// Knuth's two-sum: a + b, and what its rounding loses.
template <class T> inline Pair<T> two_sum(T a, T b) {
  T sum = a + b, b_in_sum = sum - a;
  return {sum, (a - (sum - b_in_sum)) + (b - b_in_sum)};
}

// Dekker's fast two-sum: the same in half the steps, if a is 0 or its exponent is at least b's.
template <class T> inline Pair<T> fast_two_sum(T a, T b) {
  T sum = a + b;
  return {sum, b - (sum - a)};
}

// a b, and what its rounding loses.
template <class T> inline Pair<T> two_product(T a, T b) {
  T product = a * b;
  return {product, fma(a, b, -product)};
}

// Veltkamp's split: a head of so many bits, and the rest. With half the precision's bits, which is the default, the
// product of any two such parts is exact.
template <class T, int head_bits = std::numeric_limits<ElementOf<T>>::digits / 2> inline Pair<T> veltkamp_split(T v) {
  constexpr auto factor = ElementOf<T>((u64(1) << (std::numeric_limits<ElementOf<T>>::digits - head_bits)) + 1);
  T scaled = v * factor, head = scaled - (scaled - v);
  return {head, v - head};
}

// Double-word arithmetic. Terms of the size of a product of two rests are dropped.

// The same number, with a rest of at most half a unit of the head.
template <class T> inline Pair<T> normalized(Pair<T> a) { return fast_two_sum(a.head, a.rest); }

// a + b. Where the heads cancel, the rest may be the larger part.
template <class T> inline Pair<T> unnormalized_sum(Pair<T> a, Pair<T> b) {
  auto [sum, lost] = two_sum(a.head, b.head);
  return {sum, lost + (a.rest + b.rest)};
}

template <class T> inline Pair<T> operator-(Pair<T> a) { return {-a.head, -a.rest}; }
template <class T> inline Pair<T> operator+(Pair<T> a, Pair<T> b) { return normalized(unnormalized_sum(a, b)); }
template <class T> inline Pair<T> operator-(Pair<T> a, Pair<T> b) { return a + -b; }

template <class T> inline Pair<T> operator*(Pair<T> a, Pair<T> b) {
  auto [product, lost] = two_product(a.head, b.head);
  return {product, fma(a.head, b.rest, fma(a.rest, b.head, lost))};
}

// q = a/b from the heads, corrected by (a - q b)/b.
template <class T> inline Pair<T> operator/(Pair<T> a, Pair<T> b) {
  T inverse = 1 / b.head, q = a.head * inverse;
  return {q, inverse * (fma(-q, b.head, a.head) + fma(-q, b.rest, a.rest))};
}

template <class M, class V> inline Pair<V> select(M mask, Pair<V> a, Pair<V> b) {
  return {mask ? a.head : b.head, mask ? a.rest : b.rest};
}
template <class V> inline Pair<V> times_sign(Pair<V> a, V x) { return {times_sign(a.head, x), times_sign(a.rest, x)}; }
