#include "vector_math/vector_math_bench.h"

extern "C" __m256d _ZGVdN4v_sin(__m256d);
extern "C" __m256d _ZGVdN4v_cos(__m256d);
extern "C" __m256d _ZGVdN4v_tan(__m256d);

static Compare<double> sin_("dSin", {-100, 100}, {{"sleef", map<Sleef_sind4_u10avx2>}, {"glibc", map<_ZGVdN4v_sin>}});
static Compare<double> cos_("dCos", {-100, 100}, {{"sleef", map<Sleef_cosd4_u10avx2>}, {"glibc", map<_ZGVdN4v_cos>}});
static Compare<double> tan_("dTan", {-100, 100}, {{"sleef", map<Sleef_tand4_u10avx2>}, {"glibc", map<_ZGVdN4v_tan>}});

// The sine goes where other functions have their result, the cosine here.
static double cosines[1 << 16];

using TwoResults = void(int, const double*, double*, double*);
extern "C" PuxTTable<TwoResults> qor_pux_kernel_dSinCos_ttab;
template <int slot> void both(int n, const double* a, const double*, double* r) {
  qor_pux_kernel_dSinCos_ttab.kernel[slot](n, a, r, cosines);
}
static void both_sleef(int n, const double* a, const double*, double* r) {
  for (int i = 0; i < n; i += 4) {
    auto [sine, cosine] = Sleef_sincosd4_u10avx2(_mm256_loadu_pd(a + i));
    _mm256_storeu_pd(r + i, sine);
    _mm256_storeu_pd(cosines + i, cosine);
  }
}
static void both_glibc(int n, const double* a, const double*, double* r) {
  map<_ZGVdN4v_sin>(n, a, a, r);
  map<_ZGVdN4v_cos>(n, a, a, cosines);
}
static const std::vector<Compare<double>::Peer> both_peers = {{"sleef", both_sleef}, {"glibc", both_glibc}};
static Compare<double> both_la("dSinCos/LA", both<0>, {-100, 100}, both_peers);
static Compare<double> both_ha("dSinCos/HA", both<1>, {-100, 100}, both_peers);
static Compare<double> both_ep("dSinCos/EP", both<2>, {-100, 100}, both_peers);

// Arguments of any size.
static Compare<double> far_sin("dSin", {-1e300, 1e300}, {{"sleef", map<Sleef_sind4_u10avx2>}});
static Compare<double> far_tan("dTan", {-1e300, 1e300}, {{"sleef", map<Sleef_tand4_u10avx2>}});
