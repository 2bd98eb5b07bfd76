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
  // Above this, a product's second part is a normal number. The factors of other lanes become 0, which raises no flag.
  L4 rare = tiny(a, b, 0x1p-450);
  if (bits(rare)) [[unlikely]] {
    a = select(rare, Complex<D4>{}, a);
    b = select(rare, Complex<D4>{}, b);
  }

  auto rounded = [](Dot x) {
    D4 sum = x.head + x.rest;
    return sum == 0 ? x.plain : sum;
  };
  y = {rounded(dot(a.re, b.re, -a.im, b.im)), rounded(dot(a.im, b.re, a.re, b.im))};
  return rare | not_finite(y);
}

// The same for doubles of any size.
inline L4 scaled(Complex<D4> a, Complex<D4> b, Complex<D4>& y) {
  NearOne p = near_one(a), q = near_one(b);
  L4 rare = p.rare | q.rare | accurate(p.value, q.value, y);
  return rare | scale_by_four(y, p.k + q.k);
}

template <class T, bool by_conjugate> struct Mul : Binary<T> {
  using C = Register<T>;
  using M = Mask<T>;
  static constexpr const char* name = sizeof(T) == 8 ? by_conjugate ? "vcMulByConj" : "vcMul"
                                      : by_conjugate ? "vzMulByConj"
                                                     : "vzMul";
  template <class Z> static Z factor(Z b) { return by_conjugate ? conjugate(b) : b; }

  M lanes(C a, C b, C& y) const { return accurate(a, factor(b), y); }
  static constexpr bool has_slow_lanes = sizeof(T) == 16;
  M slow_lanes(C a, C b, C& y) const requires has_slow_lanes { return scaled(a, factor(b), y); }
  int rare(T a, T b, T& y) const {
    y = scalar_product(a, factor(b));
    return has_infinity(y) && is_finite(a) && is_finite(b) ? PUX_STATUS_OVERFLOW : PUX_STATUS_OK;
  }
};

// One product and one fused operation for each part, unless they cancel: then what the product has lost would show.
// Largest relative errors found: 6.2e-5 in single precision, 1.2e-10 in double.
template <class T, bool by_conjugate> struct MulEP : Mul<T, by_conjugate> {
  using typename Mul<T, by_conjugate>::C;
  using typename Mul<T, by_conjugate>::M;
  using Part = decltype(T::re);
  using V = Register<Part>;

  M lanes(C a, C b, C& y) const {
    // Flushing may take one of the products, which is less than the last bit of any part from here on.
    constexpr Part least = std::numeric_limits<Part>::min() / std::numeric_limits<Part>::epsilon();
    auto [value, rounded] = product(a, this->factor(b));
    y = value;
    auto sound = [](V part, V term) { return fma(all(cancellation), abs(term), all(least)) < abs(part); };
    return ~(sound(y.re, rounded.re) & sound(y.im, rounded.im));
  }
  // Without flushing, a tiny part that doesn't cancel stays as it is.
  static constexpr bool has_slow_lanes = true;
  M slow_lanes(C a, C b, C& y) const {
    M rare = accurate(a, this->factor(b), y);
    auto [value, rounded] = product(a, this->factor(b));
    // |part| > cancellation |term|, where neither side overflows or underflows.
    auto sound = [](V part, V term) {
      const V one = all(Part(1)), size = abs(part), limit = abs(term);
      return limit < one ? min(size, one) * (1 / cancellation) > limit : size > max(limit, one) * cancellation;
    };
    M stays = sound(value.re, rounded.re) & sound(value.im, rounded.im);
    if (!bits(stays) || FpEnvironment::flushes()) return rare;
    y = select(stays, value, y);
    return rare & ~stays;
  }
  void rare(T a, T b, T& y) const { y = scalar_product(a, this->factor(b)); }

 private:
  static constexpr Part cancellation = sizeof(T) == 8 ? 0x1p-10 : 0x1p-20;  // a part over its rounded product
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
