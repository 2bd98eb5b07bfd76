// a/b of complex elements.
#include "vector_math/kernels/complex_arithmetic/complex_arithmetic.h"
#include "vector_math/scalar.h"

namespace {

// Any element. Infinite operands count with their direction.
template <class C> C scalar_quotient(C a, C b) {
  using T = decltype(a.re);
  constexpr T infinity = std::numeric_limits<T>::infinity(), nan = std::numeric_limits<T>::quiet_NaN();
  auto numerator = [](auto a, auto b) -> decltype(a) { return {a.re * b.re + a.im * b.im, a.im * b.re - a.re * b.im}; };
  if (is_zero(b) && (has_infinity(a) || !has_nan(a))) {
    T inverse = 1 / b.re;  // an infinity, with the flag of a division by zero
    return {a.re * inverse, a.im * inverse};
  }
  if (is_finite(a) && is_finite(b))
    return in_wider_type(a, b, [=](auto a, auto b) -> decltype(a) {
      auto [re, im] = numerator(a, b);
      auto norm = b.re * b.re + b.im * b.im;
      return {re / norm, im / norm};
    });
  if (is_finite(a) && has_infinity(b)) {
    auto [re, im] = numerator(a, direction(b));
    return {std::copysign(T(0), re), std::copysign(T(0), im)};
  }
  if (has_infinity(a) && is_finite(b)) {
    auto [re, im] = numerator(direction(a), b);
    return {infinity * re, infinity * im};
  }
  if (!has_nan(a) && !has_nan(b)) raise_invalid<T>();  // infinity over infinity
  return {nan, nan};
}

// Returns the lanes where a step could leave the range of numbers, and makes their quotient 0/1, which raises no flag.
inline L4 set_aside(Complex<D4>& a, Complex<D4>& b) {
  // The upper halves of patterns serve as logarithms, here of the larger part.
  auto log = [](double x) { return I8(all(x)); };
  auto log_of_size = [](Complex<D4> z) {
    I8 re = I8(abs(z.re)), im = I8(abs(z.im));
    return re > im ? re : im;
  };
  I8 b_from_one = I8(_mm256_abs_epi32(__m256i(log_of_size(b) - log(1))));
  I8 b_extreme = b_from_one > log(0x1p+240) - log(1);        // for |b|^2 in two parts
  I8 a_huge = log_of_size(a) > log(0x1p+1021) - b_from_one;  // for a b or a/b
  L4 rare = tiny(a, b) | (L4(b_extreme | a_huge) < 0);
  if (bits(rare)) [[unlikely]] {
    a = select(rare, Complex<D4>{}, a);
    b = select(rare, Complex<D4>{all(1.0), D4{}}, b);
  }
  return rare;
}

// Both return the lanes that they can't do. Largest error found: 0.5 ulp.
inline I8 accurate(Complex<F8> a, Complex<F8> b, Complex<F8>& y) {
  y = in_doubles(a, b, [](auto a, auto b) -> Complex<D4> {
    auto [re, im] = product(a, conjugate(b)).value;
    D4 inverse = 1.0 / fma(b.re, b.re, b.im * b.im);
    return {re * inverse, im * inverse};
  });
  return not_finite(y);
}
inline L4 accurate(Complex<D4> a, Complex<D4> b, Complex<D4>& y) {
  L4 rare = set_aside(a, b);
  D4 p = b.re * b.re, q = b.im * b.im, norm = p + q, from_q = p - norm;
  D4 norm_rest = (fma(b.re, b.re, -p) + fma(b.im, b.im, -q)) + ((q + from_q) + (p - (from_q + norm)));
  D4 inverse = 1.0 / norm, missing = inverse * fma(-inverse, norm_rest, fma(-norm, inverse, all(1.0)));
  auto over_norm = [&](Dot x) {
    D4 part = fma(inverse, x.head, fma(inverse, x.rest, x.head * missing));
    return part == 0 ? x.plain : part;
  };
  y = {over_norm(dot(a.re, b.re, a.im, b.im)), over_norm(dot(a.im, b.re, -a.re, b.im))};
  return rare;
}

template <class T> struct Div : Binary<T> {
  using C = Register<T>;
  using M = Mask<T>;
  static constexpr const char* name = sizeof(T) == 8 ? "vcDiv" : "vzDiv";

  M lanes(C a, C b, C& y) const { return accurate(a, b, y); }
  int rare(T a, T b, T& y) const {
    y = scalar_quotient(a, b);
    bool overflow = has_infinity(y) && is_finite(a) && is_finite(b) && !is_zero(b);
    return overflow ? PUX_STATUS_OVERFLOW : PUX_STATUS_OK;
  }
};

// Largest error found: 3.1e-4 of the quotient's size. Where a step could leave the range of floats, the accurate way is
// taken.
struct CDivEP : Div<PuxComplex8> {
  I8 lanes(C a, C b, C& y) const {
    F8 re = a.im * b.im + a.re * b.re, im = a.im * b.re - a.re * b.im, norm = b.re * b.re + b.im * b.im;
    F8 inverse = _mm256_rcp_ps(norm);  // the processor's estimate, to some 11 bits
    y = {re * inverse, im * inverse};
    return (outside(norm, 0x1p-100f, 0x1p+125f) | outside(max(abs(re), abs(im)), 0x1p-100f, 0x1p+127f)) < 0;
  }
  static constexpr bool has_slow_lanes = true;
  I8 slow_lanes(C a, C b, C& y) const { return accurate(a, b, y); }
  void rare(PuxComplex8 a, PuxComplex8 b, PuxComplex8& y) const { y = scalar_quotient(a, b); }
};

// The strided kernel forms its numerators in double precision, where no product is rounded.
struct CDivIEP : CDivEP {
  I8 lanes(C a, C b, C& y) const {
    y = in_doubles(a, b, [](auto a, auto b) -> Complex<D4> {
      auto [re, im] = product(a, conjugate(b)).value;
      D4 inverse = _mm256_cvtps_pd(_mm_rcp_ps(_mm256_cvtpd_ps(fma(b.re, b.re, b.im * b.im))));
      return {re * inverse, im * inverse};
    });
    // The estimate is infinite for a tiny |b|^2, and may be 0 from about 2^126 on.
    return not_finite(y) | beyond(max(abs(b.re), abs(b.im)), 0x1.6p+62f);
  }
};

// Largest error found: 2.1e-16 of the quotient's size.
struct ZDivEP : Div<PuxComplex16> {
  L4 lanes(C a, C b, C& y) const {
    auto sum = [](D4 a, D4 b, D4 c, D4 d) {
      D4 p = a * b, q = c * d;
      return (p + q) + (fma(a, b, -p) + fma(c, d, -q));
    };
    L4 rare = set_aside(a, b);
    D4 norm = fma(b.re, b.re, b.im * b.im), inverse = 1.0 / norm;
    y = {inverse * sum(a.re, b.re, a.im, b.im), inverse * sum(a.im, b.re, -a.re, b.im)};
    return rare;
  }
  void rare(PuxComplex16 a, PuxComplex16 b, PuxComplex16& y) const { y = scalar_quotient(a, b); }
};

}  // namespace

PUX_BINARY(cDiv, L9HAynn, Div<PuxComplex8>)
PUX_BINARY_FORMS(cDiv, L9EPnnn, CDivEP, CDivIEP)
PUX_RECORD(c, Div, L9HAynn, L9HAynn, L9EPnnn, 5.867, 5.867, 1.804)

PUX_BINARY(zDiv, L9LAynn, Div<PuxComplex16>)
PUX_BINARY(zDiv, L9HAynn, Div<PuxComplex16>)
PUX_BINARY(zDiv, L9EPnnn, ZDivEP)
PUX_RECORD(z, Div, L9LAynn, L9HAynn, L9EPnnn, 14.307, 14.308, 7.09)
