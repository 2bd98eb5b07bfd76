// The square root of complex numbers.
#include "vector_math/kernels/complex_elementary/pairs.h"

namespace {

// The sizes of a root's parts, the larger one first. This is the root of (|z| + |x|)/2, in which nothing cancels; the
// product of both is y/2.
struct Sizes {
  long double large, small;
};
Sizes sizes_of_root(long double x, long double y) {
  if (std::isinf(x)) return {x, std::isnan(y) ? y : 0};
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
  const long double x = z.re, y = z.im;
  if (std::isinf(y)) return rounded(infinity, y);
  const auto [large, small] = sizes_of_root(std::fabs(x), std::fabs(y));
  return x < 0 ? rounded(small, with_sign(large, y)) : rounded(large, with_sign(small, y));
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
  void rare(T z, T& y) const {
    take(qor_pux_kernel_csqrt_scalar({z.re * 1.0, z.im * 1.0}), y);  // the products flush what the mode flushes
  }
};

// Largest error found: 0.5 ulp. In double precision the squares of floats are exact and need no scaling.
struct CSqrtHA : Sqrt<PuxComplex8> {
  I8 lanes(Complex<F8> z, Complex<F8>& y) const {
    auto [low_large, low_small] = sizes(lower(z.re), lower(z.im));
    auto [high_large, high_small] = sizes(upper(z.re), upper(z.im));
    y = arranged(z, narrowed(low_large, high_large), narrowed(low_small, high_small));
    return beyond(z.im, std::numeric_limits<float>::max()) | ((z.re == 0) & (z.im == 0));
  }

 private:
  static Pair<D4> sizes(D4 x, D4 y) {
    D4 large = sqrt((abs(x) + sqrt(fma(y, y, x * x))) * 0.5);
    return {large, (abs(y) * 0.5) / large};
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
  static M half_exponent(V x) { return M((U(abs(x)) + U(all(least))) >> (fraction + 1)) - (bias + 1) / 2; }
  static V power_of_two(M n) { return V((n + bias) << fraction); }

  M lanes(Complex<V> z, Complex<V>& y) const {
    M of_re = half_exponent(z.re), of_im = half_exponent(z.im), larger = of_re - of_im;
    M k = larger > -gap ? of_re : of_im;
    V scale = power_of_two(-2 * k);
    V re = larger > -gap ? abs(z.re) * scale : V{}, im = larger < gap ? abs(z.im) * scale : V{};
    V square = (re + sqrt(fma(im, im, re * re))) * Part(0.5), inverse = Part(1) / sqrt(square);
    y = arranged(z, square * inverse * power_of_two(k), abs(z.im) * (Part(0.5) * inverse * power_of_two(-k)));
    return (outside(z.re, least, most) | outside(z.im, least, most)) < 0;
  }
};
using CSqrtLA = SqrtLA<PuxComplex8, 18>;
using ZSqrtLA = SqrtLA<PuxComplex16, 32>;

// Rounded like the scalar routine's results.
struct ZSqrtHA : Sqrt<PuxComplex16> {
  L4 lanes(Complex<D4> z, Complex<D4>& y) const {
    D4 a = abs(z.re), b = abs(z.im), more = max(a, b), less = min(a, b);
    Pair<D4> size = root(two_product(more, more) + two_product(less, less)), x = {a, D4{}};
    Pair<D4> large = root((size + x) * 0.5), small = Pair<D4>{b * 0.5, D4{}} / large;
    D4 large_rounded, small_rounded;
    L4 rare = settle(large, large_rounded) | settle(small, small_rounded);
    y = arranged(z, large_rounded, small_rounded);
    return rare | (outside(more, 0x1p-400, 0x1p+500) < 0);
  }
};

}  // namespace

PUX_UNARY(cSqrt, L9LAynn, CSqrtLA)
PUX_UNARY(cSqrt, L9HAynn, CSqrtHA)
PUX_RECORD(c, Sqrt, L9LAynn, L9HAynn, L9LAynn, 4.0, 7.0, 4.0)

PUX_UNARY(zSqrt, L9LAynn, ZSqrtLA)
PUX_UNARY(zSqrt, EXHAynn, ZSqrtHA)
PUX_RECORD(z, Sqrt, L9LAynn, EXHAynn, L9LAynn, 15.523, 238.274, 15.523)
