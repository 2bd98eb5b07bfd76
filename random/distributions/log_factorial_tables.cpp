// Logarithms of the first factorials.
#include "tables.h"

int main() {
  Real::set_default_prec(200);
  column("dbLogFact", 16, [](int k) { return lngamma(Real(k + 1)); });
}
