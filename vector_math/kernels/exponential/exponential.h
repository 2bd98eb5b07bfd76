// What the exponentials share. All follow Tang: the argument becomes N steps of 1/2^bits octave and a small rest r, so
// that the result is 2^(N/2^bits), from a table and the exponent field, times a polynomial in r.
#pragma once
#include <cmath>

#include "exponential_tables.h"
#include "qor/pux_types.h"
#include "vector_math/constants.h"
#include "vector_math/rare.h"
#include "vector_math/scalar.h"
#include "vector_math/two_part.h"

inline namespace exponential {

template <class T> constexpr T integer_shifter = sizeof(T) == 4 ? to_integer_f : to_integer;

// N as a number, and as an integer in the low bits of a pattern.
template <class V> struct ExpSteps {
  V n;
  MaskOf<V> steps;
};

// From N's sum with the shifter.
template <class V> ExpSteps<V> steps_in(V shifted) {
  return {shifted - integer_shifter<ElementOf<V>>, MaskOf<V>(shifted)};
}

// N nearest to x times the steps in a unit.
template <class V> ExpSteps<V> nearest_exp_steps(V x, ElementOf<V> steps_in_unit) {
  return steps_in(fma(x, all(steps_in_unit), all(integer_shifter<ElementOf<V>>)));
}

// Cody and Waite's reduction: x - n step, for a step whose head is so short that its product with n is exact.
template <class V> V cody_waite_rest(V x, V n, Pair<ElementOf<V>> step) {
  return fma(-n, all(step.rest), fma(-n, all(step.head), x));
}
constexpr Pair<double> ln2_by_64 = {0x1.62e42fefap-7, 0x1.cf79abc9e3b3ap-46};
constexpr Pair<float> ln2_by_1 = {0x1.62e4p-1f, 0x1.7f7d1cp-20f};

// y 2^k, for the k whole octaves of `steps`. The exponent field takes k as it is, so the result must be normal.
template <int bits> D4 scale(D4 y, L4 steps) { return D4(U4(y) + (U4(steps) >> bits << 52)); }
template <int bits> F8 scale(F8 y, I8 steps) { return F8(U8(y) + (U8(steps) >> bits << 23)); }

// Single elements

// (head + rest) 2^k, with care on its way below the normal numbers. There the sum is formed 2^60 too large; in the
// first ten binades its leading bits then shrink exactly, and what it has lost is rounded apart.
inline double scaled_sum(double head, double rest, int k) {
  double y = times_power_of_two(head + rest, k);
  if (y >= std::numeric_limits<double>::min()) return y;
  auto [sum, lost] = fast_two_sum(times_power_of_two(head, k + 60), times_power_of_two(rest, k + 60));
  if (k < Format<double>::min_exponent - 10) return sum * 0x1p-60;
  double shift = sum * 0x1.8p+32, leading = (sum + shift) - shift;
  return leading * 0x1p-60 + (lost + (sum - leading)) * 0x1p-60;
}

// The largest argument with a finite result, the least with a normal one, and the least with one that isn't 0.
template <class T> struct ExpLimits {
  T largest, least_normal, least;

  // Beyond them all finite arguments overflow, or vanish.
  constexpr std::array<Plateau<T>, 2> plateaus() const {
    constexpr T max = std::numeric_limits<T>::max();
    return {{{next_larger(largest), max}, {next_larger(least), -max}}};
  }
};

// The special cases of any exponential; `power` does what lies within its limits. Beyond them no flag is raised.
template <auto power, class T> int any_exponential(T x, T& y, const ExpLimits<T>& limits) {
  if (!std::isfinite(x)) {
    y = x == -INFINITY ? 0 : x * x;
    return PUX_STATUS_OK;
  }
  if (x > limits.largest) {
    y = INFINITY;
    return PUX_STATUS_OVERFLOW;
  }
  y = x < limits.least ? 0 : T(power(x));
  return x < limits.least_normal ? PUX_STATUS_UNDERFLOW : PUX_STATUS_OK;
}

// The integer nearest to x, by the shifter.
template <class T> T nearest_by_shifter(T x) {
  constexpr T shifter = integer_shifter<T>;
  return (x + shifter) - shifter;
}

// x = n ln 2/64 + r
struct RareSteps {
  int n;
  double expm1_r;
};
inline RareSteps rare_steps(double x) {
  double n = nearest_by_shifter(x * (64 * log2_e<double>));
  double r = (x - n * ln2_by_64.head) - n * ln2_by_64.rest;
  // e^r - 1 = r + r^2 p(r)
  double p =
      polynomial(r, 0x1.6c16a1c2a3ffdp-10, 0x1.111123aaf20d3p-7, 0x1.5555555558fccp-5, 0x1.55555555548f8p-3, 0.5);
  return {int(n), fma(r * p, r, r)};
}

// 2^(n/64) (1 + p)
inline double power_of_steps(int n, double p) {
  auto [head, relative_rest] = exp2_64_relative[n & 63];
  return scaled_sum(head, head * (p + relative_rest), n >> 6);
}

inline double rare_exp(double x) {
  auto [n, expm1_r] = rare_steps(x);
  return power_of_steps(n, expm1_r);
}

// The same in the precision of float: x = n ln 2 + r, and e^x = 2^n p(r).
inline float rare_exp_f(float x) {
  float n = nearest_by_shifter(x * log2_e<float>);
  float r = (x - n * ln2_by_1.head) - n * ln2_by_1.rest;
  float p =
      polynomial(r, 0x1.12a1dep-7f, 0x1.57636cp-5f, 0x1.55538cp-3f, 0x1.fffd0ap-2f, 0x1.000002p+0f, 0x1.000002p+0f);
  return times_power_of_two(p, int(n));
}

}  // namespace exponential
