// The complex conjugate: every bit is copied but the imaginary part's sign, which is flipped.
#include "vector_math/exports.h"

namespace {

template <class T> struct Conj : Unary<T> {
  template <class E> using Lanes = Interleaved<E>;
  using Environment = MaskedEnvironment;
  static constexpr bool hands_over = false;
  using V = typename Interleaved<T>::Register;
  using M = typename Interleaved<T>::Mask;

  void lanes(V a, V& y) const {
    V signs = Interleaved<T>::gather([](int) { return T{0, -0.0}; });
    y = V(M(a) ^ M(signs));
  }
};

}  // namespace

PUX_ONE_KERNEL(PUX_UNARY, c, Conj, Conj<PuxComplex8>, 0.5)
PUX_ONE_KERNEL(PUX_UNARY, z, Conj, Conj<PuxComplex16>, 1.0)
