// Powers that are 0 or infinity because they leave the range, as in signals that fade. A rough logarithm tells them:
// for doubles, half the least number is 2^-1075, so 0.5^2000 is 0 without doubt. Close calls are left to the scalar
// steps.
#pragma once
#include "vector_math/kernels/power/power.h"

inline namespace power {

// x^y is 0 if y log2 x is below minus this number, and infinity if it's above this number.
template <class T> constexpr T octaves_in_range = std::numeric_limits<T>::digits - Format<T>::min_exponent + 1;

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

// For the rare lanes of positive normal x, 0 or infinity if that is the power, and otherwise `to_be_computed`. For a
// power of two nothing is rounded, as in the scalar steps: its power may be exact, which raises no flag.
template <class V> V power_out_of_range(MaskOf<V> rare, V x, V y) {
  using T = ElementOf<V>;
  using L = std::numeric_limits<T>;
  const V one = all(T(1)), in_range = all(to_be_computed<T>);
  rare &= ~(not_between(x, L::min(), L::max()) | not_between(abs(y), T(1), L::max()));
  if (!bits(rare)) return in_range;

  constexpr T enough = power_of_two<T>(L::digits + 11);  // with this |y| every x but 1 gets there
  V octaves = abs(rough_log2(rare ? x : one)) * capped_size(y, enough);
  MaskOf<V> falls = (MaskOf<V>(x) < MaskOf<V>(one)) ^ (MaskOf<V>(y) < 0);
  return octaves > octaves_in_range<T> ? only(~falls, all(L::infinity())) : in_range;
}

// Gives the rare lanes whose power vanishes their 0, by the rules of pow, and returns the others. These come marked
// `to_be_computed`; overflows and fractional powers of negative numbers get their own marks here.
template <class V> MaskOf<V> without_vanishing(MaskOf<V> rare, V x, V y, V& result) {
  using T = ElementOf<V>;
  using L = std::numeric_limits<T>;
  if (!bits(rare)) return rare;
  const MaskOf<V> has_power = (MaskOf<V>(x) >= 0) | whole(y);
  const MaskOf<V> invalid =
      rare & ~(has_power | not_between(x, -L::min(), -L::max()) | not_between(abs(y), L::min(), L::max()));
  result = invalid ? all(L::quiet_NaN()) : result;

  V size = power_out_of_range(rare & has_power, abs(x), y);
  MaskOf<V> vanishes = size == 0, out_of_range = size != to_be_computed<T>;
  if (!bits(out_of_range)) return rare;
  if (bits(vanishes)) raise_underflow<T>();
  if (bits(vanishes ^ out_of_range)) raise_overflow<T>();
  V sign = only(~whole(only(out_of_range, y) / 2), V(sign_bit(x)));  // odd powers keep it
  result = out_of_range ? with_sign(size, sign) : result;
  return rare & ~vanishes;
}

// The rules of pow for an element that without_vanishing() has left, with its mark in `result`.
template <class T, class Power> int rare_pow(T x, T y, T& result, Power power) {
  if (std::isinf(result)) return PUX_STATUS_OVERFLOW;
  if (!std::isnan(result)) return by_rules_of_pow(x, y, power).store(result);
  result = raise_invalid<T>();
  return PUX_STATUS_DOMAIN;
}

// powr reports powers that vanish, too. So slow_lanes() does only plain cases, and marks the others.
template <class T> struct Powr : Binary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsPowr" : "vdPowr";
  static constexpr bool has_slow_lanes = true, has_marks = true, keeps_nans = false;
  Mask<T> slow_lanes(Mask<T> rare, Register<T> x, Register<T> y, Register<T>& result) const {
    result = power_out_of_range(rare, x, y);
    result = is_nan(x) ? all(std::numeric_limits<T>::quiet_NaN()) : result;

    const Mask<T> own = is_own_power(x, y);
    const Mask<T> nan_exponent = is_ordinary(x) & is_nan(y);
    result = own ? x : nan_exponent ? only(nan_exponent, y) * 1 : result;
    return ~(own | nan_exponent);
  }
  int rare(T x, T y, T& result) const {
    if (result == to_be_computed<T>) return by_rules_of_powr(x, y).store(result);
    if (std::isnan(result)) {
      result = raise_invalid<T>();
      return PUX_STATUS_OK;
    }
    if (result != 0) return raise_overflow<T>(), PUX_STATUS_OVERFLOW;
    return raise_underflow<T>(), PUX_STATUS_UNDERFLOW;
  }
};

}  // namespace power
