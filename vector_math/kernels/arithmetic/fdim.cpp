// The positive difference: a - b where a is greater, otherwise 0.
#include "vector_math/exports.h"

namespace {

template <class T> struct Fdim : Binary<T> {
  void lanes(Register<T> a, Register<T> b, Register<T>& y) const {
    a = b == b ? a : b;  // of two NaNs b's comes out
    y = a <= b ? Register<T>{} : a - b;
  }
};

}  // namespace

PUX_ONE_KERNEL(PUX_BINARY, s, Fdim, Fdim<float>, 0.708)
PUX_ONE_KERNEL(PUX_BINARY, d, Fdim, Fdim<double>, 1.357)
