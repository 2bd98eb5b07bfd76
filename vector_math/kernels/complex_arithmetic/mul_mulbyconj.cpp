// a b and a conj(b) of complex elements.
#include "vector_math/kernels/complex_arithmetic/complex_arithmetic.h"

namespace {

// Any element. As in Annex G of the C standard, an infinite factor counts with its direction, unless the other one is
// zero or not a number.
template <class C> C scalar_product(C a, C b) {
  constexpr auto infinity = std::numeric_limits<decltype(a.re)>::infinity();
  auto product = [](auto a, auto b) -> decltype(a) { return {a.re * b.re - a.im * b.im, a.im * b.re + a.re * b.im}; };
  if (is_finite(a) && is_finite(b)) return in_wider_type(a, b, product);
  for (C z : {a, b})
    if (has_nan(z) && (!has_infinity(z) || is_zero(a) || is_zero(b))) {
      auto nan = std::isnan(z.re) ? z.re + z.re : z.im + z.im;
      return {nan, nan};
    }
  C y = product(has_infinity(a) ? direction(a) : a, has_infinity(b) ? direction(b) : b);
  return {infinity * y.re, infinity * y.im};
}

// The accurate products. Both return the lanes that they can't do. Largest error found: 0.5 ulp.
inline I8 accurate(Complex<F8> a, Complex<F8> b, Complex<F8>& y) {
  y = in_doubles(a, b, [](auto a, auto b) { return product(a, b).value; });
  return not_finite(y);
}
inline L4 accurate(Complex<D4> a, Complex<D4> b, Complex<D4>& y) {
  auto rounded = [](Dot x) {
    D4 sum = x.head + x.rest;
    return sum == 0 ? x.plain : sum;
  };
  y = {rounded(dot(a.re, b.re, -a.im, b.im)), rounded(dot(a.im, b.re, a.re, b.im))};
  return tiny(a, b) | not_finite(y);
}

template <class T, bool by_conjugate> struct Mul : Binary<T> {
  using C = Register<T>;
  using M = Mask<T>;
  static constexpr const char* name = sizeof(T) == 8 ? by_conjugate ? "vcMulByConj" : "vcMul"
                                      : by_conjugate ? "vzMulByConj"
                                                     : "vzMul";
  template <class Z> static Z factor(Z b) { return by_conjugate ? conjugate(b) : b; }

  M lanes(C a, C b, C& y) const { return accurate(a, factor(b), y); }
  int rare(T a, T b, T& y) const {
    y = scalar_product(a, factor(b));
    return has_infinity(y) && is_finite(a) && is_finite(b) ? PUX_STATUS_OVERFLOW : PUX_STATUS_OK;
  }
};

// One product and one fused operation for each part, unless they cancel: then what the product has lost would show.
// Largest relative errors: 5.3e-5 in single precision, 9.0e-11 in double.
template <class T, bool by_conjugate> struct MulEP : Mul<T, by_conjugate> {
  using typename Mul<T, by_conjugate>::C;
  using typename Mul<T, by_conjugate>::M;
  using Part = decltype(T::re);

  M lanes(C a, C b, C& y) const { return fused(a, this->factor(b), y, least_flush_proof); }
  // Without flushing, a tiny part that doesn't cancel stays as it is.
  static constexpr bool has_slow_lanes = true;
  M slow_lanes(C a, C b, C& y) const {
    M rare = accurate(a, this->factor(b), y);
    if (FpEnvironment::flushes()) return rare;
    C by_fma;
    M cancels = fused(a, this->factor(b), by_fma, 0);
    y = select(cancels, y, by_fma);
    return rare & cancels;
  }
  void rare(T a, T b, T& y) const { y = scalar_product(a, this->factor(b)); }

 private:
  // Flushing may take one of the products, which is less than the last bit of any part from here on.
  static constexpr Part least_flush_proof = std::numeric_limits<Part>::min() / std::numeric_limits<Part>::epsilon();

  // Returns the lanes with a part that cancels, or that is at most `least` in size.
  static M fused(C a, C b, C& y, Part least) {
    constexpr Part cancellation = sizeof(T) == 8 ? 0x1p-10 : 0x1p-20;  // a part over its rounded product
    auto [value, rounded] = product(a, b);
    y = value;
    auto sound = [&](auto part, auto term) { return fma(all(cancellation), abs(term), all(least)) < abs(part); };
    return ~(sound(y.re, rounded.re) & sound(y.im, rounded.im));
  }
};

using CMul = Mul<PuxComplex8, false>;
using CMulByConj = Mul<PuxComplex8, true>;
using ZMul = Mul<PuxComplex16, false>;
using ZMulByConj = Mul<PuxComplex16, true>;
using CMulEP = MulEP<PuxComplex8, false>;
using CMulByConjEP = MulEP<PuxComplex8, true>;
using ZMulEP = MulEP<PuxComplex16, false>;
using ZMulByConjEP = MulEP<PuxComplex16, true>;

}  // namespace

PUX_BINARY(cMul, L9HAynn, CMul)
PUX_BINARY(cMul, L9EPnnn, CMulEP)
PUX_RECORD(c, Mul, L9HAynn, L9HAynn, L9EPnnn, 4.884, 4.884, 2.306)

PUX_BINARY(cMulByConj, L9LAynn, CMulByConj)
PUX_BINARY(cMulByConj, L9HAynn, CMulByConj)
PUX_BINARY(cMulByConj, L9EPnnn, CMulByConjEP)
PUX_RECORD(c, MulByConj, L9LAynn, L9HAynn, L9EPnnn, 4.884, 4.886, 2.307)

PUX_BINARY(zMul, L9HAynn, ZMul)
PUX_BINARY(zMul, L9EPnnn, ZMulEP)
PUX_RECORD(z, Mul, L9HAynn, L9HAynn, L9EPnnn, 9.6, 9.6, 3.2)

PUX_BINARY(zMulByConj, L9HAynn, ZMulByConj)
PUX_BINARY(zMulByConj, L9EPnnn, ZMulByConjEP)
PUX_RECORD(z, MulByConj, L9HAynn, L9HAynn, L9EPnnn, 9.6, 9.6, 3.2)
