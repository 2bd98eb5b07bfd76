// Weibull's numbers, a + beta (-ln U)^(1/alpha), and Rayleigh's, which are those for alpha = 2.
#include "random/distributions/frame.h"

namespace {

// `power` takes the power, in place.
template <class T, class Power>
int weibull(int method, StreamState* stream, int n, T* r, T a, T beta, const Power& power) {
  // Lives until the return, around all the steps, which work in r itself. With alpha = 2, U = e^-4
  // becomes -4, then 4, then 2, and at last a + 2 beta.
  DistributionFrame frame(finite_ln_zero<T>);
  const int status = uniform(stream, n, r);
  if (status < 0) return status;
  pux::Ln(n, r, r);
  for (int i = 0; i < n; ++i) r[i] = -r[i];
  power(n, r);
  scale(n, r, beta, a, method);
  return status;
}

// The lambda holds a copy of alpha, since the parameter is gone when weibull calls it. For alpha =
// 1 the numbers are already right and the power is saved.
template <class T> auto power_of(T alpha) {
  return [alpha](int n, T* r) {
    if (alpha != 1) pux::Powx(n, r, 1 / alpha, r);
  };
}
// Called like the lambda above, but a square root replaces the general power with exponent 1/2.
template <class T> void square_root(int n, T* r) { pux::Sqrt(n, r, r); }

}  // namespace

int _kivsRngWeibull(int method, StreamState* stream, int n, float* r, float alpha, float a, float beta) {
  return weibull(method, stream, n, r, a, beta, power_of(alpha));
}
int _kivdRngWeibull(int method, StreamState* stream, int n, double* r, double alpha, double a, double beta) {
  return weibull(method, stream, n, r, a, beta, power_of(alpha));
}
int _kivsRngRayleigh(int method, StreamState* stream, int n, float* r, float a, float beta) {
  return weibull(method, stream, n, r, a, beta, square_root<float>);
}
int _kivdRngRayleigh(int method, StreamState* stream, int n, double* r, double a, double beta) {
  return weibull(method, stream, n, r, a, beta, square_root<double>);
}
