// What the exponentials share: their argument becomes N steps of 1/2^bits octave and a small rest.
#pragma once
#include <bit>
#include <cmath>

#include "exponential_tables.h"
#include "qor/pux_types.h"
#include "vector_math/lanes.h"
#include "vector_math/scalar.h"

inline namespace exponential {

// y * 2^k, k whole octaves of `steps`. The exponent field takes k as it is, so the result must be normal.
template <int bits> D4 scale(D4 y, L4 steps) { return D4(U4(y) + (U4(steps) >> bits << 52)); }
template <int bits> F8 scale(F8 y, I8 steps) { return F8(U8(y) + (U8(steps) >> bits << 23)); }

// (head + rest) * 2^k, rounded only once on its way below the normal numbers. There the sum is formed 2^60 too large;
// its leading bits then shrink exactly and take along what it lost when it was formed.
inline double scaled(double head, double rest, int k) {
  double y = times_power_of_two(head + rest, k);
  if (y >= 0x1p-1022) return y;
  double a = times_power_of_two(head, k + 60), b = times_power_of_two(rest, k + 60), sum = a + b;
  if (k <= -1033) return sum * 0x1p-60;
  double shift = sum * 0x1.8p+32, top = (sum + shift) - shift, lost = (a - sum) + b + (sum - top);
  return top * 0x1p-60 + lost * 0x1p-60;
}

// Where an exponential overflows, becomes subnormal and vanishes: above the first, below the others.
template <class T> struct Limits { T largest, normal, smallest; };

// The elements that the vector paths leave: NaN, infinities, overflow, underflow and what lies close, for which `power`
// computes the result.
template <auto power, class T> int rare_power(T x, T& y, const Limits<T>& limits) {
  if (!std::isfinite(x)) return y = x == -INFINITY ? 0 : x * x, PUX_STATUS_OK;
  if (x > limits.largest) return y = INFINITY, PUX_STATUS_OVERFLOW;
  if (x < limits.smallest) return y = 0, PUX_STATUS_UNDERFLOW;
  return y = T(power(x)), x < limits.normal ? PUX_STATUS_UNDERFLOW : PUX_STATUS_OK;
}

// x in N steps of ln 2/64, and e^r - 1 for what remains. ln 2/64 has two parts; the spare bits of the first keep its
// product with N exact.
struct RareSteps {
  int n;
  double growth;
};
inline RareSteps rare_steps(double x) {
  double n = (x * 0x1.71547652b82fep+6 + to_integer) - to_integer;
  double r = (x - n * 0x1.62e42fefap-7) - n * 0x1.cf79abc9e3b3ap-46;
  double p = std::fma(0x1.6c16a1c2a3ffdp-10, r, 0x1.111123aaf20d3p-7);
  p = std::fma(std::fma(std::fma(p, r, 0x1.5555555558fccp-5), r, 0x1.55555555548f8p-3), r, 0.5);
  return {int(n), std::fma(r * p, r, r)};
}

// e^x for such elements.
inline double rare_exp(double x) {
  auto [n, growth] = rare_steps(x);
  auto [head, relative] = exp2_64_relative[n & 63];
  return scaled(head, head * (growth + relative), n >> 6);
}

// The same in the precision of float, with steps of ln 2.
inline float rare_exp_f(float x) {
  float n = (x * 0x1.715476p+0f + to_integer_f) - to_integer_f;
  float r = (x - n * 0x1.62e4p-1f) - n * 0x1.7f7d1cp-20f;
  float p = std::fma(0x1.12a1dep-7f, r, 0x1.57636cp-5f);
  p = std::fma(std::fma(p, r, 0x1.55538cp-3f), r, 0x1.fffd0ap-2f);
  p = std::fma(std::fma(p, r, 0x1.000002p+0f), r, 0x1.000002p+0f);
  return times_power_of_two(p, int(n));
}

}  // namespace exponential
