// The intervals of a piecewise polynomial, as its kernel and the generator of its table both need them.
#pragma once
#include "vector_math/scalar.h"

// Each octave is cut into 2^bits equal intervals, so that a number's exponent and the first bits of its fraction tell
// in which one it lies. Interval 0 begins at `first`.
struct Intervals {
  int bits;
  double first;

  constexpr int per_octave() const { return 1 << bits; }
  constexpr double start(int j) const { return std::bit_cast<double>(pattern(first) + (u64(j) << shift())); }
  constexpr double middle(int j) const { return (start(j) + start(j + 1)) / 2; }
  constexpr int of(double x) const { return int((pattern(x) - pattern(first)) >> shift()); }  // for x >= first

 private:
  constexpr int shift() const { return Format<double>::fraction_bits - bits; }
};
