// Exponentials, sines and cosines, in extended precision and in pairs.
#pragma once
#include "vector_math/kernels/complex_elementary/pairs.h"
#include "vector_math/kernels/exponential/exponential.h"
#include "vector_math/kernels/trigonometric/dsine.h"
#include "vector_math/rare.h"

inline namespace complex_elementary {

// Circular or hyperbolic.
template <class T> struct SineAndCosine { T sine, cosine; };

inline SineAndCosine<long double> sin_cos(long double x) {
  SineAndCosine<long double> y;
  qor_pux_kernel_sincosl_scalar(x, &y.sine, &y.cosine);
  return y;
}
inline SineAndCosine<long double> sinh_cosh(long double x) {
  SineAndCosine<long double> y;
  qor_pux_kernel_sinhcoshl_scalar(x, &y.sine, &y.cosine);
  return y;
}

// The distance r from a table's point a to an argument. All of these functions have the addition theorem
//   f(a + r) = f(a) C(r) + f'(a) S(r),
// with sin and cos, or sinh and cosh, for S and C.
struct Offset {
  Pair<D4> r;
  D4 odd_terms, even_terms;  // S(r) - r and C(r) - 1

  // f(a + r) = (f(a) + f'(a) r) + f'(a) (S(r) - r) + f(a) (C(r) - 1)
  Pair<D4> add_to(Pair<D4> value, Pair<D4> slope) const {
    D4 linear = fma(slope.head, r.head, value.head), lost = fma(slope.head, r.head, value.head - linear);
    D4 small = fma(slope.head, r.rest + odd_terms, fma(value.head, even_terms, value.rest)) + slope.rest * r.head;
    return fast_two_sum(linear, lost + small);
  }
};

// x = n ln 2/64 + r
struct ExponentReduction {
  L4 n;  // in the low bits
  Offset offset;
};
inline ExponentReduction reduce_exponent(D4 x) {
  auto [shifted, n] = nearest_integer(x, 64 * log2_e<double>);
  D4 first = fma(-n, all(ln2_by_64.head), x), r = fma(-n, all(ln2_by_64.rest), first);
  D4 r_rest = fma(-n, all(ln2_by_64.rest), first - r), square = r * r;

  // Taylor's series.
  D4 odd_terms = r * square * polynomial(square, 1.0 / 5040, 1.0 / 120, 1.0 / 6);
  D4 even_terms = square * polynomial(square, 1.0 / 720, 1.0 / 24, 1.0 / 2);
  return {L4(shifted), {{r, r_rest}, odd_terms, even_terms}};
}

// 2^(n/64 + more), for n in the low bits.
inline Pair<D4> exp2_steps(L4 n, int more = 0) {
  auto [head, rest] = rows(exp2_64, n & 63);
  D4 scale = D4(((U4(n) >> 6) + (Format<double>::max_exponent + more)) << Format<double>::fraction_bits);
  return {head * scale, rest * scale};
}

inline Pair<D4> exp(D4 x) {
  auto [n, offset] = reduce_exponent(x);
  Pair<D4> power = exp2_steps(n);
  return offset.add_to(power, power);
}

inline SineAndCosine<Pair<D4>> sinh_cosh(D4 x) {
  auto [n, offset] = reduce_exponent(abs(x));
  // sinh a and cosh a are e^a/2 -+ e^-a/2.
  Pair<D4> up = exp2_steps(n, -1), down = exp2_steps(-n, -1);
  Pair<D4> sinh = up - down, cosh = up + down;
  return {times_sign(offset.add_to(sinh, cosh), x), offset.add_to(cosh, sinh)};
}

// The sizes of angles that a reduction takes. reduce_large() loses bits of small ones.
template <Angle<D4> reduce(D4)> constexpr SizeRange reducible = {1, normal_sizes.most};
template <> inline constexpr SizeRange reducible<reduce_small> = {0, small_angle_limit};
template <Angle<D4> reduce(D4)> L4 extreme_angles(D4 x, double least) {
  return extreme(x, {std::max(least, reducible<reduce>.least), reducible<reduce>.most});
}

// |x| = n pi/256 + r
template <Angle<D4> reduce(D4) = reduce_small> SineAndCosine<Pair<D4>> sin_cos(D4 x) {
  auto [n, r, r_rest] = reduce(abs(x));

  // Taylor's series.
  D4 square = r * r;
  D4 odd_terms = r * square * polynomial(square, -1.0 / 5040, 1.0 / 120, -1.0 / 6);
  D4 even_terms = fma(-r, r_rest, square * polynomial(square, -1.0 / 720, 1.0 / 24, -1.0 / 2));
  Offset offset = {{r, r_rest}, odd_terms, even_terms};

  auto sine_after = [n](int quarter_turns) -> Pair<D4> {
    D4Columns row = rows(sine_512 + 128 * quarter_turns, L4(n) & 511);
    return {row.third, row.fourth};
  };
  Pair<D4> sin = sine_after(0), cos = sine_after(1);
  return {times_sign(offset.add_to(sin, cos), x), offset.add_to(cos, -sin)};
}

// One function where an angle is beyond small_angle_limit, and another where none is.
template <Unrounded of_large(Complex<D4>), Unrounded otherwise(Complex<D4>)> Unrounded by_angle(Complex<D4> z) {
  return bits(beyond(finite_or_zero(z.im), small_angle_limit)) ? of_large(z) : otherwise(z);
}

// e^x (cos y + i sin y)
template <Angle<D4> reduce(D4) = reduce_small> Unrounded exp_in_pairs(Complex<D4> z) {
  L4 rare = extreme(z.re, {0x1p-300, 512}) | extreme_angles<reduce>(z.im, 0x1p-170);  // for the last bits of e^-x sin y
  auto [x, y] = harmless(z, rare);
  auto [sin, cos] = sin_cos<reduce>(y);
  Pair<D4> modulus = exp(x);
  return {modulus * cos, modulus * sin, rare};
}

// The lanes with a finite x below a negative limit. Patterns are compared, which raises no flag.
template <class V> MaskOf<V> below(V x, ElementOf<V> limit) {
  return ~not_between(-x, -limit, std::numeric_limits<ElementOf<V>>::max());
}

// Below this x, e^z underflows to 0 in T's precision. For floats it does from -105 down, but exp_in_pairs() reaches
// further.
template <class T> constexpr double vanishing_exponent = sizeof(T) == 4 ? -512 : -746;

// e^z when some lanes have an x below vanishing_exponent. There both parts become zeros with the signs that the parts
// of e^(-1 + iy) have. If y may have an error, a tiny one of these could have the wrong sign, and the lane is rare.
template <class T, Angle<D4> reduce(D4), bool exact_y>
[[gnu::noinline, gnu::flatten]] Unrounded exp_with_zeros(Complex<D4> z) {
  L4 vanishes = below(z.re, vanishing_exponent<T>);
  auto [re, im, rare] = exp_in_pairs<reduce>({vanishes ? all(-1.0) : z.re, z.im});
  if (!exact_y) rare |= vanishes & extreme(Complex<D4>{re.head, im.head}, {0x1p-30, 1});
  vanishes &= ~rare;
  if (!bits(vanishes)) return {re, im, rare};
  auto zero = [](Pair<D4> x) { return exactly(with_sign(all(normal_sizes.least), x.head) * normal_sizes.least); };
  return {select(vanishes, zero(re), re), select(vanishes, zero(im), im), rare};
}
template <class T, Angle<D4> reduce(D4) = reduce_small, bool exact_y = true> Unrounded exp_of_any_x(Complex<D4> z) {
  if (bits(below(z.re, vanishing_exponent<T>))) [[unlikely]]
    return exp_with_zeros<T, reduce, exact_y>(z);
  return exp_in_pairs<reduce>(z);
}

// The same with a rounded result, for angles of any size.
template <class V> MaskOf<V> exp_of_any_angle(Complex<V> z, Complex<V>& y) {
  using T = ElementOf<V>;
  if (bits(beyond(z.im, T(small_angle_limit)))) return evaluate<exp_of_any_x<T, reduce_large>>(y, z);
  return evaluate<exp_of_any_x<T>>(y, z);
}

}  // namespace complex_elementary
