// The inverse hyperbolic tangent of complex numbers, and the arc tangent, which is the same turned by 90 degrees.
#include "vector_math/kernels/complex_elementary/logarithm_pairs.h"

// ln(|1 + z|^2/|1 - z|^2)/4 + i (arg(1 + z) - arg(1 - z))/2
PuxComplex16 qor_pux_kernel_catanh_scalar(PuxComplex16 z) {
  constexpr double little = 0.03;
  const auto [x, y] = extended(z);
  if (std::isinf(x) || std::isinf(y)) {
    const long double angle = qor_pux_kernel_atanl_scalar(std::isnan(y) ? y : std::copysign(infinity, y));
    return rounded(std::isnan(x) ? 0 : std::copysign(0, x), angle);
  }
  if (x == 0) return rounded(x, qor_pux_kernel_atanl_scalar(y));
  if (std::isnan(x) || std::isnan(y)) return both_nans(x, y);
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

PuxComplex16 qor_pux_kernel_catan_scalar(PuxComplex16 z) { return rotated<qor_pux_kernel_catanh_scalar>(z); }

namespace {

Unrounded atanh_in_pairs(Complex<D4> z) {
  L4 rare = extreme(z) | ((abs(z.re) == 1) & (z.im == 0));
  auto [a, b] = harmless<D4>({abs(z.re), abs(z.im)}, rare);
  Pair<D4> x = exactly(a), one = exactly(1.0), less = one - x, square = two_product(b, b);
  Pair<D4> size = ln_of_one_plus(x * 4 / (less * less + square)) * 0.25;
  return {times_sign(size, z.re), times_sign(angle(exactly(b), (less * (one + x) - square) * 0.5) * 0.5, z.im), rare};
}

}  // namespace

PUX_PER_ELEMENT(Atanh, Silent, qor_pux_kernel_catanh_scalar, atanh_in_pairs, 600.0)
PUX_PER_ELEMENT(Atan, Silent, qor_pux_kernel_catan_scalar, rotated<atanh_in_pairs>, 600.0)
