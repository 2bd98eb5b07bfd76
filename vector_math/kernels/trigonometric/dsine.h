// What the sine and cosine share in double precision, alone and together.
#pragma once
#include "dsine_tables.h"
#include "vector_math/exports.h"
#include "vector_math/kernels/trigonometric/reduction.h"
#include "vector_math/kernels/trigonometric/sincos_scalar.h"

inline namespace trigonometric {

// pi/256 in three parts, of which the first two have 31 and 32 bits.
constexpr double sine_step[] = {0x1.921fb544p-7, 0x1.0b4611a6p-41, 0x1.3198a2e037073p-76};

// x up to small_angle_limit in steps of pi/256, by Cody and Waite's method. The first subtraction is exact.
inline Angle<D4> reduce_small(D4 x) {
  auto [steps, n] = nearest_integer(x, 256 * inverse_pi<double>);
  auto minus_part = [n = n](int i, D4 from) { return fma(n, all(-sine_step[i]), from); };
  D4 first = minus_part(0, x), r = minus_part(1, first);
  return {steps, r, minus_part(2, minus_part(1, first - r))};
}

// The orders in which sine_near() adds its small terms: for a sine or cosine alone, for both functions, and, without
// fused operations, for the complex exponential.
enum class Order { alone, both, unfused };

// The sine some quarter turns after an angle in steps of pi/256. With S and C the sine and cosine at the step,
//   sin(step + r + rest) = S + C r + C (sin r - r) + S (cos r - 1) + (C - S r) rest.
// S is value + value_rest, and C is slope_power + slope_rest: a power of two, products with which are exact, and a
// rest.
template <Order order> [[gnu::always_inline]] inline D4 sine_near(const Angle<D4>& angle, int quarters) {
  auto [steps, r, rest] = angle;
  auto [slope_rest, slope_power, value, value_rest] = rows(sine_512 + 128 * quarters, L4(steps) & 511);

  D4 square = r * r, slope = slope_power + slope_rest;
  D4 sine_minus_r = square * polynomial(square, 0x1.1110fabb3551cp-7, -0x1.5555555554448p-3) * r;
  D4 cosine_minus_1 = square * polynomial(square, -0x1.6c16ab163b2d7p-10, 0x1.5555555554ccfp-5, -0x1p-1);
  D4 of_rests = fma(fma(-value, r, slope), rest, value_rest);

  // value + C r = sum + first_lost + sum_lost
  D4 first = fma(slope_power, r, value), first_lost = fma(slope_power, r, value - first);
  if constexpr (order == Order::unfused) {
    auto [sum, sum_lost] = fast_two_sum(first, slope_rest * r);
    return sum + fma(value, cosine_minus_1, first_lost + (sum_lost + (of_rests + slope * sine_minus_r)));
  }
  D4 sum = fma(slope_rest, r, first), sum_lost = fma(slope_rest, r, first - sum);
  if constexpr (order == Order::both)
    return sum + (first_lost + fma(value, cosine_minus_1, sum_lost + fma(slope, sine_minus_r, of_rests)));
  else
    return sum + (fma(value, cosine_minus_1, fma(slope, sine_minus_r, first_lost + sum_lost)) + of_rests);
}

// (sin r - r)/r^3 as a polynomial in r^2, for |r| up to pi/2, with enhanced performance.
constexpr double sine_coefficients_ep[] = {0x1.5d4567512bbd5p-19, -0x1.9f67d9395d587p-13, 0x1.110ea968a0185p-7,
                                           -0x1.55554ad3eaf1fp-3};

}  // namespace trigonometric
