// a/b = a conj(b)/|b|^2 of complex elements.
#include "vector_math/estimates.h"
#include "vector_math/kernels/complex_arithmetic/complex_arithmetic.h"
#include "vector_math/scalar.h"

namespace {

// Any element. As in Annex G of the C standard, an infinite operand counts with its direction.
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

// Above this size, a product of four parts is a normal number.
constexpr double least_factor = 0x1p-240;

// The lanes where a step could leave the range of numbers.
inline L4 far_from_one(Complex<D4> a, Complex<D4> b) {
  // The upper halves of patterns serve as logarithms, here of the larger part. So only the upper half of each
  // lane's mask means something, until the last line makes a whole one from its sign bit.
  auto log = [](double x) { return I8(all(x)); };
  auto log_of_size = [](Complex<D4> z) {
    I8 re = I8(abs(z.re)), im = I8(abs(z.im));
    return re > im ? re : im;
  };
  I8 b_from_one = I8(_mm256_abs_epi32(__m256i(log_of_size(b) - log(1))));  // |log |b||
  I8 b_extreme = b_from_one > log(1 / least_factor) - log(1);
  I8 a_huge = log_of_size(a) > I8(U8(log(0x1p+1021)) - U8(b_from_one));  // a b or a/b could overflow
  return tiny(a, b, least_factor) | (L4(b_extreme | a_huge) < 0);
}

// Returns those lanes, and makes their quotient 0/1, which raises no flag.
inline L4 set_aside(Complex<D4>& a, Complex<D4>& b) {
  L4 rare = far_from_one(a, b);
  if (bits(rare)) [[unlikely]] {
    a = select(rare, Complex<D4>{}, a);
    b = select(rare, Complex<D4>{all(1.0), D4{}}, b);
  }
  return rare;
}

// The accurate quotients. Both return the lanes that they can't do. Largest error found: 0.5 ulp.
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

  // |b|^2 = norm + norm_rest
  Pair<D4> p = two_product(b.re, b.re), q = two_product(b.im, b.im);
  auto [norm, lost] = two_sum(p.head, q.head);
  D4 norm_rest = (p.rest + q.rest) + lost;

  // 1/|b|^2 = inverse + inverse_rest, by a step of Newton's method.
  D4 inverse = 1.0 / norm, inverse_rest = inverse * fma(-inverse, norm_rest, fma(-norm, inverse, all(1.0)));

  auto over_norm = [&](Dot x) {
    D4 part = fma(inverse, x.head, fma(inverse, x.rest, x.head * inverse_rest));
    return part == 0 ? x.plain : part;
  };
  y = {over_norm(dot(a.re, b.re, a.im, b.im)), over_norm(dot(a.im, b.re, -a.re, b.im))};
  return rare;
}

// The same for doubles of any size.
inline L4 scaled(Complex<D4> a, Complex<D4> b, Complex<D4>& y) {
  L4 by_zero = (b.re == 0) & (b.im == 0);
  if (!bits(far_from_one(a, b) & ~by_zero)) return ~L4{};
  NearOne p = near_one(a), q = near_one(b);
  L4 rare = p.rare | q.rare | accurate(p.value, q.value, y);
  return rare | scale_by_four(y, p.k - q.k);
}

template <class T> struct Div : Binary<T> {
  using C = Register<T>;
  using M = Mask<T>;
  static constexpr const char* name = sizeof(T) == 8 ? "vcDiv" : "vzDiv";

  M lanes(C a, C b, C& y) const { return accurate(a, b, y); }
  static constexpr bool has_slow_lanes = sizeof(T) == 16;
  M slow_lanes(C a, C b, C& y) const requires has_slow_lanes { return scaled(a, b, y); }
  int rare(T a, T b, T& y) const {
    y = scalar_quotient(a, b);
    bool overflow = has_infinity(y) && is_finite(a) && is_finite(b) && !is_zero(b);
    return overflow ? PUX_STATUS_OVERFLOW : PUX_STATUS_OK;
  }
};

// In single precision, with the processor's estimate of 1/|b|^2. Largest error found: 3.2e-4 of the quotient's modulus.
struct CDivEP : Div<PuxComplex8> {
  I8 lanes(C a, C b, C& y) const {
    F8 re = a.im * b.im + a.re * b.re, im = a.im * b.re - a.re * b.im, norm = b.re * b.re + b.im * b.im;
    F8 inverse = estimated_inverse(norm);
    y = {re * inverse, im * inverse};

    // From `least` on a sum loses nothing to a product that underflows. The estimate needs a normal inverse.
    constexpr float least = 0x1p-100f, largest_norm = 0x1p+125f, largest_numerator = 0x1p+127f;
    return (outside(norm, least, largest_norm) | outside(max(abs(re), abs(im)), least, largest_numerator)) < 0;
  }
  static constexpr bool has_slow_lanes = true;
  I8 slow_lanes(C a, C b, C& y) const { return accurate(a, b, y); }
  void rare(PuxComplex8 a, PuxComplex8 b, PuxComplex8& y) const { y = scalar_quotient(a, b); }
};

// The strided kernel forms its numerators in double precision, where no product is rounded.
struct StridedCDivEP : CDivEP {
  I8 lanes(C a, C b, C& y) const {
    y = in_doubles(a, b, [](auto a, auto b) -> Complex<D4> {
      auto [re, im] = product(a, conjugate(b)).value;
      D4 inverse = _mm256_cvtps_pd(_mm_rcp_ps(_mm256_cvtpd_ps(fma(b.re, b.re, b.im * b.im))));
      return {re * inverse, im * inverse};
    });
    // The estimate is infinite for a tiny |b|^2, and may be 0 from just below 2^126 on.
    constexpr float largest_part = 0x1.6p+62f;
    return not_finite(y) | beyond(max(abs(b.re), abs(b.im)), largest_part);
  }
};

// The numerators take back what their products lose. Largest relative error found: 6.1e-16.
struct ZDivEP : Div<PuxComplex16> {
  L4 lanes(C a, C b, C& y) const {
    // a b + c d
    auto sum = [](D4 a, D4 b, D4 c, D4 d) {
      Pair<D4> p = two_product(a, b), q = two_product(c, d);
      return (p.head + q.head) + (p.rest + q.rest);
    };
    L4 rare = set_aside(a, b);
    D4 norm = fma(b.re, b.re, b.im * b.im), inverse = 1.0 / norm;
    y = {inverse * sum(a.re, b.re, a.im, b.im), inverse * sum(a.im, b.re, -a.re, b.im)};
    return rare;
  }
  // Up to overflow itself a huge a takes the same steps, scaled down. The other lanes become accurate.
  static constexpr bool has_slow_lanes = true;
  L4 slow_lanes(C a, C b, C& y) const {
    constexpr double scale = 16;
    L4 rare = tiny(a, b, least_factor);
    rare |= lanes({only(~rare, a.re) / scale, only(~rare, a.im) / scale}, b, y);
    y = {y.re * scale, y.im * scale};
    rare |= not_finite(y);

    C accurate = {};
    L4 still_rare = scaled(a, b, accurate);
    y = select(rare, accurate, y);
    return rare & still_rare;
  }
  void rare(PuxComplex16 a, PuxComplex16 b, PuxComplex16& y) const { y = scalar_quotient(a, b); }
};

}  // namespace

PUX_BINARY(cDiv, L9HAynn, Div<PuxComplex8>)
PUX_BINARY_FORMS(cDiv, L9EPnnn, CDivEP, StridedCDivEP)
PUX_RECORD(c, Div, L9HAynn, L9HAynn, L9EPnnn, 5.867, 5.867, 1.804)

PUX_BINARY(zDiv, L9LAynn, Div<PuxComplex16>)
PUX_BINARY(zDiv, L9HAynn, Div<PuxComplex16>)
PUX_BINARY(zDiv, L9EPnnn, ZDivEP)
PUX_RECORD(z, Div, L9LAynn, L9HAynn, L9EPnnn, 14.307, 14.308, 7.09)
