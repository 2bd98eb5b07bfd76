// Exponentials, sines and cosines in two parts.
#pragma once
#include "exponential_tables.h"
#include "vector_math/kernels/complex_elementary/pairs.h"
#include "vector_math/kernels/trigonometric/dsine.h"

inline namespace complex_elementary {

// A sine and a cosine, as numbers in extended precision or in pairs.
template <class T> struct Both { T sine, cosine; };

inline Both<long double> sin_cos(long double x) {
  Both<long double> y;
  return qor_pux_kernel_sincosl_scalar(x, &y.sine, &y.cosine), y;
}
inline Both<long double> sinh_cosh(long double x) {
  Both<long double> y;
  return qor_pux_kernel_sinhcoshl_scalar(x, &y.sine, &y.cosine), y;
}

// What remains of an argument near a point, in two parts, with its sine less itself and its cosine less 1.
struct Remainder {
  D4 r, rest, sine, cosine;

  // f(a + r) for any function f like these, from its value and slope at a.
  Pair<D4> beyond(Pair<D4> value, Pair<D4> slope) const {
    D4 sum = fma(slope.head, r, value.head), lost = fma(slope.head, r, value.head - sum);
    return fast_two_sum(sum,
                        lost + (fma(slope.head, rest + sine, fma(value.head, cosine, value.rest)) + slope.rest * r));
  }
};

// x as a multiple of ln 2/64, whose number stands in the low bits of `steps`, and a remainder.
struct Octaves {
  D4 steps;
  Remainder remainder;

  explicit Octaves(D4 x) : steps(fma(x, all(0x1.71547652b82fep+6), all(to_integer))) {
    D4 n = steps - to_integer, first = fma(-n, all(0x1.62e42fefap-7), x);
    D4 r = fma(-n, all(0x1.cf79abc9e3b3ap-46), first), square = r * r;
    remainder = {r, fma(-n, all(0x1.cf79abc9e3b3ap-46), first - r),
                 r * square * polynomial(square, 1.0 / 5040, 1.0 / 120, 1.0 / 6),
                 square * polynomial(square, 1.0 / 720, 1.0 / 24, 1.0 / 2)};
  }
  // 2^(steps/64 - 1)
  static Pair<D4> half_power(L4 steps) {
    auto [head, rest] = rows(exp2_64, steps & 63);
    D4 scale = D4(((U4(steps) >> 6) + 1022) << 52);
    return {head * scale, rest * scale};
  }
};

// Up to here e^-x times a moderate sine is a normal number, and so is the last bit of that product in two parts.
constexpr double largest_exponent = 512;

// The lanes that exp(x) or sinh_cosh(x), together with sin_cos(y), can't do.
inline L4 beyond_exponentials(Complex<D4> z, double largest_x = largest_exponent) {
  return extreme(z.re, {moderate.least, largest_x}) | extreme(z.im, {moderate.least, few_steps});
}

inline Pair<D4> exp(D4 x) {
  Octaves octaves(x);
  Pair<D4> power = Octaves::half_power(L4(octaves.steps)) * 2;
  return octaves.remainder.beyond(power, power);
}

inline Both<Pair<D4>> sinh_cosh(D4 x) {
  Octaves octaves(abs(x));
  Pair<D4> up = Octaves::half_power(L4(octaves.steps)), down = Octaves::half_power(-L4(octaves.steps));
  Pair<D4> sinh = up - down, cosh = up + down;
  return {times_sign(octaves.remainder.beyond(sinh, cosh), x), octaves.remainder.beyond(cosh, sinh)};
}

// From the nearest 1/512 turn.
inline Both<Pair<D4>> sin_cos(D4 x) {
  auto [steps, r, rest] = near_steps(abs(x));
  D4 square = r * r;
  Remainder remainder = {r, rest, r * square * polynomial(square, -1.0 / 5040, 1.0 / 120, -1.0 / 6),
                         fma(-r, rest, square * polynomial(square, -1.0 / 720, 1.0 / 24, -1.0 / 2))};
  auto [slope_rest, slope, sine, sine_rest] = rows(sine_512, L4(steps) & 511);
  auto [bend_rest, bend, cosine, cosine_rest] = rows(sine_512 + 128, L4(steps) & 511);
  Pair<D4> sin = {sine, sine_rest}, cos = {cosine, cosine_rest};
  return {times_sign(remainder.beyond(sin, cos), x), remainder.beyond(cos, -sin)};
}

}  // namespace complex_elementary
