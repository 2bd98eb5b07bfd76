// The number of failures before the first success, each trial having the chance p: ln U / ln(1 - p), rounded down.
#include "random/distributions/whole_numbers.h"

// What no i32 can hold gives the least one.
static i32 round_down(float x) {
  const bool fits = std::abs(x) < 0x1p31f;
  const i32 whole = i32(std::floor(fits ? x : 0));
  return fits ? whole : INT32_MIN;
}

int _kiviRngGeometric(int, StreamState* stream, int n, i32* r, double p) {
  const double ln_failure = __kivdLn(1 - p);
  DistributionFrame frame(always_ln_zero<float>);
  const float scale = float(1 / ln_failure);
  return draw_uniform<float>(stream, n, [&r, scale](int count, float* u) {
    pux::Ln(count, u, u);
    for (int i = 0; i < count; ++i) r[i] = round_down(scale * u[i]);
    r += count;
  });
}
