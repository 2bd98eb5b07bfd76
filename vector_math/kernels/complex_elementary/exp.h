// e^z = e^x (cos y + i sin y) of complex numbers z = x + iy: what both precisions share.
#pragma once
#include "vector_math/kernels/complex_elementary/exponential_pairs.h"

inline namespace complex_elementary {

template <class T> struct ComplexExp : Unary<T> {
  static constexpr const char* name = sizeof(T) == 8 ? "vcExp" : "vzExp";
  using Environment = MixedEnvironment;

  int rare(T z, T& y) const {
    y = narrowed_to<T>(qor_pux_kernel_cexp_scalar(widened(z)));
    if (z.re == INFINITY && std::isinf(z.im)) y.im = raise_invalid<decltype(y.im)>();  // the routine raises no flag
    return overflow_status(y, z);
  }
};

// Has pairs do the chosen ones of a method's rare lanes.
template <class V> MaskOf<V> try_pairs(MaskOf<V> chosen, MaskOf<V> rare, Complex<V> z, Complex<V>& y) {
  if (!bits(rare)) return rare;
  chosen &= rare;
  if (!bits(chosen)) return rare;
  Complex<V> by_pairs;
  MaskOf<V> still_rare = exp_of_any_angle(z, by_pairs);
  y = select(chosen, by_pairs, y);
  return chosen ? still_rare : rare;
}

}  // namespace complex_elementary
