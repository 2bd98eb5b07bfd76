// a + b and a - b of complex elements.
#include "vector_math/kernels/arithmetic/arithmetic.h"
#include "vector_math/kernels/complex_arithmetic/complex_arithmetic.h"

namespace {

// Adds and subtracts complex elements part by part, with the operation passed as a type to two
// wrappers. The unchecked one computes and returns no mask. The checked one computes the same,
// then marks infinite results, for which its scalar step only chooses a status.
struct Plus {
  template <class V> V operator()(V a, V b) const { return ordered_sum(a, b); }
};
struct Minus {
  template <class V> V operator()(V a, V b) const { return a - b; }
};

// Enhanced performance reports nothing.
template <class T, class Operation> struct Unchecked : Binary<T> {
  // Real and imaginary parts never mix in a sum, so they can stay side by side in the register.
  template <class E> using Lanes = Interleaved<E>;
  using V = typename Interleaved<T>::Register;

  void lanes(V a, V b, V& y) const { y = Operation()(a, b); }
};

// The other accuracies look at infinite results.
template <class T, class Operation> struct Checked : Unchecked<T, Operation> {
  using typename Unchecked<T, Operation>::V;
  using M = typename Interleaved<T>::Mask;

  // The results are already final here, and the scalar step leaves them alone. Two finite operands
  // with an infinite sum give an overflow, but infinity + 1 doesn't.
  M lanes(V a, V b, V& y) const {
    y = Operation()(a, b);
    // Patterns are compared as integers, so a NaN, as from infinity - infinity, isn't marked by
    // itself.
    return M(abs(y)) == M(all(std::numeric_limits<ElementOf<V>>::infinity()));
  }
  // An infinity that no operand brings is an overflow.
  int rare(T a, T b, T&) const { return has_infinity(a) || has_infinity(b) ? PUX_STATUS_OK : PUX_STATUS_OVERFLOW; }
};

struct CAdd : Checked<PuxComplex8, Plus> {
  static constexpr char name[] = "vcAdd";
};
struct ZAdd : Checked<PuxComplex16, Plus> {
  static constexpr char name[] = "vzAdd";
};
struct CSub : Checked<PuxComplex8, Minus> {
  static constexpr char name[] = "vcSub";
};
struct ZSub : Checked<PuxComplex16, Minus> {
  static constexpr char name[] = "vzSub";
};
using CAddEP = Unchecked<PuxComplex8, Plus>;
using ZAddEP = Unchecked<PuxComplex16, Plus>;
using CSubEP = Unchecked<PuxComplex8, Minus>;
using ZSubEP = Unchecked<PuxComplex16, Minus>;

}  // namespace

// Both checked accuracies share one type, so a change to it reaches both.
PUX_BINARY(cAdd, L9LAynn, CAdd)
PUX_BINARY(cAdd, L9HAynn, CAdd)
PUX_BINARY(cAdd, L9EPnnn, CAddEP)
PUX_RECORD(c, Add, L9LAynn, L9HAynn, L9EPnnn, 2.203, 2.205, 0.474)

PUX_BINARY(zAdd, L9LAynn, ZAdd)
PUX_BINARY(zAdd, L9HAynn, ZAdd)
PUX_BINARY(zAdd, L9EPnnn, ZAddEP)
PUX_RECORD(z, Add, L9LAynn, L9HAynn, L9EPnnn, 2.786, 2.789, 1.832)

PUX_BINARY(cSub, L9LAynn, CSub)
PUX_BINARY(cSub, L9HAynn, CSub)
PUX_BINARY(cSub, L9EPnnn, CSubEP)
PUX_RECORD(c, Sub, L9LAynn, L9HAynn, L9EPnnn, 2.202, 2.205, 0.476)

PUX_BINARY(zSub, H8HAynn, ZSub)
PUX_BINARY(zSub, L9EPnnn, ZSubEP)
PUX_RECORD(z, Sub, H8HAynn, H8HAynn, L9EPnnn, 2.789, 2.789, 1.832)
