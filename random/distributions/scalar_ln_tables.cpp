// The 65 points from 1 to 2, 1/64 apart: their inverses, rounded to 12 bits after the point, and the logarithms that
// belong to those, with heads that stay exact when whole multiples of ln 2 are added.
#include "tables.h"

static Real inverse(int j) { return round(Real(4096 * 64) / (64 + j)) / 4096; }

static Row<double> minus_ln(int j) {
  const Real value = -log(inverse(j)), unit = Real(0x1p-43);
  return split(value, trunc(value / unit) * unit);
}

int main() {
  Real::set_default_prec(256);
  column("B_Tbl", 65, inverse);
  rows("T_Tbl", 65, minus_ln);
}
