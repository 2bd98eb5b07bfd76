// A natural cubic spline of 10,000 breakpoints, integrated beside GSL in turns, and on more and more threads.
#include <benchmark/benchmark.h>
#include <gsl/gsl_spline.h>

#include <algorithm>
#include <chrono>
#include <random>
#include <vector>

#include "core_controls.h"
#include "qor/zq_entries.h"

namespace {

double random_number() {
  static std::mt19937_64 engine;
  return std::uniform_real_distribution(0.0, 1.0)(engine);
}

struct Spline {
  static constexpr i64 nx = 10'000;
  std::vector<double> x = std::vector<double>(nx), y = x, coeff = std::vector<double>(4 * nx);
  SplineTask<double>* task = nullptr;
  gsl_spline* gsl = gsl_spline_alloc(gsl_interp_cspline, nx);

  Spline() {
    std::generate(x.begin(), x.end(), random_number);
    std::generate(y.begin(), y.end(), random_number);
    std::sort(x.begin(), x.end());
    qor_zq_kernel_dNewTask1D(&task, nx, x.data(), 0, 1, y.data(), 0, 0);
    qor_zq_kernel_dEditPPSpline1D(task, 4, 0, ZQ_BC_FREE_END, nullptr, 0, nullptr, coeff.data(), 0);
    qor_zq_kernel_dZQNaturalCubicSpline1D(task, 0, 0, core_services());
    gsl_spline_init(gsl, x.data(), y.data(), nx);
  }
};

const Spline& spline() {
  static const Spline spline;
  return spline;
}

// Ascending limits anywhere in the spline, so many intervals apart on the average. GSL takes no others.
struct Pairs {
  std::vector<double> left, right, r;

  Pairs(i64 n, i64 intervals) : left(n), right(n), r(n) {
    const double first = spline().x.front(), last = spline().x.back();
    for (i64 i = 0; i < n; ++i) {
      left[i] = std::clamp(random_number(), first, last);
      right[i] = std::clamp(left[i] + 2 * random_number() * double(intervals) / Spline::nx, first, last);
    }
  }
  void integrate() {
    qor_zq_kernel_dZQIntegrate1D(spline().task, 0, i64(left.size()), left.data(), 0, right.data(), 0, nullptr, nullptr,
                                 r.data(), 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                 core_services());
    benchmark::ClobberMemory();
  }
  void integrate_by_gsl(gsl_interp_accel* cell) {
    for (std::size_t i = 0; i < left.size(); ++i) r[i] = gsl_spline_eval_integ(spline().gsl, left[i], right[i], cell);
    benchmark::ClobberMemory();
  }
};

void beside_gsl(benchmark::State& state) {
  using Clock = std::chrono::steady_clock;
  using Seconds = std::chrono::duration<double>;
  Pairs pairs(10'000, state.range(0));
  gsl_interp_accel* const cell = gsl_interp_accel_alloc();
  Seconds ours{}, gsls{};
  core_set_threads(1);
  for (auto _ : state) {
    const auto start = Clock::now();
    pairs.integrate();
    const auto middle = Clock::now();
    pairs.integrate_by_gsl(cell);
    gsls += Clock::now() - middle;
    ours += middle - start;
    state.SetIterationTime(Seconds(middle - start).count());
  }
  gsl_interp_accel_free(cell);
  state.counters["ns/pair"] = ours.count() * 1e9 / double(state.iterations() * pairs.left.size());
  state.counters["GSL/ours"] = gsls / ours;
}
BENCHMARK(beside_gsl)->ArgName("intervals")->Arg(1)->Arg(10)->Arg(100)->Arg(3000)->UseManualTime();

void on_threads(benchmark::State& state) {
  Pairs pairs(1'000'000, 30);
  core_set_threads(state.range(0));
  for (auto _ : state) pairs.integrate();
  state.SetItemsProcessed(state.iterations() * i64(pairs.left.size()));
}
BENCHMARK(on_threads)->ArgName("threads")->Arg(1)->Arg(2)->Arg(4)->Arg(8)->UseRealTime();

}  // namespace
