// Pack at a stride, beside GSL's copy between strided vectors.
#include <benchmark/benchmark.h>
#include <gsl/gsl_vector.h>

#include <vector>

#include "support/integers.h"

extern "C" void _puxdPackI(i64 n, const double* a, i64 increment, double* y);

namespace {

constexpr int count = 4096;

void measure(benchmark::State& state, auto copy) {
  i64 increment = state.range(0);
  std::vector<double> a(count * increment), y(count);
  for (auto _ : state) {
    copy(a.data(), increment, y.data());
    benchmark::ClobberMemory();
  }
  state.SetItemsProcessed(state.iterations() * count);
}

void pack(benchmark::State& state) {
  measure(state, [](double* a, i64 increment, double* y) { _puxdPackI(count, a, increment, y); });
}
void gsl(benchmark::State& state) {
  measure(state, [](double* a, i64 increment, double* y) {
    auto from = gsl_vector_view_array_with_stride(a, increment, count);
    auto to = gsl_vector_view_array(y, count);
    gsl_vector_memcpy(&to.vector, &from.vector);
  });
}
BENCHMARK(pack)->Arg(1)->Arg(3);
BENCHMARK(gsl)->Arg(1)->Arg(3);

}  // namespace
