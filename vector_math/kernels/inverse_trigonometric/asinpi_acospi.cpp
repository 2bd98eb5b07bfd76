// asin(x)/pi and acos(x)/pi.
#include "vector_math/exports.h"
#include "vector_math/kernels/inverse_trigonometric/asin.h"
#include "vector_math/two_part.h"

namespace {

// asin(s)/(pi s) = 1/pi + s^2 q(s^2) for s up to 1/2. This is q.
template <bool high_accuracy> F8 higher_terms(F8 square) {
  constexpr float c[] = {0x1.b29a36p-5f, 0x1.86d86ep-6f, 0x1.db2f18p-7f, 0x1.f0fc4p-8f, 0x1.bd46aap-7f};
  return estrin<high_accuracy>(square, c);
}
template <bool high_accuracy> D4 higher_terms(D4 square) {
  constexpr double c[] = {0x1.b2995e7b7b28bp-5, 0x1.8723a1d5e7f21p-6, 0x1.d1a452b1c8f4ep-7,  0x1.3ce53573ad4f4p-7,
                          0x1.d2b0ea1978f74p-8, 0x1.6a256c108aaedp-8, 0x1.219262adc70a8p-8,  0x1.fcba466ea069bp-9,
                          0x1.0c57df579794ap-9, 0x1.9c78ae09a5457p-8, -0x1.59ee439eee799p-8, 0x1.4f4523bc020d8p-7};
  return estrin<high_accuracy>(square, c);
}

// High accuracy takes the constant term in two parts, k.head + k.rest. Most rests are fitted along with q.
constexpr Pair<float> inverse_pi_f = {0x1.46p-2f, -0x1.9f2784p-15f};
template <class T> constexpr Pair<T> k_of_asinpi = {inverse_pi<T>, inverse_pi_rest<T>};
template <class T> constexpr Pair<T> k_of_acospi = {0x1.45f307p-2, -0x1.1b1bbea2aaee4p-29};
template <> constexpr Pair<float> k_of_asinpi<float> = inverse_pi_f;
template <> constexpr Pair<float> k_of_acospi<float> = inverse_pi_f;

// asin |x|/pi = offset + s k.head + s (k.rest + s^2 q): 0 and s = |x| for inner lanes, 1/2 and s = -2 sqrt(y) for
// outer.
template <class V> V accurate_asinpi(V x) {
  using T = ElementOf<V>;
  constexpr bool single = sizeof(T) == 4;
  constexpr Pair<T> k = k_of_asinpi<T>;
  auto [outer, y, square] = arcsine_argument(x);

  // In single precision the products with the estimate are exact only if it's short.
  constexpr int dropped_bits = single ? 11 : 0;
  V estimate = without_last_bits<dropped_bits>(finite_inverse_root(y));
  auto [root, excess] = twice_root(y, estimate);
  auto [product, product_lost] = two_product(root, all(k.head));
  V outer_head = T(0.5) - product, sum_lost = (T(0.5) - outer_head) - product;
  V outer_rest = fma(all(k.head), excess, sum_lost - product_lost);

  // And the rests of the least floats would underflow, were they not scaled.
  constexpr T scale = 0x1p+64;
  V inner = single ? abs(x) * scale : abs(x);
  Pair<V> large = select(outer, Pair<V>{outer_head, outer_rest}, two_product(inner, all(k.head)));

  V s = outer ? excess - root : inner;
  V angle = large.head + fma(fma(higher_terms<true>(square), square, all(k.rest)), s, large.rest);
  if constexpr (single) angle = outer ? angle : angle * (1 / scale);
  return times_sign(angle, x);
}

// acos(x)/pi = offset + sign(x) (s k.head + s (k.rest + s^2 q)), for s = -|x| or 2 sqrt(y), which is head - s_excess.
template <class V> V accurate_acospi(V x) {
  using T = ElementOf<V>;
  constexpr Pair<T> k = k_of_acospi<T>;
  auto [outer, y, square] = arcsine_argument(x);
  auto [root, excess] = twice_root(y, finite_inverse_root(y));

  V head = outer ? root : -abs(x), s_excess = only(outer, excess);
  auto [product, lost] = two_product(head, all(k.head));
  V product_excess = fma(all(k.head), s_excess, -lost);
  V rest = fma(fma(higher_terms<true>(square), square, all(k.rest)), head - s_excess, -product_excess);
  return arccosine_offset(x, outer, all(T(0.5))) + times_sign(product + rest, x);
}

// The other accuracies. s is |x| or -2 sqrt(y); floats always take the rounded root.
template <bool rough, class V> V signed_sine(V x, const ArcsineArgument<V>& argument) {
  constexpr bool rough_root = rough && std::is_same_v<V, D4>;
  return argument.outer ? (rough_root ? rough_minus_twice_root(argument.y) : minus_twice_root(argument.y)) : abs(x);
}

// asin(s)/(pi s) from s^2.
template <class V> V asinpi_over_s(V square) {
  return fma(higher_terms<false>(square), square, all(inverse_pi<ElementOf<V>>));
}
inline F8 rough_asinpi_over_s(F8 square) { return polynomial(square, 0x1.f51612p-6f, 0x1.acfd3ap-5f, 0x1.45f5aep-2f); }
inline D4 rough_asinpi_over_s(D4 square) {
  constexpr double c[] = {0x1.b2994d916cb05p-5, 0x1.872bce76efa44p-6, 0x1.d02b66c2ad236p-7,
                          0x1.4cd955bdded9fp-7, 0x1.262b57524fb3bp-8, 0x1.8baffda4549fp-7};
  return fma(estrin<false>(square, c), square, all(inverse_pi<double>));
}

template <bool rough, class V> V plain_asinpi(V x) {
  using T = ElementOf<V>;
  auto argument = arcsine_argument(x);
  V s = signed_sine<rough>(x, argument), square = argument.square, offset = only(argument.outer, all(T(0.5)));
  if constexpr (rough) return times_sign(fma(rough_asinpi_over_s(square), s, offset), x);
  return times_sign(fma(s, square * higher_terms<false>(square), fma(s, all(inverse_pi<T>), offset)), x);
}
template <bool rough, class V> V plain_acospi(V x) {
  auto argument = arcsine_argument(x);
  V ratio = rough ? rough_asinpi_over_s(argument.square) : asinpi_over_s(argument.square);
  return fma(-times_sign(signed_sine<rough>(x, argument), x), ratio, arccosine_offset(x, argument.outer, V{} + 0.5f));
}

template <class T, Register<T> formula(Register<T>)> struct Asinpi : OnUnitInterval<T, formula> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsAsinpi" : "vdAsinpi";
};

// Largest errors found: 2.7 ulp at 0x1.671cc2p-1 in float, 2.55 ulp at -0x1.629ba1cf1fcb3p-1 in double.
template <class T> using AsinpiLA = Asinpi<T, plain_asinpi<false>>;

// Largest errors found: 0.79 ulp at 0x1.897022p-125 in float, 1.01 ulp at 0x1.000002ab2c6fap-1 in double.
// Tiny doubles, whose rests underflow, are up to 1 ulp off, and 1.06 with flushing.
template <class T> using AsinpiHA = Asinpi<T, accurate_asinpi>;

// Largest relative errors found: 6.1e-5 at 0x1.0000dcp-1 in float, 1.1e-9 at -0x1.0000007e89b83p-1 in double.
template <class T> using AsinpiEP = Asinpi<T, plain_asinpi<true>>;

template <class T, Register<T> formula(Register<T>)> struct Acospi : OnUnitInterval<T, formula> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsAcospi" : "vdAcospi";
};

// Largest errors found: 2.5 ulp at 0x1.da355ap-1 in float, 2.5 ulp at 0x1.fffffff699aa4p-1 in double.
template <class T> using AcospiLA = Acospi<T, plain_acospi<false>>;

// Largest errors found: 0.80 ulp at 0x1.eee878p-2 in float, 0.82 ulp at -0x1.0005497d7869bp-1 in double.
template <class T> using AcospiHA = Acospi<T, accurate_acospi>;

// Largest relative errors found: 3.2e-5 at 0x1.ffffap-1 in float, 5.7e-10 at 0x1.efd0000ffe9dbp-1 in double.
template <class T> using AcospiEP = Acospi<T, plain_acospi<true>>;

}  // namespace

PUX_UNARY(sAsinpi, L9LAynn, AsinpiLA<float>)
PUX_UNARY(sAsinpi, L9HAynn, AsinpiHA<float>)
PUX_UNARY(sAsinpi, L9EPnnn, AsinpiEP<float>)
PUX_RECORD(s, Asinpi, L9LAynn, L9HAynn, L9EPnnn, 1.538, 3.572, 1.259)

PUX_UNARY(dAsinpi, L9LAynn, AsinpiLA<double>)
PUX_UNARY(dAsinpi, L9HAynn, AsinpiHA<double>)
PUX_UNARY(dAsinpi, L9EPnnn, AsinpiEP<double>)
PUX_RECORD(d, Asinpi, L9LAynn, L9HAynn, L9EPnnn, 4.526, 8.451, 4.295)

PUX_UNARY(sAcospi, L9LAynn, AcospiLA<float>)
PUX_UNARY(sAcospi, L9HAynn, AcospiHA<float>)
PUX_UNARY(sAcospi, L9EPnnn, AcospiEP<float>)
PUX_RECORD(s, Acospi, L9LAynn, L9HAynn, L9EPnnn, 1.735, 2.72, 1.448)

PUX_UNARY(dAcospi, L9LAynn, AcospiLA<double>)
PUX_UNARY(dAcospi, L9HAynn, AcospiHA<double>)
PUX_UNARY(dAcospi, L9EPnnn, AcospiEP<double>)
PUX_RECORD(d, Acospi, L9LAynn, L9HAynn, L9EPnnn, 4.85, 7.191, 4.57)
