// Functions of complex numbers beside plain loops over std::complex.
#include <complex>

#include "vector_math/vector_math_bench.h"

namespace {

template <class C> C sum(C a, C b) { return a + b; }
template <class C> C difference(C a, C b) { return a - b; }
template <class C> C product(C a, C b) { return a * b; }
// For example, 1 + 2i and 3 + 4i give (1 + 2i)(3 - 4i) = 11 + 2i.
template <class C> C product_by_conjugate(C a, C b) { return a * std::conj(b); }
template <class C> C quotient(C a, C b) { return a / b; }
template <class C> C conjugate(C a) { return std::conj(a); }

using C = std::complex<float>;
using Z = std::complex<double>;

// clang-format off
#define BOTH(function, loop, arity)                                                                                  \
  Compare<C> c##function("c" #function, {-10, 10}, {{"loop", each<loop<C>>}}, Compare<C>::arity);                   \
  Compare<Z> z##function("z" #function, {-10, 10}, {{"loop", each<loop<Z>>}}, Compare<Z>::arity);
// clang-format on

BOTH(Add, sum, binary)
BOTH(Sub, difference, binary)
BOTH(Mul, product, binary)
BOTH(MulByConj, product_by_conjugate, binary)
BOTH(Div, quotient, binary)
BOTH(Conj, conjugate, unary)

constexpr Range small = {-1e-90, 1e-90};
// Products of two parts of this size are at most 1e-180, tiny but still within the reach of a
// double; a float could not hold even the arguments.
Compare<Z> zMul_small("zMul/small", small, {{"loop", each<product<Z>>}}, Compare<Z>::binary);
Compare<Z> zDiv_small("zDiv/small", small, {{"loop", each<quotient<Z>>}}, Compare<Z>::binary);

// The result is real, so the cases below name two types, argument first and result second.
template <class C> auto modulus(C a) { return std::abs(a); }
template <class C> auto angle(C a) { return std::arg(a); }
// Gives cos x + i sin x. The radius is written T(1) because std::polar deduces one type from both
// of its arguments.
template <class T> auto unit(T x) { return std::polar(T(1), x); }

Compare<C, float> cAbs("cAbs", {-10, 10}, {{"loop", each<modulus<C>>}});
Compare<Z, double> zAbs("zAbs", {-10, 10}, {{"loop", each<modulus<Z>>}});
// Squares of such parts run from 1e22 to 1e30, well inside the range of a double.
Compare<Z, double> zAbs_large("zAbs/large", {1e11, 1e15}, {{"loop", each<modulus<Z>>}});
Compare<C, float> cArg("cArg", {-10, 10}, {{"loop", each<angle<C>>}});
Compare<Z, double> zArg("zArg", {-10, 10}, {{"loop", each<angle<Z>>}});
// Argument and result change places here: real numbers go in and complex ones come out.
Compare<float, C> cCIS("cCIS", {-10, 10}, {{"loop", each<unit<float>>}});
Compare<double, Z> zCIS("zCIS", {-10, 10}, {{"loop", each<unit<double>>}});

}  // namespace
