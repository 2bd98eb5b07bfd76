/*
 * Compares cube roots and two functions built on them with the vector functions of SLEEF and
 * glibc, four doubles or eight floats at a time. The cube root has direct peers. For the inverse
 * root and the power 2/3, small templates wrap a peer's cube root in the missing arithmetic, so
 * those ratios include the extra division or multiplication.
 */
#include "vector_math/vector_math_bench.h"

// Declared by hand under the names of the vector ABI, in which N4v means four unmasked lanes and
// one vector argument.
extern "C" __m256d _ZGVdN4v_cbrt(__m256d);
extern "C" __m256 _ZGVdN8v_cbrtf(__m256);

static Compare<double> cbrt_("dCbrt", {-1000, 1000},
                             {{"sleef", map<Sleef_cbrtd4_u10avx2>}, {"glibc", map<_ZGVdN4v_cbrt>}});
static Compare<float> cbrtf_("sCbrt", {-1000, 1000},
                             {{"sleef", map<Sleef_cbrtf8_u10avx2>}, {"glibc", map<_ZGVdN8v_cbrtf>}});

// No peer has the others; these are what a caller would write.
template <auto cbrt> static __m256d inverse(__m256d x) { return 1 / cbrt(x); }
template <auto cbrt> static __m256 inversef(__m256 x) { return 1 / cbrt(x); }
// Squaring before the root keeps the argument from being negative: -8 gives 64 and then 4.
template <auto cbrt> static __m256d squared(__m256d x) { return cbrt(x * x); }
template <auto cbrt> static __m256 squaredf(__m256 x) { return cbrt(x * x); }

// The peer is a template argument of the wrapper, so its call is fixed at compile time.
static Compare<double> invcbrt("dInvCbrt", {-1000, 1000},
                               {{"sleef", map<inverse<Sleef_cbrtd4_u10avx2>>}, {"glibc", map<inverse<_ZGVdN4v_cbrt>>}});
static Compare<float> invcbrtf("sInvCbrt", {-1000, 1000},
                               {{"sleef", map<inversef<Sleef_cbrtf8_u10avx2>>},
                                {"glibc", map<inversef<_ZGVdN8v_cbrtf>>}});

static Compare<double> pow2o3("dPow2o3", {-1000, 1000},
                              {{"sleef", map<squared<Sleef_cbrtd4_u10avx2>>}, {"glibc", map<squared<_ZGVdN4v_cbrt>>}});
static Compare<float> pow2o3f("sPow2o3", {-1000, 1000},
                              {{"sleef", map<squaredf<Sleef_cbrtf8_u10avx2>>},
                               {"glibc", map<squaredf<_ZGVdN8v_cbrtf>>}});
