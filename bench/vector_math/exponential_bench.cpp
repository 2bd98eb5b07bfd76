/*
 * Compares exp and expm1 in both precisions with SLEEF's and glibc's vector versions.
 */
#include "vector_math/vector_math_bench.h"

extern "C" __m256d _ZGVdN4v_exp(__m256d);
extern "C" __m256d _ZGVdN4v_expm1(__m256d);
extern "C" __m256 _ZGVdN8v_expf(__m256);
extern "C" __m256 _ZGVdN8v_expm1f(__m256);

static Compare<double> exp_("dExp", {-700, 700}, {{"sleef", map<Sleef_expd4_u10avx2>}, {"glibc", map<_ZGVdN4v_exp>}});
// e^87 is about 6e37, below the float maximum of about 3.4e38; e^89 would overflow.
static Compare<float> expf_("sExp", {-87, 87}, {{"sleef", map<Sleef_expf8_u10avx2>}, {"glibc", map<_ZGVdN8v_expf>}});

// At -30 the result still differs from -1 by about 1e-13, which a double can hold.
static Compare<double> expm1_("dExpm1", {-30, 30},
                              {{"sleef", map<Sleef_expm1d4_u10avx2>}, {"glibc", map<_ZGVdN4v_expm1>}});
static Compare<float> expm1f_("sExpm1", {-15, 15},
                              {{"sleef", map<Sleef_expm1f8_u10avx2>}, {"glibc", map<_ZGVdN8v_expm1f>}});
