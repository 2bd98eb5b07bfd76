// Angles that come in degrees. Their reductions are exact.
#pragma once
#include "vector_math/exports.h"
#include "vector_math/kernels/trigonometric/trigonometric.h"
#include "vector_math/scalar.h"
#include "vector_math/two_part.h"

inline namespace trigonometric_degrees {

// pi/180, and what its rounding loses.
template <class T> constexpr T degree = T(std::numbers::pi_v<__float128> / 180);
template <class T> constexpr T degree_rest = T(std::numbers::pi_v<__float128> / 180 - degree<T>);

// without_most_turns() leaves angles up to here as they are.
template <class T> constexpr T few_turns = sizeof(T) == 4 ? 0x1p+18 : 0x1p+19;

// Any finite a >= 0, less its whole turns, which go by 2048 for floats and by 4096 for doubles.
template <class V> V without_most_turns(V a) {
  using T = ElementOf<V>;
  constexpr int fraction_bits = Format<T>::fraction_bits, period = 12;

  // From 2^(fraction_bits + 3) on, numbers are multiples of 8. As 360 = 8 * 45 and 2^12 is 1 modulo 45, they keep their
  // angle when their exponent falls by a multiple of 12, as long as they stay such multiples.
  constexpr T lowest = power_of_two<T>(fraction_bits + 3), folded_from = power_of_two<T>(fraction_bits + 3 + period);
  Patterns<T> binades = (Patterns<T>(a) >> fraction_bits) - (pattern(lowest) >> fraction_bits);
  a = a <= folded_from ? a : V(Patterns<T>(a) - (binades / period * period << fraction_bits));

  constexpr T shifter = integer_shifter<T> * (sizeof(T) == 4 ? 2048 : 4096);
  V turns = fma(a, all(T(1) / 360), all(shifter)) - shifter;
  return fma(turns, all(T(-360)), a);
}

// a as the nearest number of steps, so many of which make a turn, and what remains, in radians.
template <int steps_per_turn, class V> Angle<V> in_steps(V a) {
  using T = ElementOf<V>;
  auto [steps, n] = nearest_integer(a, T(steps_per_turn) / 360);
  V r = fma(n, all(T(-360) / steps_per_turn), a);
  auto [radians, lost] = two_product(r, all(degree<T>));
  return {steps, radians, fma(all(degree_rest<T>), r, lost)};
}

// a = 180 n + r, where n is an integer or, for the cosine, half an odd number. Either function of a is then the sine of
// r degrees, negated by `sign`.
template <class V> struct HalfTurns {
  V n;
  MaskOf<V> sign;
};
template <bool cosine, class V> HalfTurns<V> half_turns_in(V a, ElementOf<V> inverse_180 = ElementOf<V>(1) / 180) {
  auto [shifted, n] = nearest_integer(cosine ? a + 90 : a, inverse_180);
  return {cosine ? n - 0.5f : n, sign_if_odd(shifted)};
}

// An odd or even function of degrees, from what F gives for a = |x|: of_small(a) up to F::limit, and of_any(a) for all
// finite a. Unless F::caps_size, of_small() gets the larger ones too, and may raise flags for them.
template <class F> struct OfDegrees : F {
  using T = typename F::A;
  using V = Register<T>;

  Mask<T> lanes(V x, V& y) const {
    y = by_symmetry(F::of_small(F::caps_size ? capped_size(x, F::limit) : abs(x)), x);
    return ~(abs(x) <= F::limit);
  }
  static constexpr bool has_slow_lanes = true;
  Mask<T> slow_lanes(V x, V& y) const {
    y = by_symmetry(F::of_any(abs(x)), x);
    return ~(abs(x) <= std::numeric_limits<T>::max());
  }
  int rare(T x, T& y) const { return without_angle(x, y); }

 private:
  static V by_symmetry(V y, V x) { return F::even ? y : times_sign(y, x); }
};

}  // namespace trigonometric_degrees
