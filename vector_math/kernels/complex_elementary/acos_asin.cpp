// The arc cosine and arc sine of complex numbers, and the inverse hyperbolic cosine and sine, which are the same
// rotated by 90 degrees.
//
// The method is that of Hull, Fairgrieve and Tang (1997). For x, y > 0 the ellipse through x + iy with the foci -1 and
// 1 has the major semiaxis A = (R + S)/2, where R = |z + 1| and S = |z - 1|. Then
//   acos z = acos(x/A) - i acosh A,   asin z = asin(x/A) + i acosh A.
// The differences A - 1 and A - x, which could cancel, are made of positive terms:
//   2 (A - 1) = y^2/(R + (x + 1)) + (S + (x - 1)),   2 (A - x) = y^2/(R + (x + 1)) + (S - (x - 1)),
//   S - |x - 1| = y^2/(S + |x - 1|).
// Largest errors found: 0.5 ulp for floats, 0.515 for doubles.
#include "vector_math/kernels/complex_elementary/logarithm_pairs.h"
#include "vector_math/kernels/complex_elementary/per_element.h"

namespace {

class Ellipse {
 public:
  Ellipse(long double x, long double y)
      : x_(x),
        y_(y),
        R_(qor_pux_kernel_sqrtl_scalar((x + 1) * (x + 1) + y * y)),
        S_(qor_pux_kernel_sqrtl_scalar((x - 1) * (x - 1) + y * y)),
        A_((R_ + S_) * 0.5L) {}

  // Towards x/A = 1 both functions grow steep: from a crossover on they come from the sides of the right triangle.
  long double acos_of_ratio() const {
    constexpr long double crossover = 0.6417L;
    return x_ < crossover * A_ ? qor_pux_kernel_acosl_scalar(x_ / A_) : qor_pux_kernel_atan2l_scalar(other_leg(), x_);
  }
  long double asin_of_ratio() const {
    constexpr long double crossover = 0.9L;
    return x_ <= crossover * A_ ? qor_pux_kernel_asinl_scalar(x_ / A_) : qor_pux_kernel_atan2l_scalar(x_, other_leg());
  }

  // ln(A + sqrt(A^2 - 1)), which near A = 1 is log1p((A - 1) + sqrt((A - 1)(A + 1))).
  long double acosh_of_semiaxis() const {
    constexpr long double crossover = 1.5L;
    if (A_ > crossover) return qor_pux_kernel_logl_scalar(A_ + qor_pux_kernel_sqrtl_scalar(A_ * A_ - 1));
    const long double second_term = x_ < 1 ? y_ * y_ / (S_ - (x_ - 1)) : (x_ - 1) + S_;
    const long double A_minus_1 = 0.5L * (y_ * y_ / (R_ + (x_ + 1)) + second_term);
    return qor_pux_kernel_log1pl_scalar(A_minus_1 + qor_pux_kernel_sqrtl_scalar(A_minus_1 * (A_ + 1)));
  }

 private:
  // sqrt((A + x)(A - x))
  long double other_leg() const {
    const long double sum = A_ + x_;
    if (x_ <= 1) return qor_pux_kernel_sqrtl_scalar((0.5L * sum) * (y_ * y_ / (R_ + (x_ + 1)) + (S_ - (x_ - 1))));
    return y_ * qor_pux_kernel_sqrtl_scalar(0.5L * (sum / (R_ + (x_ + 1)) + sum / (S_ + (x_ - 1))));
  }

  long double x_, y_, R_, S_, A_;
};

// A result's two parts without their signs.
struct AngleAndLog {
  long double angle, log;
};

// acos z = angle - i log and acosh z = log + i angle, for y >= 0.
AngleAndLog arc_cosine(long double x, long double y) {
  constexpr long double half_turn = pi<long double>;
  const long double a = std::fabs(x);
  if (std::isinf(x) || std::isinf(y)) return {qor_pux_kernel_atan2l_scalar(y, x), infinity};
  if (x == 0) return {half_turn / 2, qor_pux_kernel_asinhl_scalar(y)};
  if (y == 0 && a < 1) return {qor_pux_kernel_acosl_scalar(x), 0};
  if (y == 0) return {x < 0 ? half_turn : 0, qor_pux_kernel_acoshl_scalar(a)};
  const Ellipse ellipse(a, y);
  const long double angle = ellipse.acos_of_ratio();
  return {x < 0 ? half_turn - angle : angle, ellipse.acosh_of_semiaxis()};
}

// asin z = angle + i log, for x, y >= 0.
AngleAndLog arc_sine(long double x, long double y) {
  if (std::isinf(x) || std::isinf(y)) return {qor_pux_kernel_atan2l_scalar(x, y), infinity};
  if (x == 0) return {0, qor_pux_kernel_asinhl_scalar(y)};
  if (y == 0 && x < 1) return {qor_pux_kernel_asinl_scalar(x), 0};
  if (y == 0) return {pi<long double> / 2, qor_pux_kernel_acoshl_scalar(x)};
  const Ellipse ellipse(x, y);
  return {ellipse.asin_of_ratio(), ellipse.acosh_of_semiaxis()};
}

}  // namespace

PuxComplex16 qor_pux_kernel_cacos_scalar(PuxComplex16 z) {
  const auto [x, y] = extended(z);
  if (std::isnan(x)) return std::isinf(y) ? rounded(x, -y) : both_nans(x, y);
  if (std::isnan(y)) return x == 0 ? rounded(pi<long double> / 2, -y) : rounded(y, std::isinf(x) ? infinity : y);
  const auto [angle, log] = arc_cosine(x, std::fabs(y));
  return rounded(angle, std::copysign(log, -y));
}

PuxComplex16 qor_pux_kernel_cacosh_scalar(PuxComplex16 z) {
  const auto [x, y] = extended(z);
  if (std::isnan(x)) return std::isinf(y) ? rounded(infinity, x) : both_nans(x, y);
  if (std::isnan(y)) return rounded(std::isinf(x) ? infinity : y, y);
  const auto [angle, log] = arc_cosine(x, std::fabs(y));
  return rounded(log, std::copysign(angle, y));
}

// asinh(x + iy) is asin(y + ix) with its parts swapped.
PuxComplex16 qor_pux_kernel_casinh_scalar(PuxComplex16 z) {
  const auto [x, y] = extended(z);
  if (std::isnan(x) && y == 0) return rounded(x, y);
  if (std::isnan(x)) return std::isinf(y) ? rounded(infinity, x) : both_nans(x, y);
  if (std::isnan(y)) return rounded(std::isinf(x) ? x : y, y);
  const auto [angle, log] = arc_sine(std::fabs(y), std::fabs(x));
  return rounded(std::copysign(log, x), std::copysign(angle, y));
}

PuxComplex16 qor_pux_kernel_casin_scalar(PuxComplex16 z) { return rotated<qor_pux_kernel_casinh_scalar>(z); }

namespace {

// In pairs no crossovers are needed: every angle comes from the right triangle with the hypotenuse A and a leg |x|.
struct EllipseInPairs {
  Pair<D4> leg, other_leg, log;  // |x|, sqrt(A^2 - x^2) and acosh A
  L4 rare;
};
EllipseInPairs ellipse_through(Complex<D4> z) {
  L4 rare = extreme(z, for_angles) | ((abs(z.re) == 1) & (z.im == 0));  // a focus would give 0/0
  auto [a, b] = harmless<D4>({abs(z.re), abs(z.im)}, rare);
  L4 between_foci = a < 1;
  Pair<D4> x = exactly(a), one = exactly(1.0), y_squared = two_product(b, b);
  Pair<D4> x_plus_1 = x + one, x_minus_1 = x - one, x_from_1 = select(between_foci, -x_minus_1, x_minus_1);
  Pair<D4> R = root(x_plus_1 * x_plus_1 + y_squared), S = root(x_from_1 * x_from_1 + y_squared), A = (R + S) * 0.5;

  // R - (x + 1), S + |x - 1| and S - |x - 1|
  Pair<D4> R_minus = y_squared / (R + x_plus_1), S_plus = S + x_from_1, S_minus = y_squared / S_plus;
  Pair<D4> A_minus_1 = (R_minus + select(between_foci, S_minus, S_plus)) * 0.5;
  Pair<D4> A_minus_x = (R_minus + select(between_foci, S_plus, S_minus)) * 0.5;
  return {x, root((A + x) * A_minus_x), log1p(A_minus_1 + root(A_minus_1 * (A + one))), rare};
}

Unrounded acos_in_pairs(Complex<D4> z) {
  auto [leg, other_leg, log, rare] = ellipse_through(z);
  return {atan2(other_leg, times_sign(leg, z.re)), -times_sign(log, z.im), rare};
}
Unrounded acosh_in_pairs(Complex<D4> z) {
  auto [leg, other_leg, log, rare] = ellipse_through(z);
  return {log, times_sign(atan2(other_leg, times_sign(leg, z.re)), z.im), rare};
}

// A tiny z has the angle pi/2 and the logarithm |y|.
constexpr Pair<double> quarter_turn = {pi<double> / 2, pi_rest<double> / 2};
Unrounded acos_of_tiny(Complex<D4> z) {
  auto [x, y, rare] = of_tiny(z);
  return {{all(quarter_turn.head), all(quarter_turn.rest)}, -y, rare};
}
Unrounded acosh_of_tiny(Complex<D4> z) {
  auto [angle, minus_y, rare] = acos_of_tiny(z);
  return {times_sign(minus_y, minus_y.head), times_sign(angle, z.im), rare};
}

Unrounded asinh_in_pairs(Complex<D4> z) {
  auto [leg, other_leg, log, rare] = ellipse_through({z.im, z.re});
  return {times_sign(log, z.re), times_sign(atan2(leg, other_leg), z.im), rare};
}

}  // namespace

PUX_PER_ELEMENT(Acosh, 900.0, Silent, qor_pux_kernel_cacosh_scalar, acosh_in_pairs, acosh_of_tiny)
PUX_PER_ELEMENT(Asinh, 900.0, Silent, qor_pux_kernel_casinh_scalar, asinh_in_pairs, of_tiny)
PUX_PER_ELEMENT(Acos, 900.0, Silent, qor_pux_kernel_cacos_scalar, acos_in_pairs, acos_of_tiny)
PUX_PER_ELEMENT(Asin, 924.123, Silent, qor_pux_kernel_casin_scalar, rotated<asinh_in_pairs>, of_tiny)
