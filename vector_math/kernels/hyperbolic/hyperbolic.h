// What the vector paths of cosh and sinh leave: NaN, infinities and large numbers, for which both are e^|x|/2.
#pragma once
#include <cmath>

#include "vector_math/kernel.h"
#include "vector_math/kernels/exponential/exponential.h"
#include "vector_math/scalar.h"

inline namespace hyperbolic {

// The least x for which e^x/2 overflows.
template <class T> constexpr T overflow_from = T(sizeof(T) == 4 ? 0x1.65a9fap+6 : 0x1.633ce8fb9f87ep+9);

// e^x/2 = 2^(n/64 - 1) e^r for x = n ln 2/64 + r.
inline double half_exp(double x) {
  auto [n, expm1_r] = rare_steps(x);
  auto [head, rest] = exp2_64[n & 63];
  return times_power_of_two(head + (head * expm1_r + rest), (n >> 6) - 1);
}

template <class T> struct Cosh : Unary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsCosh" : "vdCosh";

  int rare(T x, T& y) const {
    if (!std::isfinite(x)) {
      y = x * x;
    } else if (std::abs(x) >= overflow_from<T>) {
      y = INFINITY;
      return PUX_STATUS_OVERFLOW;
    } else {
      y = T(half_exp(std::abs(x)));
    }
    return PUX_STATUS_OK;
  }
};

template <class T> struct Sinh : Unary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsSinh" : "vdSinh";

  int rare(T x, T& y) const {
    if (!std::isfinite(x)) {
      y = x + x;
    } else if (std::abs(x) >= overflow_from<T>) {
      y = std::copysign(raise_overflow<T>(), x);
      return PUX_STATUS_OVERFLOW;
    } else {
      y = std::copysign(T(half_exp(std::abs(x))), x);
    }
    return PUX_STATUS_OK;
  }
};

}  // namespace hyperbolic
