// The error functions at points so close to each other that a short polynomial reaches every argument.
#include <array>
#include <bit>
#include <cstdint>
#include <limits>

#include "tables.h"

using Columns = std::array<Real, 4>;

Real bell(const Real& x) { return exp(-x * x); }
Real slope(const Real& x) { return 2 / sqrt(mpfr::const_pi()) * bell(x); }  // of erf

template <class T> Real below(const Real& value) { return leading(std::numeric_limits<T>::digits, value, MPFR_RNDZ); }

// For the accurate erf: its value at x rounded down, the bell curve, the rest of the value, and x. The two in the
// middle are 2^scale too large. Close to 0 the point is 0 itself.
template <class T> Columns erf_row(int j, int steps, int scale, int unit) {
  if (j < 4) return {0, ldexp(Real(1), scale), 0, 0};
  Real x = Real(j) / steps, value = below<T>(erf(x)), units = floor(ldexp((erf(x) - value) / value, -unit));
  // In double, digits of the value itself follow instead of those cut off here. Results depend on them.
  if (sizeof(T) == 8) units += ldexp(Real(std::bit_cast<std::uint64_t>(ldexp(value, -1016).toDouble()) >> 32), -23);
  return {value, ldexp(bell(x), scale), ldexp(value * units, scale + unit), x};
}

// For a function that falls to 0: its value at x and its slope there, then the value rounded down and the rest of it
// in terms of the slope. All but the last are 2^scale too large, lest they become subnormal. From point `end` on only
// the value is left, until it rounds to 0.
struct Falling {
  Real (*value)(const Real&), (*slope)(const Real&);
  template <class T> Columns row(int j, int steps, int scale, int unit, int end) const {
    Real x = Real(j) / steps, height = ldexp(value(x), scale);
    if (j >= end) return {nearest<T>(value(x)) == 0 ? 0 : height, 0, 0, 0};
    Real fall = nearest<T>(ldexp(slope(x), scale)), low = below<T>(leading(64, height));
    return {height, fall, low, ldexp(rint(ldexp((height - low) / fall, -unit)), unit)};
  }
};
const Falling erfc_ = {[](const Real& x) { return erfc(x); }, slope};
const Falling normal = {[](const Real& x) { return erfc(x / sqrt(Real(2))) / 2; },
                        [](const Real& x) { return slope(x / sqrt(Real(2))) / sqrt(Real(8)); }};

// The polynomial of degree 18 that meets f at 19 points between two bounds, most of them near these.
std::array<Real, 19> fitted(Real (*f)(const Real&), Real from, Real to, Real centre) {
  std::array<Real, 19> x;
  for (int i = 0; i < 19; ++i) x[i] = (from + to + (to - from) * cos(mpfr::const_pi() * i / 18)) / 2;
  return interpolant(x, f, centre);
}

Real erfcx(const Real& x) { return exp(x * x) * erfc(x); }
Real erfcx_inverse(const Real& y) { return y == 0 ? slope(y) / 2 : erfcx(1 / y) / y; }

int main() {
  Real::set_default_prec(192);
  rows("erff_128", 504, [](int j) { return Row<float>{erf(Real(j) / 128).toFloat(), slope(Real(j) / 128).toFloat()}; });
  rows("erf_128", 768, [](int j) {
    return Row<double>{erf(Real(j) / 128).toDouble(), slope(Real(j) / 128).toDouble()};
  });
  columns<float>("erff_256_accurate", 1007, [](int j) { return erf_row<float>(j, 256, 6, -29); });
  columns("erf_128_accurate", 768, [](int j) { return erf_row<double>(j, 128, 32, -61); });

  columns<float>("erfcf_64", 645, [](int j) { return erfc_.row<float>(j, 64, 64, -29, 643); });
  columns<float>("normalf_64", 909, [](int j) { return normal.row<float>(j, 64, 64, -29, 907); });
  columns("erfc_128", 3489, [](int j) { return erfc_.row<double>(j, 128, 128, -61, 3487); });
  columns("normal_128", 4929, [](int j) { return normal.row<double>(j, 128, 128, -61, 4927); });

  // erfcx x for x up to 1, and erfcx(1/y)/y for 1/y up to 2, 4 and infinity: the centre, the coefficients, and what
  // rounding takes from the last two of them.
  const Columns centre = {0.5, 0.75, 0.25, 0};
  const std::array curves = {fitted(erfcx, 0, 1, centre[0]), fitted(erfcx_inverse, 0.5, 1, centre[1]),
                             fitted(erfcx_inverse, 0.25, 0.5, centre[2]), fitted(erfcx_inverse, 0, 0.25, centre[3])};
  columns("erfcx_curves", 22, [&](int i) {
    if (i == 0) return centre;
    Columns row;
    for (int k = 0; k < 4; ++k) row[k] = i < 20 ? curves[k][i - 1] : Real(split(curves[k][i - 3]).rest);
    return row;
  });
}
