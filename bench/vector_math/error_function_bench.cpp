/*
 * Compares the error function and its relatives with the vector functions of SLEEF and glibc.
 * Where these offer no direct counterpart, as for the normal distribution and the scaled
 * complement, templates and small functions build one from their erfc and exp. The ranges differ
 * by precision, because a float runs out of small numbers much sooner than a double.
 */
#include <cmath>

#include "vector_math/vector_math_bench.h"

extern "C" __m256d _ZGVdN4v_erf(__m256d);
extern "C" __m256d _ZGVdN4v_erfc(__m256d);
extern "C" __m256 _ZGVdN8v_erff(__m256);
extern "C" __m256 _ZGVdN8v_erfcf(__m256);

static Compare<double> erf_("dErf", {-6, 6}, {{"sleef", map<Sleef_erfd4_u10avx2>}, {"glibc", map<_ZGVdN4v_erf>}});
static Compare<float> erff_("sErf", {-4, 4}, {{"sleef", map<Sleef_erff8_u10avx2>}, {"glibc", map<_ZGVdN8v_erff>}});

static Compare<double> erfc_("dErfc", {-6, 27}, {{"sleef", map<Sleef_erfcd4_u15avx2>}, {"glibc", map<_ZGVdN4v_erfc>}});
static Compare<float> erfcf_("sErfc", {-4, 10}, {{"sleef", map<Sleef_erfcf8_u15avx2>}, {"glibc", map<_ZGVdN8v_erfcf>}});

// No peer has the others; these are what a caller would write.
template <auto erfc> static __m256d normal(__m256d x) { return 0.5 * erfc(x * -M_SQRT1_2); }
// The normal distribution is erfc(-x / sqrt 2) / 2, so 0 gives 0.5. The cast keeps the constant in
// single precision, like the lanes.
template <auto erfc> static __m256 normalf(__m256 x) { return 0.5f * erfc(x * float(-M_SQRT1_2)); }
// Forms exp(x * x) * erfc(x) directly, which works while both factors are representable. Near x =
// 26.6 the exponential overflows a double, so the range below ends at 26.
static __m256d scaled(__m256d x) { return Sleef_expd4_u10avx2(x * x) * Sleef_erfcd4_u15avx2(x); }
static __m256 scaledf(__m256 x) { return Sleef_expf8_u10avx2(x * x) * Sleef_erfcf8_u15avx2(x); }

// At -38 the value is about 3e-316, already subnormal, and at 9 it rounds to 1.
static Compare<double> cdfnorm("dCdfNorm", {-38, 9},
                               {{"sleef", map<normal<Sleef_erfcd4_u15avx2>>}, {"glibc", map<normal<_ZGVdN4v_erfc>>}});
static Compare<float> cdfnormf("sCdfNorm", {-14, 6},
                               {{"sleef", map<normalf<Sleef_erfcf8_u15avx2>>},
                                {"glibc", map<normalf<_ZGVdN8v_erfcf>>}});

static Compare<double> erfcx("dErfcx", {0, 26}, {{"sleef", map<scaled>}});
static Compare<float> erfcxf("sErfcx", {0, 9}, {{"sleef", map<scaledf>}});
// Negative arguments take the other branch of the function, which grows like 2 exp(x * x), to
// about 1.4e11 at -5.
static Compare<double> erfcx_mixed("dErfcx", {-5, 5}, {{"sleef", map<scaled>}});
static Compare<float> erfcxf_mixed("sErfcx", {-5, 5}, {{"sleef", map<scaledf>}});
