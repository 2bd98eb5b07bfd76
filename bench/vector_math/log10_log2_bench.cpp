/*
 * Compares log10 and log2 in both precisions with SLEEF's and glibc's vector versions.
 */
#include "vector_math/vector_math_bench.h"

extern "C" __m256d _ZGVdN4v_log10(__m256d);
extern "C" __m256d _ZGVdN4v_log2(__m256d);
extern "C" __m256 _ZGVdN8v_log10f(__m256);
extern "C" __m256 _ZGVdN8v_log2f(__m256);

// The draws are uniform, so about 999 in 1000 exceed 1 and give a positive logarithm; tiny
// arguments hardly occur.
static Compare<double> log10_("dLog10", {0, 1000},
                              {{"sleef", map<Sleef_log10d4_u10avx2>}, {"glibc", map<_ZGVdN4v_log10>}});
static Compare<float> log10f_("sLog10", {0, 1000},
                              {{"sleef", map<Sleef_log10f8_u10avx2>}, {"glibc", map<_ZGVdN8v_log10f>}});

static Compare<double> log2_("dLog2", {0, 1000}, {{"sleef", map<Sleef_log2d4_u10avx2>}, {"glibc", map<_ZGVdN4v_log2>}});
static Compare<float> log2f_("sLog2", {0, 1000},
                             {{"sleef", map<Sleef_log2f8_u10avx2>}, {"glibc", map<_ZGVdN8v_log2f>}});
