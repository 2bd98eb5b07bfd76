// Building a natural cubic spline through one function's values, beside GSL's.
#include <benchmark/benchmark.h>
#include <gsl/gsl_interp.h>
#include <malloc.h>

#include <cmath>
#include <vector>

#include "core_controls.h"
#include "qor/zq_entries.h"

namespace {

struct Data {
  std::vector<double> x, y;
  explicit Data(i64 n) : x(n), y(n) {
    for (i64 i = 0; i < n; ++i) {
      x[i] = i + 0.3 * std::sin(double(i));
      y[i] = std::sin(0.1 * x[i]);
    }
  }
};

void gsl(benchmark::State& state) {
  const Data data(state.range(0));
  gsl_interp* spline = gsl_interp_alloc(gsl_interp_cspline, data.x.size());
  for (auto _ : state) gsl_interp_init(spline, data.x.data(), data.y.data(), data.x.size());
  gsl_interp_free(spline);
}

void ours(benchmark::State& state) {
  Data data(state.range(0));
  std::vector<double> coefficients(4 * (data.x.size() - 1));
  double *y = data.y.data(), *coeff = coefficients.data();
  SplineTask<double> task{};
  task.nx = i64(data.x.size());
  task.x = data.x.data();
  task.ny = 1;
  task.y = &y;
  task.bc_type = ZQ_BC_FREE_END;
  task.coeff = &coeff;
  for (auto _ : state) {
    if (qor_zq_kernel_dZQNaturalCubicSpline1D(&task, 0, 0, core_services())) state.SkipWithError("refused");
  }
}

// Both take scratch memory for every spline: let it stay with the process, not go back to the system each time.
const int kept = mallopt(M_TRIM_THRESHOLD, 1 << 30) + mallopt(M_MMAP_THRESHOLD, 1 << 30);

BENCHMARK(gsl)->Arg(20)->Arg(1000)->Arg(100000);
BENCHMARK(ours)->Arg(20)->Arg(1000)->Arg(100000);

}  // namespace
