/*
 * Times sine, cosine, tangent and the sine-cosine pair in double precision beside SLEEF's and
 * glibc's.
 */
#include "vector_math/vector_math_bench.h"

extern "C" __m256d _ZGVdN4v_sin(__m256d);
extern "C" __m256d _ZGVdN4v_cos(__m256d);
extern "C" __m256d _ZGVdN4v_tan(__m256d);

static Compare<double> sin_("dSin", {-100, 100}, {{"sleef", map<Sleef_sind4_u10avx2>}, {"glibc", map<_ZGVdN4v_sin>}});
static Compare<double> cos_("dCos", {-100, 100}, {{"sleef", map<Sleef_cosd4_u10avx2>}, {"glibc", map<_ZGVdN4v_cos>}});
static Compare<double> tan_("dTan", {-100, 100}, {{"sleef", map<Sleef_tand4_u10avx2>}, {"glibc", map<_ZGVdN4v_tan>}});

// map looks for a member y: it then stores x with the results and y in second_results, so these
// names must stay.
struct SineCosine {
  __m256d x, y;
};
// Calls both functions, so its time is that of two evaluations.
static SineCosine glibc_sincos(__m256d v) { return {_ZGVdN4v_sin(v), _ZGVdN4v_cos(v)}; }
static Compare<double> sincos_("dSinCos", {-100, 100},
                               {{"sleef", map<Sleef_sincosd4_u10avx2>}, {"glibc", map<glibc_sincos>}},
                               Compare<double>::two_results);

// Arguments of any size.
static Compare<double> far_sin("dSin", {-1e300, 1e300}, {{"sleef", map<Sleef_sind4_u10avx2>}});
// About 99 in 100 of these draws exceed 1e298 in size, so nearly all need the reduction of a huge
// angle.
static Compare<double> far_tan("dTan", {-1e300, 1e300}, {{"sleef", map<Sleef_tand4_u10avx2>}});
