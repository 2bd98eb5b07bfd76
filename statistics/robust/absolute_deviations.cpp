// The median absolute deviation (MAD) and the mean absolute deviation of each variable.
#include <atomic>

#include "statistics/order/variables.h"
#include "statistics/robust/deviation.h"
#include "statistics/task/checks.h"
#include "statistics/workspace.h"

namespace {

// The median of each variable, or NaN for one that holds such.
template <class T> i32 find_medians_of_numbers(const Observations<T>& x, T* medians, const SSServices* services) {
  // The task holds the addresses of these two locals, so they must outlive the call of the entry.
  const i64 one = 1;
  const T half = T(0.5);
  OwnTask<T> task(x);
  task.quantile_order_count = &one;
  task.quantile_orders = &half;
  task.quantiles = medians;
  const auto entry = by_precision<T>(_kivsSSQuantiles, _kivdSSQuantiles);
  return entry(&task, SS_EST_QUANTILES, SS_METHOD_FAST, services);
}

// How many variables are taken at a time. A request of its own for each of many short ones would take ten times as long
// as their sums. Longer ones gain nothing by it, and floats would lose.
template <class T> i64 batch_size(i64 n, i64 count, i64 threads) {
  constexpr i64 most_values = 8192, longest = sizeof(T) == 4 ? 1024 : 4096;
  // The second term shares the variables among the threads: 20 of 100 observations on 8 threads
  // give min(81, 3) = 3. With 1000 variables it is min(81, 125) = 81, where the first term keeps a
  // batch within 8192 values.
  return n > longest ? 1 : std::min(most_values / n, (count - 1) / threads + 1);
}

// Both kinds take the same way. The variables' centres may be given.
template <class T, class FindCentres>
i32 find_deviations(const SSTask& task, const Observations<T>& x, const FindCentres& find_centres, const T* given,
                    T* results, const SSServices* services) {
  const i64 count = selected_count(task);
  if (count == 0) return SS_OK;
  const Threads threads(services, count);
  const i64 size = batch_size<T>(x.n, count, threads.count());
  i64* selected;
  T *rooms, *all_centres, *all_deviations;
  // Each thread has its own stretch of these arrays, large enough for a full batch, so that none
  // writes where another works.
  const Workspace workspace(Array(selected, count), Array(rooms, threads.count() * size * x.n),
                            Array(all_centres, threads.count() * size), Array(all_deviations, threads.count() * size));
  if (!workspace) return SS_ERR_NO_MEMORY;
  list_selected(task, selected);

  std::atomic<i32> status = SS_OK;
  // The number of batches is rounded up, and the last may be shorter: 20 variables by 3 make 7
  // batches, the last one of 2.
  threads.for_each((count + size - 1) / size, [&](i64 batch, i64 thread) {
    const i64* const variables = selected + batch * size;
    const i64 p = std::min(size, count - batch * size);
    T* const room = rooms + thread * size * x.n;
    T *const centres = all_centres + thread * size, *const deviations = all_deviations + thread * size;
    // In ascending numbers a span of p - 1 leaves no gap: 4 5 6 can be read in place, while 4 6 7
    // must be copied together.
    const bool are_rows = x.rows && variables[p - 1] - variables[0] == p - 1;
    auto from = [&](i64 i) { return Series<const T>(x.x, x.rows, x.p, x.n, variables[i]); };
    auto copied = [&](i64 i) { return room + i * x.n; };
    if (!are_rows) copy_series(p, x.n, from, copied);
    // Given centres are stored by the variables' own numbers, but the batch counts from 0. Without
    // any, the loop doesn't run.
    for (i64 i = 0; i < p && given; ++i) centres[i] = given[variables[i]];
    const Observations<T> some{are_rows ? x.x + variables[0] * x.n : room, p, x.n, true, x.weights};
    // Only a batch of one variable passes the services on.
    const i32 failed =
        find_deviations(some, find_centres, given != nullptr, room, centres, deviations, p > 1 ? nullptr : services);
    // Threads may fail at the same time, hence the atomic. The other batches still run, and the
    // failure stored last is returned.
    if (failed < 0) status = failed;
    // Results go to the variables' own numbers, so the places of those not selected, or of a
    // failed batch, stay as they were.
    for (i64 i = 0; i < p && failed >= 0; ++i) results[variables[i]] = deviations[i];
  });
  return status;
}

// Takes the two estimates one after the other, each with its own checks, so the medians may
// already be written when the means are refused.
template <class T> i32 absolute_deviations(const SSTask* task, u64 estimates, u64 method, const SSServices* services) {
  using enum Check;
  if (const i32 status = check_observations(task, {dimension, count, storage_pointer, storage_code, values})) {
    return status;
  }
  // No weights at first: the median deviation is found without them, and they are set only for the
  // mean one.
  Observations<T> x = observations_of<T>(*task, nullptr);

  if (estimates & SS_EST_MEDIAN_ABS_DEVIATION) {
    if (!task->median_abs_deviation) return SS_ERR_MEDIAN_ABS_DEVIATION;
    if (!(method & SS_METHOD_FAST)) return SS_ERR_METHOD;
    const T* const centres = nullptr;
    const i32 status =
        find_deviations<T>(*task, x, find_medians_of_numbers<T>, centres, task->median_abs_deviation, services);
    if (status) return status;
  }
  if (estimates & SS_EST_MEAN_ABS_DEVIATION) {
    if (!task->mean_abs_deviation) return SS_ERR_MEAN_ABS_DEVIATION;
    if (!(method & (SS_METHOD_FAST | SS_METHOD_TWO_PASS))) return SS_ERR_METHOD;
    // Two passes mean that the caller brings the means, also if the fast method is allowed as
    // well. Otherwise the null pointer below has them computed.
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
