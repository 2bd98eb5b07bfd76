// What the arctangents share, and atan2(a, b), the angle of the point (b, a).
#pragma once
#include "vector_math/kernel.h"
#include "vector_math/kernels/trigonometric/capped.h"
#include "vector_math/scalar.h"

inline namespace inverse_trigonometric {

// The angle and its ratio to half a turn, whatever the point.
double atan2_scalar(double y, double x);
double atan2pi_scalar(double y, double x);

// Its angle from 0, or for the lanes that are `up` from a quarter turn, where a and b are positive. The tangent is at
// most 1.
template <class V> struct Folded { V top, bottom; };
template <class V> Folded<V> folded(V a, V b, MaskOf<V> up) { return {up ? -b : a, up ? a : b}; }

// An angle of the first quadrant, moved to that of (b, a).
template <class V> V placed(V angle, V a, V b, ElementOf<V> half_turn) {
  return with_sign(with_sign(angle, b) + only(MaskOf<V>(b) < 0, all(half_turn)), a);
}

// atan x from a function of numbers from 0 to 2^100, beyond which nothing changes. NaNs go round it: its steps might
// change their sign and payload.
template <class V, class F> V odd_arctangent(V x, F of_size) {
  return with_sign(of_size(capped_size(x, 0x1p+100)) + only(x != x, x), x);
}

// The point has a coordinate that isn't from `least` to `most` in size.
template <class V, class T> MaskOf<V> either_outside(V a, V b, T least, T most) {
  return (outside(a, least, most) | outside(b, least, most)) < 0;
}

// Below this size a number's corrections, down to 2^-8 of its last place, may be subnormal.
template <class T>
constexpr T least_corrected = power_of_two<T>(Format<T>::min_exponent + std::numeric_limits<T>::digits + 8);

// f(x...) as it is without flushing. Only its result is flushed, if the kernel's mode says so.
template <class F, class... V> auto with_gradual_underflow(F f, V... x) {
  auto y = [&] {
    FpEnvironment unflushed(false);
    return opaque(f(opaque(x)...));
  }();
  return y * opaque(decltype(y){} + 1);
}

// The kernel F of two arguments, for which flushing may take corrections that count in the lanes of F::fragile(). These
// include its rare ones.
template <class F> struct FlushSafe : F {
  using V = Register<typename F::A>;
  MaskOf<V> lanes(V a, V b, V& y) const {
    F::lanes(a, b, y);
    return F::fragile(a, b);
  }
  static constexpr bool has_slow_lanes = true;
  MaskOf<V> slow_lanes(V a, V b, V& y) const {
    const MaskOf<V> rare = F::lanes(a, b, y);
    MaskOf<V> left = rare;
    if constexpr (F::has_slow_lanes) left &= F::slow_lanes(a, b, y);
    if (bits(F::fragile(a, b) & ~rare)) {
      auto angle = [](V a, V b) {
        V y;
        F().lanes(a, b, y);
        return y;
      };
      y = rare ? y : with_gradual_underflow(angle, a, b);
    }
    return left;
  }
};

// As either_outside(), or |a| or |a/b| lies below least_corrected.
template <class V, class T> MaskOf<V> outside_or_tiny(V a, V b, T least, T most) {
  using M = MaskOf<V>;
  M ratio = M(abs(a)) - M(abs(b)) - (M(all(least_corrected<T>)) - M(all(T(1))));  // patterns are nearly logarithms
  return (outside(a, least_corrected<T>, most) | outside(b, least, most) | ratio) < 0;
}

template <class T> constexpr T quarter_turn = T(0x1.921fb54442d18p+0);
template <class T> constexpr T half_turn = T(0x1.921fb54442d18p+1);

template <class T> struct Atan2 : Binary<T> {
  void rare(T a, T b, T& y) const { y = T(atan2_scalar(a, b)); }

  // Those that have a zero beside any number.
  static constexpr bool has_slow_lanes = true;
  Mask<T> slow_lanes(Register<T> a, Register<T> b, Register<T>& y) const {
    y = placed(only(abs(a) > abs(b), all(quarter_turn<T>)), a, b, half_turn<T>);
    return ~(((a == 0) & (b == b)) | ((b == 0) & (a == a)));
  }
};

// The same over pi.
template <class T> struct Atan2pi : Binary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsAtan2pi" : "vdAtan2pi";
  int rare(T a, T b, T& y) const {
    y = T(atan2pi_scalar(a, b));
    return a == 0 && b == 0 ? PUX_STATUS_DOMAIN : PUX_STATUS_OK;
  }
};

// From the angle over pi of points in the first quadrant, with coordinates from `least` to `most`.
template <class T, Register<T> angle(Register<T>, Register<T>), T least, T most> struct Atan2piFrom : Atan2pi<T> {
  Mask<T> lanes(Register<T> a, Register<T> b, Register<T>& y) const {
    y = placed(angle(abs(a), abs(b)), a, b, 1);
    return either_outside(a, b, least, most);
  }
};
template <class T, Register<T> angle(Register<T>, Register<T>), T least, T most> struct AtanpiFrom : Unary<T> {
  void rare(T x, T& y) const { y = T(atan2pi_scalar(x, 1)); }
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    y = with_sign(angle(abs(x), all(T(1))), x);
    return outside(x, least, most) < 0;
  }
};

// Such an angle near 0 or 1/2, from a quotient and from atan(t)/(pi t) for t^2.
template <class V, V quotient(V, V), V slope(V)> [[gnu::always_inline]] inline V near_two(V a, V b) {
  MaskOf<V> up = a > b;
  auto [top, bottom] = folded(a, b, up);
  V t = quotient(top, bottom);
  return slope(t * t) * t + only(up, V{} + 0.5f);
}

// The odd and the even terms of a polynomial.
template <class V> struct Terms { V odd, even; };

}  // namespace inverse_trigonometric
