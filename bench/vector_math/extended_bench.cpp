// The extended-precision functions beside glibc's.
#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "qor/pux_extended.h"

namespace {

using Function = long double(long double);

// Times one scalar function over 1024 arguments through a pointer, so qor's function and glibc's
// bear the same call cost.
void time(benchmark::State& state, Function* f, long double low, long double high) {
  std::vector<long double> x(1024);
  // 619 is odd and so shares no factor with 1024: i * 619 % 1024 visits each step once, in mixed
  // order (0, 619, 214, ...). For 0 to 100, x[1] is about 60.4; low itself is used, high is not.
  for (std::size_t i = 0; i < x.size(); ++i) x[i] = low + (high - low) * (i * 619 % x.size()) / x.size();
  for (auto _ : state) {
    // Without DoNotOptimize the unused results could let the compiler drop the calls.
    for (long double v : x) benchmark::DoNotOptimize(f(v));
  }
  state.SetItemsProcessed(state.iterations() * x.size());
}

void add(const char* name, Function* ours, Function* glibc, long double low, long double high) {
  benchmark::RegisterBenchmark(name, time, ours, low, high);
  benchmark::RegisterBenchmark((std::string(name) + "/glibc").c_str(), time, glibc, low, high);
}

// Runs during static initialization, so both benchmarks of each pair are registered before main
// starts.
const bool added = [] {
  add("sqrt", qor_pux_kernel_sqrtl_scalar, sqrtl, 0, 100);
  add("exp", qor_pux_kernel_expl_scalar, expl, -50, 50);
  add("log", qor_pux_kernel_logl_scalar, logl, 0, 100);
  add("log1p", qor_pux_kernel_log1pl_scalar, log1pl, -0.9, 10);
  add("sin", qor_pux_kernel_sinl_scalar, sinl, -10, 10);
  add("cos", qor_pux_kernel_cosl_scalar, cosl, -10, 10);
  // Arguments from 1e20 span more than 1e19 turns, so their reduction needs far more digits of pi
  // than that of arguments near 10.
  add("sin, large", qor_pux_kernel_sinl_scalar, sinl, 1e20L, 1e22L);
  add("tan", qor_pux_kernel_tanl_scalar, tanl, -10, 10);
  add("asin", qor_pux_kernel_asinl_scalar, asinl, -1, 1);
  add("acos", qor_pux_kernel_acosl_scalar, acosl, -1, 1);
  add("atan", qor_pux_kernel_atanl_scalar, atanl, -10, 10);
  add("sinh", qor_pux_kernel_sinhl_scalar, sinhl, -10, 10);
  add("cosh", qor_pux_kernel_coshl_scalar, coshl, -10, 10);
  add("tanh", qor_pux_kernel_tanhl_scalar, tanhl, -5, 5);
  add("asinh", qor_pux_kernel_asinhl_scalar, asinhl, -50, 50);
  add("acosh", qor_pux_kernel_acoshl_scalar, acoshl, 1, 50);
  add("atanh", qor_pux_kernel_atanhl_scalar, atanhl, -1, 1);
  return true;
}();

}  // namespace
