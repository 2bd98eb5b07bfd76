// Building a natural cubic spline through one function's values, beside GSL's.
#include <malloc.h>

#include "fitting_bench.h"

namespace {

double smooth(double, double x) { return std::sin(0.1 * x); }

void gsl(benchmark::State& state) { time_construction(state, sampled(state.range(0), smooth), gsl_interp_cspline); }
void ours(benchmark::State& state) {
  time_construction(state, sampled(state.range(0), smooth), qor_zq_kernel_dZQNaturalCubicSpline1D);
}

// Both take scratch memory for every spline: let it stay with the process, not go back to the system each time.
const int kept = mallopt(M_TRIM_THRESHOLD, 1 << 30) + mallopt(M_MMAP_THRESHOLD, 1 << 30);

BENCHMARK(gsl)->Arg(20)->Arg(1000)->Arg(100000);
BENCHMARK(ours)->Arg(20)->Arg(1000)->Arg(100000);

}  // namespace
