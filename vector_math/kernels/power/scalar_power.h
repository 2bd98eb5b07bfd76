// Powers of single elements, for those that the vector paths leave.
#pragma once
#include <cmath>
#include <limits>

#include "power_tables.h"
#include "vector_math/kernels/exponential/exponential.h"
#include "vector_math/kernels/square_root/square_root.h"

inline namespace power {

// A number as two halves; products of such halves are exact.
template <class T> struct Halves {
  T high, low;
  explicit Halves(T v) {
    constexpr T shift = (1 << (std::numeric_limits<T>::digits + 1) / 2) + 1;
    high = v * shift - (v * shift - v);
    low = v - high;
  }
};

// (head + rest) 2^octaves. The rest is what the head lost when it was rounded.
template <class T> struct Scaled {
  T head, rest;
  int octaves;

  // Below the normal numbers it counts as an underflow, also where the head happens to fit.
  T value() const {
    if (octaves_below() > 0) raise_underflow<T>();
    return times_power_of_two(head, octaves);
  }

  // The same, but in the first ten octaves below the normal numbers the sum is rounded only once.
  T exact_value() const {
    if (octaves_below() < 1 || octaves_below() > 10) return value();
    Halves<T> h(head);
    return times_power_of_two(h.high, octaves) + times_power_of_two(h.low + rest, octaves) + raise_underflow<T>();
  }
  int octaves_below() const { return Format<T>::min_exponent - octaves - decompose(head).exponent; }
};

// The constants of a precision. The first bits of a significand's fraction pick a reciprocal; the product is closer to
// 1 and picks the second by bits further down, then the third, which leads to `target`.
template <class T> struct ScalarPower;

template <> struct ScalarPower<float> {
  static constexpr auto &first = power_firstf, &second = power_secondf, &third = power_thirdf;
  static constexpr int first_bits = 3, second_skip = 2, second_bits = 3, third_skip = 4, third_bits = 4;
  static constexpr float target = 0x1.71p+0f;
  static constexpr float log2[] = {-0x1.563d42p-4f, 0x1.48ded2p-3f, -0x1.6386bap-2f, 0x1.d4c6d2p-11f};

  static constexpr auto& exp2_128 = exp2f_128_even;
  static constexpr float exp2[] = {0x1.c6b08ep-5f, 0x1.ebfbep-3f, 0x1.62e43p-1f};
};

template <> struct ScalarPower<double> {
  static constexpr auto &first = power_first, &second = power_second, &third = power_third;
  static constexpr int first_bits = 5, second_skip = 4, second_bits = 5, third_skip = 8, third_bits = 7;
  static constexpr double target = 0x1.715474p+0;
  static constexpr double log2[] = {-0x1.550472a9012d8p-4, 0x1.47fd462b6dee1p-3, -0x1.62e4346694107p-2,
                                    0x1.9c3a6966457e8p-24};

  static constexpr auto& exp2_128 = exp2_128_split;
  static constexpr double exp2[] = {0x1.5d87fe78a6731p-10, 0x1.3b2ab6fba4e77p-7, 0x1.c6b08d704a0cp-5,
                                    0x1.ebfbdff82c58fp-3, 0x1.62e42fefa39efp-1};
};

// The `bits` bits of v's fraction that follow the first `skip`, rounded.
template <int skip, int bits, class T> int fraction_bits(T v) {
  auto leading = pattern(v) >> (std::numeric_limits<T>::digits - 2 - skip - bits);
  return int((leading & ((2 << bits) - 1)) + 1) >> 1;
}

// x^y for a positive x that isn't 1. `normalized` brings the product of y and the logarithm into another form, which
// gives other last bits.
template <bool normalized = false, class T> Scaled<T> scalar_power(T x, T y) {
  using S = ScalarPower<T>;
  auto [m, exponent] = decompose(x);
  int row = fraction_bits<0, S::first_bits>(m);
  auto& first = S::first[row];
  auto& second = S::second[fraction_bits<S::second_skip, S::second_bits>(m * first[0])];
  T near = m * first[0] * second[0];
  auto& third = S::third[fraction_bits<S::third_skip, S::third_bits>(near)];
  near *= third[0];

  // log2 x: the exponent and the reciprocals' logarithms, with what their sum loses; then that of near/target.
  T sum = T(exponent + (row >= 1 << (S::first_bits - 1))), lost = 0;
  for (auto* log : {&first, &second, &third}) {
    T next = sum + (*log)[1];
    lost += (*log)[1] + (sum - next);
    sum = next;
  }
  lost = ((lost + first[2]) + second[2]) + third[2];
  T r = near - S::target, total = sum + r;
  int product_exponent = decompose(total).exponent + decompose(y).exponent;
  if (product_exponent > 10) return {1, 0, std::signbit(total) == std::signbit(y) ? 5000 : -5000};
  if (product_exponent < -61) return {1, 0, 0};
  T error = std::fma(first[0] * second[0] * third[0], m, -near), u = r + error, p = u * polynomial(u, S::log2);
  T head = total + p, small = lost + ((sum - total) + r + error), log = small + head;
  T log_rest = (p + (total - head)) + (small + (head - log));

  // Times y.
  Halves<T> a(log), b(y);
  T product = a.high * b.high, rest;
  if (normalized) {
    T cross = std::fma(a.low, b.high, a.high * b.low), whole = product + cross;
    rest = y * log_rest + std::fma(b.low, a.low, cross + (product - whole));
    product = whole;
  } else {
    rest = y * log_rest + std::fma(b.low, a.high, std::fma(b.high, a.low, b.low * a.low));
  }

  // 2^product, from steps of 1/128.
  constexpr T to_128ths = T(1.5) * (i64(1) << (std::numeric_limits<T>::digits - 8));
  T steps = (product + to_128ths) - to_128ths, f = rest + (product - steps);
  int n = int(steps * 128);
  auto [power, power_rest] = S::exp2_128[n & 127];
  T more = power * (f * polynomial(f, S::exp2)) + power_rest, result = power + more;
  return {result, more + (power - result), n >> 7};
}

// A zero by its pattern: a subnormal number that the mode flushes isn't one.
template <class T> bool is_zero(T x) { return pattern(x) << 1 == 0; }

// x^y for any x and y by the rules of pow(); `power` takes a positive x. Overflow has the status that the caller gives.
// A subnormal y that the mode flushes is a zero only in single precision.
template <class T, class Power> int rare_pow(T x, T y, T& result, PuxStatus overflow, Power power) {
  bool whole = y != 0 && y == std::trunc(y), odd = whole && y / 2 != std::trunc(y / 2);
  T size = std::abs(x), sign = odd && std::signbit(x) ? -1 : 1;
  if (x == 1 || (sizeof(T) == 4 ? y == 0 : is_zero(y))) return result = 1, PUX_STATUS_OK;
  if (std::isnan(x) || std::isnan(y)) return result = (std::isnan(x) ? x : y) * 1, PUX_STATUS_OK;
  if (x == 0 && std::signbit(y)) return result = sign / (x * x), PUX_STATUS_DOMAIN;
  if (x == 0) return result = sign * (x * x), PUX_STATUS_OK;
  if (x < 0 && !whole && std::isfinite(x)) return result = raise_invalid<T>(), PUX_STATUS_DOMAIN;
  if (size == 1) return result = sign, PUX_STATUS_OK;
  if (std::isinf(x) || std::isinf(y))
    return result = sign * ((size > 1) != std::signbit(y) ? INFINITY : 0), PUX_STATUS_OK;
  result = sign * power(size, y);
  return std::isinf(result) ? overflow : PUX_STATUS_OK;
}

// By the rules of powr(), which is e^(y ln x): a negative x has no power, nor have 0^0 and their like. A subnormal x
// that the mode flushes isn't quite a zero: it has its 0th power, and its pole is reported.
template <class T> int rare_powr(T x, T y, T& result) {
  bool zero = is_zero(x);
  if (std::isnan(x) || (is_zero(y) && (zero || x == INFINITY)) || (x == 1 && !std::isfinite(y)))
    return result = raise_invalid<T>(), PUX_STATUS_OK;
  if (std::signbit(x) && (!zero || std::isnan(y))) return result = raise_invalid<T>(), PUX_STATUS_DOMAIN;
  if (x == 1 || is_zero(y)) return result = 1, PUX_STATUS_OK;
  if (std::isnan(y)) return result = x + y, PUX_STATUS_OK;
  if (x == 0 && std::signbit(y)) return result = 1 / (x * x), zero ? PUX_STATUS_OK : PUX_STATUS_DOMAIN;
  if (x == 0) return result = 0, PUX_STATUS_OK;
  if (std::isinf(x) || std::isinf(y)) return result = (x > 1) != std::signbit(y) ? x * std::abs(y) : 0, PUX_STATUS_OK;
  Scaled<T> power = scalar_power(x, y);
  result = power.exact_value();
  return std::isinf(result) ? PUX_STATUS_OVERFLOW : power.octaves_below() > 10 ? PUX_STATUS_UNDERFLOW : PUX_STATUS_OK;
}

}  // namespace power
