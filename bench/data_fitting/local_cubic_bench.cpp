// Building local cubic splines, beside GSL's.
#include <benchmark/benchmark.h>
#include <gsl/gsl_interp.h>

#include <cmath>
#include <vector>

#include "core_controls.h"
#include "qor/zq_entries.h"

namespace {

struct Data {
  std::vector<double> x, y, c;
  explicit Data(i64 nx) : x(nx), y(nx), c(4 * nx) {
    for (i64 i = 0; i < nx; ++i) x[i] = double(i) + 0.3 * std::sin(double(i)), y[i] = std::cos(double(i * i));
  }
};

void ours(benchmark::State& state, ConstructionEntry<double>* construct) {
  Data data(state.range(0));
  double *y = data.y.data(), *c = data.c.data();
  SplineTask<double> task{};
  task.nx = state.range(0);
  task.x = data.x.data();
  task.ny = 1;
  task.y = &y;
  task.bc_type = ZQ_BC_FREE_END;
  task.coeff = &c;
  core_set_threads(1);
  for (auto _ : state) construct(&task, 0, 0, core_services());
  state.SetItemsProcessed(state.iterations() * state.range(0));
}

void gsl(benchmark::State& state, const gsl_interp_type* type) {
  const Data data(state.range(0));
  gsl_interp* spline = gsl_interp_alloc(type, data.x.size());
  for (auto _ : state) gsl_interp_init(spline, data.x.data(), data.y.data(), data.x.size());
  gsl_interp_free(spline);
  state.SetItemsProcessed(state.iterations() * state.range(0));
}

}  // namespace

BENCHMARK_CAPTURE(ours, akima, qor_zq_kernel_dZQAkimaCubicSpline1D)->Arg(10)->Arg(100)->Arg(10000);
BENCHMARK_CAPTURE(gsl, akima, gsl_interp_akima)->Arg(10)->Arg(100)->Arg(10000);
BENCHMARK_CAPTURE(ours, hyman, qor_zq_kernel_dZQHymanCubicSpline1D)->Arg(10)->Arg(100)->Arg(10000);
BENCHMARK_CAPTURE(gsl, monotone, gsl_interp_steffen)->Arg(10)->Arg(100)->Arg(10000);
BENCHMARK_CAPTURE(ours, bessel, qor_zq_kernel_dZQBesselCubicSpline1D)->Arg(10000);
BENCHMARK_CAPTURE(ours, linear, qor_zq_kernel_dZQLinearSpline1D)->Arg(10000);
