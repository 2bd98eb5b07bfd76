// Elementary functions of complex numbers beside those of std::complex.
#include <complex>

#include "vector_math/vector_math_bench.h"

namespace {

using C = std::complex<float>;
using Z = std::complex<double>;
// The range shared by the cases that BOTH defines and by the two of pow; the special cases further
// down bring their own.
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
// Has a loop of its own because BOTH writes functions of one argument. The wrapper is needed as
// well, since std::pow is overloaded and its bare name cannot serve as a template argument.
Compare<C> cPow("cPow", range, {{"std", each<loop_pow<C>>}}, Compare<C>::binary);
Compare<Z> zPow("zPow", range, {{"std", each<loop_pow<Z>>}}, Compare<Z>::binary);

// Small numbers: tails of wave packets, and products of physical constants.
constexpr Range small = {-1e-35, 1e-35};
// In double alone: the square of 1e-35 is 1e-70, which a float would turn into zero.
Compare<Z> zSqrt_small("zSqrt/small", small, {{"std", each<loop_sqrt<Z>>}});
// At this size sin z and tanh z equal z to the last digit, as the next term of the series is
// smaller by a factor of about 1e-70.
Compare<Z> zSin_small("zSin/small", small, {{"std", each<loop_sin<Z>>}});
Compare<Z> zTanh_small("zTanh/small", small, {{"std", each<loop_tanh<Z>>}});
Compare<Z> zAtan_small("zAtan/small", small, {{"std", each<loop_atan<Z>>}});
Compare<Z> zAcos_small("zAcos/small", small, {{"std", each<loop_acos<Z>>}});
// Logarithms remain moderate: the real part is about -35 for a modulus of 1e-35.
Compare<Z> zLog10_small("zLog10/small", small, {{"std", each<loop_log10<Z>>}});
Compare<Z> zPow_small("zPow/small", small, {{"std", each<loop_pow<Z>>}}, Compare<Z>::binary);

// The unit circle.
constexpr Range turn = {-M_PI, M_PI};
// Uses the first number as the angle and ignores the second. The modulus is 1 up to rounding, so
// the real part of the logarithm nearly vanishes: log10 of i is about 0.682i.
Z on_circle(double angle, double) { return std::polar(1.0, angle); }
Compare<Z> zLog10_circle("zLog10/circle", turn, {{"std", each<loop_log10<Z>>}}, Compare<Z>::unary, on_circle);
Compare<Z> zPow_circle("zPow/circle", turn, {{"std", each<loop_pow<Z>>}}, Compare<Z>::binary, on_circle);

// The phases of a long signal.
constexpr Range phases = {1e4, 6e4};
// Drops the first number and leaves the real part zero, so the exponential has modulus 1 and the
// work lies in the angle. An angle of 1e4 already holds about 1591 full turns that have to be
// taken off.
template <class T> T imaginary(double, double y) { return T(0, y); }
Compare<C> cExp_phases("cExp/phases", phases, {{"std", each<loop_exp<C>>}}, Compare<C>::unary, imaginary<C>);
Compare<Z> zExp_phases("zExp/phases", phases, {{"std", each<loop_exp<Z>>}}, Compare<Z>::unary, imaginary<Z>);

// Signals that have faded out.
constexpr Range faded = {-2000, -800};
// With a real part of -800 the modulus is about 1e-347, below the smallest double of about
// 4.9e-324, so the result vanishes in both precisions.
Compare<C> cExp_faded("cExp/faded", faded, {{"std", each<loop_exp<C>>}});
Compare<Z> zExp_faded("zExp/faded", faded, {{"std", each<loop_exp<Z>>}});

}  // namespace
