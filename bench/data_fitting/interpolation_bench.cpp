// A natural cubic spline of 10,000 breakpoints, interpolated beside GSL in turns, and on more and more threads.
#include <benchmark/benchmark.h>
#include <gsl/gsl_spline.h>

#include <algorithm>
#include <chrono>
#include <random>
#include <vector>

#include "core_controls.h"
#include "qor/zq_entries.h"

namespace {

std::vector<double> random_numbers(i64 n, bool sorted) {
  static std::mt19937_64 engine;
  std::vector<double> numbers(n);
  for (double& number : numbers) number = std::uniform_real_distribution(0.0, 1.0)(engine);
  if (sorted) std::sort(numbers.begin(), numbers.end());
  return numbers;
}

struct Spline {
  static constexpr i64 nx = 10'000;
  std::vector<double> x = random_numbers(nx, true), y = random_numbers(nx, false), coeff = std::vector<double>(4 * nx);
  SplineTask<double>* task = nullptr;
  gsl_spline* gsl = gsl_spline_alloc(gsl_interp_cspline, nx);

  Spline() {
    qor_zq_kernel_dNewTask1D(&task, nx, x.data(), 0, 1, y.data(), 0, 0);
    qor_zq_kernel_dEditPPSpline1D(task, 4, 0, ZQ_BC_FREE_END, nullptr, 0, nullptr, coeff.data(), 0);
    qor_zq_kernel_dZQNaturalCubicSpline1D(task, 0, 0, core_services());
    gsl_spline_init(gsl, x.data(), y.data(), nx);
  }

  std::vector<double> sites(i64 n, bool sorted) const {
    std::vector<double> sites = random_numbers(n, sorted);
    for (double& site : sites) site = std::clamp(site, x.front(), x.back());  // GSL takes no others
    return sites;
  }

  void interpolate(const std::vector<double>& site, bool sorted, std::vector<double>& r) const {
    qor_zq_kernel_dZQInterpolate1D(task, 1, 0, i64(site.size()), site.data(), sorted ? ZQ_SITES_SORTED : 0, 0, nullptr,
                                   nullptr, r.data(), 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                   nullptr, nullptr, core_services());
    benchmark::ClobberMemory();
  }
};

const Spline& spline() {
  static const Spline spline;
  return spline;
}

void beside_gsl(benchmark::State& state) {
  using Clock = std::chrono::steady_clock;
  using Seconds = std::chrono::duration<double>;
  const bool sorted = state.range(0);
  const std::vector<double> site = spline().sites(100'000, sorted);
  std::vector<double> r(site.size());
  gsl_interp_accel* const cell = gsl_interp_accel_alloc();
  Seconds ours{}, gsls{};
  core_set_threads(1);
  for (auto _ : state) {
    const auto start = Clock::now();
    spline().interpolate(site, sorted, r);
    const auto middle = Clock::now();
    for (std::size_t i = 0; i < site.size(); ++i) r[i] = gsl_spline_eval(spline().gsl, site[i], cell);
    benchmark::ClobberMemory();
    gsls += Clock::now() - middle;
    ours += middle - start;
    state.SetIterationTime(Seconds(middle - start).count());
  }
  gsl_interp_accel_free(cell);
  state.counters["ns/site"] = ours.count() * 1e9 / double(state.iterations() * site.size());
  state.counters["GSL/ours"] = gsls / ours;
}
BENCHMARK(beside_gsl)->ArgName("sorted")->Arg(1)->Arg(0)->UseManualTime();

void on_threads(benchmark::State& state) {
  const bool sorted = state.range(0);
  const std::vector<double> site = spline().sites(1'000'000, sorted);
  std::vector<double> r(site.size());
  core_set_threads(state.range(1));
  for (auto _ : state) spline().interpolate(site, sorted, r);
  state.SetItemsProcessed(state.iterations() * i64(site.size()));
}
BENCHMARK(on_threads)->ArgNames({"sorted", "threads"})->ArgsProduct({{1, 0}, {1, 2, 4, 8}})->UseRealTime();

}  // namespace
