// Whole numbers from a up to b - 1, all with the same chance.
#include "random/distributions/whole_numbers.h"

int _kiviRngUniform(int, StreamState* stream, int n, i32* r, i32 a, i32 b) {
  auto take = [&r](int count, const double* x) {
    for (int i = 0; i < count; ++i) r[i] = i32(std::floor(x[i]));
    r += count;
  };
  return draw_uniform<double>(stream, n, take, a, b);
}
