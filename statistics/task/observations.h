// The data of a task.
#pragma once
#include <algorithm>
#include <utility>

#include "statistics/registers.h"
#include "statistics/task/task.h"

// They lie row by row, each with all of one variable, or column by column, each with one of all.
template <class T> struct Observations {
  const T* x;
  i64 p, n;  // variables, observations
  bool rows;
  const T* weights;  // or null

  // Variable i of observation j, and of a register of observations.
  T operator()(i64 i, i64 j) const { return x[rows ? i * n + j : j * p + i]; }
  template <bool whole> Register<T> load(i64 i, Elements<T, whole> at) const {
    return rows ? at.load(x + i * n) : at.load(x + i, p);
  }

  Observations with_weights(const T* others) const { return {x, p, n, rows, others}; }

  // How many columns are taken at a time, so that they stay in the first cache while all variables take their turn.
  i64 cached_columns() const {
    constexpr i64 bytes = 16 << 10, fewest = 16;
    return std::max<i64>(bytes / (p * sizeof(T)), fewest);
  }

  // Few long variables leave lanes idle. It takes less time to give the lanes parts of one variable side by side, as if
  // each were a variable, and then those of the next. Does it pay for `count` observations in parts of a length?
  bool is_faster_side_by_side(i64 count, i64 length) const { return rows && p <= 5 && count / (2 * p) >= length; }

  // The first observation of a thread's share, and the end. The last thread takes what is left over.
  std::pair<i64, i64> share(i64 thread, i64 threads) const {
    const i64 each = n / threads;
    return {thread * each, thread + 1 == threads ? n : (thread + 1) * each};
  }
};

// Those of a task that has passed its checks. With one variable both layouts are the same, and rows are read faster.
template <class T> Observations<T> observations_of(const SSTask& task, const T* weights) {
  const i64 p = variable_count(task);
  const bool rows = p == 1 || integer(task, task.observation_storage) & SS_STORAGE_ROWS;
  return {task.observations, p, observation_count(task), rows, weights};
}

// n values as the observations of one variable.
template <class T> Observations<T> one_variable(const T* values, i64 n, const T* weights = nullptr) {
  return {values, 1, n, true, weights};
}
