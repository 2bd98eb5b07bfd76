// Robust statistics on one thread, beside GSL and OpenBLAS in turns.
#include <gsl/gsl_statistics_double.h>

#include <cmath>
#include <vector>

#include "statistics/timing.h"
#include "support/qor_blas.h"

namespace {

// Like the tasks of the other benchmarks, it points at its own members and must not be copied.
struct Data : SSTask {
  i64 p, n, rows = SS_STORAGE_ROWS, columns = SS_STORAGE_COLUMNS;
  std::vector<double> x;

  Data(i64 p, i64 n) : SSTask{}, p(p), n(n), x(normal_values(p * n)) {
    integer_width = 1;
    dimension = &this->p;
    observation_count = &this->n;
    observations = x.data();
    observation_storage = &rows;
    core_set_threads(1);
  }
};

// Calls both in turn on data that neither may change, since nothing is restored between calls.
// Iteration time is that of ours, so cases need UseManualTime.
template <class Ours, class Theirs> void beside(benchmark::State& state, const Ours& ours, const Theirs& theirs) {
  Seconds our_time{}, their_time{};
  for (auto _ : state) {
    const Seconds once = time_of(ours);
    our_time += once;
    their_time += time_of(theirs);
    state.SetIterationTime(once.count());
  }
  state.counters["peer/ours"] = their_time / our_time;
}

void deviations(benchmark::State& state, u64 estimate) {
  Data task(10, state.range(0));
  std::vector<double> results(task.p), work(task.n);
  // Both outputs may share one array because a run asks for just one of the two estimates.
  task.median_abs_deviation = task.mean_abs_deviation = results.data();
  beside(
      state, [&] { _kivdSSMAD(&task, estimate, SS_METHOD_FAST, core_services()); },
      [&] {
        for (i64 i = 0; i < task.p; ++i) {
          const double* const v = task.x.data() + i * task.n;
          // gsl_stats_mad0 gives the bare median of the deviations, without the factor that
          // gsl_stats_mad applies for normal data. It needs work space for n values.
          results[i] = estimate == SS_EST_MEAN_ABS_DEVIATION ? gsl_stats_absdev(v, 1, task.n)
                                                             : gsl_stats_mad0(v, 1, task.n, work.data());
        }
      });
}

// The peer is the usual way: distances times matrix by BLAS, then scalar products.
void mahalanobis(benchmark::State& state) {
  const i64 p = state.range(0), n = 2048, none = 0;
  Data task(p, n);
  // Columns keep the p values of an observation together, so the peer can treat x as a matrix with
  // one observation per column, at x[j * p + i].
  task.observation_storage = &task.columns;
  std::vector<double> centre(p, 10), inverse(p * p, 0.01), distances(n), d(p * n), product(p * n);
  // Steps of p + 1 walk the diagonal: 0, 4 and 8 for p = 3. With 2 there and 0.01 elsewhere the
  // matrix is positive definite, so no squared distance is negative and the root below is defined.
  for (i64 i = 0; i < p; ++i) inverse[i * (p + 1)] = 2;
  task.mahalanobis = {&none, &task.n, centre.data(), inverse.data(), distances.data(), nullptr, {}, nullptr};
  beside(
      state, [&] { _kivdSSMahDistance(&task, 0, 0, core_services()); },
      [&] {
        const double one = 1, zero = 0;
        for (i64 j = 0; j < n; ++j) {
          for (i64 i = 0; i < p; ++i) d[j * p + i] = task.x[j * p + i] - centre[i];
        }
        // Multiplies from the left and reads just the lower triangle of the symmetric matrix, for
        // all n observations at once.
        qor_blas_xdsymm("L", "L", &p, &n, &one, inverse.data(), &p, d.data(), &p, &zero, product.data(), &p);
        for (i64 j = 0; j < n; ++j) {
          // The scalar product of d with its product completes the squared distance. For p = 3 and
          // d = (1, 0, 2) it is 2 * 5 + 0.01 * 4 = 10.04, and the distance is about 3.169.
          double sum = 0;
          for (i64 i = 0; i < p; ++i) sum += d[j * p + i] * product[j * p + i];
          distances[j] = std::sqrt(sum);
        }
      });
}

BENCHMARK_CAPTURE(deviations, median, SS_EST_MEDIAN_ABS_DEVIATION)->Arg(1000)->Arg(100'000)->UseManualTime();
BENCHMARK_CAPTURE(deviations, mean, SS_EST_MEAN_ABS_DEVIATION)->Arg(1000)->Arg(100'000)->UseManualTime();
BENCHMARK(mahalanobis)->Arg(3)->Arg(10)->Arg(50)->Arg(120)->UseManualTime();

}  // namespace
