// Powers of the elements that the usual vector paths leave: x^y = 2^(y log2 x), in two-part arithmetic. The steps serve
// single numbers T and registers V alike.
#pragma once
#include <cmath>
#include <limits>

#include "power_tables.h"
#include "vector_math/kernels/exponential/exponential.h"
#include "vector_math/rare.h"

inline namespace power {

// Adding it rounds to N/128, with N in the low bits.
template <class T> constexpr T to_128ths = integer_shifter<T> / 128;

// log2 e, cut so that its products with other short numbers are exact. Bases are reduced to c + r for this c, which
// makes r itself the first term of their logarithm.
template <class T> constexpr T short_log2_e = T(sizeof(T) == 4 ? 0x1.71p+0 : 0x1.715474p+0);

// (2^f - 1)/f for |f| <= 1/256, as the vector paths have it.
constexpr double exp2_series[] = {0x1.5d87fe78a6731p-10, 0x1.3b2ab6fba4e77p-7, 0x1.c6b08d704a0bfp-5,
                                  0x1.ebfbdff82c58ep-3, ln2<double>};

// A number's pattern, or those of a register's lanes, unsigned and signed.
template <class V> auto patterns(V v) {
  if constexpr (std::is_arithmetic_v<V>)
    return pattern(v);
  else
    return Patterns<ElementOf<V>>(v);
}
inline i32 integers(float x) { return i32(pattern(x)); }
inline i64 integers(double x) { return i64(pattern(x)); }
inline I8 integers(F8 x) { return I8(x); }
inline L4 integers(D4 x) { return L4(x); }

// One of three reductions. The `bits` bits of a number's fraction that follow the first `skip`, rounded, pick a row of
// the table's three columns: a short reciprocal, and the head and the rest of -log2 of that.
template <class T> struct ReductionStage {
  const T* table;
  int skip, bits;

  template <class V> struct Row { V reciprocal, log_head, log_rest; };
  template <class V> Row<V> row_for(V v) const {
    using Pattern = typename Format<T>::Pattern;
    const int dropped_bits = Format<T>::fraction_bits - skip - bits;
    const auto row = (patterns(v) + (Pattern(1) << (dropped_bits - 1))) >> dropped_bits & ((Pattern(1) << bits) - 1);
    auto column = [&](int k) {
      const T* values = table + (k << bits);
      if constexpr (std::is_arithmetic_v<V>)
        return values[row];
      else if constexpr (sizeof(T) == 8)
        return pick(values, L4(row));
      else
        return bits == 3 ? shuffled<8>(values, I8(row)) : shuffled<16>(values, I8(row));
    };
    return {column(0), column(1), column(2)};
  }
};

// The first two stages lead a significand ever closer to 1, the third to c.
template <class T> struct ScalarPowerConstants;

template <> struct ScalarPowerConstants<float> {
  static constexpr ReductionStage<float> stages[] = {{power_firstf, 0, 3}, {power_secondf, 2, 3}, {power_thirdf, 4, 4}};
  // (log2(1 + r/c) - r)/r
  static constexpr float log2_series[] = {-0x1.563d42p-4f, 0x1.48ded2p-3f, -0x1.6386bap-2f, 0x1.d4c6d2p-11f};

  static constexpr auto& exp2_128 = exp2f_128_even;
  static constexpr float exp2_series[] = {0x1.c6b08ep-5f, 0x1.ebfbep-3f, ln2<float>};  // (2^f - 1)/f
};

template <> struct ScalarPowerConstants<double> {
  static constexpr ReductionStage<double> stages[] = {{power_first, 0, 5}, {power_second, 4, 5}, {power_third, 8, 7}};
  static constexpr double log2_series[] = {-0x1.550472a9012d8p-4, 0x1.47fd462b6dee1p-3, -0x1.62e4346694107p-2,
                                           0x1.9c3a6966457e8p-24};

  static constexpr auto& exp2_128 = exp2_128_split;
  static constexpr double exp2_series[] = {0x1.5d87fe78a6731p-10, 0x1.3b2ab6fba4e77p-7, 0x1.c6b08d704a0cp-5,
                                           0x1.ebfbdff82c58fp-3, ln2<double>};
};

// log2(m 2^exponent) for m from 1 to 2.
template <class V> Pair<V> log2_in_stages(V m, V exponent) {
  using T = ElementOf<V>;
  using C = ScalarPowerConstants<T>;
  // From the middle of its table on, the first stage leaves an octave to the exponent.
  const auto upper_half = m >= T(1.5) - power_of_two<T>(-1 - C::stages[0].bits);
  m = upper_half ? m / 2 : m;

  // product = m reciprocals, and log2 x = (exponent - log2 reciprocals) + log2(product/c).
  V product = m, reciprocals = V{} + 1, sum = upper_half ? exponent + 1 : exponent, lost = {}, rests[3];
#pragma GCC unroll 3
  for (int s = 0; s < 3; ++s) {
    auto [reciprocal, log_head, log_rest] = C::stages[s].row_for(product);
    product *= reciprocal;
    reciprocals *= reciprocal;  // exactly
    Pair<V> next = fast_two_sum(sum, log_head);
    sum = next.head;
    lost += next.rest;
    rests[s] = log_rest;
  }
  lost = ((lost + rests[0]) + rests[1]) + rests[2];

  // m reciprocals = c + r, and log2(1 + r/c) = r + r series(r).
  V r_head = product - short_log2_e<T>, r_rest = fma(reciprocals, m, -product), r = r_head + r_rest;
  auto [linear, linear_lost] = fast_two_sum(sum, r_head);
  auto [head, head_lost] = fast_two_sum(linear, r * polynomial(r, C::log2_series));
  auto [log, log_lost] = fast_two_sum(head, lost + (linear_lost + r_rest));
  return {log, head_lost + log_lost};
}

// The product of y and a logarithm, from the halves of both. Its head is the exact product of the upper halves.
template <class V> Pair<V> product_of_halves(V y, Pair<V> log) {
  Pair<V> a = veltkamp_split(log.head), b = veltkamp_split(y);
  return {a.head * b.head, y * log.rest + fma(b.rest, a.head, fma(b.head, a.rest, b.rest * a.rest))};
}

// The same with the cross terms in the head, which gives a power other last bits.
template <class V> Pair<V> normalized_product(V y, Pair<V> log) {
  Pair<V> a = veltkamp_split(log.head), b = veltkamp_split(y);
  auto [head, lost] = fast_two_sum(a.head * b.head, fma(a.rest, b.head, a.head * b.rest));
  return {head, y * log.rest + fma(b.rest, a.rest, lost)};
}

// 2^(z + z_rest) = (head + rest) 2^k, for the k whole octaves of `steps`.
template <class V> struct PowerInSteps {
  V head, rest;
  decltype(integers(V())) steps;
};
template <class V> PowerInSteps<V> exp2_in_steps(V z, V z_rest) {
  using T = ElementOf<V>;
  using C = ScalarPowerConstants<T>;
  // z + z_rest = steps/128 + f, and 2^(steps/128 + f) = 2^(steps/128) (1 + f series(f)).
  V shifted = z + to_128ths<T>, f = z_rest + (z - (shifted - to_128ths<T>));
  using Steps = decltype(integers(z));
  const auto steps = Steps(patterns(shifted) - pattern(to_128ths<T>));  // it wraps where the power leaves the range
  auto row_of_powers = [&] {
    if constexpr (std::is_arithmetic_v<V>) {
      return Pair<V>{C::exp2_128[steps & 127][0], C::exp2_128[steps & 127][1]};
    } else {
      return rows(C::exp2_128, steps & 127);
    }
  };
  auto [power, power_rest] = row_of_powers();
  auto [head, rest] = fast_two_sum(power, power * (f * polynomial(f, C::exp2_series)) + power_rest);
  return {head, rest, steps};
}

// (head + rest) 2^exponent. The rest is what the head lost when it was rounded.
template <class T> struct UnscaledPower {
  T head, rest;
  int exponent;

  // In so many binades below the normal numbers, the rest can still change a result.
  static constexpr int shallow = 10;
  int binades_below_normal() const { return Format<T>::min_exponent - exponent - decompose(head).exponent; }

  // Below the normal numbers it's an underflow, also where the head happens to fit.
  T head_scaled() const {
    if (binades_below_normal() > 0) raise_underflow<T>();
    return times_power_of_two(head, exponent);
  }

  // The same, but in the shallow binades the head's upper half shrinks exactly, and the remainder is rounded once.
  T sum_scaled() const {
    if (binades_below_normal() < 1 || binades_below_normal() > shallow) return head_scaled();
    auto [upper, lower] = veltkamp_split(head);
    return times_power_of_two(upper, exponent) + times_power_of_two(lower + rest, exponent) + raise_underflow<T>();
  }
};

// x^y for finite numbers: x positive and not 1, y not 0.
template <class T, Pair<T> product(T y, Pair<T> log) = product_of_halves> UnscaledPower<T> scalar_power(T x, T y) {
  auto [m, exponent] = decompose(x);
  Pair<T> log = log2_in_stages(m, T(exponent));

  // From |y log2 x| = 2^11 on the power is out of range, and below 2^-60 it's 1.
  constexpr int far_out = 5000;
  int product_exponent = decompose(log.head).exponent + decompose(y).exponent;
  if (product_exponent >= 11) return {1, 0, std::signbit(log.head) == std::signbit(y) ? far_out : -far_out};
  if (product_exponent < -61) return {1, 0, 0};

  auto [z, z_rest] = product(y, log);
  auto [head, rest, steps] = exp2_in_steps(z, z_rest);
  return {head, rest, int(steps >> 7)};
}

}  // namespace power
