// The logarithm of the gamma function for statistics: that of vector math, without its reports.
#include <cmath>

#include "qor/ss_primitives.h"
#include "vector_math/functions.h"

double __kivdLGamma(double x) {
  constexpr double least_overflow = 0x1.754d9278b51a8p+1014;  // x ln x - x reaches 2^1024
  constexpr double zero = 0;
  if (!std::isfinite(x)) return x * x;
  if (x == 0) return 1 / zero;
  if (x >= least_overflow) return INFINITY;
  double result;
  if (x > 0) {
    qor_pux_kernel_dLGamma_ttab.kernel[pux::HA](1, &x, &result);
    return result;
  }
  pux::NearbyInt<pux::EP>(1, &x, &result);
  if (x == result) return 1 / zero;
  pux::LGamma<pux::HA>(1, &x, &result);
  return result;
}
