// Tangents with high accuracy, from the nearest of a few angles.
#pragma once
#include "dtan_tables.h"
#include "vector_math/kernels/trigonometric/reduction.h"

// At so many pi/32 in single precision, pi/16 in double precision.
inline F8Pair tangent_at(I8 steps) { return rows(tan_32, steps & 31); }
inline D4Pair tangent_at(L4 steps) { return rows(tan_16, steps & 15); }

// tan(b + r) = (tan b + tan r)/(1 - tan b tan r), with everything in two parts.
inline F8 tangent_beyond(F8Pair b, F8 r, F8 r_rest) {
  F8 square = r * r, curve = fma(square, all(0x1.11711p-3f), all(0x1.55554cp-2f)) * r;
  F8 bend = fma(-curve, square, -r_rest), t = r - bend, t_rest = (r - t) - bend;

  F8 product = t * b.head, bottom = 1 - product, product_rest = fma(-t, b.head, product);
  F8 bottom_rest = fma(b.rest, t, fma(b.head, t_rest, (bottom - 1 + product) - product_rest));
  F8 top = t + b.head, top_rest = t_rest + (b.rest + (t - (top - b.head)));

  F8 estimate = _mm256_rcp_ps(bottom);
  F8 inverse = fma(fma(estimate, bottom_rest, fma(-bottom, estimate, all(1.0f))), estimate, estimate);
  F8 quotient = top * inverse;
  F8 excess = fma(-quotient, bottom_rest, fma(bottom, quotient, -top)) - top_rest;
  return fma(-excess, inverse, quotient);
}
inline D4 tangent_beyond(D4Pair b, D4 r, D4 r_rest) {
  D4 square = r * r, curve = polynomial(square, 0x1.25cccc7c9fa5dp-7, 0x1.664ab664efba9p-6, 0x1.ba1ba489d25cap-5,
                                        0x1.11111110b0802p-3, 0x1.55555555555dcp-2);
  D4 bend = fma(-square, curve * r, -r_rest), t = r - bend, t_rest = (r - t) - bend;

  D4 top = t + b.head, top_rest = t_rest + ((t - (top - b.head)) + b.rest);
  D4 bottom = fma(-b.head, t, all(1.0)), excess = fma(b.head, t, bottom - 1);
  excess = fma(b.rest, t, fma(b.head, t_rest, excess));

  D4 inverse = 1 / bottom;
  inverse = fma(fma(-inverse, bottom, all(1.0)), inverse, inverse);
  inverse = fma(fma(inverse, excess, fma(-inverse, bottom, all(1.0))), inverse, inverse);
  D4 quotient = inverse * top, off = fma(-quotient, excess, fma(quotient, bottom, -top)) - top_rest;
  return fma(-inverse, off, quotient);
}
