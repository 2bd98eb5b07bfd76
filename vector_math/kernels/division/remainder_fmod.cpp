// What a/b leaves over: a - nb with n = a/b rounded to the nearest integer, ties to even (Remainder), or truncated
// (Fmod). It's exact unless it's flushed.
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "vector_math/exports.h"
#include "vector_math/rare.h"

namespace {

// The vector paths divide and round. They find n, or a neighbour that one step corrects, if the exponents of a and b
// differ by less than `quotient_bits`. From the least b on, the last bit of a remainder is a normal number, or next to
// it; up to the largest, an infinite a or a NaN has too large an exponent.
template <i64 quotient_bits, class V, class T> MaskOf<V> rare_lanes(V a, V b, T least_b, T largest_b) {
  Mask<T> b_exponent = Mask<T>(b) & Mask<T>(all(std::numeric_limits<T>::infinity()));
  Mask<T> too_far_apart = Mask<T>(abs(a)) - b_exponent >= quotient_bits << Format<T>::fraction_bits;
  return not_between(abs(b), least_b, largest_b) | too_far_apart;
}
I8 rare_lanes(F8 a, F8 b) { return rare_lanes<12>(a, b, 0x1p-103f, 0x1.fffffep+115f); }
L4 rare_lanes(D4 a, D4 b) { return rare_lanes<26>(a, b, 0x1p-972, 0x1.fffffffffffffp+997); }

// Rare floats whose exponents differ by less than 52 take the same steps as doubles. The other lanes compute 0/1, which
// raises no flag.
template <D4 steps(D4, D4)> I8 as_doubles(F8 a, F8 b, F8& y) {
  I8 still_rare = rare_lanes<52>(a, b, 0x1p-103f, 0x1.fffffep+75f), live = rare_lanes(a, b) & ~still_rare;
  y = via_double(steps, only(live, a), live ? b : all(1.0f));
  return still_rare;
}

// |x| as m 2^e times the least subnormal number. Its pattern is the sum of m and e, e in the place of the exponent.
struct ScaledInteger {
  u64 m;
  int e;
};
template <class T> ScaledInteger to_scaled_integer(T x) {
  u64 size = pattern(std::abs(x));
  int e = std::max(int(size >> Format<T>::fraction_bits) - 1, 0);
  return {size - (u64(e) << Format<T>::fraction_bits), e};
}
template <class T> T from_scaled_integer(ScaledInteger x) {
  if (x.m == 0) return 0;
  int shift = std::min(x.e, std::countl_zero(x.m) - (63 - Format<T>::fraction_bits));  // as far as it normalizes m
  u64 size = (x.m << shift) + (u64(x.e - shift) << Format<T>::fraction_bits);
  return std::bit_cast<T>(typename Format<T>::Pattern(size));
}

// All other elements take a long division of integers, in which subnormal numbers count whatever the mode. `choose`
// makes the result for positive numbers from a modulo 2b, which tells the parity of the quotient, and b.
template <class T, class Choose> T long_division(T a, T b, Choose choose) {
  if (std::isunordered(a, b)) return first_nan(a, b);
  ScaledInteger x = to_scaled_integer(a), y = to_scaled_integer(b);
  if (std::isinf(b) || x.e < y.e - 1) return a;  // |a| < |b|/2
  if (x.e < y.e) y = {2 * y.m, x.e};

  // x.m 2^(x.e - y.e) modulo 2 y.m, by as many bits at a time as 64 have room for.
  u64 modulus = 2 * y.m, rest = x.m % modulus;
  for (int bits_left = x.e - y.e; bits_left > 0;) {
    int step = std::min(bits_left, std::countl_zero(modulus));
    rest = (rest << step) % modulus;
    bits_left -= step;
  }
  i64 result = choose(i64(rest), i64(y.m));
  T size = from_scaled_integer<T>({u64(std::abs(result)), y.e});
  return std::signbit(a) != (result < 0) ? -size : size;
}

// Neither is a NaN, but there's no result.
template <class T> bool undefined(T a, T b) {
  return !std::isunordered(a, b) && (std::isinf(a) || has_zero_pattern(b));
}

// x, but a zero of its sign if it's subnormal and the mode flushes.
template <class T> T flushed(T x) { return x * 1; }

template <class T> struct Remainder : Binary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsRemainder" : "vdRemainder";
  using V = Register<T>;

  // In either precision.
  template <class W> static W from_quotient(W a, W b) {
    W size = abs(b), r = fma(-rounded<to_nearest | silently>(a / b), b, a);
    r -= with_sign(abs(r) > 0.5f * size ? size : W{}, r);  // the division may have rounded the quotient to a tie
    return r == 0 ? W(sign_bit(a)) : r;
  }

  Mask<T> lanes(V a, V b, V& y) const {
    y = from_quotient(a, b);
    return rare_lanes(a, b);
  }
  static constexpr bool has_slow_lanes = sizeof(T) == 4;
  Mask<T> slow_lanes(V a, V b, V& y) const requires has_slow_lanes {
    return as_doubles<from_quotient<D4>>(a, b, y);
  }

  int rare(T a, T b, T& y) const {
    // In double precision, 0 and infinity take a divisor that the mode flushes for zero.
    if (sizeof(T) == 8 && (has_zero_pattern(a) || std::isinf(a))) b = flushed(b);
    if (undefined(a, b)) {
      y = sizeof(T) == 4 ? NAN : raise_invalid<T>();
      return has_zero_pattern(b) ? PUX_STATUS_DOMAIN : PUX_STATUS_OK;
    }
    if (a == 0 && !std::isnan(b)) {  // also a subnormal a that the mode flushes; a subnormal b then equals it
      y = b == 0 ? flushed(a) : a;
      return PUX_STATUS_OK;
    }
    y = long_division(a, b, [](i64 rest, i64 divisor) {
      int n = 2 * rest <= divisor ? 0 : 2 * rest < 3 * divisor ? 1 : 2;
      return rest - n * divisor;
    });
    // Where the quotient was rounded up, the result is a difference with b, and is flushed like one.
    if (b != 0 && std::signbit(y) != std::signbit(a)) y = flushed(y);
    return PUX_STATUS_OK;
  }
};

template <class T> struct Fmod : Binary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsFmod" : "vdFmod";
  using V = Register<T>;

  // In either precision.
  template <class W> static W from_quotient(W a, W b) {
    W size = abs(b), r = fma(-rounded<toward_zero>(abs(a) / size), size, abs(a));
    return with_sign(r + only(r < 0, size), a);  // the division may have rounded the quotient up to an integer
  }

  Mask<T> lanes(V a, V b, V& y) const {
    y = from_quotient(a, b);
    return rare_lanes(a, b);
  }
  static constexpr bool has_slow_lanes = sizeof(T) == 4;
  Mask<T> slow_lanes(V a, V b, V& y) const requires has_slow_lanes {
    return as_doubles<from_quotient<D4>>(a, b, y);
  }

  int rare(T a, T b, T& y) const {
    if (undefined(a, b)) {
      y = NAN;
      return PUX_STATUS_SINGULARITY;
    }
    y = long_division(a, b, [](i64 rest, i64 divisor) { return rest < divisor ? rest : rest - divisor; });
    // Single precision flushes what a division leaves, but not an a that comes back as it is.
    if (sizeof(T) == 4 && pattern(y) != pattern(a)) y = flushed(y);
    return PUX_STATUS_OK;
  }
};

}  // namespace

PUX_ONE_KERNEL(PUX_BINARY, s, Remainder, Remainder<float>, 2.202)
PUX_ONE_KERNEL(PUX_BINARY, d, Remainder, Remainder<double>, 4.165)
PUX_ONE_KERNEL(PUX_BINARY, s, Fmod, Fmod<float>, 1.406)
PUX_ONE_KERNEL(PUX_BINARY, d, Fmod, Fmod<double>, 2.815)
