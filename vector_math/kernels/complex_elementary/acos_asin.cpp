// The arc cosine and arc sine of complex numbers, and the inverse hyperbolic functions, which are the same turned by 90
// degrees.
#include "vector_math/kernels/complex_elementary/logarithm_pairs.h"

namespace {

// The ellipse through x + iy with the foci 1 and -1, for x, y > 0. None of its sums cancels (Hull, Fairgrieve and Tang,
// 1997).
class Ellipse {
 public:
  Ellipse(long double x, long double y)
      : x_(x),
        y_(y),
        right_(qor_pux_kernel_sqrtl_scalar((x + 1) * (x + 1) + y * y)),
        left_(qor_pux_kernel_sqrtl_scalar((x - 1) * (x - 1) + y * y)),
        axis_((right_ + left_) * 0.5L) {}

  // Half the major axis. x is this times the cosine of an angle,
  long double axis() const { return axis_; }
  // and here is the root of axis^2 - x^2, the same times its sine.
  long double opposite() const {
    const long double sum = axis_ + x_, right = right_ + (x_ + 1), left = left_ - (x_ - 1);
    if (x_ <= 1) return qor_pux_kernel_sqrtl_scalar((0.5L * sum) * (y_ * y_ / right + left));
    return y_ * qor_pux_kernel_sqrtl_scalar(0.5L * (sum / right + sum / (left_ + (x_ - 1))));
  }
  // The inverse hyperbolic cosine of the axis.
  long double size() const {
    if (axis_ > 1.5L) return qor_pux_kernel_logl_scalar(axis_ + qor_pux_kernel_sqrtl_scalar(axis_ * axis_ - 1));
    const long double beyond_one = x_ < 1 ? y_ * y_ / (left_ - (x_ - 1)) : (x_ - 1) + left_;
    const long double rest = 0.5L * (y_ * y_ / (right_ + (x_ + 1)) + beyond_one);
    return qor_pux_kernel_log1pl_scalar(rest + qor_pux_kernel_sqrtl_scalar(rest * (axis_ + 1)));
  }

 private:
  long double x_, y_, right_, left_, axis_;
};

// A result's two parts without their signs.
struct Polar {
  long double angle, size;
};

// acos z = angle - i size and acosh z = size + i angle, for y >= 0.
Polar arc_cosine(long double x, long double y) {
  const long double a = std::fabs(x);
  if (std::isinf(x) || std::isinf(y)) return {qor_pux_kernel_atan2l_scalar(y, x), infinity};
  if (x == 0) return {std::numbers::pi_v<long double> / 2, qor_pux_kernel_asinhl_scalar(y)};
  if (y == 0 && a < 1) return {qor_pux_kernel_acosl_scalar(x), 0};
  if (y == 0 && a >= 1) return {x < 0 ? std::numbers::pi_v<long double> : 0, qor_pux_kernel_acoshl_scalar(a)};
  const Ellipse ellipse(a, y);
  const long double angle = a < 0.6417L * ellipse.axis() ? qor_pux_kernel_acosl_scalar(a / ellipse.axis())
                                                         : qor_pux_kernel_atan2l_scalar(ellipse.opposite(), a);
  return {x < 0 ? std::numbers::pi_v<long double> - angle : angle, ellipse.size()};
}

// asinh z = size + i angle, for x, y >= 0.
Polar arc_sine(long double x, long double y) {
  if (std::isinf(x) || std::isinf(y)) return {qor_pux_kernel_atan2l_scalar(y, x), infinity};
  if (y == 0) return {0, qor_pux_kernel_asinhl_scalar(x)};
  if (x == 0 && y < 1) return {qor_pux_kernel_asinl_scalar(y), 0};
  if (x == 0 && y >= 1) return {std::numbers::pi_v<long double> / 2, qor_pux_kernel_acoshl_scalar(y)};
  const Ellipse ellipse(y, x);
  const long double angle = y <= 0.9L * ellipse.axis() ? qor_pux_kernel_asinl_scalar(y / ellipse.axis())
                                                       : qor_pux_kernel_atan2l_scalar(y, ellipse.opposite());
  return {angle, ellipse.size()};
}

}  // namespace

PuxComplex16 qor_pux_kernel_cacos_scalar(PuxComplex16 z) {
  const auto [x, y] = extended(z);
  if (std::isnan(x)) return std::isinf(y) ? rounded(x, -y) : both_nans(x, y);
  if (std::isnan(y))
    return x == 0 ? rounded(std::numbers::pi_v<long double> / 2, -y) : rounded(y, std::isinf(x) ? infinity : y);
  const auto [angle, size] = arc_cosine(x, std::fabs(y));
  return rounded(angle, std::copysign(size, -y));
}

PuxComplex16 qor_pux_kernel_cacosh_scalar(PuxComplex16 z) {
  const auto [x, y] = extended(z);
  if (std::isnan(x)) return std::isinf(y) ? rounded(infinity, x) : both_nans(x, y);
  if (std::isnan(y)) return rounded(std::isinf(x) ? infinity : y, y);
  const auto [angle, size] = arc_cosine(x, std::fabs(y));
  return rounded(size, std::copysign(angle, y));
}

PuxComplex16 qor_pux_kernel_casinh_scalar(PuxComplex16 z) {
  const auto [x, y] = extended(z);
  if (std::isnan(x)) return y == 0 ? rounded(x, y) : std::isinf(y) ? rounded(infinity, x) : both_nans(x, y);
  if (std::isnan(y)) return rounded(std::isinf(x) ? x : y, y);
  const auto [angle, size] = arc_sine(std::fabs(x), std::fabs(y));
  return rounded(std::copysign(size, x), std::copysign(angle, y));
}

PuxComplex16 qor_pux_kernel_casin_scalar(PuxComplex16 z) { return rotated<qor_pux_kernel_casinh_scalar>(z); }

namespace {

// The same for lanes: an ellipse through x + iy for x, y >= 0, and its size and angles.
struct EllipseInPairs {
  Pair<D4> x, opposite, size;  // the angle's adjacent and opposite sides, and the inverse hyperbolic cosine of the axis

  L4 rare;

  explicit EllipseInPairs(Complex<D4> z) : rare(extreme(z) | ((abs(z.re) == 1) & (z.im == 0))) {
    auto [a, b] = harmless<D4>({abs(z.re), abs(z.im)}, rare);
    x = exactly(a);
    Pair<D4> one = {all(1.0), D4{}}, square = two_product(b, b), plus = x + one, minus = x - one;
    L4 inside = a < 1;
    minus = select(inside, -minus, minus);
    Pair<D4> right = root(plus * plus + square), left = root(minus * minus + square), axis = (right + left) * 0.5;

    Pair<D4> above = square / (right + plus), long_way = left + minus, short_way = square / long_way;
    Pair<D4> beyond_one = (above + select(inside, short_way, long_way)) * 0.5;  // axis - 1
    Pair<D4> beyond_x = (above + select(inside, long_way, short_way)) * 0.5;    // axis - x
    opposite = root((axis + x) * beyond_x);
    size = ln_of_one_plus(beyond_one + root(beyond_one * (axis + one)));
  }
};

Unrounded acos_in_pairs(Complex<D4> z) {
  auto [x, opposite, size, rare] = EllipseInPairs(z);
  return {angle(opposite, times_sign(x, z.re)), -times_sign(size, z.im), rare};
}
Unrounded acosh_in_pairs(Complex<D4> z) {
  auto [x, opposite, size, rare] = EllipseInPairs(z);
  return {size, times_sign(angle(opposite, times_sign(x, z.re)), z.im), rare};
}
Unrounded asinh_in_pairs(Complex<D4> z) {
  auto [x, opposite, size, rare] = EllipseInPairs({z.im, z.re});
  return {times_sign(size, z.re), times_sign(angle(x, opposite), z.im), rare};
}

}  // namespace

PUX_PER_ELEMENT(Acosh, Silent, qor_pux_kernel_cacosh_scalar, acosh_in_pairs, 900.0)
PUX_PER_ELEMENT(Asinh, Silent, qor_pux_kernel_casinh_scalar, asinh_in_pairs, 900.0)
PUX_PER_ELEMENT(Acos, Silent, qor_pux_kernel_cacos_scalar, acos_in_pairs, 900.0)
PUX_PER_ELEMENT(Asin, Silent, qor_pux_kernel_casin_scalar, rotated<asinh_in_pairs>, 924.123)
