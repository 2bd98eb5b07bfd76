// A natural cubic spline of 10,000 breakpoints, integrated beside GSL in turns, and on more and more threads.
#include "fitting_bench.h"

namespace {

// Ascending limits anywhere in the spline, so many intervals apart on the average. GSL takes no others.
struct Pairs {
  std::vector<double> left, right, r;

  Pairs(i64 n, i64 intervals) : left(random_numbers(n)), right(random_numbers(n)), r(n) {
    const double mean_distance = double(intervals) / RandomSpline::nx;
    for (i64 i = 0; i < n; ++i) {
      left[i] = random_spline().within(left[i]);
      right[i] = random_spline().within(left[i] + 2 * right[i] * mean_distance);
    }
  }
  void integrate(const double* left_hint = nullptr, const double* right_hint = nullptr) {
    qor_zq_kernel_dZQIntegrate1D(random_spline().task, ZQ_METHOD_DEFAULT, std::ssize(left), left.data(), ZQ_NO_HINT,
                                 right.data(), ZQ_NO_HINT, left_hint, right_hint, r.data(), ZQ_NO_HINT, nullptr,
                                 nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, core_services());
  }
  void integrate_by_gsl(gsl_interp_accel* accelerator) {
    const gsl_spline* const spline = random_spline().gsl;
    for (std::size_t i = 0; i < left.size(); ++i) r[i] = gsl_spline_eval_integ(spline, left[i], right[i], accelerator);
  }
};

void beside_gsl(benchmark::State& state) {
  constexpr i64 n = 10'000;
  Pairs pairs(n, state.range(0));
  time_beside_gsl(
      state, "ns/pair", n, [&] { pairs.integrate(); },
      [&](gsl_interp_accel* accelerator) { pairs.integrate_by_gsl(accelerator); });
}
BENCHMARK(beside_gsl)->ArgName("intervals")->Arg(1)->Arg(10)->Arg(100)->Arg(3000)->UseManualTime();

// The same, but with a-priori cells at both ends of the spline.
void between_apriori_cells(benchmark::State& state) {
  constexpr i64 n = 10'000;
  constexpr double first[] = {0, 1, 0, 0, 2}, last[] = {0, 1, 0, 0, RandomSpline::nx - 1};
  Pairs pairs(n, state.range(0));
  time_beside_gsl(
      state, "ns/pair", n, [&] { pairs.integrate(first, last); },
      [&](gsl_interp_accel* accelerator) { pairs.integrate_by_gsl(accelerator); });
}
BENCHMARK(between_apriori_cells)->ArgName("intervals")->Arg(10)->Arg(3000)->UseManualTime();

void on_threads(benchmark::State& state) {
  constexpr i64 n = 1'000'000;
  Pairs pairs(n, 30);
  core_set_threads(state.range(0));
  for (auto _ : state) pairs.integrate();
  state.SetItemsProcessed(state.iterations() * n);
}
BENCHMARK(on_threads)->ArgName("threads")->Arg(1)->Arg(2)->Arg(4)->Arg(8)->UseRealTime();

}  // namespace
