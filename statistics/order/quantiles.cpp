// Quantiles and order statistics.
#include <cmath>

#include "statistics/order/medians.h"
#include "statistics/order/selection.h"

namespace {

// A quantile lies between two neighbours among the n sorted values.
template <class T> struct Position {
  i64 low, high;
  T fraction;

  Position(T order, i64 n) {
    // A float holds positions only up to 2^24.
    const double position =
        n - 1 <= i64(1) << std::numeric_limits<T>::digits ? T(n - 1) * order : double(n - 1) * order;
    low = i64(position);
    high = std::min(low + 1, n - 1);
    fraction = T(position - std::trunc(position));
  }
};

// Are selections faster than a sort? Each reads all values, and gathers too many of a short array.
bool selections_pay(i64 n, i64 count) {
  constexpr i64 shortest = 10'000, values_for_each = 100'000, most_selections = 5;
  return count <= std::clamp<i64>(n / values_for_each, n >= shortest, most_selections);
}

template <class T>
Selected select_quantiles(Series<const T> x, i64 n, const T* orders, i64 count, T* room, T* buffer, T* results) {
  if (!selections_pay(n, count)) return Selected::nothing;
  const Selection<T> selection(x, n, room, buffer);
  for (i64 r = 0; r < count; ++r) {
    const Position<T> position(orders[r], n);
    T low, high;
    if (const Selected selected = selection.find(position.low, low, high); selected != Selected::values)
      return selected;
    results[r] = interpolate(low, high, position.fraction);
  }
  return Selected::values;
}

// Reads quantiles off sorted values. NaNs stand at their ends; returns whether there are none.
template <class T> bool read_quantiles(const T* values, i64 n, const T* orders, i64 count, T* results) {
  for (i64 r = 0; r < count; ++r) {
    const Position<T> position(orders[r], n);
    results[r] = interpolate(values[position.low], values[position.high], position.fraction);
  }
  return !std::isnan(values[0]) && !std::isnan(values[n - 1]);
}

// The same for observations as they come, with room for a copy and a buffer.
template <class T>
bool sort_quantiles(Series<const T> x, i64 n, const T* orders, i64 count, T* values, T* buffer, T* results) {
  return read_quantiles(sort_to(x, Series<T>(values, 1), values, buffer, n), n, orders, count, results);
}

// The same by whichever way is faster. If there is a NaN, the results are of no use.
template <class T>
bool find_quantiles(Series<const T> x, i64 n, const T* orders, i64 count, T* values, T* buffer, T* results) {
  const Selected selected = select_quantiles(x, n, orders, count, values, buffer, results);
  if (selected != Selected::nothing) return selected == Selected::values;
  return sort_quantiles(x, n, orders, count, values, buffer, results);
}

template <class T> i32 check(const SSTask* task, u64 estimates, u64 method) {
  using enum Check;
  if (const i32 status = check_observations(task, {count, dimension, values, storage_pointer, storage_bit})) {
    return status;
  }
  if (estimates & SS_EST_QUANTILES) {
    if (!task->quantiles) return SS_ERR_QUANTILES;
    if (!task->quantile_orders) return SS_ERR_QUANTILE_ORDERS;
    if (!task->quantile_order_count) return SS_ERR_QUANTILE_ORDER_COUNT;
    const i64 count = integer(*task, task->quantile_order_count);
    const T* const orders = task->quantile_orders;
    if (count < 0 || !are_orders(orders, count)) return SS_ERR_QUANTILE_ORDER_COUNT;
  }
  if (estimates & SS_EST_ORDER_STATISTICS) {
    if (!task->order_statistics) return SS_ERR_ORDER_STATISTICS;
    if (!task->order_statistics_storage) return SS_ERR_STORAGE_POINTER;
    if (!has_layout_bit(integer(*task, task->order_statistics_storage))) return SS_ERR_STORAGE;
  }
  return method & SS_METHOD_FAST ? SS_OK : SS_ERR_METHOD;
}

template <class T> i32 quantiles(const SSTask* task, u64 estimates, u64 method, const SSServices* services) {
  if (const i32 status = check<T>(task, estimates, method)) return status;
  const bool order_statistics = estimates & SS_EST_ORDER_STATISTICS;
  const i64 n = observation_count(*task);
  const i64 count = estimates & SS_EST_QUANTILES ? integer(*task, task->quantile_order_count) : 0;
  if (!order_statistics && count == 0) return SS_OK;

  const T* const orders = task->quantile_orders;
  return for_each_variable<T>(*task, services, [=](i64 place, Series<const T> x, T* values, T* buffer) {
    T* const results = static_cast<T*>(task->quantiles) + place * count;
    bool are_numbers;
    if (order_statistics) {
      const Series<T> to = series<T>(*task, task->order_statistics, task->order_statistics_storage, place);
      are_numbers = read_quantiles(sort_to(x, to, values, buffer, n), n, orders, count, results);
    } else {
      are_numbers = find_quantiles(x, n, orders, count, values, buffer, results);
    }
    if (!are_numbers) std::fill_n(results, count, std::numeric_limits<T>::quiet_NaN());
  });
}

}  // namespace

template <class T> i32 ranked_medians(const SSTask& task, T* medians, const SSServices* services) {
  const i64 n = observation_count(task);
  return for_each_variable<T>(task, services, [=](i64 place, Series<const T> x, T* values, T* buffer) {
    const T half = T(0.5);
    if (select_quantiles(x, n, &half, 1, values, buffer, medians + place) == Selected::values) return;
    sort_quantiles(x, n, &half, 1, values, buffer, medians + place);
  });
}

#define SS_DEFINE(P, T)                                                                           \
  template i32 ranked_medians(const SSTask&, T*, const SSServices*);                              \
  i32 _kiv##P##SSQuantiles(SSTask* task, u64 estimates, u64 method, const SSServices* services) { \
    return quantiles<T>(task, estimates, method, services);                                       \
  }
SS_PRECISIONS(SS_DEFINE)
