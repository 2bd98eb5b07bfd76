/*
 * Compares cosh, sinh and tanh in both precisions with SLEEF's and glibc's vector versions.
 */
#include "vector_math/vector_math_bench.h"

extern "C" __m256d _ZGVdN4v_cosh(__m256d);
extern "C" __m256d _ZGVdN4v_sinh(__m256d);
extern "C" __m256d _ZGVdN4v_tanh(__m256d);
extern "C" __m256 _ZGVdN8v_coshf(__m256);
extern "C" __m256 _ZGVdN8v_sinhf(__m256);
extern "C" __m256 _ZGVdN8v_tanhf(__m256);

// cosh(87) is about e^87 / 2, or 3e37, so single precision does not overflow.
static Compare<float> coshf_("sCosh", {-87, 87},
                             {{"sleef", map<Sleef_coshf8_u10avx2>}, {"glibc", map<_ZGVdN8v_coshf>}});
static Compare<float> sinhf_("sSinh", {-87, 87},
                             {{"sleef", map<Sleef_sinhf8_u10avx2>}, {"glibc", map<_ZGVdN8v_sinhf>}});
// Just past 9 a float tanh rounds to 1, so a wider range would add only saturated results.
static Compare<float> tanhf_("sTanh", {-9, 9}, {{"sleef", map<Sleef_tanhf8_u10avx2>}, {"glibc", map<_ZGVdN8v_tanhf>}});

static Compare<double> cosh_("dCosh", {-660, 660},
                             {{"sleef", map<Sleef_coshd4_u10avx2>}, {"glibc", map<_ZGVdN4v_cosh>}});
static Compare<double> sinh_("dSinh", {-660, 660},
                             {{"sleef", map<Sleef_sinhd4_u10avx2>}, {"glibc", map<_ZGVdN4v_sinh>}});
// A double tanh rounds to 1 from about 19.1, so the range ends just beyond.
static Compare<double> tanh_("dTanh", {-20, 20}, {{"sleef", map<Sleef_tanhd4_u10avx2>}, {"glibc", map<_ZGVdN4v_tanh>}});
