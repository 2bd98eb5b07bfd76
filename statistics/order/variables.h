// The selected variables of a task, each taken by some thread.
#pragma once
#include <cmath>

#include "qor/ss_primitives.h"
#include "statistics/order/quick_sort.h"
#include "statistics/primitives/sort.h"
#include "statistics/task/checks.h"
#include "statistics/workspace.h"

template <class T> bool are_orders(const T* orders, i64 count) {
  return std::all_of(orders, orders + count, [](T order) { return order >= 0 && order <= 1; });
}

// a + fraction (b - a). Infinite neighbours have no use for a distance that is zero, nor huge ones for a difference.
template <class T> T interpolate(T a, T b, T fraction) {
  if (fraction == 0 || a == b) return a;
  return std::isinf(b - a) ? a * (1 - fraction) + b * fraction : std::fma(b - a, fraction, a);
}

// Where variable i lies in an array of a task that is stored by a code.
template <class T> Series<T> series(const SSTask& task, T* array, SSIntegers storage, i64 i) {
  return {array, (integer(task, storage) & SS_STORAGE_ROWS) != 0, variable_count(task), observation_count(task), i};
}

// Calls body(place, x, values, buffer) for each selected variable: its place among them, its n observations, room for a
// copy of them, and a buffer to sort.
template <class T, class Body> i32 for_each_variable(const SSTask& task, const SSServices* services, const Body& body) {
  const i64 p = variable_count(task), n = observation_count(task);
  const i64 room = n + std::min(n, longest_whole_sort);
  const Threads threads = threads_with_room(services, p, room * sizeof(T));
  i64* variables;
  T* rooms;
  const Workspace workspace(Array(variables, p), Array(rooms, room * threads.count()));
  if (!workspace) return SS_ERR_NO_MEMORY;

  i64 count = 0;
  for (i64 i = 0; i < p; ++i) {
    if (is_selected(task, i)) variables[count++] = i;
  }
  threads.for_each(count, [&](i64 place, i64 thread) {
    T* const values = rooms + room * thread;
    body(place, series<const T>(task, task.observations, task.observation_storage, variables[place]), values,
         values + n);
  });
  return SS_OK;
}

// Sorts a copy of a variable's observations, in the place that it has among the results or else in `values`, and
// returns it.
template <class T> const T* sort_to(Series<const T> x, Series<T> results, T* values, T* buffer, i64 n) {
  T* const sorted = results.dense() ? results.dense() : values;
  for (i64 j = 0; j < n; ++j) sorted[j] = x[j];
  sort_values(sorted, buffer, n);
  if (!results.dense()) {
    for (i64 j = 0; j < n; ++j) results[j] = values[j];
  }
  return sorted;
}
