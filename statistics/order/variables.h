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

// Copies n values from each of some series to another one. In columns, neighbours share their cache lines, so a few
// values of each take their turn.
template <class From, class To> void copy_series(i64 count, i64 n, const From& from, const To& to) {
  constexpr i64 few = 16;
  for (i64 first = 0; first < n; first += few) {
    const i64 end = std::min(first + few, n);
    for (i64 i = 0; i < count; ++i) {
      const auto source = from(i);
      const auto target = to(i);
      for (i64 j = first; j < end; ++j) target[j] = source[j];
    }
  }
}

// One of the selected variables.
template <class T> struct Variable {
  i64 place;  // among them
  Series<const T> x;
  T *sorted, *buffer;  // room for its values in order, which may be x, and for sorting them

  void sort(i64 n) const {
    if (!x.dense()) {
      for (i64 j = 0; j < n; ++j) sorted[j] = x[j];
    } else if (x.dense() != sorted) {
      std::copy_n(x.dense(), n, sorted);
    }
    sort_values(sorted, buffer, n);
  }
};

// How often something reads all values of a variable. If often, columns are copied for it.
enum class Reads { once, often };

// Calls body(variable) for each selected variable. What it leaves in `sorted` goes to `results`, unless that is null.
template <class T, class Body>
i32 for_each_variable(const SSTask& task, T* results, SSIntegers results_storage, Reads reads,
                      const SSServices* services, const Body& body) {
  const i64 n = observation_count(task), count = selected_count(task);
  if (count == 0) return SS_OK;
  auto observations = [&](i64 i) { return series<const T>(task, task.observations, task.observation_storage, i); };
  auto result = [&](i64 place) { return series<T>(task, results, results_storage, place); };
  const bool from_columns = !observations(0).dense(), to_columns = results && !result(0).dense();

  // Columns are taken as many at a time as share a cache line, but no more than 16 MB of them, or a single one. So the
  // scratch for several, on one thread, stays within 32 MB: beyond that, glibc's malloc takes new memory in each call.
  // Each thread takes as many columns as the others, in a few groups of one size.
  constexpr i64 line = 64 / sizeof(T), most_values = (i64(16) << 20) / sizeof(T);
  const i64 most = from_columns || to_columns ? std::clamp<i64>(most_values / n, 1, line) : 1;
  const i64 share = (count - 1) / Threads(services, count).count() + 1, groups = (share - 1) / most + 1;
  const i64 size = (share - 1) / groups + 1;
  // In rows of 1024 bytes or more, the lines that a column shares may have left the cache when the next one is read. So
  // a copy pays for a single read, too, if it holds more than two columns.
  const bool shares_reads = size > 2 && variable_count(task) * i64(sizeof(T)) >= 1024;
  const bool copies = to_columns || (from_columns && (reads == Reads::often || shares_reads));
  const i64 buffer_length = std::min(n, longest_whole_sort), copy_length = copies ? size * n : 0;
  const i64 room = buffer_length + copy_length + (results ? 0 : n);
  const Threads threads = threads_with_room(services, count, room * sizeof(T));
  i64* variables;
  T* rooms;
  const Workspace workspace(Array(variables, count), Array(rooms, room * threads.count()));
  if (!workspace) return SS_ERR_NO_MEMORY;
  list_selected(task, variables);

  threads.for_each((count - 1) / size + 1, [&](i64 group, i64 thread) {
    const i64 first = group * size, some = std::min(size, count - first);
    T *const buffer = rooms + room * thread, *const copy = buffer + buffer_length, *const values = copy + copy_length;
    auto from = [&](i64 i) { return observations(variables[first + i]); };
    auto copied = [&](i64 i) { return copy + i * n; };
    auto to = [&](i64 i) { return result(first + i); };
    if (copies) copy_series(some, n, from, copied);
    for (i64 i = 0; i < some; ++i) {
      T* const sorted = !results ? values : to_columns ? copied(i) : to(i).dense();
      body(Variable<T>{first + i, copies ? Series<const T>(copied(i), 1) : from(i), sorted, buffer});
    }
    if (to_columns) copy_series(some, n, copied, to);
  });
  return SS_OK;
}
