// What the arctangents of floats and doubles share. atan2(a, b) is the angle of the point (b, a).
//
// Each method finds the angle of (|b|, |a|) as that of a nearby breakpoint c, and the arctangent of what remains:
//   atan |a/b| = atan c + atan t,  t = (|a| - c |b|)/(|b| + c |a|).
// High accuracy has five breakpoints. The others have two, 0 and infinity, for which t is |a/b| and -|b/a|.
#pragma once
#include "vector_math/constants.h"
#include "vector_math/estimates.h"
#include "vector_math/kernel.h"
#include "vector_math/scalar.h"

inline namespace inverse_trigonometric {

// The angle in radians and in half turns, whatever the point.
double atan2_scalar(double y, double x);
double atan2pi_scalar(double y, double x);

// Unless a kernel says otherwise, its lanes do coordinates of these sizes, for which no denominator of t, nor its
// inverse, leaves the range of normal numbers.
template <class T> constexpr T least_coordinate = sizeof(T) == 4 ? 0x1p-125 : 0x1p-1020;
template <class T> constexpr T largest_coordinate = sizeof(T) == 4 ? 0x1.fffffep+122 : 0x1.fffffffffffffp+992;

// The point has a coordinate that isn't from `least` to `largest` in size.
template <class V, class T = ElementOf<V>>
MaskOf<V> either_outside(V a, V b, T least = least_coordinate<T>, T largest = largest_coordinate<T>) {
  return (outside(a, least, largest) | outside(b, least, largest)) < 0;
}

// From this size on, the arctangent of x doesn't change; and the first powers of its inverse don't underflow.
template <class T> constexpr T saturated = sizeof(T) == 4 ? 0x1p+28 : 0x1p+100;

// An angle of the first quadrant, moved to that of (b, a).
template <class V> V in_quadrant(V angle, V a, V b, ElementOf<V> half_turn) {
  return with_sign(with_sign(angle, b) + only(MaskOf<V>(b) < 0, all(half_turn)), a);
}

// The terms of odd and of even powers of a polynomial in s, each as one in s^2: their chains run side by side.
template <class V> struct OddAndEven { V odd, even; };

// The method of two breakpoints, for positive a and b. The `steep` lanes start from a quarter turn. t comes from
// divide(top, bottom), and plus_atan(offset, t) adds its arctangent.
template <class V> using Formula = V(V, V);
template <class V, Formula<V> divide, Formula<V> plus_atan>
[[gnu::always_inline]] inline V from_two_breakpoints(V a, V b, MaskOf<V> steep, ElementOf<V> quarter_turn) {
  return plus_atan(only(steep, all(quarter_turn)), divide(steep ? -b : a, steep ? a : b));
}
template <class V> V rounded_quotient(V top, V bottom) { return top / bottom; }

// Radians

// atan x from a function of sizes up to `saturated`. NaNs go round it: its steps might change their sign and payload.
template <class T, Register<T> of_size(Register<T>)> struct AtanOfSize : Unary<T> {
  void lanes(Register<T> x, Register<T>& y) const {
    y = with_sign(of_size(capped_size(x, saturated<T>)) + only(x != x, x), x);
  }
};

// atan x from two breakpoints and an inverse, which all lanes compute of |x| up to `largest`.
template <class T, Register<T> inverse(Register<T>), Formula<Register<T>> plus_atan, T largest>
struct AtanByInverse : Unary<T> {
  void lanes(Register<T> x, Register<T>& y) const {
    Register<T> a = min(all(largest), abs(x));  // in this order, a NaN stays
    Mask<T> steep = a > 1;
    y = with_sign(plus_atan(only(steep, all(pi<T> / 2)), steep ? -inverse(a) : a), x);
  }
};

template <class T> struct Atan2 : Binary<T> {
  void rare(T a, T b, T& y) const { y = T(atan2_scalar(a, b)); }

  // The points on an axis.
  static constexpr bool has_slow_lanes = true;
  Mask<T> slow_lanes(Register<T> a, Register<T> b, Register<T>& y) const {
    y = in_quadrant(only(abs(a) > abs(b), all(pi<T> / 2)), a, b, pi<T>);
    return ~(((a == 0) & (b == b)) | ((b == 0) & (a == a)));
  }
};

template <class T, Formula<Register<T>> divide, Formula<Register<T>> plus_atan>
struct Atan2FromTwoBreakpoints : Atan2<T> {
  using V = Register<T>;
  Mask<T> lanes(V a, V b, V& y) const {
    y = angle(a, b, abs(a) >= abs(b));
    return either_outside(a, b);
  }
  static V angle(V a, V b, Mask<T> steep) {
    return in_quadrant(from_two_breakpoints<V, divide, plus_atan>(abs(a), abs(b), steep, pi<T> / 2), a, b, pi<T>);
  }
};

// Half turns

template <class T> struct Atan2pi : Binary<T> {
  static constexpr bool has_steady_loop = false;  // it would spill more than it spares
  static constexpr const char* name = sizeof(T) == 4 ? "vsAtan2pi" : "vdAtan2pi";
  int rare(T a, T b, T& y) const {
    y = T(atan2pi_scalar(a, b));
    return a == 0 && b == 0 ? PUX_STATUS_DOMAIN : PUX_STATUS_OK;
  }
};

// atan2(a, b)/pi and atan(x)/pi from a function that gives the former in the first quadrant.
template <class T, Formula<Register<T>> angle, T least = least_coordinate<T>> struct Atan2piFrom : Atan2pi<T> {
  Mask<T> lanes(Register<T> a, Register<T> b, Register<T>& y) const {
    y = in_quadrant(angle(abs(a), abs(b)), a, b, 1);
    return either_outside(a, b, least);
  }
};
template <class T, Formula<Register<T>> angle, T least = least_coordinate<T>, T largest = largest_coordinate<T>>
struct AtanpiFrom : Unary<T> {
  void rare(T x, T& y) const { y = T(atan2pi_scalar(x, 1)); }
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    y = with_sign(angle(abs(x), all(T(1))), x);
    return outside(x, least, largest) < 0;
  }
};

// Such a function from two breakpoints, and from atan(t)/(pi t) as a function of t^2.
template <class V, V ratio(V)> V plus_atanpi(V offset, V t) { return ratio(t * t) * t + offset; }
template <class V, Formula<V> divide, V ratio(V)>
[[gnu::always_inline]] inline V half_turns_from_two_breakpoints(V a, V b) {
  return from_two_breakpoints<V, divide, plus_atanpi<V, ratio>>(a, b, a > b, 0.5);
}

}  // namespace inverse_trigonometric
