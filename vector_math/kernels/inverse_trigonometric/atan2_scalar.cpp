// The angle of a point for elements that the vector paths leave.
#include <algorithm>
#include <cmath>

#include "vector_math/kernels/inverse_trigonometric/angle.h"
#include "vector_math/kernels/inverse_trigonometric/atan.h"

namespace {

// The angle of (x, y) in units that `rounded` gives, with y's sign. Both numbers are brought near 1, and a tiny angle
// goes back to its size at the end.
template <double rounded(Pair<D4>)> double scalar_angle(double y, double x) {
  if (std::isnan(y)) return y + y;
  if (std::isnan(x)) return x + x;
  if (std::isinf(x)) y = std::copysign(std::isinf(y), y), x = std::copysign(1, x);

  if (y == 0 || x == 0 || std::isinf(y)) {
    double quarters = y != 0 ? 1 : std::signbit(x) ? 2 : 0;
    return std::copysign(rounded({all(quarters * 0x1.921fb54442d18p+0), all(quarters * 0x1.1a62633145c07p-54)}), y);
  }
  auto [digits_y, from_y] = decompose(y);
  auto [digits_x, from_x] = decompose(x);
  double near_y = digits_y * power_of_two<double>(std::clamp(from_y - from_x, -60, 70));
  double near_x = std::copysign(digits_x, x);
  double size = rounded(angle(all(near_y), all(near_x)));
  return std::copysign(x > 0 ? times_power_of_two(size, std::min(from_y - from_x + 60, 0)) : size, y);
}

double radians(Pair<D4> angle) { return (angle.head + angle.rest)[0]; }
double turns(Pair<D4> angle) { return half_turns(angle)[0]; }

}  // namespace

inline namespace inverse_trigonometric {

double atan2_scalar(double y, double x) {
  if (std::abs(y) < 0x1p-60 * x) return y / x;
  return scalar_angle<radians>(y, x);
}
double atan2pi_scalar(double y, double x) { return scalar_angle<turns>(y, x); }

}  // namespace inverse_trigonometric
