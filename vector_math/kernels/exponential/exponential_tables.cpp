// Powers of two at the steps within an octave, for all the exponentials.
#include "tables.h"

int main() {
  Real::set_default_prec(256);
  rows("exp2_64", 64, [](int j) { return split(exp2(Real(j) / 64)); });
  rows("exp2_64_relative", 64, [](int j) { return splitRelative(exp2(Real(j) / 64)); });
  column("exp2_128", 128, [](int j) { return exp2(Real(j) / 128); });
  column("exp2_1024", 1024, [](int j) { return exp2(Real(j) / 1024); });
}
