// The vector paths to x^y that an array of exponents and a single one share.
#pragma once
#include <cfloat>

#include "vector_math/kernels/exponential/dexp.h"
#include "vector_math/kernels/exponential/sexp.h"
#include "vector_math/kernels/logarithmic/reduction.h"
#include "vector_math/kernels/power/special_cases.h"

inline namespace power {

// The vector paths take positive normal numbers; in single precision only those below the largest.
inline L4 rare_base(D4 x) { return not_between(x, DBL_MIN, DBL_MAX); }
inline I8 rare_base(F8 x) { return not_between(x, FLT_MIN, 0x1.fffffcp+127f); }

template <class V> MaskOf<V> whole(V x) { return rounded<toward_zero | silently>(x) == x; }

// 0 and infinity are their own positive powers.
template <class V> MaskOf<V> is_own_power(V x, V y) {
  using L = std::numeric_limits<ElementOf<V>>;
  return ((MaskOf<V>(x) == 0) | (MaskOf<V>(x) == MaskOf<V>(all(L::infinity())))) &
         ~not_between(y, L::min(), L::infinity());
}

// x^y for the wanted lanes of negative x and whole y from 1 to 7, as products in two parts. Returns the lanes where the
// scalar steps surely have the same result: the error that they make before they round would change no bit of it.
template <class V> MaskOf<V> small_powers(MaskOf<V> wanted, V x, V y, V& result) {
  using T = ElementOf<V>;
  using F = Format<T>;
  constexpr int digits = std::numeric_limits<T>::digits;
  constexpr T largest_error = T(1.5) * power_of_two<T>(-6 - digits);  // found: 2^-58.99 in double, 2^-30.4 in float
  constexpr T least = power_of_two<T>((F::min_exponent + 2 * digits) / 7);  // the rest is normal, too
  constexpr T largest = power_of_two<T>(F::max_exponent / 7);
  const MaskOf<V> small = wanted & ~(not_between(x, -least, -largest) | not_between(y, T(1), T(7)));

  const MaskOf<V> n = integers(only(small, y) + integer_shifter<T>), odd = (n & 1) != 0;
  const Pair<V> one = {all(T(1)), V{}};
  Pair<V> square = {small ? -x : one.head, V{}}, power = select(odd, square, one);
  for (int bit : {2, 4}) {
    square = square * square;
    power = select((n & bit) != 0, power * square, power);
  }
  const V error = only(power.rest != 0, power.head * largest_error);
  const V size = power.head + (power.rest + error);
  result = odd ? -size : size;
  return small & (size == power.head + (power.rest - error));
}

// A lane that slow_lanes() leaves to rare() has a mark in place of its result, which says what is left to do:
//
//   mark       left to do                                            such as
//   1          to compute the power                                  3^640 in doubles
//   infinity   to report this overflow, which powx doesn't           10^400
//   0          to report this underflow, which only powr does        10^-400
//   NaN        to raise the invalid flag, and in pow to report it    (-2)^0.5 in pow, NaN^2 in powr
template <class T> constexpr T to_be_computed = 1;

// The powers beyond those of positive numbers that everyday data have: positive ones of 0 and infinity, and whole ones
// of negative numbers. The results are those of by_rules_of_pow() and scalar_power(). Lanes that would need more care
// stay rare, to be computed.
template <auto product, class V> MaskOf<V> everyday_powers(V x, V y, V& result) {
  using T = ElementOf<V>;
  using L = std::numeric_limits<T>;
  constexpr T limit = L::max_exponent - 3;                         // of |y log2 x|: the result is normal
  constexpr T largest_exponent = power_of_two<T>(L::digits + 11);  // beyond it, only x = -1 stays within that limit
  const MaskOf<V> whole_y = whole(y) & ~not_between(abs(y), T(1), L::infinity());
  const MaskOf<V> odd = ~whole(only(whole_y, y) / 2);
  const MaskOf<V> own = is_own_power(abs(x), y) | (whole_y & (x == -1));
  MaskOf<V> usual = whole_y & ~(own | not_between(x, -L::min(), -L::max()) | beyond(y, largest_exponent));
  result = own ? (odd ? x : abs(x)) : all(to_be_computed<T>);
  if (!bits(usual)) return ~own;

  V small_result;
  if (!bits(usual & ~small_powers(usual, x, y, small_result))) {
    result = usual ? small_result : result;
    return ~(usual | own);
  }

  V exponent = usual ? y : all(T(1));
  auto [z, z_rest] =
      product(exponent, log2_in_stages(significand(x), biased_exponent(abs(x)) - Format<T>::max_exponent));
  usual &= ~beyond(z, limit);
  auto [head, rest, steps] = exp2_in_steps(z, z_rest);
  V power = scale<7>(head, steps);
  result = usual ? (odd ? -power : power) : result;
  return ~(usual | own);
}

// In two-part arithmetic: x^y = 2^(y log2 x)

// A fast two-sum of s and the unrounded product a b.
template <class V> Pair<V> fused_two_sum(V s, V a, V b) {
  V sum = fma(a, b, s);
  return {sum, fma(a, b, -(sum - s))};
}

[[gnu::always_inline]] inline Pair<D4> accurate_log2(D4 x) {
  // x = 2^exponent m, and m is nearest to 1 + row/1024. From row 512 on, the table leaves an octave to the exponent.
  constexpr int half_rows = 52 - 11;  // the bit of a pattern that stands for 1/2048
  FourRows row = ((L4(x) >> half_rows & 2047) + 1) >> 1;
  constexpr u64 carry_from_row_512 = u64(2048 - 1023) << half_rows;
  D4 exponent = plus_2_to_52((U4(x) + carry_from_row_512) >> 52) - (0x1p52 + Format<double>::max_exponent);

  // m reciprocal = c + r, and log2 x = (exponent + log2(c/reciprocal)) + r + r p(r).
  auto [product, r_rest] = two_product(pick(power_reciprocal, row), significand(x));
  auto [log_head, log_rest] = rows(power_log2, row);
  D4 r_head = product - short_log2_e<double>, r = r_head + r_rest;
  auto [partial, partial_lost] = fast_two_sum(exponent + log_head, r_head);
  auto [linear, linear_lost] = fast_two_sum(partial, r_rest);
  D4 p = polynomial(r, -0x1.b4ea0e9419f52p-6, 0x1.7a334ddfc9f86p-5, -0x1.550472a8bb463p-4, 0x1.47fd462b3b816p-3,
                    -0x1.62e4346694107p-2, 0x1.9c3a6966457eep-24);
  return fast_two_sum(linear, fma(p, r, log_rest + (partial_lost + linear_lost)));
}

// y log2 x = steps/128 + f, and its head.
struct PowerExponent {
  D4 head, f;
  L4 steps;
};
[[gnu::always_inline]] inline PowerExponent accurate_exponent(D4 x, D4 y) {
  auto halves = [](D4 v) {
    D4 upper = without_last_bits<27>(v);
    return Pair<D4>{upper, v - upper};
  };
  // The product of the upper halves is exact.
  auto [log, log_rest] = accurate_log2(x);
  Pair<D4> a = halves(log), b = halves(y);
  D4 head = b.head * a.head, rest = y * log_rest + fma(b.rest, a.head, fma(b.head, a.rest, b.rest * a.rest));
  D4 shifted = head + to_128ths<double>;
  return {head, (head - (shifted - to_128ths<double>)) + rest, L4(shifted)};
}

// 2^(steps/128 + f) = (power + rest)(1 + f series(f)), with the terms added from the smallest up.
[[gnu::always_inline]] inline D4 accurate_exp2(L4 steps, D4 f) {
  auto& a = exp2_series;
  auto [power, rest] = rows(exp2_128_split, steps & 127);
  D4 f2 = f * f, high = polynomial(f, a[0], a[1]) * (f2 * f2), middle = polynomial(f, a[2], a[3]) * f2;
  return scale<7>(power + (power * (f * a[4]) + (power * middle + (power * high + rest))), steps);
}

// In plain doubles: x^y = e^(y ln x). This is the quickest way for doubles, and the most accurate one for floats.

// e^z by linear interpolation between steps of ln 2/2048, whose powers of two `table` holds.
template <auto& table> D4 interpolated_exp(D4 z) {
  constexpr double slope = 0x1.62f3904051fa1p-12;  // 2^(1/2048) - 1
  D4 position = z * (2048 * log2_e<double>);
  auto [n, steps] = steps_in((position - 0.5) + to_integer);  // the step below
  D4 power = pick(table, steps & 2047);
  return scale<11>(fma((position - n) * slope, power, power), steps);
}

inline D4 ln_series_of_degree_2(D4 r) {
  return polynomial(r, -0x1.0000148058ee1p-2, 0x1.55555555543c5p-2, -0x1.ffffffffff81fp-2);
}
inline L4 plain_power(D4 x, D4 y, D4& result) {
  D4 z = y * plain_ln<ln_series_of_degree_2>(x);
  result = interpolated_exp<exp2_2048>(z);
  return rare_base(x) | beyond(z, dexp_vector_limit);
}

inline I8 plain_power(F8 x, F8 y, F8& result) {
  // The reduction of plain_ln(), for eight floats at once.
  auto [row, R, r] = reduced<1.0f, 0x1p-10f>(x);
  EightRows at(row, first_ln_row);
  F8 exponent = to_floating((I8(x) >> 23) - Format<float>::max_exponent - (row <= last_upper_row));
  auto times_ln = [](D4 y, D4 exponent, D4 r, D4 log) {
    return y * (exponent * ln2<double> + ((r + ln_series_ep(r) * (r * r)) + log));
  };
  D4 low = times_ln(lower(y), lower(exponent), lower(r), pick(ln_centred, at.low));
  D4 high = times_ln(upper(y), upper(exponent), upper(r), pick(ln_centred, at.high));
  result = narrowed(interpolated_exp<exp2_2048_levelled>(low), interpolated_exp<exp2_2048_levelled>(high));

  // Up to |z| = 150 ln 2, narrowing makes the overflows and underflows, which then aren't reported.
  constexpr i32 high_word_of_limit = pattern(150 * ln2<double>) >> 32;
  return rare_base(x) | (I8(abs(F8(high_words(L4(low), L4(high))))) > high_word_of_limit);
}

// In plain floats, and without a table. `series` gives (ln(1 + f) - f)/f^2.

template <F8 series(F8 f)> I8 polynomial_power(F8 x, F8 y, F8& result) {
  constexpr float limit = 0x1.5d34p+6f;  // of |z|, a little less than 126 ln 2: the result is normal
  F8 z = polynomial_ln<series>(x) * y;
  result = sexp_ep(z);
  return rare_base(x) | beyond(z, limit);
}

}  // namespace power
