// The inverse hyperbolic tangent of complex numbers, and the arc tangent, which is the same rotated by 90 degrees:
//   atanh z = ln(|1 + z|^2/|1 - z|^2)/4 + i atan2(2y, 1 - x^2 - y^2)/2.
// Largest errors found: 0.5 ulp for floats, 0.531 for doubles.
#include "vector_math/kernels/complex_elementary/logarithm_pairs.h"
#include "vector_math/kernels/complex_elementary/per_element.h"

namespace {

// A difference below this share of its terms has lost five bits. Another formula is taken then.
constexpr double cancellation = 0.03;

// Where the quotient is near 1, ln(|1 + z|^2/|1 - z|^2) = 2 atanh(2x/(1 + |z|^2)).
long double real_part(long double x, long double y) {
  const long double numerator = (x + 1) * (x + 1) + y * y, denominator = (x - 1) * (x - 1) + y * y;
  if (std::fabs(numerator - denominator) <= cancellation * denominator)
    return qor_pux_kernel_atanhl_scalar((x + x) / ((x * x + y * y) + 1)) * 0.5L;
  return qor_pux_kernel_logl_scalar(numerator / denominator) * 0.25L;
}

// Near the unit circle the angle is arg(1 + z) - arg(1 - z).
long double imaginary_part(long double x, long double y) {
  const long double abscissa = (1 - x * x) - y * y;
  if (std::fabs(abscissa) < cancellation)
    return (qor_pux_kernel_atan2l_scalar(y, x + 1) - qor_pux_kernel_atan2l_scalar(-y, 1 - x)) * 0.5L;
  return qor_pux_kernel_atan2l_scalar(y + y, abscissa) * 0.5L;
}

Unrounded atanh_in_pairs(Complex<D4> z) {
  constexpr SizeRange sizes = {0x1p-200, 0x1p+100};                // the logarithm's last terms are like x^2/y^6
  L4 rare = extreme(z, sizes) | ((abs(z.re) == 1) & (z.im == 0));  // the poles
  auto [a, b] = harmless<D4>({abs(z.re), abs(z.im)}, rare);
  Pair<D4> x = exactly(a), one = exactly(1.0), one_minus_x = one - x, y_squared = two_product(b, b);
  // |1 + z|^2/|1 - z|^2 = 1 + 4x/((1 - x)^2 + y^2)
  Pair<D4> log = log1p(x * 4 / (one_minus_x * one_minus_x + y_squared));
  // 1 - x^2 - y^2 = (1 - x)(1 + x) - y^2. Far on the left, where the angle is pi, a nearer point keeps y/x normal.
  Pair<D4> abscissa = (one_minus_x * (one + x) - y_squared) * 0.5;
  D4 far = fma(b, all(-0x1p+64), all(-1.0));
  Pair<D4> angle = atan2(exactly(b), select(abscissa.head < far, exactly(far), abscissa));
  return {times_sign(log * 0.25, z.re), times_sign(angle * 0.5, z.im), rare};
}

}  // namespace

PuxComplex16 qor_pux_kernel_catanh_scalar(PuxComplex16 z) {
  const auto [x, y] = extended(z);
  if (std::isinf(x) || std::isinf(y)) {
    const long double angle = qor_pux_kernel_atanl_scalar(std::isnan(y) ? y : std::copysign(infinity, y));
    return rounded(std::isnan(x) ? 0 : std::copysign(0, x), angle);
  }
  if (x == 0) return rounded(x, qor_pux_kernel_atanl_scalar(y));
  if (std::isnan(x) || std::isnan(y)) return both_nans(x, y);
  if (y == 0 && std::fabs(x) <= 1) return rounded(qor_pux_kernel_atanhl_scalar(x), y);
  return rounded(real_part(x, y), imaginary_part(x, y));
}

PuxComplex16 qor_pux_kernel_catan_scalar(PuxComplex16 z) { return rotated<qor_pux_kernel_catanh_scalar>(z); }

PUX_PER_ELEMENT(Atanh, 600.0, Silent, qor_pux_kernel_catanh_scalar, atanh_in_pairs, of_tiny)
PUX_PER_ELEMENT(Atan, 600.0, Silent, qor_pux_kernel_catan_scalar, rotated<atanh_in_pairs>, of_tiny)
