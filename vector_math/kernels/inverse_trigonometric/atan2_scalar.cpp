// The angle of a point, for the elements that the lanes leave.
#include <algorithm>
#include <cmath>

#include "vector_math/kernels/inverse_trigonometric/angle.h"
#include "vector_math/kernels/inverse_trigonometric/atan.h"

namespace {

// Below 2^least_exponent, atan q is q to all the bits that angle() has. Beyond 2^largest_exponent it is pi/2.
constexpr int least_exponent = -60, largest_exponent = 70;

double radians(Pair<D4> angle) { return (angle.head + angle.rest)[0]; }
double half_turns(Pair<D4> angle) { return in_half_turns(angle)[0]; }

// The angle of (x, y), rounded in one of those units.
template <double in_units(Pair<D4>)> double scalar_angle(double y, double x) {
  if (std::isnan(y)) return y + y;
  if (std::isnan(x)) return x + x;

  // Beside an infinite x, a finite y counts as 0, and an infinite one as equal in size.
  if (std::isinf(x)) {
    y = std::copysign(std::isinf(y) ? 1 : 0, y);
    x = std::copysign(1, x);
  }
  if (y == 0 || x == 0 || std::isinf(y)) {
    double of_pi = y != 0 ? 0.5 : std::signbit(x) ? 1 : 0;
    return std::copysign(in_units({all(of_pi * pi<double>), all(of_pi * pi_rest<double>)}), y);
  }

  // x is scaled to 1 and the quotient's exponent is limited. A tiny angle goes back to its size at the end.
  auto [y_significand, y_exponent] = decompose(y);
  auto [x_significand, x_exponent] = decompose(x);
  int exponent = y_exponent - x_exponent;
  double scaled_y = y_significand * power_of_two<double>(std::clamp(exponent, least_exponent, largest_exponent));
  double size = in_units(angle(all(scaled_y), all(std::copysign(x_significand, x))));
  if (x > 0) size = times_power_of_two(size, std::min(exponent - least_exponent, 0));
  return std::copysign(size, y);
}

}  // namespace

inline namespace inverse_trigonometric {

double atan2_scalar(double y, double x) {
  if (std::abs(y) < power_of_two<double>(least_exponent) * x) return y / x;  // rounded once, even if subnormal
  return scalar_angle<radians>(y, x);
}
double atan2pi_scalar(double y, double x) { return scalar_angle<half_turns>(y, x); }

}  // namespace inverse_trigonometric
