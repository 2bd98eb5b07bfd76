// Rare elements: telling their lanes, keeping those quiet, and telling their special values.
#pragma once
#include <array>
#include <cmath>
#include <limits>

#include "vector_math/lanes.h"
#include "vector_math/scalar.h"

// The lanes that don't lie from one number to another of the same sign, the smaller in size first. NaNs are among them.
// Patterns are compared, which raises no flag. Counted down from just below `least`, those inside are the largest
// unsigned numbers; with their top bits flipped they compare as signed ones.
template <class T> Mask<T> not_between(Register<T> x, T least, T most) {
  constexpr auto top_bit = Format<T>::sign_mask;
  auto start = pattern(least) - 1, first_inside = start - pattern(most);
  return Mask<T>((start ^ top_bit) - Patterns<T>(x)) < ElementOf<Mask<T>>(first_inside ^ top_bit);
}

// Arguments from one number to another of the same sign, the smaller in size first.
template <class T> struct Plateau { T from, to; };

// Negative numbers have no logarithm and no root. Those that the mode may flush are left out, since 0 has.
template <class T>
inline constexpr std::array<Plateau<T>, 1> negative_numbers = {
    {{-std::numeric_limits<T>::min(), -std::numeric_limits<T>::infinity()}}};

// x, but a quiet NaN in the rare lanes: arithmetic raises no flag there.
template <class V> V silenced(V x, MaskOf<V> rare) { return V(MaskOf<V>(x) | rare); }

// A true zero: a subnormal number that the mode flushes compares equal to 0, but isn't one.
template <class T> bool has_zero_pattern(T x) { return (pattern(x) & ~Format<T>::sign_mask) == 0; }

// Of two numbers that are unordered, the first NaN, made quiet. Their sum would leave the choice to the compiler.
template <class T> T first_nan(T a, T b) { return (std::isnan(a) ? a : b) * 1; }

template <class V> MaskOf<V> is_nan(V x) { return beyond(x, std::numeric_limits<ElementOf<V>>::infinity()); }

// Positive normal numbers but 1.
template <class V> MaskOf<V> is_ordinary(V x) {
  using L = std::numeric_limits<ElementOf<V>>;
  const V one = all(ElementOf<V>(1));
  return ~not_between(x, L::min(), L::max()) & (MaskOf<V>(x) != MaskOf<V>(one));
}

// The lanes whose NaN a function gives back, and these NaNs.
template <class V> struct KeptNaNs {
  MaskOf<V> lanes;
  V nans;
};
template <class V> KeptNaNs<V> kept_nans(V x) { return {is_nan(x), x}; }

// Beside a NaN must stand a number of ordinary size, or the same NaN: 1^NaN is 1, and a point with an infinite
// coordinate is infinitely far away.
template <class V> KeptNaNs<V> kept_nans(V a, V b) {
  const MaskOf<V> in_a = is_nan(a), in_b = is_nan(b), is_same = MaskOf<V>(a) == MaskOf<V>(b);
  return {(in_a | in_b) & (is_ordinary(abs(in_a ? b : a)) | is_same), in_a ? a : b};
}
