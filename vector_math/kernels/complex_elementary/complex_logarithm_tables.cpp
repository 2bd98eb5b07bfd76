// Reciprocals that reduce x^2 + y^2, with their logarithms, for the complex logarithms.
#include "tables.h"

// The multiple of 2^-bits that is nearest to the reciprocal of 1 + j/64.
Real reciprocal(int j, int bits) { return ldexp(rint(ldexp(Real(64) / (64 + j), bits)), -bits); }

int main() {
  Real::set_default_prec(256);

  // -ln c in two parts, and c. The heads are so short that their sums with multiples of ln 2 are exact.
  columns<float>("vcln_data", 65, [](int j) {
    Real c = reciprocal(j, 8), ln = -log(c), head = ldexp(floor(ldexp(ln, 14)), -14);
    return std::array<Real, 4>{head, ln - head, c, 0};
  });
  columns("vzln_data", 65, [](int j) {
    Real c = reciprocal(j, 11), ln = -log(c), head = ldexp(rint(ldexp(ln, 42)), -42);
    return std::array<Real, 4>{head, ln - head, c, 0};
  });

  // For enhanced performance: ln c and 1/c for c = 1 + j/256.
  columns("vzln_data_ep", 257, [](int j) {
    Real c = 1 + Real(j) / 256;
    return std::array<Real, 2>{log(c), 1 / c};
  });
}
