// The nearest integer, halves away from zero.
#include "vector_math/exports.h"

namespace {

template <class T> struct Round : Unary<T> {
  void lanes(Register<T> x, Register<T>& y) const {
    // The processor rounds halves to even. Where that went down, it has lost exactly 1/2.
    Register<T> size = abs(x), even = rounded<to_nearest>(size);
    Register<T> correction = size - even == T(0.5) ? all(T(1)) : Register<T>{};
    y = with_sign(even + correction, x);
  }
};

}  // namespace

PUX_ONE_KERNEL(PUX_UNARY, s, Round, Round<float>, 0.705)
PUX_UNARY(dRound, L9HAynn, Round<double>)
PUX_UNARY(dRound, L9LAynn, Round<double>)
PUX_RECORD(d, Round, L9LAynn, L9HAynn, L9LAynn, 1.252, 1.255, 1.252)
