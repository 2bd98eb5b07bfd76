// The angle of a point, right to some 60 bits, for elements that quicker ways leave.
#pragma once
#include "angle_tables.h"
#include "vector_math/lanes.h"
#include "vector_math/two_part.h"

inline namespace inverse_trigonometric {

// atan(y/x) for positive numbers. With c in the middle of its half octave, what atan c leaves is the angle of
// (x + c y, y - c x). Below 1/8, c is 0; beyond 2^54 any large c will do.
inline Pair<D4> arctangent(D4 y, D4 x) {
  constexpr double below = 0x1.8p-4;
  D4 tangent = min(max(y / x, all(below)), all(0x1.8p+53));
  L4 half_octave = L4(U4(tangent) >> 51);
  auto [start, start_rest] = rows(atan_of_half_octaves, half_octave - (std::bit_cast<i64>(below) >> 51));
  D4 c = D4((half_octave << 51 | i64(1) << 50) & (tangent >= 0.125));

  D4 cx = c * x, cx_lost = fma(c, x, -cx), difference = y - cx, top = difference - cx_lost;
  D4 cy = c * y, cy_lost = fma(c, y, -cy), large = max(x, cy);
  auto [bottom, lost] = fast_two_sum(large, min(x, cy));
  D4 top_rest = (difference - top) - cx_lost, bottom_rest = lost + cy_lost;
  D4 inverse = 1.0 / bottom, near = top * inverse;
  auto [t, t_rest] = fast_two_sum(near, inverse * (fma(-near, bottom, top) + fma(-near, bottom_rest, top_rest)));

  D4 square = t * t;
  D4 p = square * polynomial(square, -0x1.029bd34239994p-4, 0x1.3ab7c1048afd1p-4, -0x1.745be69cca475p-4,
                             0x1.c71c6f9b157d3p-4, -0x1.2492492382a27p-3, 0x1.99999999991bbp-3, -0x1.5555555555555p-2);
  D4 bend = t * p, bend_rest = fma(t_rest, p, fma(t, p, -bend));
  auto [line, line_lost] = fast_two_sum(start, t);
  auto [angle, angle_lost] = fast_two_sum(line, bend);
  return {angle, angle_lost + (line_lost + (bend_rest + (t_rest + start_rest)))};
}

// The angle of (x, y) for positive y.
inline Pair<D4> angle(D4 y, D4 x) {
  auto [head, rest] = arctangent(y, abs(x));
  auto [left, lost] = fast_two_sum(all(0x1.921fb54442d18p+1), -head);
  L4 on_left = x < 0;
  return {on_left ? left : head, on_left ? lost + (0x1.1a62633145c07p-53 - rest) : rest};
}

// An angle over pi.
inline D4 half_turns(Pair<D4> angle) {
  D4 inverse_pi = all(0x1.45f306dc9c883p-2), head = angle.head * inverse_pi;
  D4 lost = fma(angle.head, inverse_pi, -head);
  return head + (lost + fma(angle.head, all(-0x1.6b01ec5417056p-56), angle.rest * inverse_pi));
}

}  // namespace inverse_trigonometric
