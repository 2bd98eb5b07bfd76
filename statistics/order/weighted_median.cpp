// Quantiles of weighted observations; with the order 1/2, medians.
#include <numeric>

#include "statistics/order/variables.h"

namespace {

template <class T> struct WeightedValue {
  T value, weight;

  bool operator<(const WeightedValue& other) const { return value < other.value; }
  bool operator>(const WeightedValue& other) const { return value > other.value; }
};

// The value at which the sum of the weights reaches `order` of their total, or one between two values.
template <class T> T weighted_quantile(const WeightedValue<T>* v, i64 n, T total, T order) {
  const T target = total * order;
  const bool odd = n % 2 != 0;
  i64 k = 0;
  T sum = v[0].weight;
  while (!(sum >= target) && k + 1 < n) sum += v[++k].weight;

  if (!(sum > target)) {
    if (odd || k == n - 1) return v[k].value;
    i64 next = k + 1;
    while (next < n - 1 && !(v[next].weight > 0)) ++next;
    return (v[k].value + v[next].value) * T(0.5);
  }
  const T before = sum - v[k].weight;
  if (!(before > 0) || (odd && before == (total - v[k].weight) * order)) return v[k].value;
  i64 previous = k - 1;
  while (previous > 0 && !(v[previous].weight > 0)) --previous;
  const T low = v[previous].value;
  return (v[k].value - low) * (target - before) / v[k].weight + low;
}

template <class T> i32 weighted_median(const SSTask* task) {
  if (const i32 status = check_observations(task)) return status;
  if (!task->weights) return SS_ERR_WEIGHTS;
  if (!task->quantile_orders) return SS_ERR_QUANTILE_ORDERS;
  if (!task->quantiles) return SS_ERR_QUANTILES;
  const i64 p = integer(*task, task->dimension), n = integer(*task, task->observation_count);
  const bool rows = integer(*task, task->observation_storage) == SS_STORAGE_ROWS;
  const T *const x = task->observations, *const weights = task->weights, *const orders = task->quantile_orders;
  T* const results = task->quantiles;

  const Scratch scratch(n * sizeof(WeightedValue<T>));
  if (!scratch) return SS_ERR_NO_MEMORY;
  WeightedValue<T>* const values = scratch.as<WeightedValue<T>>();
  const T total = std::accumulate(weights, weights + n, T(0));
  for (i64 i = 0; i < p; ++i) {
    const Series<const T> from(x, rows, p, n, i);
    for (i64 j = 0; j < n; ++j) values[j] = {from[j], weights[j]};
    quick_sort(values, 0, n - 1);
    results[i] = weighted_quantile(values, n, total, orders[0]);
  }
  return SS_OK;
}

}  // namespace

#define SS_DEFINE(P, T) \
  i32 _kiv##P##SSWMedian(SSTask* task, u64, u64, const SSServices*) { return weighted_median<T>(task); }
SS_PRECISIONS(SS_DEFINE)
