// asin x and acos x.
#include "vector_math/exports.h"
#include "vector_math/kernels/inverse_trigonometric/asin.h"

namespace {

// asin(s)/s - 1 for s up to 1/2, from s^2.
template <bool high_accuracy> F8 relative_excess(F8 square) {
  constexpr float c[] = {0x1.5555fep-3f, 0x1.32f824p-4f, 0x1.753568p-5f, 0x1.8654d6p-6f, 0x1.5db80ep-5f};
  return estrin<high_accuracy>(square, c) * square;
}
template <bool high_accuracy> D4 relative_excess(D4 square) {
  constexpr double c[] = {0x1.555555555529cp-3, 0x1.333333337e0dep-4, 0x1.6db6db3b445f8p-5,  0x1.f1c72e13ad8bep-6,
                          0x1.6e89cebdefaddp-6, 0x1.1c6dcf538ad2ep-6, 0x1.c6dbbcb88bd57p-7,  0x1.8f8dc2afccad6p-7,
                          0x1.a583395d45ed5p-8, 0x1.43f44bfbc3baep-6, -0x1.0fb17f7dbb0edp-6, 0x1.07520c70eb909p-5};
  return estrin<high_accuracy>(square, c) * square;
}
inline F8 rough_relative_excess(F8 square) {
  return polynomial(square, 0x1.898d5cp-4f, 0x1.50ed64p-3f, 0x1.0ac346p-15f);
}
inline D4 rough_relative_excess(D4 square) {
  constexpr double c[] = {0x1.5555480c83a45p-3, 0x1.33399ebf85b6ap-4, 0x1.6c8ed2a4cce54p-5,
                          0x1.056b4151fa155p-5, 0x1.ce147ea9e9282p-7, 0x1.36c5af645a11ep-5};
  return estrin<false>(square, c) * square;
}

// High accuracy. With p for that excess, asin |x| is |x| + |x| p, or pi/2 + s + s p for s = -2 sqrt(y).
template <class V> V accurate_asin(V x) {
  using T = ElementOf<V>;
  auto [outer, y, square] = arcsine_argument(x);
  auto [root, excess] = twice_root(y, finite_inverse_root(y));

  // pi/2 + s = head + rest
  V head = pi<T> / 2 - root, rest = ((pi<T> / 2 - head) - root) + (pi_rest<T> / 2 + excess);
  V s = outer ? excess - root : abs(x);
  return times_sign(fma(s, relative_excess<true>(square), only(outer, rest)) + (outer ? head : abs(x)), x);
}

// acos x = offset + sign(x) (s + s p), for s = -|x| or 2 sqrt(y), which is head - s_excess.
template <class V> V accurate_acos(V x) {
  using T = ElementOf<V>;
  auto [outer, y, square] = arcsine_argument(x);
  auto [root, excess] = twice_root(y, finite_inverse_root(y));

  V head = outer ? root : -abs(x), s_excess = only(outer, excess);
  V rests = times_sign(arccosine_offset(x, outer, all(pi_rest<T> / 2)), x) - s_excess;
  V angle = head + fma(relative_excess<true>(square), head - s_excess, rests);
  return arccosine_offset(x, outer, all(pi<T> / 2)) + times_sign(angle, x);
}

// The other accuracies: s + s p, which is asin |x|, less pi/2 for outer lanes.
template <bool rough, class V> V partial_asin(V x, const ArcsineArgument<V>& argument) {
  auto [outer, y, square] = argument;
  V s = outer ? (rough ? rough_minus_twice_root(y) : minus_twice_root(y)) : abs(x);
  return fma(s, rough ? rough_relative_excess(square) : relative_excess<false>(square), s);
}
template <bool rough, class V> V plain_asin(V x) {
  auto argument = arcsine_argument(x);
  return times_sign(partial_asin<rough>(x, argument) + only(argument.outer, all(pi<ElementOf<V>> / 2)), x);
}
template <bool rough, class V> V plain_acos(V x) {
  auto argument = arcsine_argument(x);
  return arccosine_offset(x, argument.outer, all(pi<ElementOf<V>> / 2)) -
         times_sign(partial_asin<rough>(x, argument), x);
}

template <class T, Register<T> formula(Register<T>)> struct Asin : OnUnitInterval<T, formula> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsAsin" : "vdAsin";
};

// Largest errors found: 2.3 ulp at 0x1.0020b4p-1 in float, 2.16 ulp at 0x1.0408774e4fd57p-1 in double.
template <class T> using AsinLA = Asin<T, plain_asin<false>>;

// Largest errors found: 0.76 ulp at 0x1.0ef006p-1 in float, 0.89 ulp at -0x1.0000009d0800ap-1 in double.
// Where the processor estimates 1/sqrt to all bits, floats reach 0.98 ulp, and their arccosines 0.95.
template <class T> using AsinHA = Asin<T, accurate_asin>;

// Largest relative errors found: 6.2e-5 at 0x1p-1 in float, 1.1e-9 at 0x1.0000007ec0245p-1 in double.
template <class T> using AsinEP = Asin<T, plain_asin<true>>;

template <class T, Register<T> formula(Register<T>)> struct Acos : OnUnitInterval<T, formula> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsAcos" : "vdAcos";
};

// Largest errors found: 1.3 ulp at -0x1.00208ep-1 in float, 1.31 ulp at 0x1.3600d9e2ae515p-1 in double.
template <class T> using AcosLA = Acos<T, plain_acos<false>>;

// Largest errors found: 0.8 ulp at -0x1.0a2774p-1 in float, 0.84 ulp at 0x1.3600b7dc7e813p-1 in double.
template <class T> using AcosHA = Acos<T, accurate_acos>;

// Largest relative errors found: 3.2e-5 at 0x1.fffeaep-1 in float, 5.7e-10 at 0x1.efd0000fffb2dp-1 in double.
template <class T> using AcosEP = Acos<T, plain_acos<true>>;

}  // namespace

PUX_UNARY(sAsin, L9LAynn, AsinLA<float>)
PUX_UNARY(sAsin, L9HAynn, AsinHA<float>)
PUX_UNARY(sAsin, L9EPnnn, AsinEP<float>)
PUX_RECORD(s, Asin, L9LAynn, L9HAynn, L9EPnnn, 1.927, 2.662, 1.572)

PUX_UNARY(dAsin, L9LAynn, AsinLA<double>)
PUX_UNARY(dAsin, L9HAynn, AsinHA<double>)
PUX_UNARY(dAsin, L9EPnnn, AsinEP<double>)
PUX_RECORD(d, Asin, L9LAynn, L9HAynn, L9EPnnn, 6.185, 7.442, 4.507)

PUX_UNARY(sAcos, L9LAynn, AcosLA<float>)
PUX_UNARY(sAcos, L9HAynn, AcosHA<float>)
PUX_UNARY(sAcos, L9EPnnn, AcosEP<float>)
PUX_RECORD(s, Acos, L9LAynn, L9HAynn, L9EPnnn, 2.101, 2.915, 1.795)

PUX_UNARY(dAcos, L9LAynn, AcosLA<double>)
PUX_UNARY(dAcos, L9HAynn, AcosHA<double>)
PUX_UNARY(dAcos, L9EPnnn, AcosEP<double>)
PUX_RECORD(d, Acos, L9LAynn, L9HAynn, L9EPnnn, 6.533, 7.751, 4.89)
