// Laplace's numbers: a + beta ln U or a - beta ln U, as a second uniform number decides.
#include "random/distributions/frame.h"

namespace {

template <class T> int laplace(StreamState* stream, int n, T* r, T a, T beta) {
  constexpr int block = 1024;
  T u[2 * block], signs[block];
  if (n < 0) return KIV_ERR_BAD_ARGUMENT;
  DistributionFrame frame(always_ln_zero<T>);
  for (;; n -= block, r += block) {  // ends with a block that isn't full, if only by drawing no number
    const int count = std::min(n, block);
    const int status = uniform(stream, 2 * count, u);
    if (status < 0) return status;
    split(count, u, r, signs);
    pux::Ln(count, r, r);
    for (int i = 0; i < count; ++i) r[i] = std::fma(r[i], signs[i] <= T(0.5) ? -beta : beta, a);
    if (count < block) return status;
  }
}

}  // namespace

int _kivsRngLaplace(int, StreamState* stream, int n, float* r, float a, float beta) {
  return laplace(stream, n, r, a, beta);
}
int _kivdRngLaplace(int, StreamState* stream, int n, double* r, double a, double beta) {
  return laplace(stream, n, r, a, beta);
}
