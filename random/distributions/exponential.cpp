// Exponential numbers: a - beta ln U.
#include "random/distributions/frame.h"

namespace {

template <class T> int exponential(int method, StreamState* stream, int n, T* r, T a, T beta) {
  // It must precede the logarithm: a U of 0 then gives about -103.28 in floats, so the result is a
  // + 103.28 beta, not infinity.
  DistributionFrame frame(always_ln_zero<T>);
  const int status = uniform(stream, n, r);
  if (status < 0) return status;
  pux::Ln(n, r, r);
  // ln U is at most 0, hence -beta: U = 0.5, a = 1, beta = 2 give 2.386.
  scale(n, r, -beta, a, method);
  return status;
}

}  // namespace

int _kivsRngExponential(int method, StreamState* stream, int n, float* r, float a, float beta) {
  return exponential(method, stream, n, r, a, beta);
}
int _kivdRngExponential(int method, StreamState* stream, int n, double* r, double a, double beta) {
  return exponential(method, stream, n, r, a, beta);
}
