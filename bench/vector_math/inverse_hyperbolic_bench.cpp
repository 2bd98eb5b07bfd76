/*
 * Registers timings of acosh, asinh and atanh, single precision first, beside SLEEF's and glibc's
 * vector versions. Compare seeds its generator the same way each time, so the float and double
 * rows of a function use the same draws, the former rounded.
 */
#include "vector_math/vector_math_bench.h"

extern "C" __m256d _ZGVdN4v_acosh(__m256d);
extern "C" __m256d _ZGVdN4v_asinh(__m256d);
extern "C" __m256d _ZGVdN4v_atanh(__m256d);
extern "C" __m256 _ZGVdN8v_acoshf(__m256);
extern "C" __m256 _ZGVdN8v_asinhf(__m256);
extern "C" __m256 _ZGVdN8v_atanhf(__m256);

// acosh is real only from 1 upward, so the range starts there.
static Compare<float> acoshf_("sAcosh", {1, 100},
                              {{"sleef", map<Sleef_acoshf8_u10avx2>}, {"glibc", map<_ZGVdN8v_acoshf>}});
static Compare<float> asinhf_("sAsinh", {-100, 100},
                              {{"sleef", map<Sleef_asinhf8_u10avx2>}, {"glibc", map<_ZGVdN8v_asinhf>}});
static Compare<float> atanhf_("sAtanh", {-1, 1},
                              {{"sleef", map<Sleef_atanhf8_u10avx2>}, {"glibc", map<_ZGVdN8v_atanhf>}});

static Compare<double> acosh_("dAcosh", {1, 100},
                              {{"sleef", map<Sleef_acoshd4_u10avx2>}, {"glibc", map<_ZGVdN4v_acosh>}});
static Compare<double> asinh_("dAsinh", {-100, 100},
                              {{"sleef", map<Sleef_asinhd4_u10avx2>}, {"glibc", map<_ZGVdN4v_asinh>}});
// atanh grows without bound toward -1 and 1; the draws fill the whole domain between them.
static Compare<double> atanh_("dAtanh", {-1, 1},
                              {{"sleef", map<Sleef_atanhd4_u10avx2>}, {"glibc", map<_ZGVdN4v_atanh>}});
