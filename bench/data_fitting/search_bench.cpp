// The cell search of 100,000 sites or a few among 10,000 breakpoints, beside GSL's in turns.
#include "fitting_bench.h"
#include "qor/zq_kernels.h"

namespace {

// all_sites must be a multiple of nsite: both the sorting loop and the wrap in theirs() stop by
// equality with the end, which another step would jump over.
constexpr i64 nx = 10000, block = 64, all_sites = 100'000;

// In blocks of sites, as interpolation searches, or all at once. Calls for fewer sites take them in turns, since a
// processor learns those that repeat.
void search(benchmark::State& state, i64 x_hint, i64 site_hint, bool blocks, i64 nsite = all_sites) {
  std::mt19937 random(3);
  std::uniform_real_distribution<double> shift(0, 0.9);
  std::vector<double> x(nx), sites(all_sites);
  // The shift is below 0.9, so neighbours are more than 0.1 apart and the breakpoints strictly
  // ascend.
  for (i64 i = 0; i < nx; ++i) x[i] = double(i) + shift(random);
  std::uniform_real_distribution<double> within(x[0], x[nx - 1]);
  for (double& s : sites) s = within(random);
  const bool sorted = site_hint == ZQ_SITES_SORTED;
  if (sorted) {
    // Sorts each call's portion by itself. With nsite = 1000 that makes 100 ascending runs, not
    // one ascending array.
    for (auto begin = sites.begin(); begin != sites.end(); begin += nsite) std::sort(begin, begin + nsite);
  }
  // The current portion, shared by both lambdas through capture by reference.
  const double* site = sites.data();

  SplineTask<double>* task = nullptr;
  const std::vector<double> ends{x[0], x[nx - 1]};
  // With the uniform hint the task gets just the two ends of the range, otherwise all nx
  // breakpoints.
  qor_zq_kernel_dNewTask1D(&task, nx, x_hint == ZQ_X_UNIFORM ? ends.data() : x.data(), x_hint, 0, nullptr, 0, 0);
  std::vector<i32> cells(nsite);
  std::vector<size_t> gsl_cells(nsite);
  auto ours = [&] {
    if (!blocks) {
      qor_zq_kernel_dZQSearch1D(task, 0, nsite, site, site_hint, nullptr, cells.data(), nullptr, nullptr,
                                core_services());
      return;
    }
    // start is passed to one block after another, so the kernel can carry its position across
    // them. The last block may be short: 100,000 sites make 1562 blocks of 64 and one of 32.
    i32 start = 0;
    for (i64 i = 0; i < nsite; i += block) {
      (sorted ? qor_zq_kernel_dZQSortedSearch1D32 : qor_zq_kernel_dZQHybridSearch1D32)(
          nx, x.data(), std::min(block, nsite - i), site + i, &start, nullptr, task->bucket_count, task->bucket_table,
          &cells[i], 0, nullptr, nullptr, nullptr, nullptr, task->bucket_scale);
    }
  };
  // Sorted sites go through the accelerator, which tries the last interval first; unsorted ones
  // take a plain bisection.
  auto theirs = [&](gsl_interp_accel* accelerator) {
    for (i64 i = 0; i < nsite; ++i) {
      gsl_cells[i] = sorted ? gsl_interp_accel_find(accelerator, x.data(), nx, site[i])
                            : gsl_interp_bsearch(x.data(), site[i], 0, nx - 1);
    }
    // The portion advances here and not in ours(). As time_beside_gsl runs ours() first, both
    // search the same sites in a turn; after the last portion it starts over.
    site += nsite;
    if (site == sites.data() + all_sites) site = sites.data();
  };
  time_beside_gsl(state, "ns/site", nsite, ours, theirs);
  qor_zq_kernel_DeleteTask(&task);
}

BENCHMARK_CAPTURE(search, sorted, ZQ_NO_HINT, ZQ_SITES_SORTED, false)->UseManualTime();
BENCHMARK_CAPTURE(search, sorted_blocks, ZQ_NO_HINT, ZQ_SITES_SORTED, true)->UseManualTime();
BENCHMARK_CAPTURE(search, few_sorted, ZQ_NO_HINT, ZQ_SITES_SORTED, false, 100)->UseManualTime();
BENCHMARK_CAPTURE(search, thousand_sorted, ZQ_NO_HINT, ZQ_SITES_SORTED, false, 1000)->UseManualTime();
BENCHMARK_CAPTURE(search, unsorted, ZQ_NO_HINT, ZQ_NO_HINT, false)->UseManualTime();
BENCHMARK_CAPTURE(search, unsorted_blocks, ZQ_NO_HINT, ZQ_NO_HINT, true)->UseManualTime();
BENCHMARK_CAPTURE(search, quasi_uniform, ZQ_X_QUASI_UNIFORM, ZQ_NO_HINT, false)->UseManualTime();
BENCHMARK_CAPTURE(search, uniform, ZQ_X_UNIFORM, ZQ_NO_HINT, false)->UseManualTime();

}  // namespace
