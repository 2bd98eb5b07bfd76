// What the gamma functions and exponential integrals share.
#pragma once
#include "gamma_tables.h"
#include "vector_math/constants.h"
#include "vector_math/kernel.h"
#include "vector_math/kernels/gamma/layout.h"
#include "vector_math/kernels/logarithmic/reduction.h"
#include "vector_math/piecewise.h"
#include "vector_math/scalar.h"
#include "vector_math/two_part.h"

inline namespace gamma_functions {

constexpr double half_ln_2pi = 0x1.d67f1c864beb5p-1;  // of Stirling's series

// Closer to 0 than this, the rests in sums of two parts could underflow.
constexpr double tiny = 0x1p-128;

constexpr unsigned all_four_lanes = 0xf;

template <class V> V floor_of(V x) { return rounded<downward | silently>(x); }

// ln x for positive normal numbers, to 2 ulp: x = 2^exponent (1 + r)/R, and a table has ln R.
inline D4 ln(D4 x) {
  auto [row, R, r] = reduced(x);
  D4 log = fma(ln_series(r), r * r, r) + pick(ln_centred, {row, first_ln_row});
  return fma(centred_exponent(x, R), all(ln2<double>), log);
}

// The nearest multiple j/steps to an x from 0 to 1, and x - j/steps.
struct GridPoint {
  L4 j;
  D4 t;
};
template <int steps> GridPoint nearest_point(D4 x) {
  constexpr double shifter = 0x1p52 / steps;  // a sum with it has j in its last bits
  D4 shifted = x + shifter;
  return {L4(shifted) & (2 * steps - 1), x - (shifted - shifter)};
}

// The polynomial c0 + c1 t + t^2 p(t) of a precise row, to 60 bits.
template <int columns> Pair<D4> precise_polynomial(const double (*table)[columns], FourRows row, D4 t) {
  D4 p = row_polynomial<0, PreciseRow::slope - 1>(table, row, t);
  auto [linear, linear_rest] = two_product(row_entry<PreciseRow::slope>(table, row), t);
  auto [sum, sum_rest] = fast_two_sum(row_entry<PreciseRow::value>(table, row), linear);
  D4 of_rests = row_polynomial<PreciseRow::slope_rest, PreciseRow::value_rest>(table, row, t);
  return fast_two_sum(sum, fma(t * t, p, sum_rest + (linear_rest + of_rests)));
}

// a |sin(pi a)|/pi, to 60 bits. By Euler's reflection formula, |gamma(-a)| is 1 over this and gamma(a).
inline Pair<D4> reflection_factor(D4 a) {
  D4 f = a - floor_of(a);
  auto [j, t] = nearest_point<sine_steps>(min(f, 1 - f));
  auto [sine, sine_rest] = precise_polynomial(sine_data, j, t);
  auto [product, product_rest] = two_product(a, sine);
  return {product, product_rest + a * sine_rest};
}

}  // namespace gamma_functions
