// What the simple functions share.
#pragma once
#include "vector_math/exports.h"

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
