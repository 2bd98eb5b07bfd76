// A real function of two numbers, taken of the imaginary and the real part of a complex one.
#pragma once
#include "vector_math/exports.h"

inline namespace complex_arithmetic {

template <class Real, class T = typename Real::R>
struct OfParts : Function<Types<std::conditional_t<sizeof(T) == 4, PuxComplex8, PuxComplex16>>, Types<T>> {
  using Z = typename OfParts::A;
  static constexpr int together = Real::together;

  auto lanes(Register<Z> z, Register<T>& y) const { return Real().lanes(z.im, z.re, y); }
  static constexpr bool has_slow_lanes = Real::has_slow_lanes;
  auto slow_lanes(Register<Z> z, Register<T>& y) const requires has_slow_lanes {
    return Real().slow_lanes(z.im, z.re, y);
  }
  void rare(Z z, T& y) const {
    if (std::isnan(z.re) && std::isnan(z.im)) z.im = z.re;  // of two NaNs the real part's comes out
    Real().rare(z.im, z.re, y);
  }
};

}  // namespace complex_arithmetic
