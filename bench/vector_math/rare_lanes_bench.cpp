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

// A kind of rare elements: all are of it, or one in ten among numbers from 1 to 10.
template <class T, auto rare> struct Kind {
  Compare<T> all, tenth;

  Kind(const std::string& function, typename Compare<T>::Peer peer,
       typename Compare<T>::Arity arity = Compare<T>::unary)
      : all(function, {0, 1}, {peer}, arity, [](double x, double) { return T(rare * (1 + x)); }),
        tenth(function + "/tenth", {1, 11}, {peer}, arity,
              [](double x, double) { return T(x > 10 ? rare * (x - 9) : x); }) {}
};
constexpr double (*libm_sqrt)(double) = sqrt;  // there are others for registers

Kind<float, -250> sExp("sExp/vanishes", {"libm", each<expf>});
Kind<double, -2000> dExp("dExp/vanishes", {"libm", each<exp>});
Kind<float, 0> sLn0("sLn/0", {"libm", each<logf>});
Kind<double, 0> dLog2("dLog2/0", {"libm", each<log2>});
Kind<float, 20> sErfc("sErfc/vanishes", {"libm", each<erfcf>});
Kind<double, 0> dSqrt0("dSqrt/0", {"libm", each<libm_sqrt>});
Kind<float, NAN> sSqrt("sSqrt/NaN", {"libm", each<sqrtf>});
Kind<double, NAN> dSqrt("dSqrt/NaN", {"libm", each<libm_sqrt>});
Kind<double, NAN> dSin("dSin/NaN", {"libm", each<sin>});
Kind<double, NAN> dPowNaN("dPow/NaN", {"libm", each<pow>}, Compare<double>::binary);
Kind<double, NAN> dHypotNaN("dHypot/NaN", {"libm", each<hypot>}, Compare<double>::binary);
Kind<double, 0> dHypot0("dHypot/0", {"libm", each<hypot>}, Compare<double>::binary);

Compare<float> sDiv("sDiv/by_0", with<_puxsDivI, 0.f>, {1, 10}, {{"loop", each_with<std::divides<>{}, 0.f>}});
Compare<double> dDiv("dDiv/by_0", with<_puxdDivI, 0.>, {1, 10}, {{"loop", each_with<std::divides<>{}, 0.>}});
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
