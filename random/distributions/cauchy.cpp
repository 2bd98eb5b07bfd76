// Cauchy's numbers: a + beta tan U, with U on [-pi/2, pi/2).
#include <numbers>

#include "random/distributions/frame.h"

namespace {

template <class T> int cauchy(StreamState* stream, int n, T* r, T a, T beta) {
  constexpr T half_pi = std::numbers::pi_v<T> / 2;
  const int status = uniform(stream, n, r, -half_pi, half_pi);
  // A negative n ends here with the error from uniform, before r is touched.
  if (status < 0) return status;
  pux::Tan(n, r, r);
  // Tangents fall on both sides of zero and results on both sides of a, so no method is passed to
  // ask for a lower bound.
  scale(n, r, beta, a);
  return status;
}

}  // namespace

int _kivsRngCauchy(int, StreamState* stream, int n, float* r, float a, float beta) {
  return cauchy(stream, n, r, a, beta);
}
int _kivdRngCauchy(int, StreamState* stream, int n, double* r, double a, double beta) {
  return cauchy(stream, n, r, a, beta);
}
