// c^(3/2) for the scalar x^(3/2), where c is the centre of one of 32 steps from 1 to 2, or twice that.
#include "tables.h"

template <class T> Row<T> power(int j) {
  Real c = ldexp(Real(65 + 2 * (j % 32)) / 64, j / 32);
  return split<T>(c * sqrt(c));
}

int main() {
  Real::set_default_prec(256);
  rows("pow3o2_centres", 64, power<double>);
  rows("pow3o2f_centres", 64, power<float>);
}
