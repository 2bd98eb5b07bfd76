// The two sets of rules for x^y, pow and powr of IEEE 754, with the statuses that they report.
#pragma once
#include "vector_math/kernels/power/scalar_power.h"

inline namespace power {

template <class T> struct PowerOutcome {
  T value;
  PuxStatus status = PUX_STATUS_OK;

  int store(T& result) const {
    result = value;
    return status;
  }
};

// pow: negative numbers have their whole powers. `power` does those of finite positive numbers but 1.
template <class T, class Power> PowerOutcome<T> by_rules_of_pow(T x, T y, Power power) {
  // 1^y and x^0 are 1, even for a NaN. A subnormal y that the mode flushes is a zero only in single precision.
  bool zero_exponent = sizeof(T) == 4 ? y == 0 : has_zero_pattern(y);
  if (x == 1 || zero_exponent) {
    if (std::isunordered(x, y)) opaque(x + y);  // a signaling NaN raises invalid all the same
    return {1};
  }
  if (std::isunordered(x, y)) return {first_nan(x, y)};

  // Only odd powers keep x's sign. Infinities count as even.
  bool whole = y != 0 && y == std::trunc(y), odd = whole && y / 2 != std::trunc(y / 2);
  T sign = odd && std::signbit(x) ? -1 : 1, size = std::abs(x);

  if (x == 0) {
    if (std::signbit(y)) return {sign * raise_divide_by_zero<T>(), PUX_STATUS_DOMAIN};
    return {sign * 0};
  }
  if (x < 0 && std::isfinite(x) && !whole) return {raise_invalid<T>(), PUX_STATUS_DOMAIN};
  if (size == 1) return {sign};
  if (std::isinf(x) || std::isinf(y)) {
    bool grows = (size > 1) != std::signbit(y);
    return {sign * (grows ? INFINITY : 0)};
  }

  T value = sign * power(size, y);
  return {value, std::isinf(value) ? PUX_STATUS_OVERFLOW : PUX_STATUS_OK};
}

// powr: e^(y ln x). A subnormal number that the mode flushes is no zero here, though it computes like one.
template <class T> PowerOutcome<T> by_rules_of_powr(T x, T y) {
  // Where y ln x is 0 times infinity, or ln x is a NaN, so is the power.
  bool zero_base = has_zero_pattern(x), zero_exponent = has_zero_pattern(y);
  bool indeterminate = (zero_exponent && (zero_base || x == INFINITY)) || (x == 1 && !std::isfinite(y));
  if (indeterminate || std::isnan(x)) return {raise_invalid<T>()};

  // Negative numbers have no logarithm. -0 is among them only for an exponent that is a NaN.
  if (std::signbit(x) && (!zero_base || std::isnan(y))) return {raise_invalid<T>(), PUX_STATUS_DOMAIN};

  if (x == 1 || zero_exponent) return {1};
  if (std::isnan(y)) return {x + y};
  if (x == 0) {
    // The pole is reported only where flushing has made it.
    if (std::signbit(y)) return {raise_divide_by_zero<T>(), zero_base ? PUX_STATUS_OK : PUX_STATUS_DOMAIN};
    return {0};
  }
  if (std::isinf(x) || std::isinf(y)) {
    bool grows = (x > 1) != std::signbit(y);
    return {grows ? x * std::abs(y) : 0};  // infinity, or the NaN of infinity^0 for a flushed y
  }

  UnscaledPower<T> power = scalar_power(x, y);
  T value = power.sum_scaled();
  if (std::isinf(value)) return {value, PUX_STATUS_OVERFLOW};
  return {value, power.binades_below_normal() > power.shallow ? PUX_STATUS_UNDERFLOW : PUX_STATUS_OK};
}

}  // namespace power
