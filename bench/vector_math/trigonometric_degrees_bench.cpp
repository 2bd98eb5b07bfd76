/*
 * Times sine, cosine and tangent of degrees in both precisions beside SLEEF's and glibc's
 * functions of radians.
 */
#include "vector_math/vector_math_bench.h"

extern "C" __m256 _ZGVdN8v_sinf(__m256);
extern "C" __m256 _ZGVdN8v_cosf(__m256);
extern "C" __m256 _ZGVdN8v_tanf(__m256);
extern "C" __m256d _ZGVdN4v_sin(__m256d);
extern "C" __m256d _ZGVdN4v_cos(__m256d);
extern "C" __m256d _ZGVdN4v_tan(__m256d);

// The peers have the functions of radians alone.
constexpr Range angles{-100, 100};
// The same numbers mean different angles on each side: 100 degrees is little over a quarter turn,
// 100 radians nearly 16 turns, so the peers reduce larger angles.
static Compare<float> ssind("sSind", angles, {{"sleef", map<Sleef_sinf8_u10avx2>}, {"glibc", map<_ZGVdN8v_sinf>}});
static Compare<float> scosd("sCosd", angles, {{"sleef", map<Sleef_cosf8_u10avx2>}, {"glibc", map<_ZGVdN8v_cosf>}});
static Compare<float> stand("sTand", angles, {{"sleef", map<Sleef_tanf8_u10avx2>}, {"glibc", map<_ZGVdN8v_tanf>}});
static Compare<double> dsind("dSind", angles, {{"sleef", map<Sleef_sind4_u10avx2>}, {"glibc", map<_ZGVdN4v_sin>}});
static Compare<double> dcosd("dCosd", angles, {{"sleef", map<Sleef_cosd4_u10avx2>}, {"glibc", map<_ZGVdN4v_cos>}});
static Compare<double> dtand("dTand", angles, {{"sleef", map<Sleef_tand4_u10avx2>}, {"glibc", map<_ZGVdN4v_tan>}});
