// J and Y of orders 0 and 1 for positive finite numbers, from which those of all orders follow. All is computed in
// double precision.
#pragma once
#include "bessel_tables.h"
#include "vector_math/kernels/logarithmic/logarithmic.h"
#include "vector_math/kernels/trigonometric/reduction.h"
#include "vector_math/scalar.h"
#include "vector_math/two_part.h"

inline namespace bessel {

// A table's curves at x.
template <std::size_t n> Pair<D4> curve(const double (&table)[n][16], FourRows row, D4 x) {
  auto [centre, p, a, b] = rows(table, row);
  D4 t = x - centre;
  p = fma(fma(p, t, a), t, b);
  for (int column = 4; column < 12; column += 4) {
    auto [a, b, c, d] = rows(table, row, column);
    p = fma(fma(fma(fma(p, t, a), t, b), t, c), t, d);
  }
  auto [slope, slope_rest, value, value_rest] = rows(table, row, 12);
  D4 whole_slope = fma(p, t, slope), lost = fma(p, t, slope - whole_slope) + slope_rest;
  D4 rise = fma(t, whole_slope, fma(t, lost, value_rest)), head = value + rise;
  return {head, (value - head) + rise};
}

// In which half x is, and in which eighth of an octave, counted from 1/2.
inline L4 half(D4 x) { return L4(_mm256_cvtepi32_epi64(_mm256_cvttpd_epi32(2 * x))); }
inline L4 eighth(D4 x) { return L4(U4(x) >> 49) - (1022 << 3); }

// J_n and Y_n far from 0: the cosine and the sine of a wave with the phase x - (2n + 1) pi/4, modulated by Hankel's
// series. Of the even one the first term, 1, is left out.
struct Wave {
  D4 first_kind, second_kind;
};
inline Wave wave(D4 x, i64 n, D4 even, D4 odd_terms) {
  // The phase is r and some quarters of a turn.
  auto [steps, head, rest] = reduced(x);  // 512 steps to a turn
  constexpr double step = 0x1.921fb54442d18p-7, step_rest = 0x1.1a62633145c07p-61;
  D4 m = D4((U4(steps) & 127) | U4(all(0x1p52))) - (0x1p52 + 64), angle = m * step, r = angle + head;
  D4 r_rest = ((angle - r) + head) + (rest + fma(m, all(step), -angle) + m * step_rest);
  U4 quarters = (U4(steps) >> 7) - u64(n);

  constexpr double s[] = {-1 / 1307674368000., 1 / 6227020800., -1 / 39916800., 1 / 362880.,
                          -1 / 5040.,          1 / 120.,        -1 / 6.};
  constexpr double c[] = {1 / 20922789888000., -1 / 87178291200., 1 / 479001600., -1 / 3628800.,
                          1 / 40320.,          -1 / 720.,         1 / 24.};
  D4 square = r * r, fall = 0.5 * square, top = 1 - fall;
  D4 more = fma(square * square, polynomial(square, c), -r * r_rest) - 0.5 * fma(r, r, -square);
  Pair<D4> sine = {r, fma(r * square, polynomial(square, s), r_rest)}, cosine = {top, ((1 - top) - fall) + more};
  D4 whole_sine = sine.head + sine.rest, whole_cosine = cosine.head + cosine.rest;
  cosine.rest += even * whole_cosine - odd_terms * whole_sine;
  sine.rest += even * whole_sine + odd_terms * whole_cosine;

  // The wave's size is the root of 2/(pi x).
  constexpr double factor = 0x1.45f306dc9c883p+127,
                   factor_rest = -0x1.6b01ec5417056p+73;  // 2^129/pi: no rest underflows
  D4 inverse = factor / x, root = _mm256_sqrt_pd(inverse);
  D4 lost = fma(-root, root, inverse) * x + (fma(-inverse, x, all(factor)) + factor_rest);
  D4 root_rest = root * (lost * (0.5 / factor));
  auto sized = [&](Pair<D4> v) {
    D4 head = v.head + v.rest, rest = (v.head - head) + v.rest;
    return 0x1p-64 * fma(root, head, root_rest * head + root * rest);
  };
  D4 a = sized(cosine), b = sized(sine);
  auto swapped = (quarters & 1) != 0;
  auto with_sign_bit = [](D4 v, U4 bit) { return D4(U4(v) ^ bit << 63); };
  return {with_sign_bit(swapped ? b : a, (quarters + 1) >> 1), with_sign_bit(swapped ? a : b, quarters >> 1)};
}
template <int n> Wave far(D4 x) {
  D4 y = 1 / x, square = y * y;
  return wave(x, n, square * polynomial(square, hankel_even[n]), y * polynomial(square, hankel_odd[n]));
}

// Where the tables end.
constexpr double far_from = 38.5, last_near = 0x1.33fffffffffffp+5;

template <int n> Pair<D4> j_near(D4 x) { return curve(n ? bessel_j1 : bessel_j0, half(x), x); }

template <int n> D4 j(D4 x) {
  auto is_far = x >= far_from;
  D4 result = j_near<n>(min(x, all(last_near))).head;
  if (bits(is_far)) result = is_far ? far<n>(max(x, all(far_from))).first_kind : result;
  return result;
}

// Up to 1/2, where the logarithm counts.
template <int n> D4 y_next_to_0(D4 x) {
  auto subnormal = x < 0x1p-1022;
  auto [log, log_rest] = accurate_ln(subnormal ? x * 0x1p60 : x);
  log -= subnormal ? all(0x1.4cb5ecf0a965p+5) : D4{};  // 60 ln 2

  constexpr double two_over_pi = 0x1.45f306dc9c883p-1, two_over_pi_rest = -0x1.6b01ec5417056p-55;
  D4 series = polynomial(x * x, bessel_y_series[n]);
  auto [head, rest] = Pair<D4>{log, log_rest} * Pair<D4>{all(two_over_pi), all(two_over_pi_rest)} * j_near<n>(x);
  if (n == 0) return head + (rest + series);
  D4 more = x * (head + (rest + x * series)) - two_over_pi_rest, sum = more - two_over_pi, quotient = sum / x;
  D4 finite = max(quotient, all(std::numeric_limits<double>::lowest()));
  D4 lost = fma(-finite, x, sum) + (more - (sum + two_over_pi));
  return quotient == finite ? finite + lost / x : quotient;
}

template <int n> D4 y(D4 x) {
  auto is_far = x >= far_from, next_to_0 = x < 0.5;
  D4 near = max(min(x, all(last_near)), all(0.5));
  L4 row = near < 4 ? eighth(near) : half(near) + 16;
  D4 result = curve(n ? bessel_y1 : bessel_y0, row, near).head;
  if (bits(is_far)) result = is_far ? far<n>(max(x, all(far_from))).second_kind : result;
  if (bits(next_to_0)) result = next_to_0 ? y_next_to_0<n>(min(x, all(0.5))) : result;
  return result;
}

// f of each element, computed in double precision.
template <class F> D4 through_double(F f, D4 x) { return f(x); }
template <class F> F8 through_double(F f, F8 x) { return narrowed(f(lower(x)), f(upper(x))); }

// The lanes that aren't positive and finite. Patterns are compared first, so that a NaN raises no flag.
template <class V> auto not_positive_and_finite(V x) {
  return only(~beyond(x, std::numeric_limits<ElementOf<V>>::max()), x) <= 0;
}

// Y of such elements. A negative subnormal number has no result also when it counts as 0.
template <class T> T y_at_special(T x) {
  if (std::isnan(x)) return x;
  if (pattern(x) > pattern(-T(0))) return std::numeric_limits<T>::quiet_NaN();
  return x == 0 ? -INFINITY : 0;
}

}  // namespace bessel
