// Marsaglia and Tsang's method for gamma numbers of a shape alpha >= 1. A Gaussian number x makes the candidate d v,
// with v = (1 + c x)^3, d = alpha - 1/3 and c = 1 / sqrt(9 d). A uniform number u decides on it.
#pragma once
#include "random/distributions/frame.h"

template <class T> class MarsagliaTsang {
  T c_, d_;

 public:
  explicit MarsagliaTsang(T alpha) : c_(1 / T(__kivdSqrt(std::fma(9.0, double(alpha), -3.0)))), d_(alpha - T(1. / 3)) {}

  T cube(T x) const {
    const T t = std::fma(c_, x, T(1));
    return t * t * t;
  }
  T value(T v) const { return v * d_; }

  // 1 - 0.0331 x^4: a u below it is accepted.
  static T squeeze(T x) {
    const T square = x * x;
    return std::fma(square * square, T(-0.0331), T(1));
  }

  bool accepts(T x, T u, T v, T squeeze) const { return v > 0 && (squeeze > u || passes_full_test(x, u, v)); }

 private:
  // ln u < x^2 / 2 + d (1 - v + ln v)
  bool passes_full_test(T x, T u, T v) const {
    constexpr auto ln = by_precision<T>(__kivsLn, __kivdLn);
    const T ln_u = ln(u);
    return std::fma(ln(v) + (1 - v), d_, T(0.5) * (x * x)) > ln_u;
  }
};
