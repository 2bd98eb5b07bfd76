// Quantiles of weighted observations; with the order 1/2, medians.
#include <numeric>
#include <span>

#include "statistics/order/medians.h"
#include "statistics/order/variables.h"
#include "statistics/ranges.h"

namespace {

template <class T> struct WeightedValue {
  T value, weight;

  bool operator<(const WeightedValue& other) const { return value < other.value; }
  bool operator>(const WeightedValue& other) const { return value > other.value; }
  bool counts() const { return weight != 0; }
};

// The sum of some weights: exactly enough to tell where it meets a share of the total, and in the type S, whose
// rounding gives a result its last bits.
template <class S> struct WeightSum {
  double exact = 0;
  S rounded = 0;

  template <class T> WeightSum& operator+=(T weight) {
    exact += weight;
    rounded += weight;
    return *this;
  }
};

// Three weights of 1/3 are to be as good as three of 1: how far sums that would be equal may lie apart. That is n
// epsilon of the total, but of many weights no more than a small part of one.
template <class T> double rounding_error(double total, i64 n) {
  constexpr double part_of_weight = 0x1p-12;
  return total * std::min(double(n) * std::numeric_limits<T>::epsilon(), part_of_weight / double(n));
}

// The nearest value with weight before value k, or with a step of 1 behind it; the outermost if none has any.
template <class T> T neighbour(std::span<const WeightedValue<T>> v, i64 k, i64 step) {
  const i64 end = step < 0 ? 0 : std::ssize(v) - 1;
  do {
    k += step;
  } while (k != end && !(v[k].weight > 0));
  return v[k].value;
}

// The least positive weight of value k and those behind it that equal it.
template <class T> T least_weight(std::span<const WeightedValue<T>> v, i64 k) {
  T least = v[k].weight;
  for (i64 i = k + 1; i < std::ssize(v) && v[i].value == v[k].value; ++i) {
    if (v[i].weight > 0) least = std::min(least, v[i].weight);
  }
  return least;
}

template <class T> T middle(T a, T b) {
  const T sum = a + b;
  return std::isinf(sum) ? interpolate(a, b, T(0.5)) : sum * T(0.5);
}

// The value at which the sum of the weights reaches `order` of their total, or one between two values. Of 1, 2, 3 and 4
// with weights of 1:
//
//     order    0   0.25  0.4375  0.5   1
//     target   0   1     1.75    2     4
//     result   1   1.5   1.75    2.5   4
//
// For 10 and 20 with weights of 1 and 3, the median's target is 2. That is the weight of 10 and a third of that of 20,
// so the median lies a third of the way from 10 to 20, at 13.3.
template <class T, class S> T weighted_quantile(std::span<const WeightedValue<T>> v, WeightSum<S> total, T order) {
  const i64 n = std::ssize(v), weighted = std::count_if(v.begin(), v.end(), [](auto item) { return item.counts(); });
  const i64 counted = weighted > 0 ? weighted : n;
  const bool odd = counted % 2 != 0, is_exact = order == 0 || order == 1 || std::isinf(total.exact);
  const double target = total.exact * order, error = is_exact ? 0 : rounding_error<T>(total.exact, counted);
  i64 k = 0;
  WeightSum<S> sum;
  sum += v[0].weight;
  while (!(sum.exact >= target - error) && k + 1 < n) sum += v[++k].weight;

  // The target is the end of value k's weight.
  if (!(sum.exact > target + error)) return odd || k == n - 1 ? v[k].value : middle(v[k].value, neighbour(v, k, 1));

  // It lies within that weight.
  const S before = sum.rounded - v[k].weight;
  const T low = before > 0 ? neighbour(v, k, -1) : v[k].value;
  if (low == v[k].value) return low;

  // Of equal values the one with the least weight stands first, however they came.
  const T weight = least_weight(v, k);
  const double exactly_before = sum.exact - v[k].weight;
  if (weight < v[k].weight && !(exactly_before + weight > target + error)) return v[k].value;

  // Of an odd number it lies in the middle, if those before and behind balance.
  const double balance = (total.exact - weight) * order;
  if (odd && std::abs(exactly_before - balance) <= error) return v[k].value;
  const bool fits = std::isfinite(total.rounded);
  const T within = std::clamp(fits ? T(total.rounded * order - before) : T(target - exactly_before), T(0), weight);
  const T product = (v[k].value - low) * within;
  return std::isnormal(product) ? product / weight + low : interpolate(low, v[k].value, within / weight);
}

// Sorts the values, NaNs last, and returns those from the first that has weight to the last; if none has, all numbers.
template <class T> std::span<const WeightedValue<T>> sort_weighted(WeightedValue<T>* first, WeightedValue<T>* end) {
  const auto nans = std::partition(first, end, [](WeightedValue<T> v) { return !std::isnan(v.value); });
  quick_sort(first, 0, nans - first - 1);
  auto counts = [](WeightedValue<T> v) { return v.counts(); };
  if (std::none_of(first, end, counts)) return {first, nans > first ? nans : end};
  while (!counts(end[-1])) --end;
  return {std::find_if(first, end, counts), end};
}

// Calls find(values, total) for each variable, with its sorted values and the sum of the weights, for its result.
template <class T, class Find> i32 for_sorted_variables(const SSTask& task, T* results, const Find& find) {
  const i64 p = variable_count(task), n = observation_count(task);
  const bool rows = integer(task, task.observation_storage) == SS_STORAGE_ROWS;
  const T *const x = task.observations, *const weights = task.weights;

  const Scratch scratch(n * sizeof(WeightedValue<T>));
  if (!scratch) return SS_ERR_NO_MEMORY;
  WeightedValue<T>* const pairs = scratch.as<WeightedValue<T>>();
  auto find_all = [&](auto total) {
    for (i64 j = 0; j < n; ++j) total += weights[j];
    for (i64 i = 0; i < p; ++i) {
      const Series<const T> from(x, rows, p, n, i);
      for (i64 j = 0; j < n; ++j) pairs[j] = {from[j], weights[j]};
      results[i] = find(sort_weighted(pairs, pairs + n), total);
    }
  };
  if (n > longest_sum<T>) {
    find_all(WeightSum<double>());
  } else {
    find_all(WeightSum<T>());
  }
  return SS_OK;
}

template <class T> i32 weighted_median(const SSTask* task) {
  using enum Check;
  if (const i32 status = check_observations(task, {count, dimension, values, storage_pointer})) return status;
  if (!task->weights) return SS_ERR_WEIGHTS;
  if (!task->quantile_orders) return SS_ERR_QUANTILE_ORDERS;
  if (!task->quantiles) return SS_ERR_QUANTILES;
  const T order = *static_cast<const T*>(task->quantile_orders);
  return for_sorted_variables<T>(*task, task->quantiles, [=](auto values, auto total) {
    const bool is_missing = std::isnan(values.back().value) || std::isnan(total.exact);
    return is_missing ? std::numeric_limits<T>::quiet_NaN() : weighted_quantile(values, total, order);
  });
}

}  // namespace

template <class T> i32 ranked_weighted_medians(const SSTask& task, T* medians) {
  return for_sorted_variables(task, medians,
                              [](auto values, auto total) { return weighted_quantile(values, total, T(0.5)); });
}

#define SS_DEFINE(P, T)                                    \
  template i32 ranked_weighted_medians(const SSTask&, T*); \
  i32 _kiv##P##SSWMedian(SSTask* task, u64, u64, const SSServices*) { return weighted_median<T>(task); }
SS_PRECISIONS(SS_DEFINE)
