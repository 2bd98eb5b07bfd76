// Logarithms of single elements, for those that the vector paths leave.
#pragma once
#include <cmath>

#include "vector_math/kernels/logarithmic/reduction.h"

inline namespace logarithmic {

// The special cases of any logarithm; `log` does the positive finite numbers. The pole and the NaN raise no flag.
template <class T, class Log> int any_logarithm(T x, T& y, Log log) {
  if (x == 0) {
    y = -INFINITY;
    return PUX_STATUS_SINGULARITY;
  }
  if (std::isless(x, T(0))) {
    y = NAN;
    return PUX_STATUS_DOMAIN;
  }
  y = std::isfinite(x) ? T(log(x)) : x * x;
  return PUX_STATUS_OK;
}

// A positive x is 2^exponent (head + rest), with a sum from 1 to 2 that lies next to 1 + row/64. That has a short
// reciprocal, whose product with the head is exact and whose logarithm stands in the tables named *_rare.
template <class T> struct ScalarLogReduction {
  T exponent, head, rest, reciprocal;
  int row;
};
template <int head_bits, int reciprocal_bits, class T> ScalarLogReduction<T> scalar_reduced(T x) {
  auto [m, exponent] = decompose(x);
  T head = std::rint(m * power_of_two<T>(head_bits)) * power_of_two<T>(-head_bits);
  int row = int(std::rint(64 * m)) - 64;
  T reciprocal = T(std::rint((64 << reciprocal_bits) / (64.0 + row)) / (1 << reciprocal_bits));
  return {T(exponent), head, m - head, reciprocal, row};
}

// ln x for a positive finite x.
inline double rare_ln(double x) {
  constexpr Pair<double> ln2 = {0x1.62e42fefa38p-1, 0x1.ef35793c7673p-45};  // the head's multiples are exact
  auto [exponent, m_head, m_rest, reciprocal, row] = scalar_reduced<31, 11>(x);
  // m reciprocal = 1 + r, and ln x = exponent ln 2 - ln reciprocal + r + r^2 p(r).
  double r_head = fma(reciprocal, m_head, -1.0), r_rest = reciprocal * m_rest, r = r_head + r_rest;
  double p = polynomial(r, -0x1.000b405a2836dp-3, 0x1.249c02481059dp-3, -0x1.555555228b38fp-3, 0x1.9999997b36c81p-3,
                        -0x1.0000000000262p-2, 0x1.5555555555613p-2, -0.5);
  auto [log_head, log_rest] = ln_rare[row];
  return ((exponent * ln2.head + log_head) + r_head) + (((exponent * ln2.rest + log_rest) + r_rest) + r * (r * p));
}

// The logarithm of a positive finite x to another base, with the constants of that base.
template <class T, int head_bits, int reciprocal_bits> struct ScalarLogarithm {
  double c;                // near 1/ln(base), times a power of two
  Pair<T> log_of_2;        // the head's multiples are exact
  const T (&logs)[65][2];  // of the reciprocals' inverses
  const T (&series)[8];    // log(1 + r/c) = r + r series(r)

  T operator()(T x) const {
    auto [exponent, m_head, m_rest, reciprocal, row] = scalar_reduced<head_bits, reciprocal_bits>(x);
    // m (c reciprocal) = c + r + r_rest
    T factor = T(c * reciprocal), factor_head = without_last_bits<13>(all(factor))[0];
    T r = fma(factor_head, m_head, -T(c)), r_rest = fma(m_head, factor - factor_head, factor * m_rest);
    T p = polynomial(r + r_rest, series);
    // log x = (exponent log 2 - log reciprocal) + (r + r_rest)(1 + p)
    auto [log_head, log_rest] = logs[row];
    T head = exponent * log_of_2.head + log_head, rest = exponent * log_of_2.rest + log_rest;
    return (head + r) + fma(r, p, r_rest + fma(p, r_rest, rest));
  }
};

}  // namespace logarithmic
