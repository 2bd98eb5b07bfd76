// The frame of the functions that a scalar routine defines element by element.
#pragma once
#include "vector_math/kernels/complex_elementary/pairs.h"

inline namespace complex_elementary {

// The kernel F in the extended environment, where the caller's rounding holds. Lanes are right only with rounding to
// nearest: under any other, rare() does every element.
template <class F> struct Extended : F {
  using Environment = ExtendedEnvironment;

  struct WithoutLanes : F {
    using Environment = ExtendedEnvironment;
    static constexpr bool has_lanes = false;
    void lanes() = delete;  // hides F's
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

// Such a function of one argument: one that never reports, and one that reports overflows. Its second form in pairs is
// for arguments that the first can't do.
template <class T, PuxComplex16 scalar(PuxComplex16), Unrounded in_pairs(Complex<D4>),
          Unrounded of_extreme(Complex<D4>)>
struct Silent : PerElement<Unary<T>> {
  Mask<T> lanes(Register<T> z, Register<T>& y) const { return evaluate<in_pairs>(y, z); }
  static constexpr bool has_slow_lanes = true;
  Mask<T> slow_lanes(Register<T> z, Register<T>& y) const { return evaluate<of_extreme>(y, z); }
  void rare(T z, T& y) const { y = narrowed_to<T>(scalar(widened(z))); }
};
template <class T, PuxComplex16 scalar(PuxComplex16), Unrounded in_pairs(Complex<D4>),
          Unrounded of_extreme(Complex<D4>)>
struct Reporting : Silent<T, scalar, in_pairs, of_extreme> {
  int rare(T z, T& y) const {
    Silent<T, scalar, in_pairs, of_extreme>::rare(z, y);
    return overflow_status(y, z);
  }
};

}  // namespace complex_elementary

// The kernels and records of such a function in both precisions. `Kind` is Silent or Reporting, followed by its
// functions.
#define PUX_PER_ELEMENT(function, figure, Kind, ...)                      \
  PUX_PER_ELEMENT_OF(c, PuxComplex8, function, figure, Kind, __VA_ARGS__) \
  PUX_PER_ELEMENT_OF(z, PuxComplex16, function, figure, Kind, __VA_ARGS__)
#define PUX_PER_ELEMENT_OF(p, T, function, figure, Kind, ...) \
  struct p##function : Kind<T, __VA_ARGS__> {                 \
    static constexpr char name[] = "v" #p #function;          \
  };                                                          \
  PUX_UNARY(p##function, EXHAynn, Extended<p##function>)      \
  PUX_RECORD(p, function, EXHAynn, EXHAynn, EXHAynn, figure, figure, figure)
