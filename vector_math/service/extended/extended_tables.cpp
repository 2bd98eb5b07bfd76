// The tables that only the extended-precision functions read.
#include "tables.h"

// 1/sqrt(y) to 11 bits, for y in steps of 1/256 from 1 to 2 and of 1/128 from 2 to 4.
static Real inverse_root(int i) { return rint(2048 / sqrt(i < 256 ? 1 + Real(i) / 256 : Real(i) / 128)) / 2048; }

// At i pi/64, with heads of 24 bits. Row 0 is unused.
static Real tan_at(int i) { return leading(240, tan(i * mpfr::const_pi() / 64)); }  // 1 exactly for pi/4
static Row<double> short_split(const Real& value) { return split(value, leading(24, value)); }
static Row<double> tangent(int i) { return short_split(tan_at(i)); }
static Row<double> cotangent(int i) { return short_split(i ? 1 / tan_at(i) : 0); }
static Row<double> tangent_plus_cotangent(int i) { return short_split(i ? tan_at(i) + 1 / tan_at(i) : 0); }

// 2^217 4/pi in groups of 31 bits, after a zero.
static Real four_over_pi(int k) {
  static const Real two_over_pi = 2 / mpfr::const_pi();
  const Real shifted = ldexp(two_over_pi, 31 * k);
  return k ? ldexp(floor(shifted) - ldexp(floor(ldexp(shifted, -31)), 31), 218 - 31 * k) : 0;
}

int main() {
  std::puts("namespace extended {");
  Real::set_default_prec(256);
  column("inverse_root", 513, inverse_root);
  rows("tangent", 18, tangent);
  rows("cotangent", 18, cotangent);
  rows("tangent_plus_cotangent", 18, tangent_plus_cotangent);
  Real::set_default_prec(17000);
  column<long double>("four_over_pi", 537, four_over_pi);
  std::puts("}");
}
