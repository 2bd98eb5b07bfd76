// Numbers whose logarithm is Gaussian, scaled by beta and moved by b.
#include "random/distributions/frame.h"

namespace {

// Here an overflow is the caller's to handle: it goes to the thread's own callback.
template <class T> int lognormal(int method, StreamState* stream, int n, T* r, T a, T sigma, T b, T beta) {
  const int source = method == LognormalBoxMuller2 ? GaussianBoxMuller2 : GaussianInverse;
  const int status = by_precision<T>(_kivsRngGaussian, _kivdRngGaussian)(source, stream, n, r, a, sigma);
  if (status < 0) return status;
  pux::Exp(n, r, r);
  scale(n, r, beta, b, method);
  return status;
}

}  // namespace

int _kivsRngLognormal(int method, StreamState* stream, int n, float* r, float a, float sigma, float b, float beta) {
  return lognormal(method, stream, n, r, a, sigma, b, beta);
}
int _kivdRngLognormal(int method, StreamState* stream, int n, double* r, double a, double sigma, double b,
                      double beta) {
  return lognormal(method, stream, n, r, a, sigma, b, beta);
}
