// Most complex functions are defined by their scalar routines, which compute in extended precision. Their lanes reach
// the same results by double-word arithmetic, and leave to the routine every element for which that is in doubt.
#pragma once
#include "vector_math/estimates.h"
#include "vector_math/kernels/complex_elementary/complex_scalar.h"
#include "vector_math/two_part.h"

inline namespace complex_elementary {

inline Pair<D4> exactly(D4 x) { return {x, D4{}}; }
inline Pair<D4> exactly(double x) { return exactly(all(x)); }

inline Pair<D4> operator*(Pair<D4> a, double power_of_two) { return {a.head * power_of_two, a.rest * power_of_two}; }

// r = sqrt(a) from the head, corrected by (a - r^2)/(2r).
inline Pair<D4> root(Pair<D4> a) {
  D4 r = sqrt(a.head);
  return {r, only(r != 0, (fma(-r, r, a.head) + a.rest) * 0.5 * estimated_inverse(r))};
}

struct Sizes {
  double least, most;
};

// Sizes of an argument's parts with which no step of these functions overflows or underflows, so that none raises a
// flag, and flushing changes nothing. The steps reach the ninth power of a part, and its last bit in two parts.
constexpr Sizes moderate = {0x1p-100, 0x1p+100};

// The lanes whose x is neither 0 nor of such a size. Patterns are compared, which raises no flag.
inline L4 extreme(D4 x, Sizes sizes = moderate) {
  L4 size = L4(abs(x));
  return ((size < L4(all(sizes.least))) & (size != 0)) | (size > L4(all(sizes.most)));
}
inline L4 extreme(Complex<D4> z, Sizes sizes = moderate) { return extreme(z.re, sizes) | extreme(z.im, sizes); }

// z, but in the rare lanes a number for which every function is harmless.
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

// y = f(z...) in either precision. Returns the lanes that are left to the scalar routine.
template <auto f, class... Z> L4 evaluate(Complex<D4>& y, const Z&... z) { return round_checked(f(z...), y); }
template <auto f, class... Z> I8 evaluate(Complex<F8>& y, const Z&... z) {
  auto narrowed_checked = [](Pair<D4> low, Pair<D4> high, F8& y) {
    D4 a = rounded(low), b = rounded(high);
    y = narrowed(a, b);
    // The routine's double is at most one unit away, which matters only next to the middle between two floats.
    constexpr int lost_bits = Format<double>::fraction_bits - Format<float>::fraction_bits;
    I8 from_middle = (low_words(L4(a), L4(b)) & ((1 << lost_bits) - 1)) - (1 << (lost_bits - 1));
    // An infinite part may need a report, and a subnormal one needs the flags of an underflow.
    I8 not_normal = outside(y, std::numeric_limits<float>::min(), std::numeric_limits<float>::max()) < 0;
    return (U8(from_middle + 1) <= 2) | (not_normal & (I8(abs(y)) != 0));
  };
  Unrounded low = f(Complex<D4>{lower(z.re), lower(z.im)}...), high = f(Complex<D4>{upper(z.re), upper(z.im)}...);
  return low_words(low.rare, high.rare) | narrowed_checked(low.re, high.re, y.re) |
         narrowed_checked(low.im, high.im, y.im);
}

// A function in the extended environment, where the caller's rounding holds. Lanes are right only with rounding to
// nearest: under any other, rare() does every element.
template <class F> struct Extended : F {
  using Environment = ExtendedEnvironment;

  struct WithoutLanes : F {
    using Environment = ExtendedEnvironment;
    static constexpr bool has_lanes = false;
    void lanes() = delete;
  };
  static constexpr bool has_shortcut = true;
  template <template <class> class Array, class... T> bool shortcut(int n, Array<T>... arrays) const {
    if (ExtendedEnvironment::rounds_to_nearest()) return false;
    Kernel<WithoutLanes, Array>::run(n, {*this}, arrays...);
    return true;
  }
};

// What the functions have in common whose one kernel serves every accuracy.
template <class Kind> struct PerElement : Kind {
  static constexpr bool hands_over = false;
  static constexpr int together = 1;  // a lane in doubt doesn't cost the work on other registers
};

// Such a function of one argument.
template <class T, PuxComplex16 scalar(PuxComplex16), Unrounded in_pairs(Complex<D4>)>
struct Silent : PerElement<Unary<T>> {
  Mask<T> lanes(Register<T> z, Register<T>& y) const { return evaluate<in_pairs>(y, z); }
  void rare(T z, T& y) const { y = narrowed_to<T>(scalar(widened(z))); }
};
template <class T, PuxComplex16 scalar(PuxComplex16), Unrounded in_pairs(Complex<D4>)>
struct Reporting : Silent<T, scalar, in_pairs> {
  int rare(T z, T& y) const {
    Silent<T, scalar, in_pairs>::rare(z, y);
    return overflow_status(y, z);
  }
};

}  // namespace complex_elementary

// The kernels and records of such a function in both precisions. `Kind` is Silent or Reporting.
#define PUX_PER_ELEMENT(function, Kind, scalar, in_pairs, figure)              \
  PUX_PER_ELEMENT_OF(c, PuxComplex8, function, Kind, scalar, in_pairs, figure) \
  PUX_PER_ELEMENT_OF(z, PuxComplex16, function, Kind, scalar, in_pairs, figure)
#define PUX_PER_ELEMENT_OF(p, T, function, Kind, scalar, in_pairs, figure) \
  struct p##function : Kind<T, scalar, in_pairs> {                         \
    static constexpr char name[] = "v" #p #function;                       \
  };                                                                       \
  PUX_UNARY(p##function, EXHAynn, Extended<p##function>)                   \
  PUX_RECORD(p, function, EXHAynn, EXHAynn, EXHAynn, figure, figure, figure)
