// The error functions at points so close to each other that a short polynomial reaches every argument. The layout is
// described in layout.h.
#include <array>
#include <limits>

#include "tables.h"
#include "vector_math/kernels/error/layout.h"
#include "vector_math/scalar.h"

using Columns = std::array<Real, 4>;

Real gaussian(const Real& x) { return exp(-x * x); }
Real erf_slope(const Real& x) { return 2 / sqrt(mpfr::const_pi()) * gaussian(x); }

template <class T> Real rounded_down(const Real& value) {
  return leading(std::numeric_limits<T>::digits, value, MPFR_RNDZ);
}

// The rest of a value is kept as a multiple of 2^rest_unit times the value, or times the slope.
template <class T> constexpr int rest_unit = sizeof(T) == 4 ? -29 : -61;

// erf x and its slope.
template <class T> Row<T> erf_row(int j) {
  Real x = Real(j) / erf_grid.steps;
  return {nearest<T>(erf(x)), nearest<T>(erf_slope(x))};
}

// For high accuracy: erf x rounded down, e^(-x^2), the rest of the value, and x. The two in the middle are scaled. The
// first rows are all for the point 0, lest value and first term cancel.
template <class T> Columns erf_ha_row(int j) {
  constexpr Grid grid = erf_ha_grid<T>;
  if (j < 4) return {0, ldexp(Real(1), grid.scale), 0, 0};
  Real x = Real(j) / grid.steps, value = rounded_down<T>(erf(x));
  Real units = floor(ldexp((erf(x) - value) / value, -rest_unit<T>));
  // In double, digits of the value itself follow instead of those cut off here. Results depend on them.
  if (sizeof(T) == 8) units += ldexp(Real(pattern(ldexp(value, -1016).toDouble()) >> 32), -23);
  return {value, ldexp(gaussian(x), grid.scale), ldexp(value * units, grid.scale + rest_unit<T>), x};
}

// A function that falls to 0, and the size s of its slope.
struct Tail {
  Real (*value)(const Real&);
  Real (*s)(const Real&);
};
const Tail erfc_tail = {[](const Real& x) { return erfc(x); }, erf_slope};
const Tail normal_tail = {[](const Real& x) { return erfc(x / sqrt(Real(2))) / 2; },
                          [](const Real& x) { return erf_slope(x / sqrt(Real(2))) / sqrt(Real(8)); }};

// Its value and s, then the value rounded down and its rest over s. All but the last are scaled. The last two rows are
// about where the value rounds to 0, and have nothing else.
template <class T> void write_tail(const char* name, const Tail& tail, int count) {
  columns<T>(name, count, [&](int j) -> Columns {
    constexpr Grid grid = tail_grid<T>;
    Real x = Real(j) / grid.steps, value = ldexp(tail.value(x), grid.scale);
    if (j >= count - 2) return {nearest<T>(tail.value(x)) == 0 ? 0 : value, 0, 0, 0};
    Real s = nearest<T>(ldexp(tail.s(x), grid.scale)), head = rounded_down<T>(leading(64, value));
    return {value, s, head, ldexp(rint(ldexp((value - head) / s, -rest_unit<T>)), rest_unit<T>)};
  });
}

Real erfcx(const Real& x) { return exp(x * x) * erfc(x); }
Real erfcx_of_inverse(const Real& t) { return t == 0 ? erf_slope(t) / 2 : erfcx(1 / t) / t; }  // over t

// A column of vderfcx_data: the polynomial that meets f at the extrema of Chebyshev's.
using Layout = ErfcxLayout<double>;
std::array<Real, Layout::rows> erfcx_column(Real (*f)(const Real&), Real from, Real to, Real centre) {
  constexpr int degree = Layout::degree;
  std::array<Real, degree + 1> nodes;
  for (int i = 0; i <= degree; ++i) nodes[i] = (from + to + (to - from) * cos(mpfr::const_pi() * i / degree)) / 2;
  std::array<Real, Layout::rows> column;
  column[Layout::centre] = centre;
  std::ranges::copy(interpolant(nodes, f, centre), column.begin() + Layout::coefficient(degree));
  for (int power : {0, 1}) column[Layout::rest(power)] = split(column[Layout::coefficient(power)]).rest;
  return column;
}

int main() {
  Real::set_default_prec(192);

  // These end where erf x rounds to 1.
  rows("vserf_data", 504, erf_row<float>);
  rows("vderf_data", 768, erf_row<double>);
  columns<float>("vserf_data_ha", 1007, erf_ha_row<float>);
  columns("vderf_data_ha", 768, erf_ha_row<double>);

  write_tail<float>("vserfc_data", erfc_tail, 645);
  write_tail<float>("vscdfnorm_data", normal_tail, 909);
  write_tail<double>("vderfc_data", erfc_tail, 3489);
  write_tail<double>("vdcdfnorm_data", normal_tail, 4929);

  const std::array q = {erfcx_column(erfcx, 0, 1, 0.5), erfcx_column(erfcx_of_inverse, 0.5, 1, 0.75),
                        erfcx_column(erfcx_of_inverse, 0.25, 0.5, 0.25), erfcx_column(erfcx_of_inverse, 0, 0.25, 0)};
  columns("vderfcx_data", Layout::rows, [&](int i) { return Columns{q[0][i], q[1][i], q[2][i], q[3][i]}; });
}
