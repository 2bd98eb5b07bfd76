// Single floats and doubles, for rare elements: their fields, scaling, and results that raise a flag. The C library's
// routines for this set errno, which only a report may do.
#pragma once
#include <algorithm>
#include <bit>
#include <limits>
#include <type_traits>

#include "support/integers.h"

// The layout of a float or a double.
template <class T> struct Format {
  using Pattern = std::conditional_t<sizeof(T) == 4, u32, u64>;
  static constexpr int fraction_bits = std::numeric_limits<T>::digits - 1;
  static constexpr int max_exponent = std::numeric_limits<T>::max_exponent - 1;  // also the exponent field's bias
  static constexpr int min_exponent = 1 - max_exponent;                          // of the normal numbers
  static constexpr Pattern sign_mask = ~(~Pattern() >> 1);
  static constexpr Pattern fraction_mask = (Pattern(1) << fraction_bits) - 1;
};

template <class T> constexpr auto pattern(T x) { return std::bit_cast<typename Format<T>::Pattern>(x); }

// The number next to x, away from 0.
template <class T> constexpr T next_larger(T x) { return std::bit_cast<T>(pattern(x) + 1); }

// 2^k, which must be a normal number.
template <class T> constexpr T power_of_two(int k) {
  return std::bit_cast<T>(typename Format<T>::Pattern(k + Format<T>::max_exponent) << Format<T>::fraction_bits);
}

// |x| = significand 2^exponent, with a significand in [1, 2), for a finite x that isn't 0. Only bits are moved, so a
// subnormal x has its true value also when it would be flushed.
template <class T> struct Decomposed {
  T significand;
  int exponent;
};
template <class T> constexpr Decomposed<T> decompose(T x) {
  using F = Format<T>;
  auto size = pattern(x) & ~F::sign_mask;
  int shift = std::max(F::fraction_bits + 1 - int(std::bit_width(size)), 0);  // 0 unless x is subnormal
  size <<= shift;
  return {std::bit_cast<T>((size & F::fraction_mask) | pattern(T(1))),
          int(size >> F::fraction_bits) - F::max_exponent - shift};
}

// x 2^k for any k, rounded once, with the flags and the flushing of a single product.
template <class T> T times_power_of_two(T x, int k) {
  constexpr int top = Format<T>::max_exponent, bottom = Format<T>::min_exponent;
  // A step down that rounds leaves a factor below 2^-digits, which makes the result 0 anyway.
  constexpr int step_down = bottom + std::numeric_limits<T>::digits;
  for (int steps = 0; steps < 2 && k > top; ++steps, k -= top) x *= power_of_two<T>(top);
  for (int steps = 0; steps < 2 && k < bottom; ++steps, k -= step_down) x *= power_of_two<T>(step_down);
  return x * power_of_two<T>(std::clamp(k, bottom, top));
}

// x, but unknown to the compiler, which must then compute with it, and keep that computation even if nobody uses it.
template <class T> T opaque(T x) {
  asm volatile("" : "+x"(x));
  return x;
}

// The results of the four exceptions, each made by an operation that raises the exception's flag.
template <class T> T raise_invalid() { return opaque(opaque(T(0)) / T(0)); }  // the default NaN: its sign bit is set
template <class T> T raise_divide_by_zero() { return opaque(1 / opaque(T(0))); }  // +infinity
template <class T> T raise_overflow() {                                           // +infinity
  constexpr T huge = std::numeric_limits<T>::max();
  return opaque(opaque(huge) * huge);
}
// +0. A product that underflows would hold up the processor for some 25 ns, but a conversion doesn't.
template <class T> T raise_underflow() { return opaque(float(opaque(0x1p-1000))); }
