// The inverse hyperbolic tangent of complex numbers, and the arc tangent, which is the same turned by 90 degrees.
#include "vector_math/kernels/complex_elementary/logarithm_pairs.h"

// ln(|1 + z|^2/|1 - z|^2)/4 + i (arg(1 + z) - arg(1 - z))/2
PuxComplex16 qor_pux_kernel_catanh_scalar(PuxComplex16 z) {
  constexpr double little = 0.03, half_pi = 0x1.921fb54442d18p+0;
  const long double x = z.re, y = z.im;
  if (std::isinf(x) || std::isinf(y))
    return rounded(std::isnan(x) ? 0 : std::copysign(0, x), std::isnan(y) ? y : std::copysign(half_pi, y));
  if (x == 0) return rounded(x, qor_pux_kernel_atanl_scalar(y));
  if (y == 0 && std::fabs(x) <= 1) return rounded(qor_pux_kernel_atanhl_scalar(x), y);

  const long double cosine = (1 - x * x) - y * y;
  const long double angle = std::fabs(cosine) < little
                                ? qor_pux_kernel_atan2l_scalar(y, x + 1) - qor_pux_kernel_atan2l_scalar(-y, 1 - x)
                                : qor_pux_kernel_atan2l_scalar(y + y, cosine);

  const long double from_minus_one = (x + 1) * (x + 1) + y * y, from_one = (x - 1) * (x - 1) + y * y;
  const long double size = std::fabs(from_minus_one - from_one) <= little * from_one
                               ? qor_pux_kernel_atanhl_scalar((x + x) / ((x * x + y * y) + 1)) * 0.5L
                               : qor_pux_kernel_logl_scalar(from_minus_one / from_one) * 0.25L;
  return rounded(size, angle * 0.5L);
}

PuxComplex16 qor_pux_kernel_catan_scalar(PuxComplex16 z) { return turned<qor_pux_kernel_catanh_scalar>(z); }

namespace {

Complex<Pair<D4>> atanh_in_pairs(Complex<D4> z) {
  D4 a = abs(z.re), b = abs(z.im);
  Pair<D4> x = {in_range(a, b), D4{}}, one = {all(1.0), D4{}}, less = one - x, square = two_product(b, b);
  Pair<D4> size = ln_of_one_plus(x * 4 / (less * less + square)) * 0.25;
  return {times_sign(size, z.re), times_sign(angle(Pair<D4>{b, D4{}}, (less * (one + x) - square) * 0.5) * 0.5, z.im)};
}

}  // namespace

PUX_FROM_PAIRS(Atanh, qor_pux_kernel_catanh_scalar, atanh_in_pairs, 600.0)
PUX_FROM_PAIRS(Atan, qor_pux_kernel_catan_scalar, turned<atanh_in_pairs>, 600.0)
