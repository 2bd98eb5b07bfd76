// What all sines, cosines and tangents share, whatever the unit of their angles.
#pragma once
#include <cmath>
#include <limits>

#include "qor/pux_types.h"
#include "vector_math/constants.h"
#include "vector_math/lanes.h"

inline namespace trigonometric {

// An angle as a number of steps, each some part of a turn, and what remains: head + rest, in radians. The number stands
// in the low bits of `steps`.
template <class V> struct Angle { V steps, head, rest; };

// Adding this rounds to an integer, which then stands in the low bits.
template <class T> constexpr T integer_shifter = sizeof(T) == 4 ? T(to_integer_f) : T(to_integer);

// The integer n nearest to x times a factor, with the shifter added and without.
template <class V> struct NearestInteger { V shifted, n; };
template <class V> NearestInteger<V> nearest_integer(V x, ElementOf<V> factor) {
  constexpr auto shifter = integer_shifter<ElementOf<V>>;
  V shifted = fma(x, all(factor), all(shifter));
  return {shifted, shifted - shifter};
}

// The sign bit where the integer in the low bits is odd.
inline L4 sign_if_odd(D4 shifted) { return L4(U4(shifted) << 63); }
inline I8 sign_if_odd(F8 shifted) { return I8(U8(shifted) << 31); }

// y, but -y where `sign` is the sign bit and not 0.
template <class V> V negated_by(MaskOf<V> sign, V y) { return V(MaskOf<V>(y) ^ sign); }

// pi in three parts.
template <class T> constexpr T pi_parts[3] = {};
template <> inline constexpr float pi_parts<float>[] = {pi<float>, pi_rest<float>, -0x1.ee59dap-49f};
template <> inline constexpr double pi_parts<double>[] = {pi<double>, 0x1.1a62633145c06p-53, 0x1.c1cd129024e09p-106};

// Cody and Waite's reduction: x - n pi/divisor, by so many parts of pi.
template <int parts, int divisor = 1, class V> V minus_multiple_of_pi(V x, V n) {
#pragma GCC unroll 3
  for (int i = 0; i < parts; ++i) x = fma(n, all(-pi_parts<ElementOf<V>>[i] / divisor), x);
  return x;
}

// In double precision, high accuracy reduces angles up to here by Cody and Waite's method: the number of steps is so
// short that its products with the first parts of a step are exact.
constexpr double small_angle_limit = 0x1.000000e4db24cp+16;

template <class V> MaskOf<V> infinite_or_nan(V x) { return beyond(x, std::numeric_limits<ElementOf<V>>::max()); }

// The result and status for one of those: an infinity has no sine, cosine or tangent, and a NaN passes.
template <class T> int without_angle(T x, T& y) {
  y = x * (std::isinf(x) ? 0 : x);
  return std::isinf(x) ? PUX_STATUS_DOMAIN : PUX_STATUS_OK;
}

}  // namespace trigonometric
