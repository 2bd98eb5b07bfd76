// What the cube roots and their like share. |x| = 8^k 2^octave m with m from 1 to 2, where 32 intervals lie. From the
// centre c of m's interval, |x|^p = 8^(pk) (2^octave c)^p (1 + r)^p for a small r = m/c - 1.
#pragma once
#include <cmath>
#include <limits>

#include "cube_root_tables.h"
#include "vector_math/exports.h"
#include "vector_math/rare.h"
#include "vector_math/two_part.h"

inline namespace cube_root {

constexpr int interval_bits = 5, intervals = 1 << interval_bits;

// The vector paths leave zeros, subnormals, infinities and NaNs, but look up a row for them as well.
template <class T> Mask<T> not_normal(Register<T> x) {
  return outside(x, std::numeric_limits<T>::min(), std::numeric_limits<T>::max());
}

// 1 plus the last bits of x's fraction; with all of them, m.
template <class T, int bits = Format<T>::fraction_bits> Register<T> one_plus_fraction(Register<T> x) {
  constexpr auto mask = Format<T>::fraction_mask >> (Format<T>::fraction_bits - bits);
  return Register<T>((Patterns<T>(x) & mask) | pattern(T(1)));
}

// The exponent of x, divided by 3.
template <class T> struct Thirds {
  static constexpr int bias = Format<T>::max_exponent / 3;
  Patterns<T> biased_k;
  Patterns<T> octave;  // 0, 1 or 2 in the two lowest bits
};
template <class T> Thirds<T> exponent_in_thirds(Register<T> x) {
  constexpr short one_third = 0x5556;  // in units of 2^-16
  Patterns<T> field = Patterns<T>(abs(x)) >> Format<T>::fraction_bits;
  Patterns<T> e = field - Format<T>::max_exponent % 3;  // 3 biased_k + octave
  Patterns<T> biased_k = Patterns<T>(_mm256_mulhi_epu16(__m256i(e), _mm256_set1_epi16(one_third)));
  return {biased_k, e + biased_k};  // modulo 4, adding k is taking away 3k
}

// y 8^(pk) for p = numerator/3.
template <int numerator, class T> Register<T> scaled(Register<T> y, Thirds<T> e) {
  return Register<T>(Patterns<T>(y) + (((e.biased_k - e.bias) * numerator) << Format<T>::fraction_bits));
}

// The row in a table of 2^bits rows for each octave, which v picks by the `bits` bits that end with the first five of
// its fraction.
template <int bits, class T> Mask<T> table_row(Thirds<T> e, Register<T> v) {
  Patterns<T> in_octave = (Patterns<T>(v) >> (Format<T>::fraction_bits - interval_bits)) & ((1 << bits) - 1);
  return Mask<T>(((e.octave << bits) + in_octave) & ((4 << bits) - 1));
}

// r, the power of 2^octave c in two parts, and the exponent.
template <class T> struct CubeReduction {
  Register<T> r, head, rest;
  Thirds<T> e;
};
template <class T>
[[gnu::always_inline]] inline CubeReduction<T> reduced(Register<T> x, const T (&centres)[3 * intervals][4]) {
  Thirds<T> e = exponent_in_thirds<T>(x);
  auto [inverse, head, rest, unused] = rows(centres, table_row<interval_bits>(e, x));
  // m - c is the same as in the first interval.
  Register<T> offset = one_plus_fraction<T, Format<T>::fraction_bits - interval_bits>(x) - (1 + T(0.5) / intervals);
  return {offset * inverse, head, rest, e};
}

// c[0] + c[1] r + ... to so many terms: each accuracy takes as much of a series as it needs.
template <int terms, class V, class T> V partial_sum(V r, const T* c) {
  if constexpr (terms == 1)
    return all(c[0]);
  else
    return fma(partial_sum<terms - 1>(r, c + 1), r, all(c[0]));
}

// A single positive number, however small: x = 8^k 2^octave m.
struct ScalarThirds {
  int k, octave;
  double m;
};
inline ScalarThirds scalar_thirds(double x) {
  auto [m, exponent] = decompose(x);
  int octave = (exponent % 3 + 3) % 3;
  return {(exponent - octave) / 3, octave, m};
}

}  // namespace cube_root
