// Arguments that send many or all elements off the vector paths, beside the C library's scalar loops. In the default
// error mode, which sets errno as the C library does, underflows and domain errors are reported one by one.
#include <cmath>
#include <functional>

#include "vector_math/vector_math_bench.h"

namespace {

template <class T, auto kernel> void unary(int n, const T* a, const T*, T* r) { kernel(n, a, r); }

// One second argument for all elements.
template <auto kernel, auto b, class T = decltype(b)> void with(int n, const T* a, const T*, T* r) {
  constexpr T second = b;
  kernel(n, a, 1, &second, 0, r, 1);
}
template <auto function, auto b, class T = decltype(b)> void each_with(int n, const T* a, const T*, T* r) {
  T second = b;
  benchmark::DoNotOptimize(second);  // else the compiler replaces pow(x, 2)
  for (int i = 0; i < n; ++i) r[i] = function(a[i], second);
}

Compare<double> dExp("dExp/underflows", unary<double, _puxdExp>, {-2000, 0}, {{"libm", each<exp>}});
Compare<float> sExp("sExp/underflows", unary<float, _puxsExp>, {-250, 0}, {{"libm", each<expf>}});
Compare<double> dLn("dLn/negative", unary<double, _puxdLn>, {-1, 10}, {{"libm", each<log>}});
Compare<double> dPow("dPow/negative", _puxdPow, {-5, 5}, {{"libm", each<pow>}});
Compare<double> dHypot("dHypot/large", _puxdHypot, {1e11, 1e15}, {{"libm", each<hypot>}});
Compare<float> sHypot("sHypot/large", _puxsHypot, {1e11, 1e15}, {{"libm", each<hypotf>}});
Compare<float> sAtan2("sAtan2/tiny", _puxsAtan2, {1e-31, 1e-29}, {{"libm", each<atan2f>}});
Compare<float> sFmod("sFmod/by_0.01", with<_puxsFmodI, 0.01f>, {1e3, 1e5}, {{"libm", each_with<fmodf, 0.01f>}});
Compare<double> dMul("dMulI/by_one_number", with<_puxdMulI, 1.1>, {-5, 5},
                     {{"loop", each_with<std::multiplies<>{}, 1.1>}});
Compare<float> sPow2("sPow/squares", with<_puxsPowI, 2.f>, {-5, 5}, {{"libm", each_with<powf, 2.f>}});
Compare<double> dPow2("dPow/squares", with<_puxdPowI, 2.>, {-5, 5}, {{"libm", each_with<pow, 2.>}});
Compare<float> sPow400("sPow/highlights", with<_puxsPowI, 400.f>, {0, 0.7}, {{"libm", each_with<powf, 400.f>}});

}  // namespace
