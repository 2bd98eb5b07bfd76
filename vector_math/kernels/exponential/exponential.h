// What the exponentials share: their argument becomes N steps of 1/2^bits octave and a small rest.
#pragma once
#include <bit>

#include "exponential_tables.h"
#include "vector_math/lanes.h"

constexpr double to_integer = 0x1.8p+52;  // adding it rounds to an integer, which stands in the low bits

// y * 2^k, k whole octaves of `steps`. The exponent field takes k as it is, so the result must be normal.
template <int bits> D4 scale(D4 y, L4 steps) { return D4(U4(y) + (U4(steps & ~((i64(1) << bits) - 1)) << (52 - bits))); }

inline double power2(int k) { return std::bit_cast<double>(u64(k + 1023) << 52); }

// (head + rest) * 2^k below the normal numbers, rounded only once on its way down. The sum is formed 2^60 too
// large; its leading bits then shrink exactly and take along what it lost when it was formed.
inline double scaled_subnormal(double head, double rest, int k) {
  double a = head * power2(k + 60), b = rest * power2(k + 60), sum = a + b;
  if (k <= -1033) return sum * 0x1p-60;
  double shift = sum * 0x1.8p+32, top = (sum + shift) - shift, lost = (a - sum) + b + (sum - top);
  return top * 0x1p-60 + lost * 0x1p-60;
}
