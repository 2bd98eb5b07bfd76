// Arguments that send many or all elements off the vector paths, beside the C library's scalar loops. In the default
// error mode, which sets errno as the C library does, underflows and domain errors are reported one by one.
#include <cmath>

#include "vector_math/vector_math_bench.h"

namespace {

template <class T, auto kernel> void unary(int n, const T* a, const T*, T* r) { kernel(n, a, r); }

Compare<double> dExp("dExp/underflows", unary<double, _puxdExp>, {-2000, 0}, {{"libm", each<exp>}});
Compare<float> sExp("sExp/underflows", unary<float, _puxsExp>, {-250, 0}, {{"libm", each<expf>}});
Compare<double> dLn("dLn/negative", unary<double, _puxdLn>, {-1, 10}, {{"libm", each<log>}});
Compare<double> dPow("dPow/negative", _puxdPow, {-5, 5}, {{"libm", each<pow>}});
Compare<double> dHypot("dHypot/large", _puxdHypot, {1e11, 1e15}, {{"libm", each<hypot>}});
Compare<float> sHypot("sHypot/large", _puxsHypot, {1e11, 1e15}, {{"libm", each<hypotf>}});

}  // namespace
