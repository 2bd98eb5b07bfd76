// Elementary functions of complex numbers beside those of std::complex.
#include <complex>

#include "vector_math/vector_math_bench.h"

namespace {

using C = std::complex<float>;
using Z = std::complex<double>;
constexpr Range range = {-10, 10};

// clang-format off
#define BOTH(function, name)                                                                                        \
  template <class T> T loop_##name(T z) { return std::name(z); }                                                    \
  Compare<C> c##function("c" #function, range, {{"std", each<loop_##name<C>>}});                                   \
  Compare<Z> z##function("z" #function, range, {{"std", each<loop_##name<Z>>}});
// clang-format on

BOTH(Exp, exp)
BOTH(Ln, log)
BOTH(Sqrt, sqrt)
BOTH(Log10, log10)
BOTH(Cos, cos)
BOTH(Sin, sin)
BOTH(Tan, tan)
BOTH(Cosh, cosh)
BOTH(Sinh, sinh)
BOTH(Tanh, tanh)
BOTH(Acos, acos)
BOTH(Asin, asin)
BOTH(Atan, atan)
BOTH(Acosh, acosh)
BOTH(Asinh, asinh)
BOTH(Atanh, atanh)

template <class T> T loop_pow(T a, T b) { return std::pow(a, b); }
Compare<C> cPow("cPow", range, {{"std", each<loop_pow<C>>}}, Compare<C>::binary);
Compare<Z> zPow("zPow", range, {{"std", each<loop_pow<Z>>}}, Compare<Z>::binary);

}  // namespace
