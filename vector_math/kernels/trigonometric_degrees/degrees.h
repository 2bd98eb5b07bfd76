// Angles that come in degrees.
#pragma once
#include "vector_math/exports.h"
#include "vector_math/kernels/trigonometric/capped.h"
#include "vector_math/kernels/trigonometric/reduction.h"

inline namespace trigonometric_degrees {

// Exact reductions of |x|.
template <class T> struct Degrees {
  using V = Register<T>;
  static constexpr bool single = sizeof(T) == 4;
  static constexpr T degree = T(0x1.1df46a2529d39p-6);                    // in radians
  static constexpr T integer = single ? T(to_integer_f) : T(to_integer);  // adding it rounds to an integer
  static constexpr T few = single ? T(0x1p+18) : T(0x1p+19);  // from here on, whole turns must be taken off first

  // Any finite a without most of its whole turns, which go by 2048 or 4096.
  static V few_turns(V a) {
    using Word = std::conditional_t<single, u32, u64>;
    using Bits = std::conditional_t<single, U8, U4>;
    constexpr T far = single ? T(0x1p+38) : T(0x1p+67), many = integer * (single ? 2048 : 4096);
    constexpr int fraction = std::numeric_limits<T>::digits - 1;

    // Far out all numbers are multiples of 8. As 2^12 is 1 modulo 45, they keep their angle 12 binades further down.
    Bits bits = Bits(a), binades = (bits >> fraction) - ((std::bit_cast<Word>(far) >> fraction) - 12);
    a = a <= far ? a : V(bits - (binades / 12 * 12 << fraction));
    V turns = fma(a, all(T(1) / 360), all(many)) - many;
    return fma(turns, all(T(-360)), a);
  }

  // a from the nearest of so many points of a turn.
  template <int to_a_turn> static Angle<V> steps(V a) {
    constexpr T degree_rest = T(single ? 0x1.294e9cp-33 : 0x1.5c1d8becdd291p-62);
    V count = fma(a, all(T(to_a_turn) / 360), all(integer)), rest = fma(count - integer, all(T(-360) / to_a_turn), a);
    V radians = rest * degree;
    return {count, radians, fma(all(degree_rest), rest, fma(rest, all(degree), -radians))};
  }

  // a = 180 n + r, where n is an integer or, for the cosine, half an odd number. Either function of a is then the sine
  // of r, with its sign turned or not.
  struct HalfTurns {
    V n;
    Mask<T> turned;
  };
  template <bool cosine> static HalfTurns half_turns(V a, T to_a_degree = T(1) / 180) {
    V count = fma(cosine ? a + 90 : a, all(to_a_degree), all(integer)), n = count - integer;
    return {cosine ? n - T(0.5) : n, odd(count)};
  }
};

// A function of degrees from what F gives for |x|: near() up to a limit, any() for all finite ones. Unless F
// clamps them, near() gets the larger ones too, and may overflow.
template <class F> struct OfDegrees : F {
  using T = typename F::A;
  using V = Register<T>;
  static V signed_for(V x, V y) { return F::even ? y : V(Mask<T>(y) ^ sign_bit(x)); }

  Mask<T> lanes(V x, V& y) const {
    y = signed_for(x, F::near(F::clamps ? capped_size(x, F::limit) : abs(x)));
    return ~(abs(x) <= F::limit);
  }
  static constexpr bool has_slow_lanes = true;
  Mask<T> slow_lanes(V x, V& y) const {
    y = signed_for(x, F::any(abs(x)));
    return ~(abs(x) <= std::numeric_limits<T>::max());
  }
  int rare(T x, T& y) const { return without_angle(x, y); }
};

}  // namespace trigonometric_degrees
