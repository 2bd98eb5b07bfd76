// What the data-fitting benchmarks share: their data, and timing in turns with GSL.
#pragma once
#include <benchmark/benchmark.h>
#include <gsl/gsl_spline.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <random>
#include <vector>

#include "core_controls.h"
#include "qor/zq_entries.h"

// Between 0 and 1.
inline std::vector<double> random_numbers(i64 n, bool sorted = false) {
  static std::mt19937_64 engine;
  std::vector<double> numbers(n);
  for (double& number : numbers) number = std::uniform_real_distribution(0.0, 1.0)(engine);
  if (sorted) std::ranges::sort(numbers);
  return numbers;
}

// A task for a cubic spline with free ends through the points (x, y).
struct CubicTask {
  std::vector<double> x, y, coeff = std::vector<double>(ZQ_ORDER_CUBIC * x.size());
  SplineTask<double>* task = nullptr;

  CubicTask(std::vector<double> breakpoints, std::vector<double> values)
      : x(std::move(breakpoints)), y(std::move(values)) {
    qor_zq_kernel_dNewTask1D(&task, std::ssize(x), x.data(), ZQ_NO_HINT, 1, y.data(), ZQ_NO_HINT, 0);
    qor_zq_kernel_dEditPPSpline1D(task, ZQ_ORDER_CUBIC, ZQ_TYPE_STANDARD, ZQ_BC_FREE_END, nullptr, ZQ_IC_NONE, nullptr,
                                  coeff.data(), ZQ_NO_HINT);
  }
  CubicTask(const CubicTask&) = delete;
  ~CubicTask() { qor_zq_kernel_DeleteTask(&task); }

  i32 build(ConstructionEntry<double>* construct) { return construct(task, 0, ZQ_METHOD_DEFAULT, core_services()); }
};

// Such a task for f(i, x[i]) on nx breakpoints about 1 apart.
inline CubicTask sampled(i64 nx, double (*f)(double i, double x)) {
  std::vector<double> x(nx), y(nx);
  for (i64 i = 0; i < nx; ++i) {
    x[i] = double(i) + 0.3 * std::sin(double(i));
    y[i] = f(double(i), x[i]);
  }
  return {std::move(x), std::move(y)};
}

// Times the construction of a spline on one thread, or GSL's.
inline void time_construction(benchmark::State& state, CubicTask&& data, ConstructionEntry<double>* construct) {
  core_set_threads(1);
  for (auto _ : state) {
    if (data.build(construct)) state.SkipWithError("refused");
  }
  state.SetItemsProcessed(state.iterations() * std::ssize(data.x));
}
inline void time_construction(benchmark::State& state, const CubicTask& data, const gsl_interp_type* type) {
  gsl_interp* const spline = gsl_interp_alloc(type, data.x.size());
  for (auto _ : state) gsl_interp_init(spline, data.x.data(), data.y.data(), data.x.size());
  gsl_interp_free(spline);
  state.SetItemsProcessed(state.iterations() * std::ssize(data.x));
}

// A natural cubic spline through random points, ours and GSL's.
struct RandomSpline : CubicTask {
  static constexpr i64 nx = 10'000;
  gsl_spline* gsl = gsl_spline_alloc(gsl_interp_cspline, nx);

  RandomSpline() : CubicTask(random_numbers(nx, true), random_numbers(nx)) {
    build(qor_zq_kernel_dZQNaturalCubicSpline1D);
    gsl_spline_init(gsl, x.data(), y.data(), nx);
  }
  ~RandomSpline() { gsl_spline_free(gsl); }

  // GSL takes no sites beyond the breakpoints.
  double within(double site) const { return std::clamp(site, x.front(), x.back()); }
};
inline const RandomSpline& random_spline() {
  static const RandomSpline spline;
  return spline;
}

// Times ours() on one thread and theirs(accelerator) in turns. It reports our nanoseconds for each of `count` elements
// under the name `unit`, and GSL's time over ours.
void time_beside_gsl(benchmark::State& state, const char* unit, i64 count, auto ours, auto theirs) {
  const auto seconds = [](auto run) {
    const auto start = std::chrono::steady_clock::now();
    run();
    benchmark::ClobberMemory();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  };
  gsl_interp_accel* const accelerator = gsl_interp_accel_alloc();
  core_set_threads(1);
  double our_total = 0, their_total = 0;
  for (auto _ : state) {
    const double time = seconds(ours);
    state.SetIterationTime(time);
    our_total += time;
    their_total += seconds([&] { theirs(accelerator); });
  }
  gsl_interp_accel_free(accelerator);
  state.counters[unit] = our_total * 1e9 / double(state.iterations() * count);
  state.counters["GSL/ours"] = their_total / our_total;
}
