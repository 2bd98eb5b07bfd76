// 1/x. High accuracy divides. The others refine the processor's estimate.
#pragma once
#include "vector_math/estimates.h"
#include "vector_math/exports.h"

inline namespace division {

// Beyond these bounds x or its estimate may be subnormal, and the processor's subnormal estimates are 0.
inline I8 not_estimated(F8 x) { return outside(x, 0x1p-126f, 0x1.ffdp+125f); }
inline L4 not_estimated(D4 x) { return outside(x, 0x1p-1021, 0x1.fffffffffffffp+1021); }

// The orders to which reciprocal() refines the estimate.
template <class T> constexpr int la_order = sizeof(T) == 4 ? 1 : 4;
template <class T> constexpr int ep_order = sizeof(T) == 4 ? 0 : 2;

template <class T> struct InvHA : Unary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsInv" : "vdInv";

  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    y = 1 / x;
    return x == 0;
  }
  int rare(T x, T& y) const {
    y = 1 / x;
    return x == 0 ? PUX_STATUS_SINGULARITY : PUX_STATUS_OK;
  }
};

template <class T, int order> struct InvByEstimate : InvHA<T> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    y = reciprocal<order>(x);
    return not_estimated(x);
  }
};

// Largest errors found: 1.97 ulp at 0x1.07400ap-81 in float, 0.53 ulp at -0x1.31effffffccfdp+1001 in double.
template <class T> using InvLA = InvByEstimate<T, la_order<T>>;

// Largest relative errors found: 3.2e-4 at -0x1.31effep+0 in float, 3.2e-11 at -0x1.31efffffffbf4p+1005 in double.
template <class T> using InvEP = InvByEstimate<T, ep_order<T>>;

}  // namespace division
