// 1/x. High accuracy divides. The others refine the processor's estimate.
#pragma once
#include "vector_math/estimates.h"
#include "vector_math/exports.h"

inline namespace division {

// Beyond these bounds x or its estimate may be subnormal, and the processor's subnormal estimates are 0.
inline I8 not_estimated(F8 x) { return outside(x, 0x1p-126f, 0x1.ffdp+125f); }
inline L4 not_estimated(D4 x) { return outside(x, 0x1p-1021, 0x1.fffffffffffffp+1021); }

template <class T> struct InvHA : Unary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsInv" : "vdInv";
  Mask<T> lanes(Register<T> x, Register<T>& y) const { return y = 1 / x, x == 0; }
  int rare(T x, T& y) const { return y = 1 / x, x == 0 ? PUX_STATUS_SINGULARITY : PUX_STATUS_OK; }
};
template <class T, int order> struct InvByEstimate : InvHA<T> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const { return y = reciprocal<order>(x), not_estimated(x); }
};

// Largest errors found: 1.41 ulp in float, 0.51 in double; relative 3.0e-4 and 2.6e-11.
template <class T> using InvLA = InvByEstimate<T, sizeof(T) == 4 ? 1 : 4>;
template <class T> using InvEP = InvByEstimate<T, sizeof(T) == 4 ? 0 : 2>;

}  // namespace division
