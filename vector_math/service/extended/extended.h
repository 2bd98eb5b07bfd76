// What the extended-precision functions share. Many steps are exact only with a 64-bit significand and rounding to
// nearest, so the order of operations matters everywhere.
#pragma once
#include <bit>
#include <cstddef>
#include <cstring>

#include "support/integers.h"
#include "qor/pux_extended.h"
#include "vector_math/constants.h"

namespace extended {

// Parts of the encoding, read where the number lies in memory.
inline u64 significand(const long double& x) {
  u64 bits;
  std::memcpy(&bits, &x, 8);
  return bits;
}
inline int sign_exponent(const long double& x) {
  std::uint16_t bits;
  std::memcpy(&bits, reinterpret_cast<const char*>(&x) + 8, 2);
  return bits;
}
inline long double encoded(u64 significand, int sign_exponent) {
  struct {
    u64 significand;
    std::uint16_t sign_exponent;
  } parts = {significand, std::uint16_t(sign_exponent)};
  return std::bit_cast<long double>(parts);
}

// 2^e <= |x| < 2^(e + 1) for e = exponent(x), apart from these.
constexpr int exponent_bias = 16383;
constexpr int subnormal = -exponent_bias;  // zeros too
constexpr int not_finite = exponent_bias + 1;
inline int exponent(const long double& x) { return (sign_exponent(x) & 0x7fff) - exponent_bias; }

// Below this exponent a number changes no sum with 1.
constexpr int negligible = -75;

inline bool negative(const long double& x) { return sign_exponent(x) >> 15; }
constexpr u64 one_bit = u64(1) << 63;  // the significand of powers of two and infinities
inline bool infinite(const long double& x) { return exponent(x) == not_finite && significand(x) == one_bit; }
inline bool unit(const long double& x) { return exponent(x) == 0 && significand(x) == one_bit; }  // 1 or -1
inline bool not_a_number(const long double& x) { return exponent(x) == not_finite && !infinite(x); }

constexpr long double half_pi = pi<long double> / 2;

constexpr double signs[] = {1, -1};  // by a sign bit
inline double sign(const long double& x) { return signs[negative(x)]; }
inline long double magnitude(long double x) { return __builtin_fabsl(x); }
inline long double power2(int k) { return encoded(one_bit, k + exponent_bias); }

// For arguments outside the domain: a NaN stays as it is, others become one. Neither raises a flag.
inline long double invalid(long double x) { return not_a_number(x) ? x : __builtin_nanl(""); }

// A constant unknown to the compiler, so that operations on it raise their flags.
template <class T> T opaque(T constant) {
  asm("" : "+m"(constant));
  return constant;
}
inline void discard(long double x) { asm volatile("" ::"m"(x)); }

// x, with the inexact flag: it stands for a number that rounds to it.
inline long double inexact(long double x) { return x - opaque(0x1p-10000L); }

// The same for f(x) = x + O(x^2) at a negligible x, which may also be exactly 0, or underflow.
inline long double linear_term(long double x) {
  if (x == 0) return x;
  if (exponent(x) == subnormal) discard(opaque(0x1p-10000L) * 0x1p-10000L);  // underflow
  return (x * 0x1p75L - x) * 0x1p-75L;
}

// v rounded to `bits` significant ones, at times one less, or to a multiple of 2^-bits.
template <int bits, class T> long double leading(T v) {
  const long double shifted = v * (T(3) * (u64(1) << (63 - bits)));
  return (v + shifted) - shifted;
}
template <int bits> long double rounded(long double v) {
  constexpr long double shifter = 0x1.8p63L / (u64(1) << bits);
  return (v + shifter) - shifter;
}

// The x87 unit has no fused multiply-add, so exact products need short factors.
// A number in two parts: a short head, whose products are exact, and the rest. `whole` is their rounded sum.
struct Split {
  long double whole, head, rest;
};
template <int bits> Split split(long double v) {
  const long double head = leading<bits>(v);
  return {v, head, v - head};
}
template <int bits> Split split_at(long double v) {
  const long double head = rounded<bits>(v);
  return {v, head, v - head};
}
inline Split square(Split v) {
  const long double head = v.head * v.head, rest = v.whole * v.rest + v.head * v.rest;
  return {head + rest, head, rest};
}

// v (1 + head + rest), where the product of the heads is exact.
inline long double times_one_plus(Split v, long double head, long double rest) {
  const long double sum = v.head + head * v.head, error = (v.head - sum) + head * v.head;
  return sum + (((rest * v.whole + head * v.rest) + v.rest) + error);
}

// A sum high + low that keeps the error of each addition, by Dekker's fast two-sum.
struct CompensatedSum {
  long double high, low;
  void add(long double term) {
    const long double sum = high + term;
    low += (high - sum) + term;
    high = sum;
  }
};

// The rest of 1/(head + rest), given the rounded reciprocal: one Newton step.
inline long double reciprocal_rest(long double head, long double rest, Split r) {
  const long double error = (head * r.head - 1) + (rest * r.whole + head * r.rest);
  return r.rest - error * r.whole;
}
// The same for the square root.
inline long double root_rest(long double head, long double rest, Split r) {
  const long double error = ((head - r.head * r.head) - r.head * r.rest) + rest;
  return (r.rest + error / r.whole) / 2;
}

// c[first] + c[first + step] u + c[first + 2 step] u^2 + ...
template <int first, int step, class T, std::size_t n> long double chain(long double u, const T (&c)[n]) {
  constexpr int last = first + (int(n) - 1 - first) / step * step;
  long double sum = c[last];
#pragma GCC unroll 20
  for (int i = last - step; i >= first; i -= step) sum = c[i] + u * sum;
  return sum;
}

// c[0] z + c[1] z^2 + ..., with w = z^2: as two chains, which take half the time of one, or by Horner's rule.
struct TwoChains {
  template <std::size_t n> static long double sum(long double z, long double w, const long double (&c)[n]) {
    return z * chain<0, 2>(w, c) + w * chain<1, 2>(w, c);
  }
};
struct Horner {
  template <std::size_t n> static long double sum(long double z, long double, const long double (&c)[n]) {
    return z * chain<0, 1>(z, c);
  }
};

// A function near 0, as x + x s or 1 + s: s has one term in x^2, two from 2^two on, four from 2^four on.
struct NearZero {
  int two, four;
  long double c1, c2[2], c4[4];

  template <class Order = TwoChains> long double terms(long double x) const {
    const int e = exponent(x);
    if (e < two) return (c1 * x) * x;
    const long double z = x * x;
    if (e < four) return z * (c2[1] * z + c2[0]);
    return Order::sum(z, z * z, c4);
  }
};
// An odd function near 0.
template <class Order = TwoChains> long double odd(long double x, const NearZero& series) {
  return exponent(x) < negligible ? linear_term(x) : x + series.terms<Order>(x) * x;
}

}  // namespace extended
