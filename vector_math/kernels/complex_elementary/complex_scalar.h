// What the scalar routines of complex functions share, and what kernels need that call them.
#pragma once
#include <algorithm>
#include <cmath>
#include <limits>

#include "qor/pux_complex.h"
#include "qor/pux_extended.h"
#include "vector_math/constants.h"
#include "vector_math/exports.h"
#include "vector_math/scalar.h"

inline namespace complex_elementary {

constexpr long double infinity = std::numeric_limits<long double>::infinity();

// An argument in extended precision, which makes a signaling NaN quiet. The compiler mustn't know that its parts were
// doubles: it would compare them as such, and a caller who flushes would have his subnormal numbers taken for 0.
inline Complex<long double> extended(PuxComplex16 z) {
  long double x = z.re, y = z.im;
  asm("" : "+t"(x));
  asm("" : "+t"(y));
  return {x, y};
}

// A finite exponent x, limited. Beyond the limit every result overflows or underflows, but e^x in extended precision
// doesn't: the rounding to doubles then raises the flag.
inline long double saturated(long double x) { return std::isfinite(x) ? std::clamp(x, -2048.0L, 2048.0L) : x; }

// Whether 0 < |x| < limit. Patterns are compared: a subnormal number counts even where the processor takes it for 0.
template <class T> bool between_zero_and(T limit, T x) { return pattern(std::fabs(x)) - 1 < pattern(limit) - 1; }

// A subnormal part raises the flags of an underflow, even if it is exact.
template <class C> C with_underflow(C z) {
  using T = decltype(z.re);
  constexpr T least = std::numeric_limits<T>::min();
  if (between_zero_and(least, z.re) || between_zero_and(least, z.im)) [[unlikely]]
    raise_underflow<T>();
  return z;
}

// A result in extended precision, with each part rounded once.
inline PuxComplex16 rounded(long double re, long double im) {
  return with_underflow(PuxComplex16{double(re), double(im)});
}

// The result of x + iy if both its parts are NaNs. Each is that of the argument's same part, or else that of the other.
inline PuxComplex16 both_nans(long double x, long double y) {
  return rounded(std::isnan(x) ? x : y, std::isnan(y) ? y : x);
}

// -i f(iz), which makes a trigonometric function of a hyperbolic one. NaNs keep their signs.
template <PuxComplex16 f(PuxComplex16)> PuxComplex16 rotated(PuxComplex16 z) {
  auto negated = [](double x) { return std::isnan(x) ? x : -x; };
  auto [re, im] = f({negated(z.im), z.re});
  return {im, negated(re)};
}

// Kernels give their elements to the scalar routines as doubles, and take the results in their own precision.
template <class C> PuxComplex16 widened(C z) { return {z.re, z.im}; }
template <class C> C narrowed_to(PuxComplex16 z) {
  if constexpr (std::is_same_v<C, PuxComplex16>)
    return z;
  else
    return with_underflow(C{float(z.re), float(z.im)});
}

// z as the vector unit reads it: with zeros for its subnormal parts, if these are flushed.
template <class C> C as_read(C z) { return {z.re * opaque(decltype(z.re)(1)), z.im * opaque(decltype(z.im)(1))}; }

// The status of a result y. An infinite part is an overflow, unless an argument has a part that is zero, infinite or
// not a number.
template <class C, class... Arguments> int overflow_status(C y, Arguments... z) {
  constexpr auto infinity = std::numeric_limits<decltype(y.re)>::infinity();
  auto ordinary = [=](C z) { return between_zero_and(infinity, z.re) && between_zero_and(infinity, z.im); };
  bool overflow = (std::isinf(y.re) || std::isinf(y.im)) && (ordinary(z) && ...);
  return overflow ? PUX_STATUS_OVERFLOW : PUX_STATUS_OK;
}

}  // namespace complex_elementary
