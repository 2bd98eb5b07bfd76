// Powers of two at the steps within an octave, for all the exponentials.
#include "tables.h"

// A power with so few bits that products with it are exact, and what is left.
template <class T> Row<T> short_head(const Real& power, int fraction_bits) {
  Real head = rint(ldexp(power, fraction_bits)) / exp2(Real(fraction_bits));
  return {nearest<T>(head), nearest<T>(power - head)};
}

int main() {
  Real::set_default_prec(256);
  rows("exp2_64", 64, [](int j) { return split(exp2(Real(j) / 64)); });
  rows("exp2_64_relative", 64, [](int j) { return splitRelative(exp2(Real(j) / 64)); });
  rows("exp2_128_short", 128, [](int j) { return short_head<double>(exp2(Real(j) / 128), 25); });
  column("exp2_128", 128, [](int j) { return exp2(Real(j) / 128); });
  column("exp2_1024", 1024, [](int j) { return exp2(Real(j) / 1024); });

  column<float>("exp2f_4", 4, [](int j) { return exp2(Real(j) / 4); });
  column<float>("exp2f_4_relative", 4, [](int j) { return splitRelative<float>(exp2(Real(j) / 4)).rest; });
  column<float>("exp2f_32", 32, [](int j) { return exp2(Real(j) / 32); });
  rows("exp2f_64_short", 64, [](int j) { return short_head<float>(exp2(Real(j) / 64), 11); });
}
