// The median absolute deviation (MAD) and the mean absolute deviation of each variable.
#include <atomic>

#include "statistics/robust/deviation.h"
#include "statistics/task/checks.h"
#include "statistics/workspace.h"

namespace {

// The median of a variable, or NaN if it holds one.
template <class T> i32 find_median(const Observations<T>& variable, T* median, const SSServices* services) {
  const i64 one = 1;
  const T half = T(0.5);
  OwnTask<T> task(variable);
  task.quantile_order_count = &one;
  task.quantile_orders = &half;
  task.quantiles = median;
  const auto entry = by_precision<T>(_kivsSSQuantiles, _kivdSSQuantiles);
  return entry(&task, SS_EST_QUANTILES, SS_METHOD_FAST, services);
}

// Both kinds take the same way. The variables' centres may be given.
template <class T, class FindCentre>
i32 find_deviations(const SSTask& task, const Observations<T>& x, const FindCentre& find_centre, const T* centres,
                    T* results, const SSServices* services) {
  const Threads threads(services, x.p);
  T* rooms;
  const Workspace workspace(Array(rooms, threads.count() * x.n));
  if (!workspace) return SS_ERR_NO_MEMORY;
  std::atomic<i32> status = SS_OK;
  threads.for_each(x.p, [&](i64 i, i64 thread) {
    if (!is_selected(task, i)) return;
    T* const room = rooms + thread * x.n;
    const bool dense = x.rows || x.p == 1;
    for (i64 j = 0; j < x.n && !dense; ++j) room[j] = x.x[j * x.p + i];
    const Observations<T> variable = one_variable<T>(dense ? x.x + i * x.n : room, x.n, x.weights);
    T centre = centres ? centres[i] : T(0);
    const i32 failed = find_deviation(variable, find_centre, centres != nullptr, room, centre, results[i], services);
    if (failed < 0) status = failed;
  });
  return status;
}

template <class T> i32 absolute_deviations(const SSTask* task, u64 estimates, u64 method, const SSServices* services) {
  using enum Check;
  if (const i32 status = check_observations(task, {dimension, count, storage_pointer, storage_code, values})) {
    return status;
  }
  Observations<T> x = observations_of<T>(*task, nullptr);

  if (estimates & SS_EST_MEDIAN_ABS_DEVIATION) {
    if (!task->median_abs_deviation) return SS_ERR_MEDIAN_ABS_DEVIATION;
    if (!(method & SS_METHOD_FAST)) return SS_ERR_METHOD;
    const T* const centres = nullptr;
    const i32 status = find_deviations<T>(*task, x, find_median<T>, centres, task->median_abs_deviation, services);
    if (status) return status;
  }
  if (estimates & SS_EST_MEAN_ABS_DEVIATION) {
    if (!task->mean_abs_deviation) return SS_ERR_MEAN_ABS_DEVIATION;
    if (!(method & (SS_METHOD_FAST | SS_METHOD_TWO_PASS))) return SS_ERR_METHOD;
    const bool given = method & SS_METHOD_TWO_PASS;
    if (given && !task->mean) return SS_ERR_MEAN;
    const T* const means = given ? task->mean : SSArray();
    x.weights = task->weights;
    return find_deviations<T>(*task, x, find_means<T>, means, task->mean_abs_deviation, services);
  }
  return SS_OK;
}

}  // namespace

#define SS_DEFINE(P, T)                                                                     \
  i32 _kiv##P##SSMAD(SSTask* task, u64 estimates, u64 method, const SSServices* services) { \
    return absolute_deviations<T>(task, estimates, method, services);                       \
  }
SS_PRECISIONS(SS_DEFINE)
