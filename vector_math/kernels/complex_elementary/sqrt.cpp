// The square root of complex numbers.
#include "vector_math/kernels/complex_elementary/pairs.h"

namespace {

// The sizes of a root's parts, the larger one first. This is the root of (|z| + |x|)/2, in which nothing cancels; the
// product of both is y/2.
struct RootSizes {
  long double large, small;
};
RootSizes sizes_of_root(long double x, long double y) {
  if (std::isinf(x)) return {x, 0};
  if (x == 0) {
    const long double part = qor_pux_kernel_sqrtl_scalar(0.5L * y);
    return {part, part};
  }
  const long double size = qor_pux_kernel_sqrtl_scalar(x * x + y * y);
  const long double large = qor_pux_kernel_sqrtl_scalar(y == 0 ? x : 0.5L * size + 0.5L * x);
  return {large, 0.5L * y / large};
}

}  // namespace

PuxComplex16 qor_pux_kernel_csqrt_scalar(PuxComplex16 z) {
  const auto [x, y] = extended(z);
  if (std::isinf(y)) return rounded(infinity, y);
  if (std::isnan(x)) return rounded(x, x);
  if (std::isnan(y)) return rounded(x == infinity ? infinity : y, x == -infinity ? infinity : y);
  const auto [large, small] = sizes_of_root(std::fabs(x), std::fabs(y));
  return x < 0 ? rounded(small, std::copysign(large, y)) : rounded(large, std::copysign(small, y));
}

namespace {

// The larger part is the real one unless x is negative. The imaginary part has y's sign.
template <class V> Complex<V> arranged(Complex<V> z, V large, V small) {
  using M = decltype(large == small);
  M negative = M(z.re) < 0;
  return {negative ? small : large, with_sign(negative ? large : small, z.im)};
}

template <class T> struct Sqrt : Unary<T> {
  using Environment = MixedEnvironment;
  void rare(T z, T& y) const { y = narrowed_to<T>(qor_pux_kernel_csqrt_scalar(widened(as_read(z)))); }
};

// Largest error found: 0.5 ulp. In double precision the squares of floats are exact and need no scaling.
struct CSqrtHA : Sqrt<PuxComplex8> {
  I8 lanes(Complex<F8> z, Complex<F8>& y) const {
    I8 rare = beyond(z.im, std::numeric_limits<float>::max()) | ((z.re == 0) & (z.im == 0));
    F8 a = abs(z.re), b = rare ? all(1.0f) : abs(z.im);
    auto [low_large, low_small] = sizes(lower(a), lower(b));
    auto [high_large, high_small] = sizes(upper(a), upper(b));
    y = arranged(z, narrowed(low_large, high_large), narrowed(low_small, high_small));
    return rare;
  }

 private:
  static Pair<D4> sizes(D4 x, D4 y) {
    D4 large = sqrt((x + sqrt(fma(y, y, x * x))) * 0.5);
    return {large, (y * 0.5) / large};
  }
};

// Largest error found: 2.1 ulp. A power of four brings the larger part near 1, so that its square
// stays a normal number. Beside it a part that is smaller by 2^(2 gap) doesn't count.
template <class T, int gap> struct SqrtLA : Sqrt<T> {
  using Part = decltype(T::re);
  using V = Register<Part>;
  using M = Mask<Part>;
  using U = std::conditional_t<sizeof(Part) == 4, U8, U4>;
  static constexpr Part least = std::numeric_limits<Part>::min(), most = std::numeric_limits<Part>::max();
  static constexpr int fraction = std::numeric_limits<Part>::digits - 1,
                       bias = std::numeric_limits<Part>::max_exponent - 1;

  // Half the exponent, rounded down.
  static M half_exponent(V x) { return M((U(x) + U(all(least))) >> (fraction + 1)) - (bias + 1) / 2; }
  static V power_of_two(M n) { return V((n + bias) << fraction); }

  M lanes(Complex<V> z, Complex<V>& y) const {
    M rare = (outside(z.re, least, most) | outside(z.im, least, most)) < 0;
    auto [a, b] = harmless<V>({abs(z.re), abs(z.im)}, rare);
    M of_re = half_exponent(a), of_im = half_exponent(b), larger = of_re - of_im;
    M k = larger > -gap ? of_re : of_im;
    V scale = power_of_two(-2 * k);
    V re = only(larger > -gap, a) * scale, im = only(larger < gap, b) * scale;
    V square = (re + sqrt(fma(im, im, re * re))) * Part(0.5), inverse = Part(1) / sqrt(square);
    y = arranged(z, square * inverse * power_of_two(k), b * (Part(0.5) * inverse * power_of_two(-k)));
    return rare;
  }
};
using CSqrtLA = SqrtLA<PuxComplex8, 18>;
using ZSqrtLA = SqrtLA<PuxComplex16, 32>;

// Rounded like the scalar routine's results.
struct ZSqrtHA : Sqrt<PuxComplex16> {
  L4 lanes(Complex<D4> z, Complex<D4>& y) const {
    L4 rare = extreme(z) | ((z.re == 0) & (z.im == 0));
    D4 a = rare ? all(1.0) : abs(z.re), b = only(~rare, abs(z.im));  // a branch would keep the registers' chains apart
    Pair<D4> modulus = root(two_product(a, a) + two_product(b, b));
    Pair<D4> large = root((modulus + exactly(a)) * 0.5), small = exactly(b * 0.5) / large;
    rare = round_checked({large, small, rare}, y);
    y = arranged(z, y.re, y.im);
    return rare;
  }
};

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
