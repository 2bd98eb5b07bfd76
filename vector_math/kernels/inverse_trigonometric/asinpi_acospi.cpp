// asin(x)/pi and acos(x)/pi.
#include "vector_math/exports.h"
#include "vector_math/kernels/inverse_trigonometric/asin.h"

namespace {

// (asin(s)/s - 1)/pi over s^2, for s^2.
template <bool high_accuracy> F8 bend(F8 square) {
  return curve(square, 0x1.b29a36p-5f, 0x1.86d86ep-6f, 0x1.db2f18p-7f, 0x1.f0fc4p-8f, 0x1.bd46aap-7f);
}
template <bool high_accuracy> D4 bend(D4 square) {
  constexpr double c[] = {0x1.b2995e7b7b28bp-5, 0x1.8723a1d5e7f21p-6, 0x1.d1a452b1c8f4ep-7,  0x1.3ce53573ad4f4p-7,
                          0x1.d2b0ea1978f74p-8, 0x1.6a256c108aaedp-8, 0x1.219262adc70a8p-8,  0x1.fcba466ea069bp-9,
                          0x1.0c57df579794ap-9, 0x1.9c78ae09a5457p-8, -0x1.59ee439eee799p-8, 0x1.4f4523bc020d8p-7};
  return curve<high_accuracy>(square, c);
}

// High accuracy takes 1/pi in two parts.
template <class T> constexpr T inverse_pi = T(0x1.45f306dc9c883p-2);

// a b, and what the rounding loses.
template <class V> struct Product { V head, rest; };
template <class V, class T> Product<V> product(V a, T b) { return {a * b, fma(a, all(b), -(a * b))}; }

template <class T> struct Asinpi : Arcsine<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsAsinpi" : "vdAsinpi";
};
template <class T> struct Acospi : Arcsine<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsAcospi" : "vdAcospi";
};

// Largest errors found: 0.76 ulp in float, 0.96 in double.
template <class T> struct AsinpiHA : Asinpi<T> {
  using V = Register<T>;
  static constexpr T head_of_inverse_pi = sizeof(T) == 4 ? T(0x1.46p-2) : inverse_pi<T>;
  static constexpr T rest_of_inverse_pi = sizeof(T) == 4 ? T(-0x1.9f2784p-15) : T(-0x1.6b01ec5417056p-56);

  Mask<T> lanes(V x, V& y) const {
    auto [far, half_gap, square] = argument(x);
    auto [root, excess] = twice_root(half_gap, shortened(inverse_root_estimate(half_gap)));
    auto [far_head, far_lost] = product(root, head_of_inverse_pi);
    V from_half = T(0.5) - far_head, lost = (T(0.5) - from_half) - far_head;
    V far_rest = fma(all(head_of_inverse_pi), excess, lost - far_lost);

    V near = lifted(abs(x));
    auto [near_head, near_rest] = product(near, head_of_inverse_pi);
    V sine = far ? excess - root : near, head = far ? from_half : near_head, rest = far ? far_rest : near_rest;
    V angle = head + fma(fma(bend<true>(square), square, all(rest_of_inverse_pi)), sine, rest);
    y = times_sign(far ? angle : lowered(angle), x);
    return this->rare_lanes(x);
  }

 private:
  // In float the products with the estimate are exact only if it's short, and small angles would lose what lies below
  // the normal numbers.
  static F8 shortened(F8 estimate) { return F8(I8(estimate) & -0x800); }
  static F8 lifted(F8 x) { return x * 0x1p+64f; }
  static F8 lowered(F8 angle) { return angle * 0x1p-64f; }
  static D4 shortened(D4 estimate) { return estimate; }
  static D4 lifted(D4 x) { return x; }
  static D4 lowered(D4 angle) { return angle; }
};

// Largest errors found: 0.79 ulp in float, 0.81 in double.
template <class T> struct AcospiHA : Acospi<T> {
  using V = Register<T>;
  static constexpr T head_of_inverse_pi = sizeof(T) == 4 ? T(0x1.46p-2) : T(0x1.45f307p-2);
  static constexpr T rest_of_inverse_pi = sizeof(T) == 4 ? T(-0x1.9f2784p-15) : T(-0x1.1b1bbea2aaee4p-29);

  Mask<T> lanes(V x, V& y) const {
    auto [far, half_gap, square] = argument(x);
    auto [root, excess] = twice_root(half_gap, inverse_root_estimate(half_gap));
    V sine = far ? root : -abs(x), minus_rest = only(far, excess);
    auto [head, lost] = product(sine, head_of_inverse_pi);
    V rest = fma(all(head_of_inverse_pi), minus_rest, -lost);
    rest = fma(fma(bend<true>(square), square, all(rest_of_inverse_pi)), sine - minus_rest, -rest);
    y = start(x, far, all(T(0.5))) + times_sign(head + rest, x);
    return this->rare_lanes(x);
  }
};

// The sine whose angle is computed, negative for far lanes.
template <class V> V sine(V x, const Argument<V>& arg) { return arg.far ? root(arg.half_gap) : abs(x); }
inline F8 quick_sine(F8 x, const Argument<F8>& arg) { return sine(x, arg); }
inline D4 quick_sine(D4 x, const Argument<D4>& arg) { return arg.far ? quick_root(arg.half_gap) : abs(x); }

// asin(s)/(pi s) for s^2.
template <class V> V slope(V square) { return fma(bend<false>(square), square, all(inverse_pi<ElementOf<V>>)); }
inline F8 quick_slope(F8 square) { return polynomial(square, 0x1.f51612p-6f, 0x1.acfd3ap-5f, 0x1.45f5aep-2f); }
inline D4 quick_slope(D4 square) {
  constexpr double c[] = {0x1.b2994d916cb05p-5, 0x1.872bce76efa44p-6, 0x1.d02b66c2ad236p-7,
                          0x1.4cd955bdded9fp-7, 0x1.262b57524fb3bp-8, 0x1.8baffda4549fp-7};
  return fma(curve<false>(square, c), square, all(inverse_pi<double>));
}

// Largest errors found: 2.7 ulp in float, 2.5 in double.
template <class T> struct AsinpiLA : Asinpi<T> {
  using V = Register<T>;
  Mask<T> lanes(V x, V& y) const {
    Argument<V> arg = argument(x);
    V s = sine(x, arg), line = fma(s, all(inverse_pi<T>), only(arg.far, all(T(0.5))));
    y = times_sign(fma(s, arg.square * bend<false>(arg.square), line), x);
    return this->rare_lanes(x);
  }
};

// Largest relative errors: 6.1e-5 in float, 1.0e-9 in double.
template <class T> struct AsinpiEP : Asinpi<T> {
  using V = Register<T>;
  Mask<T> lanes(V x, V& y) const {
    Argument<V> arg = argument(x);
    y = times_sign(fma(quick_slope(arg.square), quick_sine(x, arg), only(arg.far, all(T(0.5)))), x);
    return this->rare_lanes(x);
  }
};

template <class T, Register<T> sine(Register<T>, const Argument<Register<T>>&), Register<T> slope(Register<T>)>
struct QuickAcospi : Acospi<T> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    auto arg = argument(x);
    y = fma(-times_sign(sine(x, arg), x), slope(arg.square), start(x, arg.far, all(T(0.5))));
    return this->rare_lanes(x);
  }
};

// Largest errors found: 2.4 ulp in float, 2.2 in double; relative 3.2e-5 and 5.5e-10.
template <class T> using AcospiLA = QuickAcospi<T, sine<Register<T>>, slope<Register<T>>>;
template <class T> using AcospiEP = QuickAcospi<T, quick_sine, quick_slope>;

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
