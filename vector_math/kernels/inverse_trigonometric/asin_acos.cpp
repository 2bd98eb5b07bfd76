// asin x and acos x.
#include "vector_math/exports.h"
#include "vector_math/kernels/inverse_trigonometric/asin.h"

namespace {

template <class T> constexpr T quarter = T(0x1.921fb54442d18p+0);
template <class T> constexpr T quarter_rest = sizeof(T) == 4 ? T(-0x1.777a5cp-25) : T(0x1.1a62633145c07p-54);

// (asin s - s)/s for s^2.
template <bool high_accuracy> F8 bend(F8 square) {
  return curve(square, 0x1.5555fep-3f, 0x1.32f824p-4f, 0x1.753568p-5f, 0x1.8654d6p-6f, 0x1.5db80ep-5f) * square;
}
template <bool high_accuracy> D4 bend(D4 square) {
  constexpr double c[] = {0x1.555555555529cp-3, 0x1.333333337e0dep-4, 0x1.6db6db3b445f8p-5,  0x1.f1c72e13ad8bep-6,
                          0x1.6e89cebdefaddp-6, 0x1.1c6dcf538ad2ep-6, 0x1.c6dbbcb88bd57p-7,  0x1.8f8dc2afccad6p-7,
                          0x1.a583395d45ed5p-8, 0x1.43f44bfbc3baep-6, -0x1.0fb17f7dbb0edp-6, 0x1.07520c70eb909p-5};
  return curve<high_accuracy>(square, c) * square;
}
inline F8 quick_bend(F8 square) { return polynomial(square, 0x1.898d5cp-4f, 0x1.50ed64p-3f, 0x1.0ac346p-15f); }
inline D4 quick_bend(D4 square) {
  constexpr double c[] = {0x1.5555480c83a45p-3, 0x1.33399ebf85b6ap-4, 0x1.6c8ed2a4cce54p-5,
                          0x1.056b4151fa155p-5, 0x1.ce147ea9e9282p-7, 0x1.36c5af645a11ep-5};
  return curve<false>(square, c) * square;
}

template <class T> struct Asin : Arcsine<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsAsin" : "vdAsin";
};
template <class T> struct Acos : Arcsine<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsAcos" : "vdAcos";
};

// Largest errors found: 0.75 ulp in float, 0.83 in double.
template <class T> struct AsinHA : Asin<T> {
  using V = Register<T>;
  Mask<T> lanes(V x, V& y) const {
    auto [far, half_gap, square] = argument(x);
    auto [root, excess] = twice_root(half_gap, inverse_root_estimate(half_gap));
    V head = quarter<T> - root, rest = ((quarter<T> - head) - root) + (quarter_rest<T> + excess);
    V sine = far ? excess - root : abs(x);
    y = times_sign(fma(sine, bend<true>(square), only(far, rest)) + (far ? head : abs(x)), x);
    return this->rare_lanes(x);
  }
};

// Largest errors found: 0.8 ulp in float, 0.82 in double.
template <class T> struct AcosHA : Acos<T> {
  using V = Register<T>;
  Mask<T> lanes(V x, V& y) const {
    auto [far, half_gap, square] = argument(x);
    auto [root, excess] = twice_root(half_gap, inverse_root_estimate(half_gap));
    V head = far ? root : -abs(x), minus_rest = only(far, excess);
    V rest = times_sign(start(x, far, all(quarter_rest<T>)), x) - minus_rest;
    y = start(x, far, all(quarter<T>)) + times_sign(head + fma(bend<true>(square), head - minus_rest, rest), x);
    return this->rare_lanes(x);
  }
};

// asin |x|, for far lanes less a quarter turn.
template <class V> struct Arc {
  MaskOf<V> far;
  V angle;
};

template <class V> Arc<V> low_accuracy(V x) {
  auto [far, half_gap, square] = argument(x);
  V sine = far ? root(half_gap) : abs(x);
  return {far, fma(sine, bend<false>(square), sine)};
}
template <class V> Arc<V> enhanced_performance(V x) {
  auto [far, half_gap, square] = argument(x);
  V sine = far ? quick_root(half_gap) : abs(x);
  return {far, fma(sine, quick_bend(square), sine)};
}

template <class T, Arc<Register<T>> arc(Register<T>)> struct QuickAsin : Asin<T> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    auto [far, angle] = arc(x);
    y = times_sign(angle + only(far, all(quarter<T>)), x);
    return this->rare_lanes(x);
  }
};
template <class T, Arc<Register<T>> arc(Register<T>)> struct QuickAcos : Acos<T> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    auto [far, angle] = arc(x);
    y = start(x, far, all(quarter<T>)) - times_sign(angle, x);
    return this->rare_lanes(x);
  }
};

// Largest errors found: 2.3 and 1.3 ulp in float, 2.1 and 1.2 in double.
template <class T> using AsinLA = QuickAsin<T, low_accuracy<Register<T>>>;
template <class T> using AcosLA = QuickAcos<T, low_accuracy<Register<T>>>;

// Largest relative errors: 6.1e-5 and 3.2e-5 in float, 1.0e-9 and 5.4e-10 in double.
template <class T> using AsinEP = QuickAsin<T, enhanced_performance<Register<T>>>;
template <class T> using AcosEP = QuickAcos<T, enhanced_performance<Register<T>>>;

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
