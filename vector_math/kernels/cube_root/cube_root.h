// What the cube roots and their like share. |x| = 8^k 2^octave m with m from 1 to 2, where 32 intervals lie. From the
// centre c of m's interval, |x|^p = 8^(pk) (2^octave c)^p (1 + r)^p for a small r = m/c - 1.
#pragma once
#include <cmath>
#include <limits>
#include <type_traits>

#include "cube_root_tables.h"
#include "vector_math/exports.h"
#include "vector_math/scalar.h"

inline namespace cube_root {

template <class T> using Bits = std::conditional_t<sizeof(T) == 4, U8, U4>;
template <class T> constexpr int fraction = std::numeric_limits<T>::digits - 1;
template <class T> constexpr int bias = std::numeric_limits<T>::max_exponent - 1;

// The vector paths leave zeros, subnormals, infinities and NaNs, but look up a row for them as well.
template <class T> Mask<T> not_normal(Register<T> x) {
  return outside(x, std::numeric_limits<T>::min(), std::numeric_limits<T>::max());
}

// 1 and the lowest bits of x's fraction.
template <int bits, class T> Register<T> after_one(Register<T> x) {
  return Register<T>((Bits<T>(x) & (((Bits<T>{} + 1) << bits) - 1)) | Bits<T>(all(T(1))));
}

template <class T> struct Exponent {
  Bits<T> k;       // more by bias/3
  Bits<T> octave;  // 0, 1 or 2 in the two lowest bits
};
template <class T> Exponent<T> exponent(Register<T> x) {
  Bits<T> e = (Bits<T>(abs(x)) >> fraction<T>)-bias<T> % 3;  // 3k + octave
  Bits<T> k = Bits<T>(_mm256_mulhi_epu16(__m256i(e), _mm256_set1_epi16(0x5556)));
  return {k, e + k};
}

// y 8^(pk) for p = thirds/3.
template <int thirds, class T> Register<T> scaled(Register<T> y, Exponent<T> e) {
  return Register<T>(Bits<T>(y) + (((e.k - bias<T> / 3) * thirds) << fraction<T>));
}

// The row of 96 for an octave and the five leading bits of a fraction.
template <class T> Mask<T> row(Exponent<T> e, Register<T> m) {
  return Mask<T>(((e.octave << 5) + ((Bits<T>(m) >> (fraction<T> - 5)) & 31)) & 127);
}

// r, and the power of 2^octave c in two parts.
template <class T> struct Near {
  Register<T> r, head, rest;
  Exponent<T> e;
};
template <class T> [[gnu::always_inline]] inline Near<T> near_centre(Register<T> x, const T (&centres)[96][4]) {
  Exponent<T> e = exponent<T>(x);
  auto [inverse, head, rest, unused] = rows(centres, row<T>(e, x));
  return {(after_one<fraction<T> - 5, T>(x) - T(65) / 64) * inverse, head, rest, e};
}

// c[0] + c[1] r + ... to so many terms.
template <int terms, class V, class T> V series(V r, const T* c) {
  if constexpr (terms == 1)
    return all(c[0]);
  else
    return fma(series<terms - 1>(r, c + 1), r, all(c[0]));
}

// A single positive number, however small: x = 8^k 2^octave m.
struct Parts {
  int k, octave;
  double m;
};
inline Parts parts(double x) {
  auto [m, exponent] = decompose(x);
  int octave = (exponent + 1200) % 3;
  return {(exponent - octave) / 3, octave, m};
}

// The leading bits of v; how many, the factor tells.
inline double leading(double v, double factor) { return v * factor - (v * factor - v); }

}  // namespace cube_root
