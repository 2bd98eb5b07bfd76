// A natural cubic spline of 10,000 breakpoints, interpolated beside GSL in turns, and on more and more threads.
#include "fitting_bench.h"

namespace {

struct Sites {
  bool sorted;
  std::vector<double> site, r;

  // Clamping to the spline's first and last breakpoints keeps ascending sites ascending, so the
  // sorted flag stays true afterwards.
  Sites(i64 n, bool sorted) : sorted(sorted), site(random_numbers(n, sorted)), r(n) {
    for (double& s : site) s = random_spline().within(s);
  }
  void interpolate() {
    // The hint follows the flag and must match the order of the sites.
    qor_zq_kernel_dZQInterpolate1D(random_spline().task, ZQ_INTERP_VALUES, ZQ_METHOD_DEFAULT, std::ssize(site),
                                   site.data(), sorted ? ZQ_SITES_SORTED : ZQ_NO_HINT, 0, nullptr, nullptr, r.data(),
                                   ZQ_NO_HINT, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                   nullptr, core_services());
  }
  // The accelerator remembers the last interval found, which pays off when successive sites lie
  // close together, as sorted ones do.
  void interpolate_by_gsl(gsl_interp_accel* accelerator) {
    const gsl_spline* const spline = random_spline().gsl;
    for (std::size_t i = 0; i < site.size(); ++i) r[i] = gsl_spline_eval(spline, site[i], accelerator);
  }
};

void beside_gsl(benchmark::State& state) {
  constexpr i64 n = 100'000;
  // The argument 1 or 0 becomes the bool sorted.
  Sites sites(n, state.range(0));
  time_beside_gsl(
      state, "ns/site", n, [&] { sites.interpolate(); },
      [&](gsl_interp_accel* accelerator) { sites.interpolate_by_gsl(accelerator); });
}
// Manual time, since time_beside_gsl reports our share of an iteration and leaves GSL's out.
BENCHMARK(beside_gsl)->ArgName("sorted")->Arg(1)->Arg(0)->UseManualTime();

void on_threads(benchmark::State& state) {
  constexpr i64 n = 1'000'000;
  Sites sites(n, state.range(0));
  core_set_threads(state.range(1));
  for (auto _ : state) sites.interpolate();
  state.SetItemsProcessed(state.iterations() * n);
}
// The product gives eight runs: sorted and unsorted sites, on 1, 2, 4 and 8 threads.
BENCHMARK(on_threads)->ArgNames({"sorted", "threads"})->ArgsProduct({{1, 0}, {1, 2, 4, 8}})->UseRealTime();

}  // namespace
