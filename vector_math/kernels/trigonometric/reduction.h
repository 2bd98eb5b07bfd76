// Angles of any size, reduced by the bits of 2/pi, and what else the trigonometric functions share.
#pragma once
#include <cmath>
#include <limits>

#include "qor/integers.h"
#include "qor/pux_types.h"
#include "trigonometric_tables.h"
#include "vector_math/lanes.h"

inline namespace trigonometric {

// An angle as steps of a part of a turn, whose number stands in the low bits of `steps`, and a rest in radians.
template <class V> struct Angle { V steps, head, rest; };

// Any finite x.
template <class V> inline Angle<V> reduced(V x) {
  using T = std::decay_t<decltype(x[0])>;
  constexpr bool single = sizeof(T) == 4;
  using U = std::conditional_t<single, U8, U4>;
  using Word = std::conditional_t<single, u32, u64>;
  constexpr int half = single ? 16 : 32, fraction = single ? 23 : 52;
  auto mask = [](int bits) { return (Word(1) << bits) - 1; };
  auto low = [&](U v) { return v & mask(half); };
  auto product = [](U a, U b) {
    if constexpr (single)
      return a * b;
    else
      return U(_mm256_mul_epu32(__m256i(a), __m256i(b)));
  };

  // The significand times the row of 2/pi for its exponent, by digits of half a word. The lowest digits only count as a
  // carry, which may be short by 2. What leaves the upper word are whole turns.
  const void* table = single ? static_cast<const void*>(two_over_pi_f) : two_over_pi;
  U bits = U(x), m = (bits & mask(fraction)) | Word(1) << fraction, m1 = m >> half, m0 = low(m);
  auto [a, b, c, none] = rows(static_cast<const T(*)[4]>(table), Mask<T>(bits << 1 >> (fraction + 1)));
  U a1 = U(a) >> half, a0 = low(U(a)), b1 = U(b) >> half, b0 = low(U(b)), c1 = U(c) >> half, c0 = low(U(c));
  U a0m0 = product(a0, m0), b1m0 = product(b1, m0), b0m0 = product(b0, m0);
  U first = product(c1, m1) + low(b0m0) + (product(c1, m0) >> half) + (product(c0, m1) >> half);
  U second = product(b0, m1) + (b0m0 >> half) + low(b1m0) + (first >> half);
  U upper = product(b1, m1) + (b1m0 >> half) + a0m0 + ((product(a1, m0) + product(a0, m1)) << half) + (second >> half);
  U lower = second << half | low(first);

  // That fraction of a turn, with x's sign, in three pieces that each fill a significand. The last one is short.
  constexpr int spare = 2 * half - fraction, rest = 2 * half - (fraction - spare);
  U sign = bits & U(all(T(-0.0)));
  auto piece = [&](T scale, U digits) {
    U base = sign | U(all(scale));
    return V(base | digits) - V(base);
  };
  constexpr T unit = std::numeric_limits<T>::epsilon(), to_steps = T(single ? 0x1.8p15 : 0x1.8p43);
  V turns = V(sign | U(all(T(1))) | upper >> spare), steps = turns + to_steps;  // 256 to a turn, or 512
  V beyond = turns - (steps - to_steps);
  V middle = piece(unit, (upper & mask(spare)) << (fraction - spare) | lower >> rest);
  V last = piece(unit * unit, (lower & mask(rest)) << (fraction - rest));

  constexpr T turn = T(0x1.921fb54442d18p+2), turn_rest = T(single ? -0x1.777a5cp-23 : 0x1.1a62633145c07p-52);
  V head = beyond + middle, head_rest = last + (middle + (beyond - head)), radians = head * turn;
  return {steps, radians, fma(all(turn), head_rest, fma(all(turn_rest), head, fma(all(turn), head, -radians)))};
}

// Smaller angles in double precision: x + n pi/over, by so many parts of pi.
constexpr double pi_in_parts[] = {0x1.921fb54442d18p+1, 0x1.1a62633145c06p-53, 0x1.c1cd129024e09p-106};
template <int parts, int over = 1> D4 plus_pi(D4 x, D4 n) {
  for (int i = 0; i < parts; ++i) x = fma(n, all(pi_in_parts[i] / over), x);
  return x;
}
constexpr double few_steps = 0x1.000000e4db24cp+16;  // up to here high accuracy subtracts its steps

// An odd integer, with to_integer added, turns the sign.
inline L4 odd(D4 integer) { return L4(U4(integer) << 63); }
inline I8 odd(F8 integer) { return I8(U8(integer) << 31); }

// What remains: an infinity has no sine, cosine or tangent.
template <class T> int without_angle(T x, T& y) {
  y = x * (std::isinf(x) ? 0 : x);
  return std::isinf(x) ? PUX_STATUS_DOMAIN : PUX_STATUS_OK;
}

}  // namespace trigonometric
