// The hyperbolic functions of complex numbers, and the trigonometric ones, which are the same of iz.
#include "vector_math/kernels/complex_elementary/exponential_pairs.h"

namespace {

// The cosine and sine clear the sign of a NaN that they would negate.
double minus(double x) { return std::isnan(x) ? std::fabs(x) : -x; }

}  // namespace

PuxComplex16 qor_pux_kernel_ccosh_scalar(PuxComplex16 z) {
  const long double x = z.re, y = z.im;
  if (x == 0) {
    const long double factor = std::isfinite(y) ? qor_pux_kernel_sinl_scalar(y)
                               : std::isinf(y)  ? std::copysign(1, y)
                                                : -1;
    return rounded(qor_pux_kernel_cosl_scalar(y), x * factor);
  }
  if (y == 0) return rounded(qor_pux_kernel_coshl_scalar(x), std::isnan(x) ? y : y * std::copysign(1, x));
  if (std::isinf(x) && !std::isfinite(y)) return rounded(infinity, not_a_number);
  const auto [sinh, cosh] = sinh_cosh(x);
  const auto [sin, cos] = sin_cos(y);
  return rounded(cosh * cos, sinh * sin);
}

PuxComplex16 qor_pux_kernel_csinh_scalar(PuxComplex16 z) {
  const long double x = z.re, y = z.im;
  if (y == 0) return rounded(qor_pux_kernel_sinhl_scalar(x), y);
  if (!std::isfinite(y) && (x == 0 || std::isinf(x))) return rounded(x, not_a_number);
  if (x == 0) return rounded(x * qor_pux_kernel_cosl_scalar(y), qor_pux_kernel_sinl_scalar(y));
  const auto [sinh, cosh] = sinh_cosh(x);
  const auto [sin, cos] = sin_cos(y);
  return rounded(sinh * cos, cosh * sin);
}

PuxComplex16 qor_pux_kernel_ctanh_scalar(PuxComplex16 z) {
  const long double x = z.re, y = z.im;
  if (std::isnan(x)) return rounded(x, y == 0 ? y : x);
  if (std::isinf(x) && !std::isfinite(y)) return rounded(std::copysign(1, x), std::isinf(y) ? std::copysign(0, y) : 0);
  if (x == 0 || !std::isfinite(y)) {
    const long double tangent = qor_pux_kernel_tanl_scalar(y);
    return rounded(std::isfinite(y) ? x : tangent, tangent);
  }
  const auto [sinh, cosh] = sinh_cosh(std::clamp(x, -1000.0L, 1000.0L));  // no result changes beyond
  const auto [sin, cos] = sin_cos(y);
  const long double divisor = cos * cos + sinh * sinh;
  return rounded(sinh * cosh / divisor, cos * sin / divisor);
}

PuxComplex16 qor_pux_kernel_ccos_scalar(PuxComplex16 z) { return qor_pux_kernel_ccosh_scalar({minus(z.im), z.re}); }
PuxComplex16 qor_pux_kernel_csin_scalar(PuxComplex16 z) {
  auto [re, im] = qor_pux_kernel_csinh_scalar({minus(z.im), z.re});
  return {im, minus(re)};
}
PuxComplex16 qor_pux_kernel_ctan_scalar(PuxComplex16 z) { return turned<qor_pux_kernel_ctanh_scalar>(z); }

namespace {

Complex<Pair<D4>> cosh_in_pairs(Complex<D4> z) {
  auto [sinh, cosh] = sinh_cosh(z.re);
  auto [sin, cos] = sin_cos(z.im);
  return {cosh * cos, sinh * sin};
}
Complex<Pair<D4>> sinh_in_pairs(Complex<D4> z) {
  auto [sinh, cosh] = sinh_cosh(z.re);
  auto [sin, cos] = sin_cos(z.im);
  return {sinh * cos, cosh * sin};
}
Complex<Pair<D4>> tanh_in_pairs(Complex<D4> z) {
  auto [sinh, cosh] = sinh_cosh(z.re);
  auto [sin, cos] = sin_cos(z.im);
  Pair<D4> divisor = sinh * sinh + cos * cos;
  return {sinh * cosh / divisor, cos * sin / divisor};
}
Complex<Pair<D4>> cos_in_pairs(Complex<D4> z) { return cosh_in_pairs({-z.im, z.re}); }

}  // namespace

PUX_FROM_PAIRS(Cosh, qor_pux_kernel_ccosh_scalar, cosh_in_pairs, 500.0)
PUX_FROM_PAIRS(Sinh, qor_pux_kernel_csinh_scalar, sinh_in_pairs, 500.0)
PUX_FROM_PAIRS(Tanh, qor_pux_kernel_ctanh_scalar, tanh_in_pairs, 500.0)
PUX_FROM_PAIRS(Cos, qor_pux_kernel_ccos_scalar, cos_in_pairs, 500.0)
PUX_FROM_PAIRS(Sin, qor_pux_kernel_csin_scalar, turned<sinh_in_pairs>, 500.0)
PUX_FROM_PAIRS(Tan, qor_pux_kernel_ctan_scalar, turned<tanh_in_pairs>, 500.0)
