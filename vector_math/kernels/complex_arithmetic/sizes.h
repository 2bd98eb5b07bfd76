// The sizes of complex numbers' parts: telling extreme ones, and bringing numbers near 1.
#pragma once
#include <limits>

#include "vector_math/lanes.h"
#include "vector_math/scalar.h"

inline namespace complex_arithmetic {

// The sizes of an argument's parts with which no step of a function overflows or underflows: none then raises a flag,
// and flushing changes nothing. A product's second part needs some 106 bits below the product. Each function has its
// own range, beside the step that sets it.
struct SizeRange {
  double least, most;
};
constexpr SizeRange normal_sizes = {std::numeric_limits<double>::min(), std::numeric_limits<double>::max()};

// The lanes whose x is neither 0 nor of such a size. Patterns are compared, which raises no flag.
template <class V> MaskOf<V> extreme(V x, SizeRange sizes) {
  using T = ElementOf<V>;
  MaskOf<V> size = MaskOf<V>(abs(x));
  return ((size < MaskOf<V>(all(T(sizes.least)))) & (size != 0)) | (size > MaskOf<V>(all(T(sizes.most))));
}
template <class V> MaskOf<V> extreme(Complex<V> z, SizeRange sizes) {
  return extreme(z.re, sizes) | extreme(z.im, sizes);
}

// Half the exponent of a positive x, rounded down. The bias is odd, so the field is first made larger by 1.
template <class V> MaskOf<V> half_exponent(V x) {
  using T = ElementOf<V>;
  Patterns<T> raised = Patterns<T>(x) + pattern(std::numeric_limits<T>::min());
  return MaskOf<V>(raised >> (Format<T>::fraction_bits + 1)) - (Format<T>::max_exponent + 1) / 2;
}

// 2^n, which must be a normal number. For doubles, n = -1023 gives 0; below that come negative numbers, and from -3072
// on down huge ones.
inline F8 power_of_two(I8 n) { return F8((n + Format<float>::max_exponent) << Format<float>::fraction_bits); }
inline D4 power_of_two(L4 n) { return D4((n + Format<double>::max_exponent) << Format<double>::fraction_bits); }

inline Complex<D4> operator*(Complex<D4> z, D4 factor) { return {z.re * factor, z.im * factor}; }

// z = value 4^k, where the value's larger part is from 1 to 4. A z with a subnormal, infinite or NaN part is rare, and
// so is one whose smaller part could vanish; they count as 0.
struct NearOne {
  Complex<D4> value;
  L4 k, rare;
};
inline NearOne near_one(Complex<D4> z) {
  // As patterns, which are nearly logarithms.
  L4 a = L4(abs(z.re)), b = L4(abs(z.im)), larger = a > b ? a : b, smaller = a > b ? b : a;
  constexpr i64 widest = i64(500) << Format<double>::fraction_bits;
  L4 rare = extreme(z, normal_sizes) | ((smaller < larger - widest) & (smaller != 0));
  z = select(rare, Complex<D4>{}, z);
  L4 k = half_exponent(max(max(abs(z.re), abs(z.im)), all(normal_sizes.least)));
  return {z * power_of_two(-2 * k), k, rare};
}

// y = y 4^k. Returns the lanes where this may have rounded a part a second time: those with a subnormal part, and those
// where a tie became the least normal number or 0.
inline L4 scale_by_four(Complex<D4>& y, L4 k) {
  // The size that becomes 2^exponent. If no normal number does, power_of_two() gives 0, a negative or a huge number,
  // which is the size of no part but 0.
  auto before = [k](int exponent) { return power_of_two(exponent - 2 * k); };
  auto scale = [&](D4& part) {
    D4 size = abs(part);
    part = part * power_of_two(k) * power_of_two(k);
    L4 became_normal = (abs(part) == normal_sizes.least) & (size != before(-1022));
    L4 became_0 = (size == before(-1075)) & (size != 0);
    return extreme(part, normal_sizes) | became_normal | became_0;
  };
  return scale(y.re) | scale(y.im);
}

}  // namespace complex_arithmetic
