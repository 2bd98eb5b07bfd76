// Many callers at once, each with small tasks of its own: the medians of 3 x 20 values.
#include <thread>
#include <vector>

#include "statistics/timing.h"

namespace {

// The task holds addresses of this function's locals, so it must not outlive the call. Data, task
// and results belong to the calling thread.
void medians(int calls) {
  const i64 p = 3, n = 20, storage = SS_STORAGE_ROWS, count = 1;
  const double half = 0.5;
  const std::vector<double> x = normal_values(p * n);
  double results[p];
  SSTask task{};
  task.integer_width = 1;
  task.dimension = &p;
  task.observation_count = &n;
  task.observation_storage = &storage;
  task.observations = x.data();
  task.quantile_order_count = &count;
  task.quantile_orders = &half;
  task.quantiles = results;
  for (int i = 0; i < calls; ++i) _kivdSSQuantiles(&task, SS_EST_QUANTILES, SS_METHOD_FAST, core_services());
}

// The 40,000 calls are split evenly: 8 callers make 5,000 each. The jthreads join when the vector
// dies at the end of the loop body, so an iteration includes starting and joining them.
void small_tasks(benchmark::State& state) {
  const int callers = int(state.range(0)), calls = 40'000;
  for (auto _ : state) {
    std::vector<std::jthread> threads;
    for (int i = 0; i < callers; ++i) threads.emplace_back(medians, calls / callers);
  }
  state.counters["calls"] = benchmark::Counter(calls, benchmark::Counter::kIsIterationInvariantRate);
}

// Real time, because the work runs on threads other than the one that benchmark measures.
BENCHMARK(small_tasks)->ArgName("callers")->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
