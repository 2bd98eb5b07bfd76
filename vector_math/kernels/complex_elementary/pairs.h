// Most complex functions are defined by their scalar routines, which compute in extended precision. Their lanes reach
// the same results by double-word arithmetic, and leave to the routine every element for which that is in doubt. Where
// the errors of both add up, a double is the routine's neighbour all the same: in tests at most one in 20,000.
#pragma once
#include "vector_math/estimates.h"
#include "vector_math/kernels/complex_arithmetic/sizes.h"
#include "vector_math/kernels/complex_elementary/complex_scalar.h"
#include "vector_math/two_part.h"

inline namespace complex_elementary {

// A double as a pair.
inline Pair<D4> exactly(D4 x) { return {x, D4{}}; }
inline Pair<D4> exactly(double x) { return exactly(all(x)); }

inline Pair<D4> operator*(Pair<D4> a, double power_of_two) { return {a.head * power_of_two, a.rest * power_of_two}; }

// r = sqrt(a) from the head, and Newton's correction (a - r^2)/(2r) to 11 bits.
inline Pair<D4> root(Pair<D4> a) {
  D4 r = sqrt(a.head);
  return {r, only(r != 0, (fma(-r, r, a.head) + a.rest) * 0.5 * estimated_inverse(r))};
}

// z, but in the rare lanes a number for which no function raises a flag.
template <class V> Complex<V> harmless(Complex<V> z, MaskOf<V> rare) {
  if (bits(rare)) [[unlikely]]
    return select(rare, Complex<V>{V{} + 0.5f, V{} + 0.25f}, z);
  return z;
}

// A function's values before their rounding, and the lanes that it can't do.
struct Unrounded {
  Pair<D4> re, im;
  L4 rare;
};

// All lanes are left to the routine.
inline Unrounded not_done(Complex<D4>) { return Unrounded{{}, {}, ~L4{}}; }

// The odd functions of a tiny z are z: they add less than z^3 to it.
inline Unrounded of_tiny(Complex<D4> z) {
  L4 rare = extreme(z, {normal_sizes.least, 0x1p-60});
  auto [x, y] = harmless(z, rare);
  return {exactly(x), exactly(y), rare};
}

// -i f(iz), which makes a trigonometric function of a hyperbolic one.
template <Unrounded f(Complex<D4>)> Unrounded rotated(Complex<D4> z) {
  auto [re, im, rare] = f({-z.im, z.re});
  return {im, -re, rare};
}

inline D4 rounded(Pair<D4> x) { return x.head == 0 ? x.head : x.head + x.rest; }  // a zero keeps its sign

// Ziv's rounding test. Rounds x, and tells the lanes where it's within 2^-9 ulp of the middle between two doubles:
// there the scalar routine may decide for the other one.
inline L4 round_checked(Pair<D4> x, D4& y) {
  y = rounded(x);
  D4 lost = x.rest - (y - x.head);
  return fma(lost, all(1 + 0x1p-8), y) != y;
}
inline L4 round_checked(const Unrounded& z, Complex<D4>& y) {
  return z.rare | round_checked(z.re, y.re) | round_checked(z.im, y.im);
}

// The same for floats, from their lower and upper lanes.
inline I8 round_checked(Pair<D4> low, Pair<D4> high, F8& y) {
  D4 a = rounded(low), b = rounded(high);
  y = narrowed(a, b);
  // The routine's double is at most one unit away, which matters only next to the middle between two floats.
  constexpr int lost_bits = Format<double>::fraction_bits - Format<float>::fraction_bits;
  I8 from_middle = (low_words(L4(a), L4(b)) & ((1 << lost_bits) - 1)) - (1 << (lost_bits - 1));
  // An infinite part may need a report, and a subnormal one needs the flags of an underflow.
  I8 not_normal = outside(y, std::numeric_limits<float>::min(), std::numeric_limits<float>::max()) < 0;
  return (U8(from_middle + 1) <= 2) | (not_normal & (I8(abs(y)) != 0));
}

// y = f(z...) in either precision. Returns the lanes that are left to the scalar routine.
template <auto f, class... Z> L4 evaluate(Complex<D4>& y, const Z&... z) { return round_checked(f(z...), y); }
template <auto f, class... Z> I8 evaluate(Complex<F8>& y, const Z&... z) {
  Unrounded low = f(Complex<D4>{lower(z.re), lower(z.im)}...), high = f(Complex<D4>{upper(z.re), upper(z.im)}...);
  return low_words(low.rare, high.rare) | round_checked(low.re, high.re, y.re) | round_checked(low.im, high.im, y.im);
}

}  // namespace complex_elementary
