// The hyperbolic functions of complex numbers, and the trigonometric ones, which are the same rotated by 90 degrees:
//   cos z = cosh iz,   sin z = -i sinh iz,   tan z = -i tanh iz.
// Largest errors found: 0.5 ulp for floats, 0.502 for doubles. At angles that are less than 2e-15 from a multiple of
// pi/2 doubles reach 0.74 ulp, and tanh 0.97: at 0x1.67e57cdd4dc54p+15.
#include "vector_math/kernels/complex_elementary/exponential_pairs.h"
#include "vector_math/kernels/complex_elementary/per_element.h"

namespace {

// -x for the cosine and the sine, which clear the sign of a NaN where they would negate it.
double minus(double x) { return std::isnan(x) ? std::fabs(x) : -x; }

}  // namespace

// cosh x cos y + i sinh x sin y
PuxComplex16 qor_pux_kernel_ccosh_scalar(PuxComplex16 z) {
  const auto [x, y] = extended(z);
  if (!std::isfinite(y)) {
    const long double nan = qor_pux_kernel_sinl_scalar(y);
    if (x == 0) return rounded(nan, std::isnan(y) || y < 0 ? -x : x);
    return rounded(std::isfinite(x) ? nan : qor_pux_kernel_coshl_scalar(x), nan);
  }
  if (y == 0) return rounded(qor_pux_kernel_coshl_scalar(saturated(x)), std::isnan(x) ? y : y * std::copysign(1, x));
  if (x == 0) return rounded(qor_pux_kernel_cosl_scalar(y), x * qor_pux_kernel_sinl_scalar(y));
  if (std::isnan(x)) return rounded(x, x);
  const auto [sinh, cosh] = sinh_cosh(x);
  const auto [sin, cos] = sin_cos(y);
  return rounded(cosh * cos, sinh * sin);
}

// sinh x cos y + i cosh x sin y
PuxComplex16 qor_pux_kernel_csinh_scalar(PuxComplex16 z) {
  const auto [x, y] = extended(z);
  if (!std::isfinite(y)) {
    const long double nan = qor_pux_kernel_sinl_scalar(y);
    return rounded(std::isfinite(x) && x != 0 ? nan : x, nan);
  }
  if (y == 0) return rounded(qor_pux_kernel_sinhl_scalar(x), y);
  if (x == 0) return rounded(x * qor_pux_kernel_cosl_scalar(y), qor_pux_kernel_sinl_scalar(y));
  if (std::isnan(x)) return rounded(x, x);
  const auto [sinh, cosh] = sinh_cosh(x);
  const auto [sin, cos] = sin_cos(y);
  return rounded(sinh * cos, cosh * sin);
}

// Kahan's form, in which nothing cancels: (sinh x cosh x + i sin y cos y)/(sinh^2 x + cos^2 y).
PuxComplex16 qor_pux_kernel_ctanh_scalar(PuxComplex16 z) {
  const auto [x, y] = extended(z);
  if (std::isnan(x)) return y == 0 ? rounded(x, y) : both_nans(x, y);
  if (std::isinf(x) && !std::isfinite(y)) return rounded(std::copysign(1, x), std::isinf(y) ? std::copysign(0, y) : 0);
  if (x == 0 || !std::isfinite(y)) {
    const long double tangent = qor_pux_kernel_tanl_scalar(y);
    return rounded(std::isfinite(y) ? x : tangent, tangent);
  }
  const auto [sin, cos] = sin_cos(y);
  if (std::isinf(x)) return rounded(std::copysign(1, x), std::copysign(0, cos * sin));
  const auto [sinh, cosh] = sinh_cosh(saturated(x));
  const long double divisor = cos * cos + sinh * sinh;
  return rounded(sinh * cosh / divisor, cos * sin / divisor);
}

PuxComplex16 qor_pux_kernel_ccos_scalar(PuxComplex16 z) { return qor_pux_kernel_ccosh_scalar({minus(z.im), z.re}); }
PuxComplex16 qor_pux_kernel_csin_scalar(PuxComplex16 z) {
  auto [re, im] = qor_pux_kernel_csinh_scalar({minus(z.im), z.re});
  return {im, minus(re)};
}
PuxComplex16 qor_pux_kernel_ctan_scalar(PuxComplex16 z) { return rotated<qor_pux_kernel_ctanh_scalar>(z); }

namespace {

// The four real functions of an argument's parts. Lanes beyond a range of sizes are rare.
struct Factors {
  Pair<D4> sinh, cosh, sin, cos;
  L4 rare;
};
template <Angle<D4> reduce(D4)> Factors factors(Complex<D4> z, SizeRange sizes) {
  L4 rare = extreme(z.re, sizes) | extreme_angles<reduce>(z.im, sizes.least);
  auto [x, y] = harmless(z, rare);
  auto [sinh, cosh] = sinh_cosh(x);
  auto [sin, cos] = sin_cos<reduce>(y);
  return {sinh, cosh, sin, cos, rare};
}
constexpr SizeRange for_products = {0x1p-250, 512};  // the second part of sinh x sin y has terms like x^3 y

template <Angle<D4> reduce(D4)> Unrounded cosh_in_pairs(Complex<D4> z) {
  auto [sinh, cosh, sin, cos, rare] = factors<reduce>(z, for_products);
  return {cosh * cos, sinh * sin, rare};
}
template <Angle<D4> reduce(D4)> Unrounded sinh_in_pairs(Complex<D4> z) {
  auto [sinh, cosh, sin, cos, rare] = factors<reduce>(z, for_products);
  return {sinh * cos, cosh * sin, rare};
}
template <Angle<D4> reduce(D4)> Unrounded tanh_in_pairs(Complex<D4> z) {
  // The imaginary part is some 2 sin 2y e^-2x.
  auto [sinh, cosh, sin, cos, rare] = factors<reduce>(z, {0x1p-170, 256});
  Pair<D4> divisor = sinh * sinh + cos * cos;
  return {sinh * cosh / divisor, cos * sin / divisor, rare};
}

// From |x| = 384 on tanh z is 1 or -1, and its imaginary part vanishes. Their signs are those at 100 or -100.
Unrounded tanh_of_extreme(Complex<D4> z) {
  L4 large = ~(not_between(abs(z.re), 384.0, normal_sizes.most) | beyond(z.im, normal_sizes.most));
  if (!bits(large)) return by_angle<tanh_in_pairs<reduce_large>, of_tiny>(z);
  z.re = large ? with_sign(all(100.0), z.re) : z.re;
  auto [re, im, rare] = by_angle<tanh_in_pairs<reduce_large>, tanh_in_pairs<reduce_small>>(z);
  large &= ~rare & (im.head != 0);
  if (!bits(large)) return {re, im, rare};
  const long double tiny = extended({0x1p-600, 0}).re;
  D4 vanished = all(double(tiny * tiny));  // raises the same flags as the scalar routine
  return {re, select(large, exactly(with_sign(vanished, im.head)), im), rare};
}

// For a tiny z, cosh z = 1 + ixy.
Unrounded cosh_of_tiny(Complex<D4> z) {
  L4 rare = extreme(z, {0x1p-450, 0x1p-60});  // the product's second part is a normal number
  auto [x, y] = harmless(z, rare);
  return {exactly(1.0), two_product(x, y), rare};
}

// cos z = cosh iz
template <Unrounded cosh(Complex<D4>)> Unrounded of_iz(Complex<D4> z) { return cosh({-z.im, z.re}); }

}  // namespace

PUX_PER_ELEMENT(Cosh, 500.0, Reporting, qor_pux_kernel_ccosh_scalar, cosh_in_pairs<reduce_small>,
                by_angle<cosh_in_pairs<reduce_large>, cosh_of_tiny>)
PUX_PER_ELEMENT(Sinh, 500.0, Reporting, qor_pux_kernel_csinh_scalar, sinh_in_pairs<reduce_small>,
                by_angle<sinh_in_pairs<reduce_large>, of_tiny>)
PUX_PER_ELEMENT(Tanh, 500.0, Silent, qor_pux_kernel_ctanh_scalar, tanh_in_pairs<reduce_small>, tanh_of_extreme)
PUX_PER_ELEMENT(Cos, 500.0, Reporting, qor_pux_kernel_ccos_scalar, of_iz<cosh_in_pairs<reduce_small>>,
                of_iz<by_angle<cosh_in_pairs<reduce_large>, cosh_of_tiny>>)
PUX_PER_ELEMENT(Sin, 500.0, Reporting, qor_pux_kernel_csin_scalar, rotated<sinh_in_pairs<reduce_small>>,
                rotated<by_angle<sinh_in_pairs<reduce_large>, of_tiny>>)
PUX_PER_ELEMENT(Tan, 500.0, Silent, qor_pux_kernel_ctan_scalar, rotated<tanh_in_pairs<reduce_small>>,
                rotated<tanh_of_extreme>)
