// Building local cubic splines, beside GSL's.
#include "fitting_bench.h"

namespace {

// It ignores x. The values jump about between neighbours: 1, 0.54, -0.65 and -0.91 for i from 0 to
// 3.
double rough(double i, double) { return std::cos(i * i); }

void ours(benchmark::State& state, ConstructionEntry<double>* construct) {
  time_construction(state, sampled(state.range(0), rough), construct);
}
void ours_of_lines(benchmark::State& state) {
  CubicTask data = sampled(state.range(0), rough);
  // CubicTask sets its task up for a cubic, so the order has to change before the linear
  // constructor runs.
  qor_zq_kernel_iEditVal(data.task, ZQ_ATTR_ORDER, ZQ_ORDER_LINEAR);
  // std::move only lets data bind to the overload for our constructors. Nothing is moved, so the
  // task's pointers into the vectors of data stay valid.
  time_construction(state, std::move(data), qor_zq_kernel_dZQLinearSpline1D);
}
void gsl(benchmark::State& state, const gsl_interp_type* type) {
  time_construction(state, sampled(state.range(0), rough), type);
}

BENCHMARK_CAPTURE(ours, akima, qor_zq_kernel_dZQAkimaCubicSpline1D)->Arg(10)->Arg(100)->Arg(10000);
BENCHMARK_CAPTURE(gsl, akima, gsl_interp_akima)->Arg(10)->Arg(100)->Arg(10000);
BENCHMARK_CAPTURE(ours, hyman, qor_zq_kernel_dZQHymanCubicSpline1D)->Arg(10)->Arg(100)->Arg(10000);
BENCHMARK_CAPTURE(gsl, monotone, gsl_interp_steffen)->Arg(10)->Arg(100)->Arg(10000);
BENCHMARK_CAPTURE(ours, bessel, qor_zq_kernel_dZQBesselCubicSpline1D)->Arg(10000);
BENCHMARK(ours_of_lines)->Name("ours/linear")->Arg(10000);

}  // namespace
