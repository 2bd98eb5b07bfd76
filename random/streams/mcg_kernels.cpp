// Single steps of the lane arithmetic of mcg.h, for callers that keep the lanes themselves.
#include "random/streams/mcg.h"

// Offers one step of K values to callers that carry the lanes from call to call. The chunk
// supplies just the powers and stays unchanged; the values and the advanced lanes go to the
// result.
template <class M> static constexpr VectorEngineProperty property() {
  VectorEngineProperty p{M::kind, 0, {}, {}};
  for (float& scale : p.float_scale) scale = M::float_scale;
  for (double& scale : p.double_scale) scale = M::double_scale;
  return p;
}

// The index is the engine's kind: 0 for Mcg31m1, 1 for Mcg59.
constinit const VectorEngineProperty qor_kiv_sub_kernel_vrng_simd256_engine_property[2] = {property<Mcg31m1>(),
                                                                                           property<Mcg59>()};

template <class T, class Range> static T first(Range vector) {
  if constexpr (std::is_same_v<T, Range>) {
    return vector;
  } else {
    return vector[0];
  }
}

template <class M, int K, class T, class Range>
static VectorEngineResult<T, K>* run(VectorEngineResult<T, K>* result, const VectorEngineChunk* chunk, __m256i lanes,
                                     Range a, Range s) {
  // `s` already includes the engine's scale, so the map is built from an Affine, which skips the
  // multiplication by `unit`.
  RealOut<T, LaneMap<M, T>> out{result->values, K, LaneMap<M, T>(Affine<T>{first<T>(s), first<T>(a)})};
  __m256i next = step<M, K>(lanes, reinterpret_cast<const __m256i*>(chunk->power), out, 0);
  _mm256_storeu_si256(reinterpret_cast<__m256i_u*>(result->lanes), next);
  return result;
}

using mcg31m1 = Mcg31m1;
using mcg59 = Mcg59;
#define DEFINE(engine, K, T, Range) \
  KIV_MCG_KERNEL(engine, K, T, Range) { return run<engine, K, T>(result, chunk, lanes, a, s); }
KIV_MCG_KERNELS(DEFINE, mcg31m1)
KIV_MCG_KERNELS(DEFINE, mcg59)
