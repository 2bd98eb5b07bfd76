// What the simple functions share.
#pragma once
#include "vector_math/exports.h"

inline namespace arithmetic {

// The processor's codes for rounding to an integer. It reports an inexact result unless told to be silent.
enum Direction { to_nearest = 0, downward = 1, upward = 2, toward_zero = 3, silently = 8 };

// Zero with x's sign, and y with it if y has none of its own.
template <class V> V zero_like(V x) {
  using M = decltype(x == x);
  return V(M(x) & M(-V{}));
}
template <class V> V signed_like(V x, V y) {
  using M = decltype(x == x);
  return V(M(zero_like(x)) | M(y));
}

// Of two NaNs a's comes out. The compiler, which may swap the operands of its own sums and products, can't of these.
#define ORDERED(name, V, instruction)                  \
  inline V name(V a, V b) {                            \
    asm(instruction " %1, %0, %0" : "+x"(a) : "x"(b)); \
    return a;                                          \
  }
ORDERED(ordered_sum, F8, "vaddps")
ORDERED(ordered_sum, D4, "vaddpd")
ORDERED(ordered_product, F8, "vmulps")
ORDERED(ordered_product, D4, "vmulpd")
#undef ORDERED

}  // namespace arithmetic
