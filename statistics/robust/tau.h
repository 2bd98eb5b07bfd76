// The tau estimate of location and scale, of Yohai and Zamar, without a consistency factor.
#pragma once
#include <cmath>

#include "statistics/register_sum.h"

template <class T> struct TauEstimate {
  T location, scale;

  T inverse_scale() const { return scale > 0 ? 1 / scale : T(0); }
};

// Of n values v, from their median and their median absolute deviation.
template <class T> TauEstimate<T> tau_estimate(const T* v, i64 n, T median, T mad) {
  constexpr T c1 = 4.5, c2 = 3;  // Maronna and Zamar's choice
  const T inverse_mad = mad > 0 ? 1 / mad : T(0);

  // location = sum of w v / sum of w, with w = (1 - t^2)^2 for t = |v - median| / (c1 mad) <= 1, else 0
  RegisterSum<T> weights, sum;
  for_elements<T>(n, [&](auto at) {
    const Register<T> x = at.load(v), t = abs(x - all(median)) * all(inverse_mad * (1 / c1));
    const Register<T> root_of_weight = fma(-t, t, all(T(1))), weight = only(t <= 1, root_of_weight * root_of_weight);
    weights.add(at, weight);
    sum.add(at, if_weighted(weight, weight * x));
  });
  const T location = weights.total() == 0 ? T(0) : sum.total() / weights.total();

  // scale^2 = mad^2 (sum of min(r^2, c2^2)) / n, with r = (v - location) / mad
  RegisterSum<T> squares;
  for_elements<T>(n, [&](auto at) {
    const Register<T> r = (at.load(v) - all(location)) * all(inverse_mad);
    squares.add(at, abs(r) <= c2 ? r * r : all(c2 * c2));
  });
  return {location, mad * T(std::sqrt(double(squares.total() / T(n))))};
}
