// Rounding and arithmetic beside plain loops of vector instructions over the same memory.
#include <cmath>

#include "vector_math/vector_math_bench.h"

extern "C" {
void _puxsLinearFrac(int n, const float* a, const float* b, float, float, float, float, float* r);
void _puxdLinearFrac(int n, const double* a, const double* b, double, double, double, double, double* r);
}

namespace {

// On vector types a comparison gives a mask, and ?: chooses lane by lane, so one source serves
// __m256 and __m256d.
template <class V> V absolute(V x) { return x < 0 ? -x : x; }
template <class V> V square(V x) { return x * x; }
template <class V> V sum(V a, V b) { return a + b; }
template <class V> V difference(V a, V b) { return a - b; }
template <class V> V product(V a, V b) { return a * b; }
// V{} is a vector of zeros, taken in lanes where a does not exceed b.
template <class V> V positive_difference(V a, V b) { return a > b ? a - b : V{}; }
template <class V> V greater(V a, V b) { return a > b ? a : b; }
// Keeps the sign of the winner: -5 and 3 give -5. At equal magnitudes b is taken.
template <class V> V greater_magnitude(V a, V b) { return absolute(a) > absolute(b) ? a : b; }
// Overloads by vector type, here and for truncated, let the templates below call one name for both
// precisions.
__m256 ceiling(__m256 x) { return _mm256_ceil_ps(x); }
__m256d ceiling(__m256d x) { return _mm256_ceil_pd(x); }
// Mode 3 rounds towards zero: -2.7 becomes -2.
__m256 truncated(__m256 x) { return _mm256_round_ps(x, 3); }
__m256d truncated(__m256d x) { return _mm256_round_pd(x, 3); }
template <class V> V integral(V x) { return ceiling(x); }
template <class V> V nearest(V x) { return truncated(x < 0 ? x - 0.5f : x + 0.5f); }
// The fraction keeps the sign of x: -2.75 gives -0.75.
template <class V> V fraction(V x) { return x - truncated(x); }

// clang-format off
#define BOTH(function, loop, arity)                                                                                 \
  Compare<float> s##function("s" #function, {-100, 100}, {{"loop", map<loop<__m256>>}}, Compare<float>::arity);     \
  Compare<double> d##function("d" #function, {-100, 100}, {{"loop", map<loop<__m256d>>}}, Compare<double>::arity);
// clang-format on

BOTH(Abs, absolute, unary)
BOTH(Sqr, square, unary)
BOTH(Ceil, integral, unary)
BOTH(Round, nearest, unary)
BOTH(Frac, fraction, unary)
BOTH(Add, sum, binary)
BOTH(Sub, difference, binary)
BOTH(Mul, product, binary)
BOTH(Fdim, positive_difference, binary)
BOTH(Fmax, greater, binary)
BOTH(MaxMag, greater_magnitude, binary)

template <auto kernel, class T> void linear_frac(int n, const T* a, const T* b, T* r) {
  // Fixes the four scalars, which leaves the shape of a plain binary function of arrays: (2a + 1)
  // / (3b + 1000).
  kernel(n, a, b, 2, 1, 3, 1000, r);
}
// Must use the same constants as linear_frac. For b within -100 to 100 the divisor stays between
// 700 and 1300, far from zero.
template <class V> V quotient(V a, V b) { return (a * 2 + 1) / (b * 3 + 1000); }
Compare<float> sLinearFrac("sLinearFrac", linear_frac<_puxsLinearFrac>, {-100, 100}, {{"loop", map<quotient<__m256>>}});
Compare<double> dLinearFrac("dLinearFrac", linear_frac<_puxdLinearFrac>, {-100, 100},
                            {{"loop", map<quotient<__m256d>>}});

// The libm functions take one number at a time and so go through each, while functions of whole
// vectors go through map.
Compare<float> sNextAfter("sNextAfter", {-100, 100}, {{"libm", each<nextafterf>}}, Compare<float>::binary);
Compare<double> dNextAfter("dNextAfter", {-100, 100}, {{"libm", each<nextafter>}}, Compare<double>::binary);

}  // namespace
