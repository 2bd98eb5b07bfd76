// Basic statistics on one thread, beside GSL and plain loops in turns, and covariances on more and more threads.
#include <gsl/gsl_statistics_double.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "statistics/timing.h"

namespace {

constexpr u64 shape = SS_EST_KURTOSIS | SS_EST_SKEWNESS;  // with them come the moments
constexpr u64 extremes = SS_EST_MINIMUM | SS_EST_MAXIMUM;

// Must stay where it was built: task points at this object's own p, n, layout and form, so a
// copy's task would still refer to the source.
struct Problem {
  i64 p, n, layout, form = SS_MATRIX_FULL;
  std::vector<double> x, results, matrix;
  SSTask task{};

  // The parameters hide the members of the same names, hence this->p and its like below: a plain
  // &p would point at a parameter that is gone once the constructor returns.
  Problem(i64 p, i64 n, i64 layout)
      : p(p), n(n), layout(layout), x(normal_values(p * n)), results(11 * p), matrix(p * p) {
    task.integer_width = 1;
    task.dimension = &this->p;
    task.observation_count = &this->n;
    task.observation_storage = &this->layout;
    task.observations = x.data();
    double* next = results.data();
    // Deals out results in blocks of p, eleven in all, which is why it holds 11 * p values. With p
    // = 20 the mean takes 0 to 19, the minimum starts at 180 and the maximum at 200. A further
    // array needs a larger results.
    for (auto array : {&SSTask::mean, &SSTask::raw_moment_2, &SSTask::raw_moment_3, &SSTask::raw_moment_4,
                       &SSTask::central_moment_2, &SSTask::central_moment_3, &SSTask::central_moment_4,
                       &SSTask::kurtosis, &SSTask::skewness, &SSTask::minimum, &SSTask::maximum}) {
      task.*array = next;
      next += p;
    }
    task.covariance = matrix.data();
    task.covariance_storage = &form;
  }
  // Rows keep a variable's n values together; otherwise the p values of one observation lie
  // together and a variable is read with stride p. With p = 20 and n = 10'000, observation 2 of
  // variable 3 is x[30'002] in rows and x[43] in columns.
  const double* variable(i64 i) const { return x.data() + (layout == SS_STORAGE_ROWS ? i * n : i); }
  i64 stride() const { return layout == SS_STORAGE_ROWS ? 1 : p; }

  void ours(u64 estimates, u64 method) {
    (estimates == extremes ? _kivdSSMinmax : _kivdSSBasic)(&task, estimates, method, core_services());
  }

  // Writes into the same buffers as ours() and plain(), at places of its own choosing: the
  // minimum, for one, lands in the block of the means. The contents therefore depend on who ran
  // last, and just the times are compared.
  void gsl(u64 estimates) {
    double* const mean = task.mean;
    for (i64 i = 0; i < p; ++i) {
      if (estimates == extremes) {
        gsl_stats_minmax(&results[i], &results[p + i], variable(i), stride(), n);
        continue;
      }
      mean[i] = gsl_stats_mean(variable(i), stride(), n);
      if (estimates == shape) {
        // Mean and deviation are worked out once and handed on, so that skewness and kurtosis need
        // not find them again.
        const double deviation = gsl_stats_sd_m(variable(i), stride(), n, mean[i]);
        results[p + i] = gsl_stats_skew_m_sd(variable(i), stride(), n, mean[i], deviation);
        results[2 * p + i] = gsl_stats_kurtosis_m_sd(variable(i), stride(), n, mean[i], deviation);
      }
      // Stopping at j = i fills the lower triangle alone, 210 pairs for p = 20, and ensures that
      // mean[j] is already known from an earlier turn of the outer loop.
      for (i64 j = 0; estimates == SS_EST_COVARIANCE && j <= i; ++j) {
        matrix[i * p + j] = gsl_stats_covariance_m(variable(i), stride(), variable(j), stride(), n, mean[i], mean[j]);
      }
    }
  }

  // Sums in two passes, as one writes them at first.
  void plain(u64 estimates) {
    double* const mean = task.mean;
    for (i64 i = 0; i < p; ++i) {
      const double* const a = variable(i);
      double sum = 0, c2 = 0, c3 = 0, c4 = 0;
      if (estimates == extremes) {
        // Starting from the first value needs n to be at least 1.
        double low = a[0], high = a[0];
        for (i64 k = 0; k < n; ++k) {
          low = std::min(low, a[k * stride()]);
          high = std::max(high, a[k * stride()]);
        }
        results[i] = low;
        results[p + i] = high;
        continue;
      }
      for (i64 k = 0; k < n; ++k) sum += a[k * stride()];
      mean[i] = sum / double(n);
      // The test of estimates inside the condition skips this second pass unless the shape is
      // wanted; c2, c3 and c4 are then stored as zeros.
      for (i64 k = 0; estimates == shape && k < n; ++k) {
        const double d = a[k * stride()] - mean[i];
        c2 += d * d;
        c3 += d * d * d;
        c4 += d * d * d * d;
      }
      results[p + i] = c2;
      results[2 * p + i] = c3;
      results[3 * p + i] = c4;
      for (i64 j = 0; estimates == SS_EST_COVARIANCE && j <= i; ++j) {
        const double* const b = variable(j);
        double c = 0;
        for (i64 k = 0; k < n; ++k) c += (a[k * stride()] - mean[i]) * (b[k * stride()] - mean[j]);
        // Dividing by n - 1 matches gsl_stats_covariance_m and needs at least two observations.
        matrix[i * p + j] = c / double(n - 1);
      }
    }
  }
};

// The three take turns within an iteration, so slow drifts of the machine touch them alike. The
// reported time is that of ours alone, which is why the registrations need UseManualTime.
void beside_others(benchmark::State& state, u64 estimates, u64 method, i64 layout, i64 p, i64 n) {
  Problem problem(p, n, layout);
  Seconds ours{}, gsl{}, plain{};
  core_set_threads(1);
  for (auto _ : state) {
    const Seconds once = time_of([&] { problem.ours(estimates, method); });
    ours += once;
    gsl += time_of([&] { problem.gsl(estimates); });
    plain += time_of([&] { problem.plain(estimates); });
    state.SetIterationTime(once.count());
  }
  state.counters["ns/value"] = ours.count() * 1e9 / double(state.iterations() * problem.x.size());
  // A ratio of two durations is a plain number; above 1 it means that ours was faster.
  state.counters["GSL/ours"] = gsl / ours;
  state.counters["plain/ours"] = plain / ours;
}

// Nothing else is timed here, so the library's own clock serves. The registrations choose real
// time, because the processor time of the calling thread would not show work done on others.
void covariance_on_threads(benchmark::State& state, i64 p, i64 n) {
  Problem problem(p, n, SS_STORAGE_ROWS);
  core_set_threads(state.range(0));
  for (auto _ : state) problem.ours(SS_EST_COVARIANCE, SS_METHOD_FAST);
  state.SetItemsProcessed(state.iterations() * i64(problem.x.size()));
}
// The range gives 1, 2, 4 and 8 threads, on few variables with many observations; the next case
// turns that shape round.
BENCHMARK_CAPTURE(covariance_on_threads, long, 20, 500'000)
    ->ArgName("threads")
    ->RangeMultiplier(2)
    ->Range(1, 8)
    ->UseRealTime();
BENCHMARK_CAPTURE(covariance_on_threads, wide, 2000, 252)->ArgName("threads")->Arg(1)->Arg(8)->UseRealTime();

// The variable exists for its initializer, which registers the cases before main starts. For each
// layout there are nine cases of three methods by three estimates and two of extremes, 22
// together.
const int registered = [] {
  for (auto [layout, layout_name] : {std::pair{SS_STORAGE_ROWS, "rows"}, {SS_STORAGE_COLUMNS, "columns"}}) {
    for (auto [method, name] :
         {std::pair{SS_METHOD_FAST, "fast"}, {SS_METHOD_ONE_PASS, "one-pass"}, {SS_METHOD_TWO_PASS, "two-pass"}}) {
      for (auto [estimates, what] :
           {std::pair{u64(SS_EST_MEAN), "mean"}, {shape, "shape"}, {u64(SS_EST_COVARIANCE), "covariance"}}) {
        // Names read like shape/one-pass/rows.
        benchmark::RegisterBenchmark((std::string(what) + "/" + name + "/" + layout_name).c_str(), beside_others,
                                     estimates, method, layout, 20, 10'000)
            ->UseManualTime();
      }
    }
    // With a single variable the stride is 1 in both layouts, so those two cases read memory in
    // the same order.
    for (auto [p, n] : {std::pair{20, 10'000}, {1, 100'000}}) {
      benchmark::RegisterBenchmark(("extremes of " + std::to_string(p) + "/" + layout_name).c_str(), beside_others,
                                   extremes, SS_METHOD_FAST, layout, p, n)
          ->UseManualTime();
    }
  }
  return 0;
}();

}  // namespace
