// Few selected variables as a task of their own: to copy them takes less time than to compute all.
//
//                                variables  selected         mean
//   task                         5          {0, 1, 0, 0, 1}  {7, 7, 7, 7, 7}
//   small task, after a call     2          all              {1, 2}
//   task, after write_results()  5          {0, 1, 0, 0, 1}  {7, 1, 7, 7, 2}
#pragma once
#include <bit>

#include "statistics/basic/results.h"
#include "statistics/workspace.h"

template <class T> class SelectedVariables {
  const SSTask& task_;
  SSTask small_task_ = task_;
  const SSBasicNeedMask results_;
  const i64 count_;
  i64* variables_;
  T *observations_, *values_;
  const Workspace workspace_;

  // The values that the results take, and a mean that is given.
  static i64 room_length(SSBasicNeedMask results, i64 count) {
    const i64 vectors = std::popcount(results & ~MATRICES) + 1, matrices = std::popcount(results & MATRICES);
    return (vectors + matrices * count) * count;
  }

  void copy_observations(const Observations<T>& x, i64 first, i64 end) const {
    const i64 count = count_, *const variables = variables_;
    if (x.rows) {
      for (i64 i = 0; i < count; ++i) {
        const T* const row = x.x + variables[i] * x.n;
        std::copy(row + first, row + end, observations_ + i * x.n + first);
      }
      return;
    }
    for (i64 j = first; j < end; ++j) {
      const T* const from = x.x + j * x.p;
      T* const to = observations_ + j * count;
      for (i64 i = 0; i < count; ++i) to[i] = from[variables[i]];
    }
  }

  // Calls f(result) for each.
  template <class F> void for_results(const F& f) const {
    for (SSBasicNeedMask rest = results_; rest; rest &= rest - 1) f(result_of(rest));
  }

 public:
  // Are the variables so few that the copy saves time? With data in portions there is none, for what the task remembers
  // is that of all variables.
  static bool pay(const SSTask& task, const Observations<T>& x, SSBasicNeedMask results) {
    const bool has_matrix = results & MATRICES, is_small = x.p * x.n < 2048 && !has_matrix;
    if (!task.variable_selection || task.accumulated_weights || is_small) return false;
    // To copy a variable takes about as long as to compute 2 for a matrix, 8 in rows or 32 in columns.
    const i64 count = selected_count(task), computed_meanwhile = has_matrix ? 2 : x.rows ? 8 : 32;
    if (count == 0 || computed_meanwhile * count + 8 > x.p) return false;
    // A large copy could end a process that has a limit. So it takes at most this many bytes, or a quarter of the data.
    constexpr i64 free_room = 64 << 20;
    return count * x.n * i64(sizeof(T)) <= free_room || 4 * count <= x.p;
  }

  // The two-pass method is given a mean, others null.
  SelectedVariables(const SSTask& task, const Observations<T>& x, SSBasicNeedMask results, const T* given_mean,
                    const SSServices* services)
      : task_(task),
        results_(results),
        count_(selected_count(task)),
        workspace_(Array(variables_, count_), Array(observations_, count_ * x.n),
                   Array(values_, room_length(results, count_))) {
    if (!workspace_) return;
    list_selected(task, variables_);
    constexpr i64 least_values = 1 << 14;
    const Threads threads(services, count_ * x.n / least_values);
    threads.on_each([&](i64 thread) {
      const auto [first, end] = x.share(thread, threads.count());
      copy_observations(x, first, end);
    });
    small_task_.dimension = &count_;  // if the task's integers have 32 bits, they are the lower half
    small_task_.variable_selection = nullptr;
    small_task_.observations = observations_;
    T* next = values_;
    for_results([&](const Result& result) {
      small_task_.*result.array = std::exchange(next, next + (result.bit & MATRICES ? count_ * count_ : count_));
    });
    if (!given_mean) return;
    small_task_.mean = next;
    for (i64 i = 0; i < count_; ++i) next[i] = given_mean[variables_[i]];
  }
  explicit operator bool() const { return bool(workspace_); }
  SSTask& small_task() { return small_task_; }

  void write_results() const {
    for_results([this](const Result& result) {
      const T* const from = array_of<T>(small_task_, result.bit);
      T* const to = array_of<T>(task_, result.bit);
      if (result.bit & MATRICES) {
        const SymmetricMatrix<T> a = matrix_of<T>(small_task_, result.bit, count_);
        SymmetricMatrix<T> b = matrix_of<T>(task_, result.bit, variable_count(task_));
        for_lower_triangle(count_, [&](i64 i, i64 j) { b.set(variables_[i], variables_[j], a(i, j)); });
      } else {
        for (i64 i = 0; i < count_; ++i) to[variables_[i]] = from[i];
      }
    });
  }
};
