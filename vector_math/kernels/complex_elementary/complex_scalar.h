// What the scalar routines of complex functions share, and what kernels need that call them.
#pragma once
#include <cmath>
#include <limits>
#include <type_traits>

#include "qor/pux_complex.h"
#include "qor/pux_extended.h"
#include "vector_math/exports.h"

inline namespace complex_elementary {

constexpr long double infinity = std::numeric_limits<long double>::infinity();
constexpr long double not_a_number = std::numeric_limits<long double>::quiet_NaN();

// Whether 0 < |x| < limit. Patterns are compared: a subnormal number counts even where the processor takes it for 0.
template <class T> bool between_zero_and(T limit, T x) {
  using Pattern = std::conditional_t<sizeof(T) == 4, u32, u64>;
  return std::bit_cast<Pattern>(std::fabs(x)) - 1 < std::bit_cast<Pattern>(limit) - 1;
}

// A subnormal part raises the flags of an underflow, even if it is exact.
template <class C> C with_underflow(C z) {
  using T = decltype(z.re);
  constexpr T least = std::numeric_limits<T>::min();
  if (between_zero_and(least, z.re) || between_zero_and(least, z.im)) [[unlikely]] {
    volatile T flags = least;
    flags = flags * flags;
  }
  return z;
}
inline PuxComplex16 rounded(long double re, long double im) {
  return with_underflow(PuxComplex16{double(re), double(im)});
}

// A part's size with the sign of an argument, if that has one.
inline long double with_sign(long double size, long double x) { return std::isnan(x) ? size : std::copysign(size, x); }

// A function of z from that of iz.
template <PuxComplex16 function(PuxComplex16)> PuxComplex16 turned(PuxComplex16 z) {
  auto negated = [](double x) { return std::isnan(x) ? x : -x; };
  auto [re, im] = function({negated(z.im), z.re});
  return {im, negated(re)};
}

// Kernels give their elements to the scalar routines as doubles, and take the results in their own precision.
template <class T> PuxComplex16 widened(T z) { return {z.re, z.im}; }
template <class T> void take(PuxComplex16 result, T& y) {
  y = {decltype(y.re)(result.re), decltype(y.re)(result.im)};
  if constexpr (sizeof(T) == 8) with_underflow(y);
}

// An infinite part is an overflow, unless an argument has a part that is zero, infinite or not a number.
template <class T, class... Arguments> int status(T y, Arguments... z) {
  constexpr auto infinity = std::numeric_limits<decltype(y.re)>::infinity();
  auto ordinary = [=](T z) { return between_zero_and(infinity, z.re) && between_zero_and(infinity, z.im); };
  bool overflow = (std::isinf(y.re) || std::isinf(y.im)) && (ordinary(z) && ...);
  return overflow ? PUX_STATUS_OVERFLOW : PUX_STATUS_OK;
}

}  // namespace complex_elementary
