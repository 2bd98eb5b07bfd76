// 1 with the chance p, else 0.
#include "random/distributions/whole_numbers.h"

int _kiviRngBernoulli(int, StreamState* stream, int n, i32* r, double p) {
  const int status = _kivsRngUniform(KIV_METHOD_DEFAULT, stream, n, reinterpret_cast<float*>(r), 0, 1);
  if (status < 0) return status;
  const float chance = p == 1 ? INFINITY : float(p);  // rounding may make a uniform number 1
  const i32 limit = std::bit_cast<i32>(chance);       // the bits of floats that aren't negative compare as they do
  for (int i = 0; i < n; ++i) r[i] = r[i] < limit;
  return status;
}
