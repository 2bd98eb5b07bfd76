// Angles near which the arctangents start.
#include "tables.h"

int main() {
  Real::set_default_prec(256);

  // The middle of each half binade from 1/8 to 2^54, in two parts. The first row is for all that lie below.
  rows("atan_of_half_binades", 115,
       [](int j) { return split(j == 0 ? Real(0) : atan(Real(j % 2 ? 1.25 : 1.75) * exp2(Real((j + 1) / 2 - 4)))); });

  // Steps of 1/4 from 0, the last in place of infinity.
  column("atan_of_quarters", 33, [](int j) { return j < 32 ? atan(Real(j) / 4) : mpfr::const_pi() / 2; });
}
