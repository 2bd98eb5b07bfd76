// e^x in single precision and without a table, for results that are normal: x = N ln 2 + r, and e^x = 2^N e^r.
#pragma once
#include "vector_math/kernels/exponential/exponential.h"

inline namespace exponential {

// e^r in low accuracy.
inline F8 reduced_sexp_la(F8 r) {
  return polynomial(r, 0x1.0fb3fcp-7f, 0x1.570724p-5f, 0x1.555958p-3f, 0x1.fffe68p-2f, 0x1.fffffcp-1f, 1.0f);
}

inline F8 sexp_ep(F8 x) {
  auto [n, steps] = nearest_exp_steps(x, log2_e<float>);
  F8 r = fma(-n, all(ln2<float>), x);
  return scale<0>(polynomial(r, 0x1.52c758p-3f, 0x1.01e5acp-1f, 0x1.0007bcp+0f, 1.0f), steps);
}

}  // namespace exponential
