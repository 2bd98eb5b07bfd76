// |a|, and a with the sign of b. Bits only: NaNs, signalling ones too, and subnormals stay as they are.
#include "vector_math/exports.h"

namespace {

template <class T> struct Abs : Unary<T> {
  void lanes(Register<T> x, Register<T>& y) const { y = abs(x); }
};
template <class T> struct CopySign : Binary<T> {
  void lanes(Register<T> a, Register<T> b, Register<T>& y) const { y = with_sign(abs(a), b); }
};

}  // namespace

PUX_ONE_KERNEL(PUX_UNARY, s, Abs, Abs<float>, 0.304)
PUX_ONE_KERNEL(PUX_UNARY, d, Abs, Abs<double>, 0.394)
PUX_ONE_KERNEL(PUX_BINARY, s, CopySign, CopySign<float>, 0.378)
PUX_ONE_KERNEL(PUX_BINARY, d, CopySign, CopySign<double>, 0.583)
