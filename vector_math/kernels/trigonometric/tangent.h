// Tangents with high accuracy, by the addition formula from the nearest of a few angles.
#pragma once
#include "vector_math/estimates.h"
#include "vector_math/kernels/trigonometric/reduction.h"

inline namespace trigonometric {

// Those angles are steps of pi/2^tangent_step_bits.
template <class T> constexpr int tangent_step_bits = sizeof(T) == 4 ? 5 : 4;

// The tangent after so many steps, which stand in the low bits. At the pole its head is this.
template <class T> constexpr T tangent_at_pole = std::numeric_limits<T>::lowest();
inline Pair<F8> tangent_at(I8 steps) { return {shuffled<32>(tan_32, steps), shuffled<32>(tan_32_rest, steps)}; }
inline Pair<D4> tangent_at(L4 steps) { return rows(tan_16, steps & 15); }

// (tan r - r)/r^3 up to half a step, from r^2. Enhanced performance does without the highest term.
template <bool all_terms = true> F8 tangent_polynomial(F8 square) {
  F8 p = all(0x1.55554cp-2f);
  return all_terms ? fma(square, all(0x1.11711p-3f), p) : p;
}
template <bool all_terms = true> D4 tangent_polynomial(D4 square) {
  D4 p = all(0x1.664ab664efba9p-6);
  if (all_terms) p = fma(square, all(0x1.25cccc7c9fa5dp-7), p);
  for (double c : {0x1.ba1ba489d25cap-5, 0x1.11111110b0802p-3, 0x1.55555555555dcp-2}) p = fma(p, square, all(c));
  return p;
}

// tan(r + r_rest) = r + (r^3 p(r^2) + r_rest). Subtracting the negative of that bracket keeps the sign of r = -0.
template <class V> Pair<V> small_tangent(V r, V r_rest) {
  V square = r * r, minus_small = fma(-(tangent_polynomial(square) * r), square, -r_rest);
  V head = r - minus_small;
  return {head, (r - head) - minus_small};
}

// tan b + tan r, of which the first is 0 or the larger.
template <class V> Pair<V> sum_of_tangents(Pair<V> b, Pair<V> t) {
  auto [sum, lost] = fast_two_sum(b.head, t.head);
  return {sum, t.rest + (lost + b.rest)};
}

// tan(b + r) = (tan b + tan r)/(1 - tan b tan r), from tan b and r + r_rest.
inline F8 tangent_of_sum(Pair<F8> b, F8 r, F8 r_rest) {
  Pair<F8> t = small_tangent(r, r_rest);
  auto [top, top_rest] = sum_of_tangents(b, t);

  // 1 - b t = bottom - excess
  auto [product, product_rest] = two_product(t.head, b.head);
  F8 bottom = 1 - product;
  F8 excess = fma(b.rest, t.head, fma(b.head, t.rest, (bottom - 1 + product) + product_rest));

  // Newton's step for the inverse of that, and the quotient, corrected by its residual.
  F8 estimate = estimated_inverse(bottom);
  F8 inverse = fma(fma(estimate, excess, fma(-bottom, estimate, all(1.0f))), estimate, estimate);
  F8 quotient = top * inverse, residual = fma(-quotient, excess, fma(bottom, quotient, -top)) - top_rest;

  // Where flushing takes r's last place, it takes the residual too. But then the bottom is 1.
  return r * 0x1p-24f == 0 ? top : fma(-residual, inverse, quotient);
}
inline D4 tangent_of_sum(Pair<D4> b, D4 r, D4 r_rest) {
  Pair<D4> t = small_tangent(r, r_rest);
  auto [top, top_rest] = sum_of_tangents(b, t);

  // 1 - b t = bottom - excess
  D4 bottom = fma(-b.head, t.head, all(1.0));
  D4 excess = fma(b.rest, t.head, fma(b.head, t.rest, fma(b.head, t.head, bottom - 1)));

  // Two of Newton's steps for the inverse of that, and the quotient, corrected by its residual.
  D4 inverse = reciprocal<1>(bottom, 1 / bottom);
  inverse = fma(fma(inverse, excess, fma(-inverse, bottom, all(1.0))), inverse, inverse);
  D4 quotient = top * inverse, residual = fma(-quotient, excess, fma(bottom, quotient, -top)) - top_rest;
  return fma(-residual, inverse, quotient);
}

// tan x by Cody and Waite's reduction, with a step in three parts. Subtracting the first is exact.
template <class V> V tangent_of_small(V x, const ElementOf<V> (&step)[3]) {
  using T = ElementOf<V>;
  auto [steps, n] = nearest_integer(x, inverse_pi<T> * (1 << tangent_step_bits<T>));
  auto minus_part = [n = n, &step](int i, V from) { return fma(n, all(-step[i]), from); };
  V first = minus_part(0, x), second = minus_part(1, first), r = minus_part(2, second);
  V r_rest = minus_part(1, first - second) + minus_part(2, second - r);  // what the two roundings lost
  return tangent_of_sum(tangent_at(MaskOf<V>(steps)), r, r_rest);
}

// tan x for any finite x. reduce_large() leaves finer steps than the table's.
template <class V> V tangent_of_large(V x) {
  using T = ElementOf<V>;
  using M = MaskOf<V>;
  constexpr int fine_per_turn = PayneHanek<V>::steps_per_turn;
  constexpr int shift = std::countr_zero(unsigned(fine_per_turn / 2)) - tangent_step_bits<T>;
  constexpr T fine_step = 2 * pi<T> / fine_per_turn, fine_step_rest = 2 * pi_rest<T> / fine_per_turn;

  // The nearest of the table's steps, where head's sign decides ties, and the d fine steps from there.
  auto [fine_steps, head, rest] = reduce_large(x);
  M count = M(fine_steps) & (fine_per_turn - 1);
  M steps = (count + (1 << shift) / 2 + (M(head) < 0)) >> shift;
  V d = V(count - (steps << shift) + M(all(integer_shifter<T>))) - integer_shifter<T>;

  // r + r_rest = d fine steps + head + rest
  V r = fma(d, all(fine_step), head), lost = head - fma(-d, all(fine_step), r);
  return tangent_of_sum(tangent_at(steps), r, fma(d, all(fine_step_rest), lost) + rest);
}

// The other accuracies reduce an angle by n quarter turns, to r with tan r = p/q. Its tangent is then top/bottom, up to
// the sign: p/q for even n, and q/p for odd n.
template <class V> struct Ratio { V top, bottom; };
template <class V> Ratio<V> after_quarters(V shifted_n, V p, V q) {
  MaskOf<V> is_odd = sign_if_odd(shifted_n) < 0;
  return {is_odd ? q : p, is_odd ? p : q};
}

}  // namespace trigonometric
