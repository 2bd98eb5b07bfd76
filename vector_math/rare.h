// Rare elements: telling their lanes, keeping those quiet, and telling their special values.
#pragma once
#include <cmath>

#include "vector_math/lanes.h"
#include "vector_math/scalar.h"

// The lanes that don't lie from one positive number to another, NaNs and negative numbers among them. Patterns are
// compared, which raises no flag. Counted down from just below `least`, those inside are the largest unsigned numbers;
// with their top bits flipped they compare as signed ones.
template <class T> Mask<T> not_between(Register<T> x, T least, T most) {
  constexpr auto top_bit = Format<T>::sign_mask;
  auto start = pattern(least) - 1, first_inside = start - pattern(most);
  return Mask<T>((start ^ top_bit) - Patterns<T>(x)) < ElementOf<Mask<T>>(first_inside ^ top_bit);
}

// x, but a quiet NaN in the rare lanes: arithmetic raises no flag there.
template <class V> V silenced(V x, MaskOf<V> rare) { return V(MaskOf<V>(x) | rare); }

// A true zero: a subnormal number that the mode flushes compares equal to 0, but isn't one.
template <class T> bool has_zero_pattern(T x) { return (pattern(x) & ~Format<T>::sign_mask) == 0; }

// Of two numbers that are unordered, the first NaN, made quiet. Their sum would leave the choice to the compiler.
template <class T> T first_nan(T a, T b) { return (std::isnan(a) ? a : b) * 1; }
