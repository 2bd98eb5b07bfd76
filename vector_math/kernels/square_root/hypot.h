// sqrt(a^2 + b^2). The vector paths leave the elements whose squares could overflow or lose bits.
#pragma once
#include <algorithm>

#include "vector_math/estimates.h"
#include "vector_math/exports.h"
#include "vector_math/kernels/square_root/square_root.h"
#include "vector_math/two_part.h"

inline namespace square_root {

// Zeros, infinities and NaNs.
template <class V> auto not_scalable(V a, V b) {
  constexpr auto largest = std::numeric_limits<ElementOf<V>>::max();
  return beyond(a, largest) | beyond(b, largest) | ((a == 0) & (b == 0));
}

// The power of two at which v's binade begins, 0 for a subnormal v.
inline D4 binade(D4 v) { return without_last_bits<52>(v); }

// For x >= y >= 0 whose squares are normal numbers or don't matter. Largest error found: 0.86 ulp.
inline D4 corrected_hypot(D4 x, D4 y) {
  auto [x_head, x_rest] = veltkamp_split(x);
  D4 y_head = only(y >= binade(x) * 0x1p-6, veltkamp_split(y).head), y_rest = y - y_head;
  D4 head = fma(x_head, x_head, y_head * y_head);
  D4 rest = fma(y_head, y_rest, fma(x_rest, x_head + x, y * y_rest));
  D4 root = sqrt(head + rest), missing = fma(-root, root, head) + rest;
  return fma(missing, 0.5 / root, root);
}

// For finite x >= y >= 0 of any size, not both 0.
inline F8 wide_hypot(F8 x, F8 y) { return via_double(corrected_hypot, x, y); }
inline D4 wide_hypot(D4 x, D4 y) {
  D4 unit = max(binade(x), all(0x1p-1022)), scale = D4(L4(all(double(INFINITY))) - L4(unit));  // 2/unit
  return corrected_hypot(x * scale, y * scale) * 0.5 * unit;
}

template <class T> struct Hypot : Binary<T> {
  static constexpr bool has_slow_lanes = true;
  Mask<T> slow_lanes(Register<T> a, Register<T> b, Register<T>& y) const {
    Mask<T> rare = not_scalable(a, b);
    a = rare ? all(T(1)) : abs(a);
    b = only(~rare, abs(b));
    y = wide_hypot(max(a, b), min(a, b));
    return rare;
  }
  void rare(T a, T b, T& y) const {
    if (std::isinf(a) || std::isinf(b))
      y = INFINITY;
    else if (std::isnan(a) || std::isnan(b))
      y = (std::isnan(a) ? a : b) * 1;
    else
      y = 0;
  }
};

inline I8 not_for_sums(F8 sum) { return not_between(sum, 0x1.6p-67f, 0x1.4p+66f); }
inline L4 not_for_sums(D4 sum) { return not_between(sum, 0x1p-67, 0x1.00000ffffffffp+66); }

// a^2 + b^2 in two parts, of which the head is exact: that of the leading bits of a and b. The smaller one has none if
// its exponent is more than `gap` below (in the upper half of a pattern).
template <class V> struct Squares { V head, rest; };

template <class V, class Pattern> Squares<V> squares(V a, V b, Pattern leading_bits, int gap) {
  using M = decltype(a == b);
  a = abs(a), b = abs(b);
  V x = max(a, b), y = min(b, a);  // one of them is NaN if a or b is
  M near = M(I8(U8(x) - U8(y)) <= gap);
  V x_head = V(M(x) & leading_bits), x_rest = x - x_head, y_head = V(M(y) & leading_bits & near), y_rest = y - y_head;
  return {fma(y_head, y_head, x_head * x_head), fma(y_rest, y_head, fma(y_rest, y, (x + x_head) * x_rest))};
}

// Largest error found: 0.64 ulp.
struct SHypotHA : Hypot<float> {
  I8 lanes(F8 a, F8 b, F8& y) const {
    auto [head, rest] = squares(a, b, -0x80000, 0x2000000);
    F8 sum = head + rest;
    I8 rare = not_for_sums(sum);
    auto [root, half_inverse] = refined(roots(silent(sum, rare)));
    F8 root_head = F8(I8(root) & -0x2000), root_rest = root - root_head;
    F8 excess = fma(root, root_rest, fma(root_rest, root_head, fma(root_head, root_head, -head))) - rest;
    y = fma(-half_inverse, excess, root);
    return rare;
  }
};

// Largest error found: 1.2 ulp.
struct SHypotLA : Hypot<float> {
  I8 lanes(F8 a, F8 b, F8& y) const {
    F8 sum = fma(b, b, a * a);
    I8 rare = not_for_sums(sum);
    sum = silent(sum, rare);
    y = corrected(sum, refined(roots(sum)));
    return rare;
  }
};

// Largest relative error: 2.6e-4.
struct SHypotEP : Hypot<float> {
  static I8 estimate(F8 a, F8 b, F8& y, float least_sum) {
    F8 sum = fma(b, b, a * a);
    I8 rare = not_between(sum, least_sum, 0x1.fffffep+127f);
    y = roots(silent(sum, rare)).root;
    return rare;
  }

  // A square that is flushed to zero is less than 2^-16 of these sums.
  I8 lanes(F8 a, F8 b, F8& y) const { return estimate(a, b, y, 0x1p-110f); }

  // Smaller ones are estimated too, if they are normal and have lost no more than that.
  I8 slow_lanes(F8 a, F8 b, F8& y) const {
    F8 estimated, scaled;
    I8 missed = estimate(a, b, estimated, 0x1p-126f) | ((a * a == 0) & (I8(abs(a)) > I8(abs(b)) - (8 << 23)));
    I8 rare = Hypot::slow_lanes(a, b, scaled);
    y = missed ? scaled : estimated;
    return rare;
  }
};

// The sum is in the range of floats, and so is its estimate r of 1/sqrt. Its error e = r^2 sum - 1 corrects it: the
// curves are the first terms of ((1 + e)^(-1/2) - 1)/e.
inline D4 inverse_root_in_float(D4 sum, L4 rare) { return estimated_inverse_root_as_float(silent(sum, rare)); }

// Largest error found: 0.54 ulp.
struct DHypotHA : Hypot<double> {
  L4 lanes(D4 a, D4 b, D4& y) const {
    auto [head, rest] = squares(a, b, -0x400000000000, 0x600000);
    D4 sum = rest + head;
    L4 rare = not_for_sums(sum);
    D4 r = inverse_root_in_float(sum, rare), square = r * r;
    D4 e = fma(rest, square, fma(square, head, all(-1.0)));
    D4 curve = polynomial(e, -0.24609375, 0.2734375, -0.3125, 0.375, -0.5);
    y = fma(r, head, fma(r, rest, sum * (r * (e * curve))));
    return rare;
  }
};

template <double... curve> struct DHypotQuick : Hypot<double> {
  L4 lanes(D4 a, D4 b, D4& y) const {
    D4 sum = fma(b, b, a * a);
    L4 rare = not_for_sums(sum);
    D4 r = inverse_root_in_float(sum, rare), e = fma(r * r, sum, all(-1.0));
    y = fma(sum, r, sum * (r * (e * polynomial(e, curve...))));
    return rare;
  }
};
using DHypotLA = DHypotQuick<0.2734375, -0.3125, 0.375, -0.5>;  // largest error found: 1.2 ulp
using DHypotEP = DHypotQuick<0.375, -0.5>;                      // largest relative error: 4.4e-11

}  // namespace square_root
