/*
 * Registers timings of sine, cosine and tangent of half turns, and of the sine-cosine pair, in
 * both precisions. An argument x stands for the angle x times pi, so 0.5 is a quarter turn. The
 * glibc peers read the same number as radians.
 */
#include "vector_math/vector_math_bench.h"

extern "C" __m256 _ZGVdN8v_sinf(__m256);
extern "C" __m256 _ZGVdN8v_cosf(__m256);
extern "C" __m256 _ZGVdN8v_tanf(__m256);
extern "C" __m256d _ZGVdN4v_sin(__m256d);
extern "C" __m256d _ZGVdN4v_cos(__m256d);
extern "C" __m256d _ZGVdN4v_tan(__m256d);

// glibc has the functions of radians alone; nor has SLEEF a tangent of half turns.
static Compare<float> ssinpi("sSinpi", {-30, 30},
                             {{"sleef", map<Sleef_sinpif8_u05avx2>}, {"glibc", map<_ZGVdN8v_sinf>}});
static Compare<float> scospi("sCospi", {-30, 30},
                             {{"sleef", map<Sleef_cospif8_u05avx2>}, {"glibc", map<_ZGVdN8v_cosf>}});
// Both peers here take radians: 30 is under 5 turns to them and 15 turns to stanpi.
static Compare<float> stanpi("sTanpi", {-30, 30}, {{"sleef", map<Sleef_tanf8_u10avx2>}, {"glibc", map<_ZGVdN8v_tanf>}});
static Compare<double> dsinpi("dSinpi", {-30, 30},
                              {{"sleef", map<Sleef_sinpid4_u05avx2>}, {"glibc", map<_ZGVdN4v_sin>}});
static Compare<double> dcospi("dCospi", {-30, 30},
                              {{"sleef", map<Sleef_cospid4_u05avx2>}, {"glibc", map<_ZGVdN4v_cos>}});
static Compare<double> dtanpi("dTanpi", {-30, 30}, {{"sleef", map<Sleef_tand4_u10avx2>}, {"glibc", map<_ZGVdN4v_tan>}});

static Compare<float> ssincospi("sSinCospi", {-30, 30},
                                {{"sleef", map<Sleef_sincospif8_u05avx2>},
                                 {"sleef_3.5ulp", map<Sleef_sincospif8_u35avx2>}},
                                Compare<float>::two_results);
static Compare<double> dsincospi("dSinCospi", {-30, 30},
                                 {{"sleef", map<Sleef_sincospid4_u05avx2>},
                                  {"sleef_3.5ulp", map<Sleef_sincospid4_u35avx2>}},
                                 Compare<double>::two_results);
