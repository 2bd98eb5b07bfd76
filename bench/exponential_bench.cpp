/*
 * Times the double-precision exponential from -700 to 700 beside Sleef's and glibc's four-lane
 * versions.
 */
#include "vector_math_bench.h"

extern "C" __m256d _ZGVdN4v_exp(__m256d);

static Compare<double> exp_("dExp", {-700, 700}, {{"sleef", map<Sleef_expd4_u10avx2>}, {"glibc", map<_ZGVdN4v_exp>}});
