/*
 * Registers timings of pow, powr and powx beside SLEEF's and glibc's pow. The first two find their
 * kernels by name and take an exponent per element; powx has another signature, so scalar wraps
 * each accuracy's function and hands it over directly.
 */
#include "qor/pux_functions.h"
#include "vector_math/vector_math_bench.h"

extern "C" __m256d _ZGVdN4vv_pow(__m256d, __m256d);
extern "C" __m256 _ZGVdN8vv_powf(__m256, __m256);

static const std::vector<Compare<double>::Peer> peers = {{"sleef", map<Sleef_powd4_u10avx2>},
                                                         {"glibc", map<_ZGVdN4vv_pow>}};
static const std::vector<Compare<float>::Peer> peersf = {{"sleef", map<Sleef_powf8_u10avx2>},
                                                         {"glibc", map<_ZGVdN8vv_powf>}};
// A fractional exponent needs a base that is not negative; the largest result, 20^20 or about
// 1e26, fits a float.
static const Range range = {0.1, 20};

static Compare<double> pow_("dPow", range, peers, Compare<double>::binary);
static Compare<float> powf_("sPow", range, peersf, Compare<float>::binary);
static Compare<double> powr_("dPowr", range, peers, Compare<double>::binary);
static Compare<float> powrf_("sPowr", range, peersf, Compare<float>::binary);

// One exponent for all elements: the first of b.
template <auto power, class T> void scalar(int n, const T* a, const T* b, T* r) { power(n, a, *b, r); }

// These use the constructor that registers one benchmark under the full name. The peers still
// raise each element to its own exponent from b.
static Compare<double> powx[] = {{"dPowx/LA", scalar<_puxdPowx_50>, range, peers},
                                 {"dPowx/HA", scalar<_puxdPowx>, range, peers},
                                 {"dPowx/EP", scalar<_puxdPowx_26>, range, peers}};
static Compare<float> powxf[] = {{"sPowx/LA", scalar<_puxsPowx_21>, range, peersf},
                                 {"sPowx/HA", scalar<_puxsPowx>, range, peersf},
                                 {"sPowx/EP", scalar<_puxsPowx_11>, range, peersf}};
