// The binary exponent, floor(log2 |x|), in both precisions.
#include "vector_math/exports.h"
#include "vector_math/kernels/logarithmic/logarithmic.h"

namespace {

template <class T> struct Logb : Unary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsLogb" : "vdLogb";
  static constexpr T bias = std::numeric_limits<T>::max_exponent - 1;

  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    Register<T> field = biased_exponent(abs(x));
    y = field - bias;
    return (field == 0) | (field == 2 * bias + 1);
  }

  int rare(T x, T& y) const {
    x = std::abs(x * 1);  // the product makes a NaN quiet, and a subnormal zero if the mode says so
    if (x == 0) return y = -1 / x, PUX_STATUS_DOMAIN;
    return y = std::isfinite(x) ? T(decompose(x).exponent) : x, PUX_STATUS_OK;
  }
};

}  // namespace

PUX_ONE_KERNEL(PUX_UNARY, s, Logb, Logb<float>, 0.5)
PUX_ONE_KERNEL(PUX_UNARY, d, Logb, Logb<double>, 1.0)
