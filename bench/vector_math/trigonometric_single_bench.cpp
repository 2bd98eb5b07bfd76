/*
 * Times sine, cosine, tangent and the sine-cosine pair in single precision, first over moderate
 * angles and then over huge ones.
 */
#include "vector_math/vector_math_bench.h"

extern "C" __m256 _ZGVdN8v_sinf(__m256);
extern "C" __m256 _ZGVdN8v_cosf(__m256);
extern "C" __m256 _ZGVdN8v_tanf(__m256);

// The member y is what makes map store two results: x beside the others, y in second_results.
struct SineCosine {
  __m256 x, y;
};
// Evaluates sine and cosine separately, so it costs two calls per register.
static SineCosine glibc_sincosf(__m256 v) { return {_ZGVdN8v_sinf(v), _ZGVdN8v_cosf(v)}; }

static Compare<float> sin_("sSin", {-100, 100}, {{"sleef", map<Sleef_sinf8_u10avx2>}, {"glibc", map<_ZGVdN8v_sinf>}});
static Compare<float> cos_("sCos", {-100, 100}, {{"sleef", map<Sleef_cosf8_u10avx2>}, {"glibc", map<_ZGVdN8v_cosf>}});
static Compare<float> tan_("sTan", {-100, 100}, {{"sleef", map<Sleef_tanf8_u10avx2>}, {"glibc", map<_ZGVdN8v_tanf>}});
static Compare<float> sincos_("sSinCos", {-100, 100},
                              {{"sleef", map<Sleef_sincosf8_u10avx2>}, {"glibc", map<glibc_sincosf>}},
                              Compare<float>::two_results);

// Angles of any size.
static Compare<float> far_sin("sSin", {-1e30, 1e30}, {{"sleef", map<Sleef_sinf8_u10avx2>}});
static Compare<float> far_tan("sTan", {-1e30, 1e30}, {{"sleef", map<Sleef_tanf8_u10avx2>}});
// two_results must go with this name, whose kernel writes to two arrays.
static Compare<float> far_sincos("sSinCos", {-1e30, 1e30}, {{"sleef", map<Sleef_sincosf8_u10avx2>}},
                                 Compare<float>::two_results);
