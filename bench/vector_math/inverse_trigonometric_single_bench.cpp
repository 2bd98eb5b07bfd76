/*
 * Times the single-precision inverse trigonometric functions beside SLEEF's and glibc's, first in
 * radians, then in units of pi.
 */
#include "vector_math/vector_math_bench.h"

extern "C" __m256 _ZGVdN8v_asinf(__m256);
extern "C" __m256 _ZGVdN8v_acosf(__m256);
extern "C" __m256 _ZGVdN8v_atanf(__m256);
extern "C" __m256 _ZGVdN8vv_atan2f(__m256, __m256);

// asin and acos are real only between -1 and 1, which the range fills.
static Compare<float> asin_("sAsin", {-1, 1}, {{"sleef", map<Sleef_asinf8_u10avx2>}, {"glibc", map<_ZGVdN8v_asinf>}});
static Compare<float> acos_("sAcos", {-1, 1}, {{"sleef", map<Sleef_acosf8_u10avx2>}, {"glibc", map<_ZGVdN8v_acosf>}});
static Compare<float> atan_("sAtan", {-4, 4}, {{"sleef", map<Sleef_atanf8_u10avx2>}, {"glibc", map<_ZGVdN8v_atanf>}});
// Without binary the constructor would treat the kernel's table as one of single-input functions
// and call it with the wrong arguments.
static Compare<float> atan2_("sAtan2", {-4, 4},
                             {{"sleef", map<Sleef_atan2f8_u10avx2>}, {"glibc", map<_ZGVdN8vv_atan2f>}},
                             Compare<float>::binary);

// The peers have none in units of pi: theirs are the functions in radians.
static Compare<float> asinpi_("sAsinpi", {-1, 1},
                              {{"sleef", map<Sleef_asinf8_u10avx2>}, {"glibc", map<_ZGVdN8v_asinf>}});
static Compare<float> acospi_("sAcospi", {-1, 1},
                              {{"sleef", map<Sleef_acosf8_u10avx2>}, {"glibc", map<_ZGVdN8v_acosf>}});
static Compare<float> atanpi_("sAtanpi", {-4, 4},
                              {{"sleef", map<Sleef_atanf8_u10avx2>}, {"glibc", map<_ZGVdN8v_atanf>}});
// The second operand comes from b_, filled after a_ by the same generator, so the two coordinates
// differ.
static Compare<float> atan2pi_("sAtan2pi", {-4, 4},
                               {{"sleef", map<Sleef_atan2f8_u10avx2>}, {"glibc", map<_ZGVdN8vv_atan2f>}},
                               Compare<float>::binary);
