// Powers that are 0 because they underflow, as in signals that fade. A rough logarithm tells them: for doubles, half
// the least number is 2^-1075, so 0.5^2000 is 0 without doubt. Close calls are left to the scalar steps.
#pragma once
#include "vector_math/kernels/power/power.h"

inline namespace power {

// x^y is 0 if y log2 x is below minus this number.
template <class T> constexpr T vanishing_octaves = std::numeric_limits<T>::digits - Format<T>::min_exponent + 1;

// log2 x to 3 digits, and without rounding for a power of two.
template <class V> V rough_log2(V x) {
  using T = ElementOf<V>;
  // x = 2^exponent (1 + f) with f from -1/3 to 1/3
  constexpr auto least = pattern(T(2) / 3);
  Patterns<T> from_least = Patterns<T>(x) + (pattern(T(1)) - least);
  V exponent = biased_exponent(V(from_least)) - Format<T>::max_exponent;
  V f = V((from_least & Format<T>::fraction_mask) + least) - 1;
  return fma(f, polynomial(f, T(-0.3895), T(0.5154), T(-0.7209), T(1.4422)), exponent);
}

// The rare lanes of positive normal x whose power vanishes. For a power of two nothing is rounded, as in the scalar
// steps: its power may be exact, which raises no flag.
template <class V> MaskOf<V> vanishing(MaskOf<V> rare, V x, V y) {
  using T = ElementOf<V>;
  using L = std::numeric_limits<T>;
  rare &= ~(not_between(x, L::min(), L::max()) | not_between(abs(y), T(1), L::max()));
  if (!bits(rare)) return rare;

  constexpr T enough = power_of_two<T>(L::digits + 11);  // with this |y| every x but 1 gets there
  MaskOf<V> falls = rare & ((MaskOf<V>(x) < MaskOf<V>(all(T(1)))) ^ (MaskOf<V>(y) < 0));
  V octaves = abs(rough_log2(falls ? x : all(T(1)))) * capped_size(y, enough);
  return falls & (octaves > vanishing_octaves<T>);
}

// Gives the rare lanes such powers by the rules of pow, and returns those that are left.
template <class V> MaskOf<V> without_vanishing(MaskOf<V> rare, V x, V y, V& result) {
  if (!bits(rare)) return rare;
  // Negative numbers have whole powers only, and odd ones keep the sign.
  MaskOf<V> vanishes = vanishing(rare & ((MaskOf<V>(x) >= 0) | whole(y)), abs(x), y);
  if (!bits(vanishes)) return rare;
  V sign = only(~whole(only(vanishes, y) / 2), V(sign_bit(x)));
  result = vanishes ? with_sign(all(raise_underflow<ElementOf<V>>()), sign) : result;
  return rare & ~vanishes;
}

// powr reports powers that vanish, which only rare() can do. So slow_lanes() leaves every rare lane to it, with a mark
// in `result`: 0 if the power vanishes, and 1 if it must be computed.
template <class T> struct Powr : Binary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsPowr" : "vdPowr";
  static constexpr bool has_slow_lanes = true, keeps_nans = false;
  Mask<T> slow_lanes(Mask<T> rare, Register<T> x, Register<T> y, Register<T>& result) const {
    result = vanishing(rare, x, y) ? all(T(0)) : all(T(1));
    return ~Mask<T>{};
  }
  int rare(T x, T y, T& result) const {
    if (result != 0) return by_rules_of_powr(x, y).store(result);
    result = raise_underflow<T>();
    return PUX_STATUS_UNDERFLOW;
  }
};

}  // namespace power
