// The angle of a point in two parts, right to some 60 bits.
#pragma once
#include "angle_tables.h"
#include "vector_math/constants.h"
#include "vector_math/scalar.h"
#include "vector_math/two_part.h"

inline namespace inverse_trigonometric {

// atan(y/x) for positive numbers. With c the middle of the half binade in which y/x lies,
//   atan(y/x) = atan c + atan t,  t = (y - c x)/(x + c y).
// Below 1/8, c is 0; beyond 2^54 any large c will do.
inline Pair<D4> arctangent(D4 y, D4 x) {
  constexpr double first_row = 0x1.8p-4, last_row = 0x1.8p+53;
  constexpr int shift = Format<double>::fraction_bits - 1;  // which leaves the exponent and one bit

  // max() gives its second operand for a NaN. Only that keeps the row within the table.
  D4 tangent = min(max(y / x, all(first_row)), all(last_row));
  L4 half_binade = L4(U4(tangent) >> shift);
  auto [atan_c, atan_c_rest] = rows(atan_of_half_binades, half_binade - i64(pattern(first_row) >> shift));
  D4 c = only(tangent >= 0.125, D4(half_binade << shift | i64(1) << (shift - 1)));

  // y - c x = top + top_rest, where y - cx is exact, and x + c y = bottom + bottom_rest.
  auto [cx, cx_lost] = two_product(c, x);
  D4 difference = y - cx, top = difference - cx_lost, top_rest = (difference - top) - cx_lost;
  auto [cy, cy_lost] = two_product(c, y);
  auto [bottom, bottom_lost] = fast_two_sum(max(x, cy), min(x, cy));
  auto [t, t_rest] = normalized(Pair<D4>{top, top_rest} / Pair<D4>{bottom, bottom_lost + cy_lost});

  // atan t = t + t p
  D4 square = t * t;
  D4 p = square * polynomial(square, -0x1.029bd34239994p-4, 0x1.3ab7c1048afd1p-4, -0x1.745be69cca475p-4,
                             0x1.c71c6f9b157d3p-4, -0x1.2492492382a27p-3, 0x1.99999999991bbp-3, -0x1.5555555555555p-2);
  auto [tp, tp_lost] = two_product(t, p);
  auto [first, first_lost] = fast_two_sum(atan_c, t);
  auto [sum, sum_lost] = fast_two_sum(first, tp);
  return {sum, sum_lost + (first_lost + (fma(t_rest, p, tp_lost) + (t_rest + atan_c_rest)))};
}

// An angle of the first quadrant, or pi less that where x is negative.
inline Pair<D4> on_side_of(D4 x, Pair<D4> right) {
  auto [left, lost] = fast_two_sum(all(pi<double>), -right.head);
  return select(x < 0, Pair<D4>{left, lost + (pi_rest<double> - right.rest)}, right);
}

// The angle of (x, y) for positive y.
inline Pair<D4> angle(D4 y, D4 x) { return on_side_of(x, arctangent(y, abs(x))); }

// An angle over pi.
inline D4 in_half_turns(Pair<D4> angle) {
  auto [head, lost] = two_product(angle.head, all(inverse_pi<double>));
  return head + (lost + fma(angle.head, all(inverse_pi_rest<double>), angle.rest * inverse_pi<double>));
}

}  // namespace inverse_trigonometric
