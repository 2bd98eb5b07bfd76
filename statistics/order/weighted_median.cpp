// Quantiles of weighted observations; with the order 1/2, medians.
#include <numeric>
#include <span>

#include "statistics/order/variables.h"
#include "statistics/ranges.h"

namespace {

template <class T> struct WeightedValue {
  T value, weight;

  bool operator<(const WeightedValue& other) const { return value < other.value; }
  bool operator>(const WeightedValue& other) const { return value > other.value; }
};

// The value at which the sum of the weights, of type S, reaches `order` of their total, or one between two values.
// `odd` tells whether the number of observations is.
template <class T, class S> T weighted_quantile(std::span<const WeightedValue<T>> v, bool odd, S total, T order) {
  const i64 n = std::ssize(v);
  const S target = total * order;
  i64 k = 0;
  S sum = v[0].weight;
  while (!(sum >= target) && k + 1 < n) sum += v[++k].weight;

  // The target is the end of value k's weight.
  if (!(sum > target)) {
    if (odd || k == n - 1) return v[k].value;
    i64 next = k + 1;
    while (next < n - 1 && !(v[next].weight > 0)) ++next;
    const T twice = v[k].value + v[next].value;
    return std::isinf(twice) ? interpolate(v[k].value, v[next].value, T(0.5)) : twice * T(0.5);
  }

  // It lies within that weight.
  const S before = sum - v[k].weight;
  if (!(before > 0) || (odd && before == (total - v[k].weight) * order)) return v[k].value;
  i64 previous = k - 1;
  while (previous > 0 && !(v[previous].weight > 0)) --previous;
  const T low = v[previous].value, within = T(target - before), product = (v[k].value - low) * within;
  return std::isnormal(product) ? product / v[k].weight + low : interpolate(low, v[k].value, within / v[k].weight);
}

// Sorts the values, NaNs last, and returns those from the first that has weight to the last: all, if none has.
template <class T> std::span<const WeightedValue<T>> sort_weighted(WeightedValue<T>* first, WeightedValue<T>* end) {
  const auto nans = std::partition(first, end, [](WeightedValue<T> v) { return !std::isnan(v.value); });
  quick_sort(first, 0, nans - first - 1);
  auto has_weight = [](WeightedValue<T> v) { return v.weight != 0; };
  if (std::none_of(first, end, has_weight)) return {first, end};
  while (!has_weight(end[-1])) --end;
  return {std::find_if(first, end, has_weight), end};
}

template <class T> i32 weighted_median(const SSTask* task) {
  using enum Check;
  if (const i32 status = check_observations(task, {count, dimension, values, storage_pointer})) return status;
  if (!task->weights) return SS_ERR_WEIGHTS;
  if (!task->quantile_orders) return SS_ERR_QUANTILE_ORDERS;
  if (!task->quantiles) return SS_ERR_QUANTILES;
  const i64 p = variable_count(*task), n = observation_count(*task);
  const bool rows = integer(*task, task->observation_storage) == SS_STORAGE_ROWS;
  const T *const x = task->observations, *const weights = task->weights, *const orders = task->quantile_orders;
  T* const results = task->quantiles;

  const Scratch scratch(n * sizeof(WeightedValue<T>));
  if (!scratch) return SS_ERR_NO_MEMORY;
  WeightedValue<T>* const pairs = scratch.as<WeightedValue<T>>();
  auto find_all = [&](auto total) {
    for (i64 i = 0; i < p; ++i) {
      const Series<const T> from(x, rows, p, n, i);
      for (i64 j = 0; j < n; ++j) pairs[j] = {from[j], weights[j]};
      results[i] = weighted_quantile(sort_weighted(pairs, pairs + n), n % 2 != 0, total, orders[0]);
    }
  };
  if (n > longest_sum<T>) {
    find_all(std::accumulate(weights, weights + n, 0.0));
  } else {
    find_all(std::accumulate(weights, weights + n, T(0)));
  }
  return SS_OK;
}

}  // namespace

#define SS_DEFINE(P, T) \
  i32 _kiv##P##SSWMedian(SSTask* task, u64, u64, const SSServices*) { return weighted_median<T>(task); }
SS_PRECISIONS(SS_DEFINE)
