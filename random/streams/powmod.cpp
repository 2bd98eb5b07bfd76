// Modular powers, by repeated squaring.
#include "qor/kiv_engines.h"
#include "support/integers.h"

// Walks the bits of n from the lowest, squaring a at each and multiplying it in where one is set:
// n = 5 gives a * a^4.
template <class T, class Multiply> static T power(T a, u64 n, Multiply multiply) {
  T result = 1;
  for (; n != 0; n >>= 1, a = multiply(a, a)) {
    if (n & 1) result = multiply(result, a);
  }
  return result;
}

u32 __kiviPowMod(u32 a, u64 n, u32 m) {
  return power(a, n, [m](u32 x, u32 y) { return u32(u64(x) * y % m); });
}

u32 __kiviPowMod2P31M1(u32 a, u64 n) {
  return power(a, n, [](u32 x, u32 y) {
    constexpr u32 m = 0x7FFFFFFF;
    u64 product = u64(x) * y;
    // 2^31 leaves the remainder 1, so the high part is simply added; for factors below m one
    // subtraction then suffices.
    u32 folded = u32((product >> 31) + (product & m));
    return folded < m ? folded : folded - m;
  });
}

u64 __kiviPowMod2P59(u64 a, u64 n) {
  // 2^59 divides 2^64, so products may wrap and one mask at the end is enough.
  return power(a, n, [](u64 x, u64 y) { return x * y; }) & ((u64(1) << 59) - 1);
}
