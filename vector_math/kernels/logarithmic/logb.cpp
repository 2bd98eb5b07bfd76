// The binary exponent, floor(log2 |x|), in both precisions.
#include "vector_math/exports.h"
#include "vector_math/kernels/logarithmic/reduction.h"

namespace {

template <class T> struct Logb : Unary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsLogb" : "vdLogb";
  static constexpr bool keeps_nans = false;  // their sign is cleared
  static constexpr T bias = Format<T>::max_exponent;

  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    Register<T> field = biased_exponent(abs(x));
    y = field - bias;
    return (field == 0) | (field == 2 * bias + 1);
  }

  int rare(T x, T& y) const {
    x = std::abs(x * 1);  // the product makes a NaN quiet, and a subnormal zero if the mode says so
    if (x == 0) {
      y = -raise_divide_by_zero<T>();
      return PUX_STATUS_DOMAIN;
    }
    y = std::isfinite(x) ? T(decompose(x).exponent) : x;
    return PUX_STATUS_OK;
  }
};

}  // namespace

PUX_ONE_KERNEL(PUX_UNARY, s, Logb, Logb<float>, 0.5)
PUX_ONE_KERNEL(PUX_UNARY, d, Logb, Logb<double>, 1.0)
