// The number of failures before the first success, each trial having the chance p: ln U / ln(1 - p), rounded down.
#include "random/distributions/whole_numbers.h"

int _kiviRngGeometric(int, StreamState* stream, int n, i32* r, double p) {
  const double ln_failure = __kivdLn(1 - p);
  DistributionFrame frame(always_ln_zero<float>);
  const float scale = float(1 / ln_failure);
  return transform_uniform<float, 1024>(stream, n, r, 0, 1, [scale](int count, float* u, i32* r) {
    pux::Ln(count, u, u);
    for (int i = 0; i < count; ++i) r[i] = whole(std::floor(scale * u[i]));
  });
}
