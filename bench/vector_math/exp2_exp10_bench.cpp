/*
 * Registers, before main, timings of the base-2 and base-10 exponentials beside SLEEF's and
 * glibc's vector versions.
 */
#include "vector_math/vector_math_bench.h"

extern "C" __m256d _ZGVdN4v_exp2(__m256d);
extern "C" __m256d _ZGVdN4v_exp10(__m256d);
extern "C" __m256 _ZGVdN8v_exp2f(__m256);
extern "C" __m256 _ZGVdN8v_exp10f(__m256);

// 2^1000 is finite and 2^-1000 normal in double, so no result overflows or turns subnormal.
static Compare<double> exp2_("dExp2", {-1000, 1000},
                             {{"sleef", map<Sleef_exp2d4_u10avx2>}, {"glibc", map<_ZGVdN4v_exp2>}});
static Compare<float> exp2f_("sExp2", {-120, 120},
                             {{"sleef", map<Sleef_exp2f8_u10avx2>}, {"glibc", map<_ZGVdN8v_exp2f>}});

static Compare<double> exp10_("dExp10", {-300, 300},
                              {{"sleef", map<Sleef_exp10d4_u10avx2>}, {"glibc", map<_ZGVdN4v_exp10>}});
// 1e37 stays under the float maximum of about 3.4e38.
static Compare<float> exp10f_("sExp10", {-37, 37},
                              {{"sleef", map<Sleef_exp10f8_u10avx2>}, {"glibc", map<_ZGVdN8v_exp10f>}});
