// What keeps sums and products within the digits and the range of their type.
#pragma once
#include <algorithm>
#include <cmath>
#include <limits>

#include "vector_math/scalar.h"

// The most terms that are added one after the other in a type. A float sum of n like terms drops the last log2(n) of
// each term's 24 bits, so longer ones are taken in parts, and those added as doubles.
template <class T> inline constexpr i64 longest_sum = sizeof(T) == 4 ? 8192 : INT64_MAX;

// The same for plain sums of observations, whose mean may be large beside their deviation, and of their powers. Where
// the values are few or nearly equal, these are always rounded the same way. Whole numbers up to 255 have exact sums of
// squares then.
template <class T> inline constexpr i64 longest_sum_of_powers = sizeof(T) == 4 ? 256 : longest_sum<T>;

// The power of 4 that brings |x| near 1, or 1 if none does. Scaling by it, or by its root, rounds nothing.
template <class T> T scale_to_one(T x) {
  if (x == 0 || !std::isfinite(x)) return 1;
  constexpr int limit = std::numeric_limits<T>::max_exponent - 2;  // the power and its inverse are normal numbers
  return power_of_two<T>(-std::clamp(decompose(x).exponent & ~1, -limit, limit));
}

// Can weights of this sum be used as they are? The one-pass method forms its third power.
template <class T> bool is_moderate_weight(double sum) {
  constexpr double limit = sizeof(T) == 4 ? 0x1p41 : 0x1p340;
  return std::abs(sum) <= limit && std::abs(sum) >= 1 / limit;
}

// The largest |x|. NaNs are passed over.
template <class T> T largest_size(const T* x, i64 n) {
  T largest = 0;
  for (i64 j = 0; j < n; ++j) largest = std::max(largest, std::abs(x[j]));
  return largest;
}

// sqrt(a b), also where the product leaves the range.
template <class T> double geometric_mean(T a, T b) {
  return std::isnormal(a * b) ? std::sqrt(double(a * b)) : std::sqrt(double(a)) * std::sqrt(double(b));
}

// Rounding brings some correlations a little above 1. Those far above stay: they show that a variance is lost, or come
// of negative weights, and the next portion goes on from them.
template <class T> T drop_excess(T correlation) {
  const T size = std::abs(correlation);
  return size > 1 && size < T(1.01) ? std::copysign(T(1), correlation) : correlation;
}
