// sqrt(a^2 + b^2). The first lanes serve sums of middle size. The slow lanes, the same for all accuracies, serve all
// other finite elements.
#pragma once
#include <cfloat>

#include "vector_math/kernels/square_root/square_root.h"

inline namespace square_root {

// Any size

// The power of two at which v's binade begins; 0 for a subnormal v.
inline D4 start_of_binade(D4 v) { return without_last_bits<Format<double>::fraction_bits>(v); }

// For x >= y >= 0, x of middle size.
inline D4 compensated_hypot(D4 x, D4 y) {
  // x^2 + y^2 = head + rest, from halves with exact squares. A y more than six binades below x goes to the rest whole.
  auto [x_head, x_rest] = veltkamp_split(x);
  D4 y_head = only(y >= start_of_binade(x) * 0x1p-6, veltkamp_split(y).head), y_rest = y - y_head;
  D4 head = fma(x_head, x_head, y_head * y_head);
  D4 rest = fma(y_head, y_rest, fma(x_rest, x_head + x, y * y_rest));
  // Newton's step: root + (head + rest - root^2)/(2 root).
  D4 root = sqrt(head + rest), residual = fma(-root, root, head) + rest;
  return fma(residual, 0.5 / root, root);
}

// For finite a, b >= 0, not both 0.
inline D4 wide_hypot(D4 a, D4 b) {
  D4 x = max(a, b), y = min(a, b);
  // Within these bounds no step overflows or underflows, scaled or not, so scaling would change no bit.
  if (!bits((y < 0x1p-200) | (x > 0x1p+200))) return compensated_hypot(x, y);

  // The larger is scaled to lie from 2 to 4, or less if it's tiny.
  D4 unit = max(start_of_binade(x), all(2 * DBL_MIN));
  D4 scale = D4(pattern(double(INFINITY)) - U4(unit));  // 2/unit
  return compensated_hypot(x * scale, y * scale) * (0.5 * unit);
}

// Floats have exact squares in double. The compensation moves their root by a unit of a double at most, which matters
// only next to the midpoint between two floats.
inline F8 wide_hypot(F8 a, F8 b) {
  auto root = [](D4 a, D4 b) { return sqrt(fma(a, a, b * b)); };
  D4 low = root(lower(a), lower(b)), high = root(upper(a), upper(b));
  constexpr u32 midpoint = 1 << 28;  // in the 29 bits that a float lacks
  U8 from_midpoint = (U8(low_words(L4(low), L4(high))) - (midpoint - 1)) % (2 * midpoint);
  if (bits(I8(from_midpoint) <= 2)) [[unlikely]]
    return via_double(compensated_hypot, max(a, b), min(a, b));
  return narrowed(low, high);
}

template <class T> struct Hypot : Binary<T> {
  // Largest errors found: 0.50 ulp in float, 0.93 in double.
  static constexpr bool has_slow_lanes = true;
  Mask<T> slow_lanes(Register<T> a, Register<T> b, Register<T>& y) const {
    constexpr T largest = std::numeric_limits<T>::max();
    const Mask<T> zeros = (a == 0) & (b == 0), infinite = beyond(a, largest) | beyond(b, largest);
    const Mask<T> special = zeros | infinite;
    if (bits(special)) [[unlikely]] {
      y = Register<T>{};
      if (!bits(~special)) return infinite;
      a = special ? all(T(1)) : a;
      b = only(~infinite, b);
    }
    y = only(~zeros, wide_hypot(abs(a), abs(b)));
    return infinite;
  }

  void rare(T a, T b, T& y) const {
    if (std::isinf(a) || std::isinf(b))
      y = INFINITY;
    else
      y = first_nan(a, b);
  }
};

// Middle size

// In these sums no bit that counts can underflow, and their estimates and the squares of those are normal floats.
inline I8 not_of_middle_size(F8 sum) { return not_between(sum, 0x1.6p-67f, 0x1.4p+66f); }
inline L4 not_of_middle_size(D4 sum) { return not_between(sum, 0x1p-67, 0x1.00000ffffffffp+66); }

// a^2 + b^2 in two parts. The head, which is exact, comes from the first `head_bits` of a and b; the smaller one has no
// share in it if it lies more than `binades` below the other.
template <int head_bits, int binades, class V> Pair<V> sum_of_squares(V a, V b) {
  constexpr int dropped_bits = std::numeric_limits<ElementOf<V>>::digits - head_bits;
  constexpr int one_binade = 1 << Format<ElementOf<V>>::fraction_bits % 32;  // in the upper 32 bits of a pattern
  V x = max(abs(a), abs(b)), y = min(abs(b), abs(a));  // in this order, one of them is a NaN if a or b is
  // For doubles, only the upper half of each lane's mask means something. The heads have no bits in the lower half.
  auto comparable = MaskOf<V>(I8(U8(x) - U8(y)) <= binades * one_binade);
  V x_head = without_last_bits<dropped_bits>(x), x_rest = x - x_head;
  V y_head = only(comparable, without_last_bits<dropped_bits>(y)), y_rest = y - y_head;
  // x^2 = x_head^2 + (x + x_head) x_rest, and so for y.
  return {fma(y_head, y_head, x_head * x_head), fma(y_rest, y_head, fma(y_rest, y, (x + x_head) * x_rest))};
}

// Largest error found: 0.67 ulp at (-0x1.1f8ca2p-2, -0x1.527324p-6).
struct SHypotHA : Hypot<float> {
  I8 lanes(F8 a, F8 b, F8& y) const {
    auto [head, rest] = sum_of_squares<5, 4>(a, b);
    F8 sum = head + rest;
    I8 rare = not_of_middle_size(sum);
    auto [g, h] = goldschmidt_step(goldschmidt_start(silenced(sum, rare)));
    // Newton's step g - (g^2 - head - rest) h, with g^2 = g_head^2 + (g_head + g) g_rest.
    F8 g_head = without_last_bits<13>(g), g_rest = g - g_head;
    F8 excess = fma(g, g_rest, fma(g_rest, g_head, fma(g_head, g_head, -head))) - rest;
    y = fma(-h, excess, g);
    return rare;
  }
};

// Largest error found: 1.21 ulp at (-0x1.6a4556p-29, 0x1.8d1c0ap-38).
struct SHypotLA : Hypot<float> {
  I8 lanes(F8 a, F8 b, F8& y) const {
    F8 sum = fma(b, b, a * a);
    I8 rare = not_of_middle_size(sum);
    sum = silenced(sum, rare);
    y = newton_root(sum, goldschmidt_step(goldschmidt_start(sum)));
    return rare;
  }
};

// The bare estimate, for every normal sum that isn't spoilt by flushing.
// Largest relative error found: 3.3e-4 at (-0x1.6beda2p-2, 0x1.c5bbc2p-6).
struct SHypotEP : Hypot<float> {
  static constexpr int harmless_binades = 8;  // the square of an a so far below b may be lost
  static constexpr float least_safe_sum = FLT_MIN * (1 << 2 * harmless_binades);

  static I8 estimate(F8 a, F8 b, F8& y, float least_sum) {
    F8 sum = fma(b, b, a * a);
    I8 rare = not_between(sum, least_sum, FLT_MAX);
    y = goldschmidt_start(silenced(sum, rare)).g;
    return rare;
  }

  I8 lanes(F8 a, F8 b, F8& y) const { return estimate(a, b, y, least_safe_sum); }

  I8 slow_lanes(F8 a, F8 b, F8& y) const {
    F8 estimated, accurate;
    I8 spoilt = (a * a == 0) & (I8(abs(a)) > I8(abs(b)) - (harmless_binades << Format<float>::fraction_bits));
    I8 missed = estimate(a, b, estimated, FLT_MIN) | spoilt;
    I8 rare = Hypot::slow_lanes(a, b, accurate);
    y = missed ? accurate : estimated;
    return rare;
  }
};

// In double, an estimate r of 1/sqrt(sum) has the error e = r^2 sum - 1, and sqrt(sum) = sum r (1 + e p(e)), where p
// has the first terms of ((1 + e)^(-1/2) - 1)/e.

// Largest error found: 0.93 ulp at (-0x0.6a1da963d88c8p-1022, -0x0.93b0ab93ad2e7p-1022), in the slow lanes.
struct DHypotHA : Hypot<double> {
  L4 lanes(D4 a, D4 b, D4& y) const {
    auto [head, rest] = sum_of_squares<7, 6>(a, b);
    D4 sum = rest + head;
    L4 rare = not_of_middle_size(sum);
    D4 r = estimated_inverse_root_as_float(silenced(sum, rare)), square = r * r;
    D4 e = fma(rest, square, fma(square, head, all(-1.0)));
    D4 p = polynomial(e, -63. / 256, 35. / 128, -5. / 16, 3. / 8, -1. / 2);
    y = fma(r, head, fma(r, rest, sum * (r * (e * p))));
    return rare;
  }
};

template <double... coefficients> struct DHypotOfRoundedSum : Hypot<double> {
  L4 lanes(D4 a, D4 b, D4& y) const {
    D4 sum = fma(b, b, a * a);
    L4 rare = not_of_middle_size(sum);
    D4 r = estimated_inverse_root_as_float(silenced(sum, rare)), e = fma(r * r, sum, all(-1.0));
    y = fma(sum, r, sum * (r * (e * polynomial(e, coefficients...))));
    return rare;
  }
};
// Largest error found: 1.39 ulp at (-0x1.6d08100adac4p-3, 0x1.78ef617561353p-25).
using DHypotLA = DHypotOfRoundedSum<35. / 128, -5. / 16, 3. / 8, -1. / 2>;

// Largest relative error found: 8.7e-11 at (0x1.6d08100ad986p-4, 0x1.8154c6e56a5b4p-27).
using DHypotEP = DHypotOfRoundedSum<3. / 8, -1. / 2>;

}  // namespace square_root
