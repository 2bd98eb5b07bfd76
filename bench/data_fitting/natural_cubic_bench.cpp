// Building a natural cubic spline through one function's values, beside GSL's; and the whole life of a small one.
#include <malloc.h>

#include "fitting_bench.h"

namespace {

double smooth(double, double x) { return std::sin(0.1 * x); }

void gsl(benchmark::State& state) { time_construction(state, sampled(state.range(0), smooth), gsl_interp_cspline); }
void ours(benchmark::State& state) {
  time_construction(state, sampled(state.range(0), smooth), qor_zq_kernel_dZQNaturalCubicSpline1D);
}

// A spline of five points that is built, read once and deleted.
const double x[] = {0, 1, 2, 3, 4}, y[] = {0, 1, 8, 27, 64}, site = 2.5;

void gsl_short_life(benchmark::State& state) {
  for (auto _ : state) {
    gsl_spline* const spline = gsl_spline_alloc(gsl_interp_cspline, std::size(x));
    gsl_spline_init(spline, x, y, std::size(x));
    benchmark::DoNotOptimize(gsl_spline_eval(spline, site, nullptr));
    gsl_spline_free(spline);
  }
}
void our_short_life(benchmark::State& state) {
  core_set_threads(1);
  double coeff[ZQ_ORDER_CUBIC * (std::size(x) - 1)], value;
  for (auto _ : state) {
    SplineTask<double>* task = nullptr;
    qor_zq_kernel_dNewTask1D(&task, std::size(x), x, ZQ_NO_HINT, 1, y, ZQ_NO_HINT, 0);
    qor_zq_kernel_dEditPPSpline1D(task, ZQ_ORDER_CUBIC, ZQ_TYPE_STANDARD, ZQ_BC_FREE_END, nullptr, ZQ_IC_NONE, nullptr,
                                  coeff, ZQ_NO_HINT);
    qor_zq_kernel_dZQNaturalCubicSpline1D(task, 0, ZQ_METHOD_DEFAULT, core_services());
    qor_zq_kernel_dZQInterpolate1D(task, ZQ_INTERP_VALUES, ZQ_METHOD_DEFAULT, 1, &site, ZQ_NO_HINT, 0, nullptr, nullptr,
                                   &value, ZQ_NO_HINT, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                   nullptr, nullptr, core_services());
    benchmark::DoNotOptimize(value);
    qor_zq_kernel_DeleteTask(&task);
  }
}

// Both take scratch memory for every spline: let it stay with the process, not go back to the system each time.
const int kept = mallopt(M_TRIM_THRESHOLD, 1 << 30) + mallopt(M_MMAP_THRESHOLD, 1 << 30);

BENCHMARK(gsl)->Arg(20)->Arg(1000)->Arg(100000);
BENCHMARK(ours)->Arg(20)->Arg(1000)->Arg(100000);
BENCHMARK(gsl_short_life);
BENCHMARK(our_short_life);

}  // namespace
