// J and Y of orders 0 and 1 for positive finite numbers, from which those of all orders follow. All is computed in
// double precision. Where a register needs several methods, each gets arguments within its reach in all lanes, so that
// those which it doesn't serve raise no flags.
#pragma once
#include <bit>
#include <cmath>
#include <limits>

#include "bessel_tables.h"
#include "vector_math/constants.h"
#include "vector_math/kernels/bessel/layout.h"
#include "vector_math/kernels/logarithmic/reduction.h"
#include "vector_math/kernels/trigonometric/reduction.h"
#include "vector_math/piecewise.h"
#include "vector_math/two_part.h"

inline namespace bessel {

constexpr Pair<double> two_over_pi_parts = {2 * inverse_pi<double>, 2 * inverse_pi_rest<double>};

// The tables

// value + t (slope + t p(t)) for t = x - centre
inline Pair<D4> tabulated(const double (*table)[BesselRow::columns], FourRows row, D4 x) {
  D4 t = x - row_entry<BesselRow::centre>(table, row);
  D4 p = row_polynomial<BesselRow::highest, BesselRow::square>(table, row, t);
  auto [slope, slope_rest, value, value_rest] = rows(table, row, BesselRow::slope);
  D4 secant = fma(p, t, slope), secant_rest = fma(p, t, slope - secant) + slope_rest;
  return fast_two_sum(value, fma(t, secant, fma(t, secant_rest, value_rest)));
}

constexpr double last_tabulated = std::bit_cast<double>(pattern(tables_end) - 1);
inline L4 j_row(D4 x) { return L4(_mm256_cvtepi32_epi64(_mm256_cvttpd_epi32(rows_per_unit * x))); }
inline L4 y_row(D4 x) { return x < y_intervals_end ? interval_of<y_intervals>(x) : j_row(x) + y_extra_rows; }

template <int n> Pair<D4> tabulated_j(D4 x) { return tabulated(n ? bessel_j1 : bessel_j0, j_row(x), x); }

// Hankel's asymptotic expansion. With the phase w = x - (2n + 1) pi/4, and series P and Q in 1/x,
//   J_n(x) = sqrt(2/(pi x)) (P cos w - Q sin w)
//   Y_n(x) = sqrt(2/(pi x)) (P sin w + Q cos w)

// w = quarters pi/2 + r, with |r| up to about pi/4.
struct Phase {
  U4 quarters;
  D4 r, r_rest;
};
inline Phase phase(D4 x, i64 n) {
  constexpr int quarter_bits = 7, quarter = 1 << quarter_bits;  // the reduction takes 512 steps to a turn
  constexpr Pair<double> step = {pi<double> / (2 * quarter), pi_rest<double> / (2 * quarter)};
  auto [steps, head, rest] = reduce_large(x);
  // The steps beyond the last quarter, less those of pi/4, join the rest.
  D4 m = plus_2_to_52(U4(steps) & (quarter - 1)) - (0x1p52 + quarter / 2);
  auto [angle, angle_rest] = two_product(m, all(step.head));
  auto [r, r_rest] = fast_two_sum(angle, head);
  return {(U4(steps) >> quarter_bits) - u64(n), r, r_rest + (rest + angle_rest + m * step.rest)};
}

// sin r and cos r by Taylor's series. Their rests aren't small: they have all but the first terms.
struct SineCosine {
  Pair<D4> sine, cosine;
};
inline SineCosine sine_cosine(D4 r, D4 r_rest) {
  constexpr double s[] = {-1 / 1307674368000., 1 / 6227020800., -1 / 39916800., 1 / 362880.,
                          -1 / 5040.,          1 / 120.,        -1 / 6.};
  constexpr double c[] = {1 / 20922789888000., -1 / 87178291200., 1 / 479001600., -1 / 3628800.,
                          1 / 40320.,          -1 / 720.,         1 / 24.};
  auto [square, square_rest] = two_product(r, r);
  // cos r = (1 - r^2/2) + r^4 c(r^2)
  D4 half_square = 0.5 * square, head = 1 - half_square;
  D4 higher = fma(square * square, polynomial(square, c), -r * r_rest) - 0.5 * square_rest;
  // sin r = r + r^3 s(r^2)
  return {{r, fma(r * square, polynomial(square, s), r_rest)}, {head, ((1 - head) - half_square) + higher}};
}

// sqrt(2/(pi x)), but amplitude_scale times as much, lest rests underflow.
constexpr double amplitude_scale = 0x1p64;
inline Pair<D4> scaled_amplitude(D4 x) {
  constexpr double c = two_over_pi_parts.head * amplitude_scale * amplitude_scale;
  constexpr double c_rest = two_over_pi_parts.rest * amplitude_scale * amplitude_scale;
  D4 quotient = c / x, root = sqrt(quotient);
  // The root's relative error is (c - root^2 x)/(2 c).
  D4 residual = fma(-root, root, quotient) * x + (fma(-quotient, x, all(c)) + c_rest);
  return {root, root * (residual * (0.5 / c))};
}

struct BothKinds {
  D4 j, y;
};
inline BothKinds hankel_form(D4 x, i64 n, D4 p_less_1, D4 q) {
  auto [quarters, r, r_rest] = phase(x, n);
  auto [sine, cosine] = sine_cosine(r, r_rest);
  // The two formulas, at first with r for w
  D4 whole_sine = sine.head + sine.rest, whole_cosine = cosine.head + cosine.rest;
  cosine.rest += p_less_1 * whole_cosine - q * whole_sine;
  sine.rest += p_less_1 * whole_sine + q * whole_cosine;
  Pair<D4> amplitude = scaled_amplitude(x);
  auto times_amplitude = [&](Pair<D4> v) {
    auto [head, rest] = normalized(v);
    return fma(amplitude.head, head, amplitude.rest * head + amplitude.head * rest) * (1 / amplitude_scale);
  };
  D4 a = times_amplitude(cosine), b = times_amplitude(sine);

  // Each quarter turns (a, b) into (-b, a).
  auto swapped = (quarters & 1) != 0;
  auto negated_if_odd = [](D4 v, U4 count) { return D4(U4(v) ^ count << 63); };
  return {negated_if_odd(swapped ? b : a, (quarters + 1) >> 1), negated_if_odd(swapped ? a : b, quarters >> 1)};
}

// For orders 0 and 1, where the tables have ended.
template <int n> BothKinds asymptotic(D4 x) {
  x = max(x, all(tables_end));
  D4 t = 1 / x, square = t * t;
  return hankel_form(x, n, square * polynomial(square, hankel_p[n]), t * polynomial(square, hankel_q[n]));
}

// The functions

template <int n> D4 first_kind(D4 x) {
  D4 y = tabulated_j<n>(min(x, all(last_tabulated))).head;
  if (auto large = x >= tables_end; bits(large)) y = large ? asymptotic<n>(x).j : y;
  return y;
}

// Up to 1/2, by the ascending series, with a polynomial S:
//   Y0(x) = 2/pi ln x J0(x) + S(x^2)
//   Y1(x) = 2/pi ln x J1(x) + x S(x^2) - 2/(pi x)
template <int n> D4 ascending_y(D4 x) {
  constexpr double lift = 0x1p60, ln_lift = 0x1.4cb5ecf0a965p+5;  // makes a subnormal number a normal one
  auto subnormal = x < std::numeric_limits<double>::min();
  Pair<D4> log = accurate_ln(subnormal ? x * lift : x);
  log.head -= only(subnormal, all(ln_lift));

  const auto [c, c_rest] = two_over_pi_parts;
  D4 series = polynomial(x * x, bessel_y_series[n]);
  auto [head, rest] = log * Pair<D4>{all(c), all(c_rest)} * tabulated_j<n>(x);
  if (n == 0) return head + (rest + series);

  // x Y1(x) = sum + sum_rest
  D4 small_terms = x * (head + (rest + x * series)) - c_rest;
  auto [sum, sum_rest] = fast_two_sum(all(-c), small_terms);
  // The quotient is corrected by its residual, unless it has overflowed.
  D4 quotient = sum / x, finite = max(quotient, all(std::numeric_limits<double>::lowest()));
  D4 residual = fma(-finite, x, sum) + sum_rest;
  return quotient == finite ? finite + residual / x : quotient;
}

template <int n> D4 second_kind(D4 x) {
  D4 first_tabulated = all(y_intervals.first), in_table = max(min(x, all(last_tabulated)), first_tabulated);
  D4 y = tabulated(n ? bessel_y1 : bessel_y0, y_row(in_table), in_table).head;
  if (auto large = x >= tables_end; bits(large)) y = large ? asymptotic<n>(x).y : y;
  if (auto small = x < first_tabulated; bits(small)) y = small ? ascending_y<n>(min(x, first_tabulated)) : y;
  return y;
}

// The lanes that these can't do. A quiet NaN raises no flag here.
template <class V> MaskOf<V> not_positive_and_finite(V x) { return finite_or_zero(x) <= 0; }

// Y of such elements. A negative subnormal number has no result also when it counts as 0.
template <class T> T special_y(T x) {
  if (std::isnan(x)) return x;
  if (pattern(x) > pattern(-T(0))) return std::numeric_limits<T>::quiet_NaN();
  return x == 0 ? -INFINITY : 0;
}

}  // namespace bessel
