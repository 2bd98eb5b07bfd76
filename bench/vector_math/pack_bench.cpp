// Pack at a stride, beside GSL's copy between strided vectors; and by a mask, beside a plain loop.
#include <benchmark/benchmark.h>
#include <gsl/gsl_vector.h>

#include <random>
#include <vector>

#include "support/integers.h"

extern "C" void _puxdPackI(i64 n, const double* a, i64 increment, double* y);
extern "C" void _puxdPackM(i64 n, const double* a, const i32* mask, double* y);

namespace {

constexpr int count = 4096;

void measure(benchmark::State& state, auto copy) {
  i64 increment = state.range(0);
  // The last element read is at (count - 1) * increment: 12285 for a stride of 3, within the 12288
  // allocated.
  std::vector<double> a(count * increment), y(count);
  for (auto _ : state) {
    copy(a.data(), increment, y.data());
    // Tells the compiler that reachable memory may be read here, so pending writes must be done.
    benchmark::ClobberMemory();
  }
  state.SetItemsProcessed(state.iterations() * count);
}

void pack(benchmark::State& state) {
  measure(state, [](double* a, i64 increment, double* y) { _puxdPackI(count, a, increment, y); });
}
void gsl(benchmark::State& state) {
  measure(state, [](double* a, i64 increment, double* y) {
    // The views describe the existing arrays without copying, so gsl_vector_memcpy alone moves the
    // data.
    auto from = gsl_vector_view_array_with_stride(a, increment, count);
    auto to = gsl_vector_view_array(y, count);
    gsl_vector_memcpy(&to.vector, &from.vector);
  });
}
BENCHMARK(pack)->Arg(1)->Arg(3);
BENCHMARK(gsl)->Arg(1)->Arg(3);

// Too many random entries for the processor to remember.
void measure_selection(benchmark::State& state, auto select) {
  // Hides the outer count: 262144 entries instead of 4096.
  constexpr int count = 1 << 18;
  std::vector<double> a(count), y(count);
  std::vector<i32> mask(count);
  std::mt19937 random;
  // The lowest bit is 0 or 1 with equal chance, so about half of a is kept; the default seed
  // repeats the same mask on each run.
  for (i32& entry : mask) entry = random() & 1;
  for (auto _ : state) {
    select(count, a.data(), mask.data(), y.data());
    benchmark::ClobberMemory();
  }
  state.SetItemsProcessed(state.iterations() * count);
}
void pack_half(benchmark::State& state) { measure_selection(state, _puxdPackM); }
void loop_half(benchmark::State& state) {
  measure_selection(state, [](i64 n, const double* a, const i32* mask, double* y) {
    for (i64 i = 0; i < n; ++i) {
      // y advances only on a kept element: mask 1, 0, 1 puts a[0] and a[2] in y[0] and y[1].
      if (mask[i]) *y++ = a[i];
    }
  });
}
BENCHMARK(pack_half);
BENCHMARK(loop_half);

}  // namespace
