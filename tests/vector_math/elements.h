// Real and complex elements, treated alike.
#pragma once
#include <array>
#include <cmath>
#include <ostream>

#include "qor/pux_types.h"
#include "vector_math/scalar.h"

struct Range {
  double from, to;
  bool holds(double x) const { return x >= from && x <= to; }
};

// An element's parts, of which a real one has only the first.
template <class T> constexpr bool is_complex = requires(T x) { x.im; };
template <class T> constexpr int parts = is_complex<T> ? 2 : 1;
template <class T> auto& part(T& x, int p) {
  if constexpr (is_complex<T>)
    return p ? x.im : x.re;
  else
    return x;
}
template <class T> using PartOf = std::remove_reference_t<decltype(part(std::declval<T&>(), 0))>;

template <class T> T of_parts(double re, double im) {
  if constexpr (is_complex<T>)
    return {PartOf<T>(re), PartOf<T>(im)};
  else
    return T(re);
}

template <class T, std::size_t n> bool any_part(const std::array<T, n>& elements, auto predicate) {
  for (const T& x : elements)
    for (int p = 0; p < parts<T>; ++p)
      if (predicate(part(x, p))) return true;
  return false;
}

template <class T>
requires is_complex<T> std::ostream& operator<<(std::ostream& out, const T& x) {
  return out << '(' << x.re << ' ' << x.im << ')';
}

// NaNs count by their patterns. NAN is the quiet one without sign or payload, and an invalid operation gives -NAN.
// Where callers are promised no pattern, a test expects any_nan.
constexpr float default_nan = -NAN, any_nan = __builtin_nanf("0x2a2a2a");

template <class T> bool is_signaling(T x) {
  return std::isnan(x) && !(pattern(x) >> (Format<T>::fraction_bits - 1) & 1);
}

template <class T> bool same(const T& got, const T& expected) {
  if constexpr (is_complex<T>)
    return same(got.re, expected.re) && same(got.im, expected.im);
  else
    return pattern(got) == pattern(expected) || (std::isnan(got) && pattern(expected) == pattern(T(any_nan)));
}
template <class T, std::size_t n> bool same(const std::array<T, n>& got, const std::array<T, n>& expected) {
  return std::ranges::equal(got, expected, [](const T& a, const T& b) { return same(a, b); });
}
