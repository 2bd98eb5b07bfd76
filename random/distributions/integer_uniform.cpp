// Whole numbers from a up to b - 1, all with the same chance.
#include "random/distributions/whole_numbers.h"

int _kiviRngUniform(int, StreamState* stream, int n, i32* r, i32 a, i32 b) {
  const double last = a < b ? b - 1 : a;  // rounding may make a uniform number b
  auto take = [&r, last](int count, const double* x) {
    for (int i = 0; i < count; ++i) r[i] = i32(std::floor(std::min(x[i], last)));
    r += count;
  };
  return draw_uniform<double>(stream, n, take, a, b);
}
