// What the arithmetic of complex elements shares: sums of products in lanes, and the elements that the lanes leave,
// which have an infinite, NaN, huge or tiny part.
#pragma once
#include <cmath>
#include <limits>

#include "vector_math/exports.h"
#include "vector_math/kernels/complex_arithmetic/sizes.h"
#include "vector_math/two_part.h"

inline namespace complex_arithmetic {

template <class C> C conjugate(C z) { return {z.re, -z.im}; }

// Floats are multiplied in double precision, where the products are exact.
template <class Formula> Complex<F8> in_doubles(Complex<F8> a, Complex<F8> b, Formula formula) {
  Complex<D4> low = formula(Complex<D4>{lower(a.re), lower(a.im)}, Complex<D4>{lower(b.re), lower(b.im)});
  Complex<D4> high = formula(Complex<D4>{upper(a.re), upper(a.im)}, Complex<D4>{upper(b.re), upper(b.im)});
  return {narrowed(low.re, high.re), narrowed(low.im, high.im)};
}

// a b. In each part one of the two products is rounded before the sum.
template <class V> struct Product { Complex<V> value, rounded; };
template <class V> Product<V> product(Complex<V> a, Complex<V> b) {
  V p = a.im * b.im, q = a.re * b.im;
  return {{fma(a.re, b.re, -p), fma(a.im, b.re, q)}, {p, q}};
}

// a b + c d in two parts with some 100 bits, if no factor is tiny(): Ogita, Rump and Oishi's compensated dot product,
// whose errors are summed exactly too.
struct Dot {
  D4 head, rest;
  D4 plain;  // the sum of the rounded products, which has the right sign of a zero
};
inline Dot dot(D4 a, D4 b, D4 c, D4 d) {
  Pair<D4> p = two_product(a, b), q = two_product(c, d);
  Pair<D4> large = two_sum(p.head, q.head), small = two_sum(p.rest, q.rest);
  auto [head, lost] = fast_two_sum(large.head, small.head);
  return {head, lost + (large.rest + small.rest), large.head};
}

// The lanes with a part that isn't zero but at most `least_usual`.
//
// One less than its pattern, a zero is the largest unsigned number; with the leading bit changed, such numbers compare
// as signed ones. Their upper halves are enough to tell.
inline L4 tiny(Complex<D4> a, Complex<D4> b, double least_usual) {
  auto key = [](D4 x) { return I8(U4(abs(x)) + ((u64(1) << 63) - 1)); };
  auto least = [](I8 p, I8 q) { return p < q ? p : q; };
  I8 smallest = least(least(key(a.re), key(a.im)), least(key(b.re), key(b.im)));
  return L4(smallest <= key(all(least_usual))) < 0;
}

// The lanes that have an infinite or NaN part.
template <class V> MaskOf<V> not_finite(Complex<V> z) {
  constexpr auto most = std::numeric_limits<ElementOf<V>>::max();
  return beyond(z.re, most) | beyond(z.im, most);
}

template <class C> bool is_zero(C z) { return z.re == 0 && z.im == 0; }
template <class C> bool has_nan(C z) { return std::isnan(z.re) || std::isnan(z.im); }
template <class C> bool has_infinity(C z) { return std::isinf(z.re) || std::isinf(z.im); }
template <class C> bool is_finite(C z) { return std::isfinite(z.re) && std::isfinite(z.im); }

// An infinity's direction: what isn't infinite counts as zero.
template <class C> C direction(C z) {
  auto part = [](auto x) { return std::copysign(decltype(x)(std::isinf(x)), x); };
  return {part(z.re), part(z.im)};
}

// A type that holds the product of any two T exactly.
template <class T> using Wider = std::conditional_t<std::is_same_v<T, float>, double, __float128>;

// A subnormal number equals zero if the processor flushes it, but software would compute with it.
template <class T> T flushed(T x) { return x == 0 ? std::copysign(T(0), x) : x; }

// One finite element, rounded once: `formula` takes and returns complex numbers of the wider type.
template <class C, class Formula> C in_wider_type(C a, C b, Formula formula) {
  using T = decltype(a.re);
  auto widened = [](C z) { return Complex<Wider<T>>{flushed(z.re), flushed(z.im)}; };
  auto [re, im] = formula(widened(a), widened(b));
  return {flushed(T(re)), flushed(T(im))};
}

}  // namespace complex_arithmetic
