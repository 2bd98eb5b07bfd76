// The tables that include/qor/pux_extended.h declares.
#include <algorithm>

#include "tables.h"

static Real multiple(int bits, const Real& value) { return ldexp(rint(ldexp(value, bits)), -bits); }  // of 2^-bits

// Row 128 is 1, and rows 0 and 256 are 2^(-1/2) and 2^(1/2). Having both ends lets row 256 - i
// serve as the reciprocal of row i.
static Row<double> power(int i) {
  const Real value = exp2(Real(i - 128) / 256);
  return split(value, multiple(31, value));
}

static Row<double> angle(int i) {
  const Real value = atan2(Real(std::min({i, 128, 512 - i})), Real(std::clamp(256 - i, -128, 128)));
  Real head = leading(31, value);
  if (i == 255) head -= ldexp(Real(1), -30);  // not the nearest in these two rows, and published so
  if (i == 450) head += ldexp(Real(1), -29);
  return split(value, head);
}

// The reciprocal of the middle of interval j, in steps of 1/2048: 2044/2048 for j = 0 and
// 1025/2048 for j = 255.
static Real reciprocal(int j) { return multiple(11, 1 / (1 + (j + Real(0.5)) / 256)); }

static Row<double> logarithm(int j) {
  // Taken from the rounded reciprocal, not from the interval's middle, because ln x = ln(c x) - ln
  // c holds for the very c that multiplies x. The reciprocal and logarithm tables must therefore
  // change together.
  const Real value = -log(reciprocal(j));
  return split(value, leading(40, value));
}
static Row<double> logarithm_rest_first(int j) {
  const Real value = -log(reciprocal(j));
  const auto [head, rest] = split(value, leading(21, value, MPFR_RNDZ));
  return {rest, head};
}

int main() {
  Real::set_default_prec(256);
  std::puts("#include \"qor/pux_extended.h\"");  // makes them visible outside
  rows("qor_pux_core_expl_table_256", 257, power, exported);
  rows("qor_pux_core_atanl_table_128", 513, angle, exported);
  column<float>("qor_pux_core_rcp_table_256", 256, reciprocal, exported);
  column("qor_pux_core_double_rcp_table_256", 256, reciprocal, exported);
  rows("qor_pux_core_logl_table_256", 256, logarithm, exported);
  rows("qor_pux_core_log_table_256", 256, logarithm_rest_first, exported);
}
