/*
 * Registers timings of the square root, its reciprocal, the power 3/2 and hypot in both
 * precisions. The one-argument peers take one register at a time through map; hypot's take two.
 */
#include "vector_math/vector_math_bench.h"

extern "C" __m256d _ZGVdN4vv_hypot(__m256d, __m256d);
extern "C" __m256 _ZGVdN8vv_hypotf(__m256, __m256);

// The loop peer is a single square root instruction per register.
static Compare<double> sqrt_("dSqrt", {0, 1000}, {{"sleef", map<Sleef_sqrtd4_u05avx2>}, {"loop", map<_mm256_sqrt_pd>}});
static Compare<float> sqrtf_("sSqrt", {0, 1000}, {{"sleef", map<Sleef_sqrtf8_u05avx2>}, {"loop", map<_mm256_sqrt_ps>}});

// No library has these two for a register: the peers are plain loops.
static __m256d invsqrt(__m256d x) { return 1 / _mm256_sqrt_pd(x); }
// The compiler's vector operators spread the 1 over all lanes: 4 gives 1 / 2.
static __m256 invsqrtf(__m256 x) { return 1 / _mm256_sqrt_ps(x); }
// x^(3/2) as x times its root: 4 gives 4 * 2 = 8.
static __m256d pow3o2(__m256d x) { return x * _mm256_sqrt_pd(x); }
static __m256 pow3o2f(__m256 x) { return x * _mm256_sqrt_ps(x); }
static Compare<double> invsqrt_("dInvSqrt", {0, 1000}, {{"loop", map<invsqrt>}});
static Compare<float> invsqrtf_("sInvSqrt", {0, 1000}, {{"loop", map<invsqrtf>}});
static Compare<double> pow3o2_("dPow3o2", {0, 1000}, {{"loop", map<pow3o2>}});
static Compare<float> pow3o2f_("sPow3o2", {0, 1000}, {{"loop", map<pow3o2f>}});

static Compare<double> hypot_("dHypot", {-100, 100},
                              {{"sleef", map<Sleef_hypotd4_u05avx2>}, {"glibc", map<_ZGVdN4vv_hypot>}},
                              Compare<double>::binary);
static Compare<float> hypotf_("sHypot", {-100, 100},
                              {{"sleef", map<Sleef_hypotf8_u05avx2>}, {"glibc", map<_ZGVdN8vv_hypotf>}},
                              Compare<float>::binary);
