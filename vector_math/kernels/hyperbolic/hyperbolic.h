// What the vector paths of cosh and sinh leave: NaN, infinities and large numbers, for which both are e^|x|/2.
#pragma once
#include <cmath>
#include <limits>

#include "vector_math/kernels/exponential/exponential.h"
#include "vector_math/scalar.h"

inline namespace hyperbolic {

// Both overflow from here on.
template <class T> constexpr T overflow = T(sizeof(T) == 4 ? 0x1.65a9fap+6 : 0x1.633ce8fb9f87ep+9);

// e^x/2.
inline double half_exp(double x) {
  auto [n, growth] = rare_steps(x);
  auto [head, rest] = exp2_64[n & 63];
  return times_power_of_two(head + (head * growth + rest), (n >> 6) - 1);
}

template <class T> int rare_cosh(T x, T& y) {
  if (!std::isfinite(x)) return y = x * x, PUX_STATUS_OK;
  if (std::abs(x) >= overflow<T>) return y = INFINITY, PUX_STATUS_OVERFLOW;
  return y = T(half_exp(std::abs(x))), PUX_STATUS_OK;
}
template <class T> int rare_sinh(T x, T& y) {
  if (!std::isfinite(x)) return y = x + x, PUX_STATUS_OK;
  if (std::abs(x) >= overflow<T>) return y = x * std::numeric_limits<T>::max(), PUX_STATUS_OVERFLOW;
  return y = std::copysign(T(half_exp(std::abs(x))), x), PUX_STATUS_OK;
}

}  // namespace hyperbolic
