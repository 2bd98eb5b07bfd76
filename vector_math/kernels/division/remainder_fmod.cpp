// What a/b leaves over, always exact: a - nb with n = a/b rounded to the nearest integer, ties to even (Remainder), or
// truncated (Fmod).
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "vector_math/exports.h"
#include "vector_math/scalar.h"

namespace {

template <class T> using Pattern = std::conditional_t<sizeof(T) == 4, u32, u64>;
template <class T> constexpr int fraction_bits = std::numeric_limits<T>::digits - 1;

// The vector paths divide and round. They find n, or one that a single step mends, for quotients of up to 12 bits in
// float and 26 in double and divisors of middle size.
template <i64 quotient_bits, class V, class T> auto rare_lanes(V a, V b, T least, T most) {
  Mask<T> exponent = Mask<T>(b) & Mask<T>(all(std::numeric_limits<T>::infinity()));
  return outside(b, least, most) | (Mask<T>(abs(a)) - exponent >= quotient_bits << fraction_bits<T>);
}
auto rare_lanes(F8 a, F8 b) { return rare_lanes<12>(a, b, 0x1p-103f, 0x1.fffffep+115f); }
auto rare_lanes(D4 a, D4 b) { return rare_lanes<26>(a, b, 0x1p-972, 0x1.fffffffffffffp+997); }

// |x| as m 2^e times the least subnormal number. Its pattern is the sum of m and e, e in the place of the exponent.
struct Integer {
  u64 m;
  int e;
};
template <class T> Integer integer(T x) {
  u64 size = std::bit_cast<Pattern<T>>(std::abs(x));
  int e = std::max(int(size >> fraction_bits<T>) - 1, 0);
  return {size - (u64(e) << fraction_bits<T>), e};
}
template <class T> T number(Integer x) {
  if (x.m == 0) return 0;
  int up = std::min(x.e, std::countl_zero(x.m) - (63 - fraction_bits<T>));
  return std::bit_cast<T>(Pattern<T>((x.m << up) + (u64(x.e - up) << fraction_bits<T>)));
}

// x, but a zero of its sign if it's subnormal and the mode flushes.
template <class T> T flushed(T x) { return x * 1; }

// All other elements are divided as integers, so that subnormal numbers count whatever the mode. `choose` makes the
// result for positive numbers from a modulo 2b and b.
template <class T, class Choose> T divide(T a, T b, Choose choose) {
  if (std::isnan(a) || std::isnan(b)) return (std::isnan(a) ? a : b) * 1;
  Integer x = integer(a), y = integer(b);
  if (std::isinf(b) || x.e < y.e - 1) return a;
  if (x.e < y.e) y = {2 * y.m, x.e};

  u64 modulus = 2 * y.m, rest = x.m % modulus;
  for (int e = x.e - y.e, step; e > 0; e -= step) {
    step = std::min(e, std::countl_zero(modulus));
    rest = (rest << step) % modulus;
  }
  i64 result = choose(i64(rest), i64(y.m));
  T size = number<T>({u64(std::abs(result)), y.e});
  return std::signbit(a) != (result < 0) ? -size : size;
}

// Neither is a NaN, but there's no result.
template <class T> bool undefined(T a, T b) {
  return !std::isnan(a) && !std::isnan(b) && (std::isinf(a) || integer(b).m == 0);
}

template <class T> struct Remainder : Binary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsRemainder" : "vdRemainder";
  using V = Register<T>;

  Mask<T> lanes(V a, V b, V& y) const {
    V size = abs(b), r = fma(-rounded<to_nearest | silently>(a / b), b, a);
    r -= with_sign(abs(r) > T(0.5) * size ? size : V{}, r);
    y = r == 0 ? V(sign_bit(a)) : r;
    return rare_lanes(a, b);
  }
  int rare(T a, T b, T& y) const {
    // In double precision a divisor that the mode flushes is a zero to 0 and to infinity.
    if (sizeof(T) == 8 && (integer(a).m == 0 || std::isinf(a))) b = flushed(b);
    if (undefined(a, b)) {
      y = sizeof(T) == 4 ? NAN : raise_invalid<T>();
      return integer(b).m == 0 ? PUX_STATUS_DOMAIN : PUX_STATUS_OK;
    }
    if (a == 0 && !std::isnan(b)) {  // also a subnormal a that the mode flushes; a subnormal b then equals it
      y = b == 0 ? flushed(a) : a;
      return PUX_STATUS_OK;
    }
    y = divide(a, b, [](i64 rest, i64 by) {
      return 2 * rest <= by ? rest : 2 * rest < 3 * by ? rest - by : rest - 2 * by;
    });
    // Where the quotient was rounded up, the result is a difference, and is flushed like one.
    if (b != 0 && std::signbit(y) != std::signbit(a)) y = flushed(y);
    return PUX_STATUS_OK;
  }
};

template <class T> struct Fmod : Binary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsFmod" : "vdFmod";
  using V = Register<T>;

  Mask<T> lanes(V a, V b, V& y) const {
    V size = abs(b), r = fma(-rounded<toward_zero>(abs(a) / size), size, abs(a));
    y = with_sign(r + only(r < 0, size), a);
    return rare_lanes(a, b);
  }
  int rare(T a, T b, T& y) const {
    if (undefined(a, b)) return y = NAN, PUX_STATUS_SINGULARITY;
    y = divide(a, b, [](i64 rest, i64 by) { return rest < by ? rest : rest - by; });
    // Single precision flushes what a division leaves, but not an a that is returned as it is.
    if (sizeof(T) == 4 && pattern(y) != pattern(a)) y = flushed(y);
    return PUX_STATUS_OK;
  }
};

}  // namespace

PUX_ONE_KERNEL(PUX_BINARY, s, Remainder, Remainder<float>, 2.202)
PUX_ONE_KERNEL(PUX_BINARY, d, Remainder, Remainder<double>, 4.165)
PUX_ONE_KERNEL(PUX_BINARY, s, Fmod, Fmod<float>, 1.406)
PUX_ONE_KERNEL(PUX_BINARY, d, Fmod, Fmod<double>, 2.815)
