/*
 * Compares the natural logarithm and log1p in both precisions with SLEEF's and glibc's vector
 * versions.
 */
#include "vector_math/vector_math_bench.h"

extern "C" __m256d _ZGVdN4v_log(__m256d);
extern "C" __m256d _ZGVdN4v_log1p(__m256d);
extern "C" __m256 _ZGVdN8v_logf(__m256);
extern "C" __m256 _ZGVdN8v_log1pf(__m256);

static Compare<double> log_("dLn", {0, 1000}, {{"sleef", map<Sleef_logd4_u10avx2>}, {"glibc", map<_ZGVdN4v_log>}});
static Compare<float> logf_("sLn", {0, 1000}, {{"sleef", map<Sleef_logf8_u10avx2>}, {"glibc", map<_ZGVdN8v_logf>}});

// log1p(x) is the logarithm of 1 + x, so its domain ends at -1, where the range begins.
static Compare<double> log1p_("dLog1p", {-1, 10},
                              {{"sleef", map<Sleef_log1pd4_u10avx2>}, {"glibc", map<_ZGVdN4v_log1p>}});
static Compare<float> log1pf_("sLog1p", {-1, 10},
                              {{"sleef", map<Sleef_log1pf8_u10avx2>}, {"glibc", map<_ZGVdN8v_log1pf>}});
