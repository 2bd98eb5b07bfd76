// Elementary functions of complex numbers beside those of std::complex.
#include <complex>

#include "vector_math_bench.h"

namespace {

using C = std::complex<float>;
using Z = std::complex<double>;

// clang-format off
#define BOTH(function, name, range)                                                                                 \
  template <class T> T loop_##name(T z) { return std::name(z); }                                                    \
  Compare<C> c##function("c" #function, range, {{"std", each<loop_##name<C>>}});                                   \
  Compare<Z> z##function("z" #function, range, {{"std", each<loop_##name<Z>>}});
// clang-format on

constexpr Range range = {-10, 10};

// Each use defines a wrapper template, here loop_exp, and two global Compare objects: cExp over
// complex<float> and zExp over complex<double>, with std's function as the one peer. The first
// argument forms the object names and titles, the second picks the function in std, so Ln goes
// with log.
BOTH(Exp, exp, range)
BOTH(Ln, log, range)
BOTH(Sqrt, sqrt, range)
BOTH(Log10, log10, range)
BOTH(Cos, cos, range)
BOTH(Sin, sin, range)
BOTH(Tan, tan, range)
BOTH(Cosh, cosh, range)
BOTH(Sinh, sinh, range)
BOTH(Tanh, tanh, range)
BOTH(Acos, acos, range)
BOTH(Asin, asin, range)
BOTH(Atan, atan, range)
BOTH(Acosh, acosh, range)
BOTH(Asinh, asinh, range)
BOTH(Atanh, atanh, range)

template <class T> T loop_pow(T a, T b) { return std::pow(a, b); }
// pow takes two arguments, which the one-argument wrapper in BOTH can't pass, so this pair is
// written out and hands Compare its binary as a fourth argument.
Compare<C> cPow("cPow", range, {{"std", each<loop_pow<C>>}}, Compare<C>::binary);
Compare<Z> zPow("zPow", range, {{"std", each<loop_pow<Z>>}}, Compare<Z>::binary);

}  // namespace
