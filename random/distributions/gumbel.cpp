// Gumbel's numbers, as they describe the least of many: a + beta ln E, where E is exponential.
#include "random/distributions/frame.h"

namespace {

template <class T> int gumbel(StreamState* stream, int n, T* r, T a, T beta) {
  DistributionFrame frame(always_ln_zero<T>);
  const int status = by_precision<T>(_kivsRngExponential, _kivdRngExponential)(KIV_METHOD_DEFAULT, stream, n, r, 0, 1);
  if (status < 0) return status;
  pux::Ln(n, r, r);
  scale(n, r, beta, a);
  return status;
}

}  // namespace

int _kivsRngGumbel(int, StreamState* stream, int n, float* r, float a, float beta) {
  return gumbel(stream, n, r, a, beta);
}
int _kivdRngGumbel(int, StreamState* stream, int n, double* r, double a, double beta) {
  return gumbel(stream, n, r, a, beta);
}
