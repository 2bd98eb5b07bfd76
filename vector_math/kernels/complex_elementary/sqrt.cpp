// The square root of complex numbers. Its larger part is t = sqrt((|x| + |z|)/2), in which nothing cancels, and the
// other is |y|/(2t).
#include "vector_math/kernels/complex_elementary/per_element.h"

namespace {

template <class T> struct RootParts { T larger, smaller; };

// For x, y >= 0, of which y is finite.
RootParts<long double> root_parts(long double x, long double y) {
  if (std::isinf(x)) return {x, 0};
  if (x == 0) {
    const long double t = qor_pux_kernel_sqrtl_scalar(0.5L * y);
    return {t, t};
  }
  const long double modulus = qor_pux_kernel_sqrtl_scalar(x * x + y * y);
  const long double t = qor_pux_kernel_sqrtl_scalar(y == 0 ? x : 0.5L * modulus + 0.5L * x);
  return {t, 0.5L * y / t};
}

}  // namespace

PuxComplex16 qor_pux_kernel_csqrt_scalar(PuxComplex16 z) {
  const auto [x, y] = extended(z);
  if (std::isinf(y)) return rounded(infinity, y);
  if (std::isnan(x)) return rounded(x, x);
  if (std::isnan(y)) return rounded(x == infinity ? infinity : y, x == -infinity ? infinity : y);
  const auto [larger, smaller] = root_parts(std::fabs(x), std::fabs(y));
  return x < 0 ? rounded(smaller, std::copysign(larger, y)) : rounded(larger, std::copysign(smaller, y));
}

namespace {

// The larger part is the real one unless x is negative. The imaginary part has y's sign.
template <class V> Complex<V> arranged(Complex<V> z, V larger, V smaller) {
  MaskOf<V> negative = MaskOf<V>(z.re) < 0;
  return {negative ? smaller : larger, with_sign(negative ? larger : smaller, z.im)};
}

template <class T> struct Sqrt : Unary<T> {
  using Environment = MixedEnvironment;
  void rare(T z, T& y) const { y = narrowed_to<T>(qor_pux_kernel_csqrt_scalar(widened(as_read(z)))); }
};

// In double precision the squares of floats are exact and need no scaling. Largest error found: 0.5 ulp.
struct CSqrtHA : Sqrt<PuxComplex8> {
  I8 lanes(Complex<F8> z, Complex<F8>& y) const {
    I8 rare = beyond(z.im, std::numeric_limits<float>::max()), zero = (z.re == 0) & (z.im == 0);
    F8 a = abs(z.re), b = rare | zero ? all(1.0f) : abs(z.im);
    RootParts<D4> low = parts(lower(a), lower(b)), high = parts(upper(a), upper(b));
    F8 larger = narrowed(low.larger, high.larger), smaller = narrowed(low.smaller, high.smaller);
    y = arranged(z, only(~zero, larger), only(~zero, smaller));
    return rare;
  }

 private:
  static RootParts<D4> parts(D4 x, D4 y) {
    D4 t = sqrt((x + sqrt(fma(y, y, x * x))) * 0.5);
    return {t, (y * 0.5) / t};
  }
};

// In pairs, and rounded like the scalar routine's results. Largest error found: 0.502 ulp.
struct ZSqrtHA : Sqrt<PuxComplex16> {
  static constexpr SizeRange sizes = {0x1p-230, 0x1p+125};  // the last terms are like y^3/x^2.5

  L4 lanes(Complex<D4> z, Complex<D4>& y) const {
    // The branch in harmless() would keep the compiler from interleaving a block's long chains.
    L4 rare = extreme(z, sizes), zero = (z.re == 0) & (z.im == 0);
    D4 a = rare | zero ? all(1.0) : abs(z.re), b = only(~rare, abs(z.im));

    Pair<D4> modulus = root(two_product(a, a) + two_product(b, b)), t = root((modulus + exactly(a)) * 0.5);
    D4 larger, smaller;
    rare |= round_checked(t, larger) | round_checked(exactly(b * 0.5) / t, smaller);
    y = arranged(z, only(~zero, larger), smaller);
    return rare;
  }
  // The root of 4^k z is 2^k times that of z.
  static constexpr bool has_slow_lanes = true;
  L4 slow_lanes(Complex<D4> z, Complex<D4>& y) const {
    if (!bits(extreme(z, sizes))) return ~L4{};  // a rounding in doubt
    auto [value, k, rare] = near_one(z);
    rare |= lanes(value, y);
    y = y * power_of_two(k);
    return rare | extreme(y, normal_sizes);
  }
};

// A power of four brings the argument near 1, so that its squares are normal numbers. A part that is smaller than the
// other by 4^gap doesn't count in |z|.
template <class T, int gap, class SqrtHA> struct SqrtLA : Sqrt<T> {
  using Part = decltype(T::re);
  using V = Register<Part>;
  using M = Mask<Part>;

  M lanes(Complex<V> z, Complex<V>& y) const {
    M rare = (outside(z.re, least, most) | outside(z.im, least, most)) < 0;
    auto [a, b] = harmless<V>({abs(z.re), abs(z.im)}, rare);

    // |x| + i|y| = 4^k (re + i im)
    M k_of_a = half_exponent(a), k_of_b = half_exponent(b), excess = k_of_a - k_of_b;
    M k = excess > -gap ? k_of_a : k_of_b;
    V scale = power_of_two(-2 * k);
    V re = only(excess > -gap, a) * scale, im = only(excess < gap, b) * scale;

    // With w = (re + |re + i im|)/2, t is 2^k w/sqrt w.
    V w = (re + sqrt(fma(im, im, re * re))) * Part(0.5), inverse_root = Part(1) / sqrt(w);
    y = arranged(z, w * inverse_root * power_of_two(k), b * (Part(0.5) * inverse_root * power_of_two(-k)));
    return rare;
  }
  // On the axes every accuracy is high.
  static constexpr bool has_slow_lanes = true;
  M slow_lanes(Complex<V> z, Complex<V>& y) const { return SqrtHA().lanes(z, y) | extreme(z, {least, most}); }

 private:
  static constexpr Part least = std::numeric_limits<Part>::min(), most = std::numeric_limits<Part>::max();
};
using CSqrtLA = SqrtLA<PuxComplex8, 18, CSqrtHA>;   // largest error found: 3.2 ulp
using ZSqrtLA = SqrtLA<PuxComplex16, 32, ZSqrtHA>;  // largest error found: 3.3 ulp

// Only the strided kernel follows the mode's flushing. The dense one gives subnormal parts to the routine as they are.
struct DenseZSqrtHA : ZSqrtHA {
  void rare(PuxComplex16 z, PuxComplex16& y) const { y = qor_pux_kernel_csqrt_scalar(z); }
};

}  // namespace

PUX_UNARY(cSqrt, L9LAynn, CSqrtLA)
PUX_UNARY(cSqrt, L9HAynn, CSqrtHA)
PUX_RECORD(c, Sqrt, L9LAynn, L9HAynn, L9LAynn, 4.0, 7.0, 4.0)

PUX_UNARY(zSqrt, L9LAynn, ZSqrtLA)
PUX_UNARY_FORMS(zSqrt, EXHAynn, Extended<DenseZSqrtHA>, ZSqrtHA)
PUX_RECORD(z, Sqrt, L9LAynn, EXHAynn, L9LAynn, 15.523, 238.274, 15.523)
