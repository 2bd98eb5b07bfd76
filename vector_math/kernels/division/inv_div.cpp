// 1/x and a/b. High accuracy divides. The others multiply by a reciprocal that is refined from the processor's
// estimate.
#include "vector_math/kernels/division/inv.h"

namespace {

template <class T> struct DivHA : Binary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsDiv" : "vdDiv";

  Mask<T> lanes(Register<T> a, Register<T> b, Register<T>& y) const {
    y = a / b;
    return b == 0;
  }
  int rare(T, T, T&) const { return PUX_STATUS_SINGULARITY; }  // y holds the quotient already
};

template <class T, int order> struct DivByEstimate : DivHA<T> {
  Mask<T> lanes(Register<T> a, Register<T> b, Register<T>& y) const {
    y = a * reciprocal<order>(b);
    return not_estimated(b);
  }
  int rare(T a, T b, T& y) const {
    y = a / b;
    return b == 0 ? PUX_STATUS_SINGULARITY : PUX_STATUS_OK;
  }
};

// In double precision low accuracy divides too. Largest error found: 3.09 ulp at (0x1.f95b0cp+90, 0x1.f95fc4p+95).
using DivLA = DivByEstimate<float, la_order<float>>;

// Largest relative errors found: 3.2e-4 at (-0x1.f13308p+1, -0x1.31effep-2) in float,
// 3.1e-11 at (-0x1.fe87ddaeaca5p-1, -0x1.31efffffe4abp+863) in double.
template <class T> using DivEP = DivByEstimate<T, ep_order<T>>;

}  // namespace

PUX_UNARY(sInv, L9LAynn, InvLA<float>)
PUX_UNARY(sInv, L9HAynn, InvHA<float>)
PUX_UNARY(sInv, L9EPnnn, InvEP<float>)
PUX_RECORD(s, Inv, L9LAynn, L9HAynn, L9EPnnn, 0.552, 0.795, 0.446)

PUX_UNARY(dInv, L9LAynn, InvLA<double>)
PUX_UNARY(dInv, L9HAynn, InvHA<double>)
PUX_UNARY(dInv, L9EPnnn, InvEP<double>)
PUX_RECORD(d, Inv, L9LAynn, L9HAynn, L9EPnnn, 1.84, 2.105, 1.571)

PUX_BINARY(sDiv, L9LAynn, DivLA)
PUX_BINARY(sDiv, L9HAynn, DivHA<float>)
PUX_BINARY(sDiv, L9EPnnn, DivEP<float>)
PUX_RECORD(s, Div, L9LAynn, L9HAynn, L9EPnnn, 0.603, 0.803, 0.516)

PUX_BINARY(dDiv, L9HAynn, DivHA<double>)
PUX_BINARY(dDiv, L9EPnnn, DivEP<double>)
PUX_RECORD(d, Div, L9HAynn, L9HAynn, L9EPnnn, 2.246, 2.246, 2.122)
