// What the sine and cosine share in double precision, alone and together.
#pragma once
#include "dsine_tables.h"
#include "vector_math/exports.h"
#include "vector_math/kernels/trigonometric/reduction.h"
#include "vector_math/kernels/trigonometric/sincos_scalar.h"

inline namespace trigonometric {

// Up to few_steps, pi/256 may be subtracted in parts.
inline Angle<D4> near_steps(D4 x) {
  D4 steps = fma(x, all(0x1.45f306dc9c883p+6), all(to_integer)), n = to_integer - steps;
  D4 first = fma(n, all(0x1.921fb544p-7), x), r = fma(n, all(0x1.0b4611a6p-41), first);
  return {steps, r, fma(n, all(0x1.3198a2e037073p-76), fma(n, all(0x1.0b4611a6p-41), first - r))};
}

// The sine some quarter turns after an angle, from the nearest of 512 points. The slope there is a power of two and a
// rest. The small terms are added in one order for a sine alone, in another for both functions, and in a third, without
// fused operations, for the complex exponential.
enum class Order { alone, both, unfused };
template <Order order> [[gnu::always_inline]] inline D4 sine_near(const Angle<D4>& angle, int quarters) {
  auto [steps, r, rest] = angle;
  auto [slope_rest, slope_power, value, value_rest] = rows(sine_512 + 128 * quarters, L4(steps) & 511);

  D4 square = r * r, slope = slope_power + slope_rest;
  D4 sine = square * polynomial(square, 0x1.1110fabb3551cp-7, -0x1.5555555554448p-3) * r;          // sin r - r
  D4 cosine = square * polynomial(square, -0x1.6c16ab163b2d7p-10, 0x1.5555555554ccfp-5, -0x1p-1);  // cos r - 1
  D4 line = fma(slope_power, r, value), lost = fma(slope_power, r, value - line);
  D4 small = fma(fma(-value, r, slope), rest, value_rest);
  if constexpr (order == Order::unfused) {
    D4 bend = slope_rest * r, sum = line + bend, lost_too = bend + (line - sum);
    return sum + fma(value, cosine, lost + (lost_too + (small + slope * sine)));
  }
  D4 sum = fma(slope_rest, r, line), lost_too = fma(slope_rest, r, line - sum);
  if constexpr (order == Order::both)
    return sum + (lost + fma(value, cosine, lost_too + fma(slope, sine, small)));
  else
    return sum + (fma(value, cosine, fma(slope, sine, lost + lost_too)) + small);
}

// (sin r / r - 1) / r^2 from r^2: a quick one up to a quarter turn.
constexpr auto sine_curve_ep = [](D4 square) {
  return polynomial(square, 0x1.5d4567512bbd5p-19, -0x1.9f67d9395d587p-13, 0x1.110ea968a0185p-7, -0x1.55554ad3eaf1fp-3);
};

}  // namespace trigonometric
