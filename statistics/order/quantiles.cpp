// Quantiles and order statistics.
#include <bit>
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

// Are selections faster than a sort? One is from 1500 values on, and one more each time that these double.
bool selections_pay(i64 n, i64 count) { return count <= i64(std::bit_width(u64(n / 1500))); }

// If data hold 0 and -0, a quantile that is zero has the sign that it has among sorted values. These cases keep the
// first zero that the selection meets instead, whatever its sign: callers rely on their bits.
bool may_be_any_zero(i64 n, i64 count) { return n >= 10'000 && count <= std::clamp<i64>(n / 100'000, 1, 5); }

template <class T> Selected select_quantiles(const Variable<T>& v, i64 n, const T* orders, i64 count, T* results) {
  Selection<T> selection(v.x, n, may_be_any_zero(n, count), v.sorted, v.buffer);
  for (i64 r = 0; r < count; ++r) {
    const Position<T> position(orders[r], n);
    T low, high;
    if (const Selected selected = selection.find(position.low, low, high); selected != Selected::values) {
      return selected;
    }
    results[r] = interpolate(low, high, position.fraction);
  }
  return Selected::values;
}

// Sorts the values, and reads quantiles off them. NaNs stand at their ends; returns whether there are none.
template <class T> bool sort_quantiles(const Variable<T>& v, i64 n, const T* orders, i64 count, T* results) {
  v.sort(n);
  for (i64 r = 0; r < count; ++r) {
    const Position<T> position(orders[r], n);
    results[r] = interpolate(v.sorted[position.low], v.sorted[position.high], position.fraction);
  }
  return !std::isnan(v.sorted[0]) && !std::isnan(v.sorted[n - 1]);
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
  T* const sorted = order_statistics ? task->order_statistics : SSArray();
  const bool selects = !sorted && selections_pay(n, count);
  auto find = [=](const Variable<T>& v) {
    T* const results = static_cast<T*>(task->quantiles) + v.place * count;
    const Selected selected = selects ? select_quantiles(v, n, orders, count, results) : Selected::nothing;
    const bool are_numbers =
        selected == Selected::nothing ? sort_quantiles(v, n, orders, count, results) : selected == Selected::values;
    if (!are_numbers) std::fill_n(results, count, std::numeric_limits<T>::quiet_NaN());
  };
  const Reads reads = selects && count > 1 ? Reads::often : Reads::once;
  return for_each_variable<T>(*task, sorted, task->order_statistics_storage, reads, services, find);
}

}  // namespace

template <class T> i32 ranked_medians(const SSTask& task, T* medians, const SSServices* services) {
  const i64 n = observation_count(task);
  const bool selects = selections_pay(n, 1);
  T* const no_results = nullptr;
  return for_each_variable<T>(task, no_results, nullptr, Reads::once, services, [=](const Variable<T>& v) {
    const T half = T(0.5);
    if (selects && select_quantiles(v, n, &half, 1, medians + v.place) == Selected::values) return;
    sort_quantiles(v, n, &half, 1, medians + v.place);
  });
}

#define SS_DEFINE(P, T)                                                                           \
  template i32 ranked_medians(const SSTask&, T*, const SSServices*);                              \
  i32 _kiv##P##SSQuantiles(SSTask* task, u64 estimates, u64 method, const SSServices* services) { \
    return quantiles<T>(task, estimates, method, services);                                       \
  }
SS_PRECISIONS(SS_DEFINE)
