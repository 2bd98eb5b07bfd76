// Single steps of the lane arithmetic of mcg.h, for callers that keep the lanes themselves.
#pragma once
#include "random/streams/mcg.h"

template <class T, int K> struct VectorEngineResult {
  u64 lanes[4];  // after the step
  T values[K];
};

struct VectorEngineProperty {
  u64 kind;
  u64 reserved;
  float float_scale[8];
  double double_scale[4];
};

// K values of a type, and what carries the range: `a` its lower end and `s` its width times the engine's scale, the
// same in every element.
#define MCG_KERNELS(X, engine, M)   \
  X(engine, M, 1, double, double)   \
  X(engine, M, 2, double, __m128d)  \
  X(engine, M, 4, double, __m256d)  \
  X(engine, M, 8, double, __m256d)  \
  X(engine, M, 16, double, __m256d) \
  X(engine, M, 32, double, __m256d) \
  X(engine, M, 1, float, float)     \
  X(engine, M, 2, float, __m128)    \
  X(engine, M, 4, float, __m128)    \
  X(engine, M, 8, float, __m256)    \
  X(engine, M, 16, float, __m256)   \
  X(engine, M, 32, float, __m256)

#define MCG_KERNEL(engine, K, T, Range)                                                 \
  VectorEngineResult<T, K>* qor_kiv_sub_kernel_vrng_simd256_##engine##_engine##K##_##T( \
      VectorEngineResult<T, K>* result, const VectorEngineChunk* chunk, __m256i lanes, Range a, Range s)

#pragma GCC visibility push(default)
extern "C" {
extern const VectorEngineProperty qor_kiv_sub_kernel_vrng_simd256_engine_property[2];  // by engine kind
#define MCG_DECLARE(engine, M, K, T, Range) MCG_KERNEL(engine, K, T, Range);
MCG_KERNELS(MCG_DECLARE, mcg31m1, Mcg31m1)
MCG_KERNELS(MCG_DECLARE, mcg59, Mcg59)
#undef MCG_DECLARE
}
#pragma GCC visibility pop
