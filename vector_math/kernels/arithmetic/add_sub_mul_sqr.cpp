// a + b, a - b, a * b and a * a, rounded once.
#include "vector_math/kernels/arithmetic/arithmetic.h"

namespace {

template <class T> struct Add : Binary<T> {
  // With a plain a + b the compiler could put either operand first, and so decide which of two
  // NaNs survives.
  void lanes(Register<T> a, Register<T> b, Register<T>& y) const { y = ordered_sum(a, b); }
};
template <class T> struct Sub : Binary<T> {
  // Subtraction can't have its operands swapped, so the plain operator already keeps a first.
  void lanes(Register<T> a, Register<T> b, Register<T>& y) const { y = a - b; }
};
template <class T> struct Mul : Binary<T> {
  void lanes(Register<T> a, Register<T> b, Register<T>& y) const { y = ordered_product(a, b); }
};
template <class T> struct Sqr : Unary<T> {
  // Both operands are the same, so their order can't matter.
  void lanes(Register<T> a, Register<T>& y) const { y = a * a; }
};

}  // namespace

// The two dAdd kernels below share one functor, so a change to Add reaches both.
PUX_ONE_KERNEL(PUX_BINARY, s, Add, Add<float>, 0.298)
PUX_BINARY(dAdd, L9HAynn, Add<double>)
PUX_BINARY(dAdd, L9LAynn, Add<double>)
PUX_RECORD(d, Add, L9LAynn, L9HAynn, L9LAynn, 0.52, 0.521, 0.52)

PUX_ONE_KERNEL(PUX_BINARY, s, Sub, Sub<float>, 0.298)
PUX_ONE_KERNEL(PUX_BINARY, d, Sub, Sub<double>, 0.513)

PUX_BINARY(sMul, L9HAynn, Mul<float>)
PUX_BINARY(sMul, L9LAynn, Mul<float>)
PUX_RECORD(s, Mul, L9LAynn, L9HAynn, L9LAynn, 0.297, 0.298, 0.297)
PUX_ONE_KERNEL(PUX_BINARY, d, Mul, Mul<double>, 0.513)

PUX_ONE_KERNEL(PUX_UNARY, s, Sqr, Sqr<float>, 0.231)
PUX_ONE_KERNEL(PUX_UNARY, d, Sqr, Sqr<double>, 0.367)
