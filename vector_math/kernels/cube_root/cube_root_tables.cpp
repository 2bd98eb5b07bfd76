// Constants of the cube roots and their like.
#include <array>
#include <limits>

#include "tables.h"

// The powers numerator/3 of the centres of 96 intervals from 1 to 8, 32 to an octave, in two parts. Before them stand
// the centres' reciprocals, without the power of two.
template <class T>
void centres(const char* name, int numerator, mp_rnd_t rounding, mp_rnd_t rounding_of_inverse = MPFR_RNDN) {
  columns<T>(name, 96, [=](int j) {
    constexpr int digits = std::numeric_limits<T>::digits;
    Real centre = Real(65 + 2 * (j % 32)) / 64, p = Real(numerator) / 3, power = pow(ldexp(centre, j / 32), p);
    Real head = leading(digits, power, rounding);
    return std::array{leading(digits, 1 / centre, rounding_of_inverse), head, power - head, Real(0)};
  });
}

// The beginnings of the same intervals.
Real step(int j) { return ldexp(1 + Real(j % 32) / 32, j / 32); }

int main() {
  Real::set_default_prec(256);
  centres<double>("cbrt_centre", 1, MPFR_RNDZ);
  centres<float>("cbrtf_centre", 1, MPFR_RNDZ);
  centres<double>("invcbrt_centre", -1, MPFR_RNDZ);
  centres<float>("invcbrtf_centre", -1, MPFR_RNDZ);
  centres<double>("pow2o3_centre", 2, MPFR_RNDN);
  centres<float>("pow2o3f_centre", 2, MPFR_RNDN);
  centres<float>("pow2o3f_rare_centre", 2, MPFR_RNDN, MPFR_RNDZ);

  // The cube roots of 2^octave / inverse, 64 for each octave: first for inverses from 1/2 to 63/64, then from 1 on, and
  // last for 63/128.
  rows("cbrtf_reciprocal", 192, [](int j) {
    Real inverse = j % 64 == 63 ? step(31) / 4 : step(j % 64) / 2;
    return split<float>(cbrt(exp2(Real(j / 64)) / inverse));
  });

  // Estimates of 1/cbrt(step), short enough for an exact cube.
  column("cbrt_seed", 32, [](int j) { return floor(256 / cbrt(step(j))) / 256; });
  column("invcbrt_seed", 97, [](int j) { return rint(256 / cbrt(step(j))) / 256; });

  // 2^(j/3), with a head of half the bits.
  rows("cbrt_octave", 3, [](int j) {
    Real root = exp2(Real(j) / 3);
    return split(root, leading(26, root, MPFR_RNDZ));
  });

  // The series of (1 - t)^(-2/3) from t^12 down to t^2.
  column("cbrt_series", 11, [](int j) {
    Real c = 1;
    for (int k = 1; k <= 12 - j; ++k) c = c * (3 * k - 1) / (3 * k);
    return c;
  });
}
