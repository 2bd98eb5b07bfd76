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

}  // namespace complex_elementary
