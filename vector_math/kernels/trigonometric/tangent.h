// Tangents with high accuracy, from the nearest of a few angles.
#pragma once
#include "vector_math/kernels/trigonometric/reduction.h"

inline namespace trigonometric {

// At so many pi/32 in single precision, pi/16 in double precision.
inline Pair<F8> tangent_at(I8 steps) { return {shuffled<32>(tan_32, steps), shuffled<32>(tan_32_rest, steps)}; }
inline Pair<D4> tangent_at(L4 steps) { return rows(tan_16, steps & 15); }

// (tan r / r - 1) / r^2 for small r, from r^2. It may do without the highest term.
template <bool whole = true> F8 tangent_curve(F8 square) {
  F8 p = all(0x1.55554cp-2f);
  return whole ? fma(square, all(0x1.11711p-3f), p) : p;
}
template <bool whole = true> D4 tangent_curve(D4 square) {
  D4 p = all(0x1.664ab664efba9p-6);
  if (whole) p = fma(square, all(0x1.25cccc7c9fa5dp-7), p);
  for (double c : {0x1.ba1ba489d25cap-5, 0x1.11111110b0802p-3, 0x1.55555555555dcp-2}) p = fma(p, square, all(c));
  return p;
}

// tan(b + r) = (tan b + tan r)/(1 - tan b tan r), with everything in two parts.
inline F8 tangent_beyond(Pair<F8> b, F8 r, F8 r_rest) {
  F8 square = r * r, curve = tangent_curve(square) * r;
  F8 bend = fma(-curve, square, -r_rest), t = r - bend, t_rest = (r - t) - bend;

  F8 product = t * b.head, bottom = 1 - product, product_rest = fma(-t, b.head, product);
  F8 bottom_rest = fma(b.rest, t, fma(b.head, t_rest, (bottom - 1 + product) - product_rest));
  F8 top = t + b.head, top_rest = t_rest + (b.rest + (t - (top - b.head)));

  F8 estimate = _mm256_rcp_ps(bottom);
  F8 inverse = fma(fma(estimate, bottom_rest, fma(-bottom, estimate, all(1.0f))), estimate, estimate);
  F8 quotient = top * inverse;
  F8 excess = fma(-quotient, bottom_rest, fma(bottom, quotient, -top)) - top_rest;
  // Where flushing takes r's last place, it takes the excess too. Then the bottom is 1.
  return r * 0x1p-24f == 0 ? top : fma(-excess, inverse, quotient);
}
inline D4 tangent_beyond(Pair<D4> b, D4 r, D4 r_rest) {
  D4 square = r * r, curve = tangent_curve(square) * r;
  D4 bend = fma(-square, curve, -r_rest), t = r - bend, t_rest = (r - t) - bend;

  D4 top = t + b.head, top_rest = t_rest + ((t - (top - b.head)) + b.rest);
  D4 bottom = fma(-b.head, t, all(1.0)), excess = fma(b.head, t, bottom - 1);
  excess = fma(b.rest, t, fma(b.head, t_rest, excess));

  D4 inverse = 1 / bottom;
  inverse = fma(fma(-inverse, bottom, all(1.0)), inverse, inverse);
  inverse = fma(fma(inverse, excess, fma(-inverse, bottom, all(1.0))), inverse, inverse);
  D4 quotient = inverse * top, off = fma(-quotient, excess, fma(quotient, bottom, -top)) - top_rest;
  return fma(-inverse, off, quotient);
}

}  // namespace trigonometric
