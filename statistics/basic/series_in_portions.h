// Do a task's arrays hold what its last call left? If not, they are another series', or another task's. That is told by
// ACCUMULATED_WEIGHTS and a few results, the telltales, wherever they stand.
#pragma once
#include <algorithm>
#include <cstring>

#include "statistics/basic/memory.h"
#include "statistics/basic/results.h"

// The arrays as a call finds them.
template <class T> struct SeriesInPortions {
  const SSTask& task;
  const i64 p;
  const SSBasicNeedMask needs;
  const u64 method;
  const CallKind kind = kind_of_call(needs, method);
  const Weights<T> weights = accumulated_weights<T>(task);  // before the call

  // The last call of this series, or null.
  const LastCall<T>* find_last() const {
    const Memory<T>* const memory = memory_of<T>(task, p);
    if (!memory || !(weights.sum > 0)) return nullptr;
    for (CallKind next : {kind, OTHER_METHODS, TWO_PASS, TWO_PASS_MATRICES}) {
      if (is_last(memory->calls[next])) return &memory->calls[next];
    }
    return nullptr;
  }

  // Has the task had a call of this kind? It has forgotten that if the number of variables has changed.
  bool had_call() const {
    const Memory<T>* const memory = task.saved_mean;
    return memory && (memory->p != p || memory->calls[kind].place);
  }

  // Writes down by what the next call shall know the series.
  void leave(LastCall<T>& call) const {
    call.is_fast = method & SS_METHOD_FAST;
    call.place = task.accumulated_weights;
    call.weights = accumulated_weights<T>(task);
    call.results = needs;
    call.telltales = choose_telltales();
    call.for_telltales([this](Need result, T* values) { copy(result, values); });
  }

  // Do two arrays agree on the selected variables? NaNs do, too.
  bool agree(const T* a, const T* b) const {
    if (!task.variable_selection) return std::memcmp(a, b, p * sizeof(T)) == 0;
    i64 i = 0;
    while (i < p && (!is_selected(task, i) || std::memcmp(a + i, b + i, sizeof(T)) == 0)) ++i;
    return i == p;
  }

 private:
  // With the mean, the raw moments tell the central sums that no array holds.
  SSBasicNeedMask choose_telltales() const {
    if (method & SS_METHOD_FAST) return needs & MEAN;  // what else it leaves serves only arrays that stay in place
    if (kind == TWO_PASS_MATRICES) return main_matrix(needs);  // its mean may move
    constexpr SSBasicNeedMask raw = RAW_MOMENT_2 | RAW_MOMENT_3,
                              central = CENTRAL_SUM_2 | CENTRAL_SUM_3 | CENTRAL_SUM_4;
    return needs & (MEAN | (needs & raw ? raw : central));
  }

  // A result as it is now. A matrix's diagonal goes to `room`.
  const T* values_of(Need result, T* room) const {
    if (!(result & MATRICES)) return array_of<T>(task, result);
    const SymmetricMatrix<T> matrix = matrix_of<T>(task, result, p);
    for (i64 i = 0; i < p; ++i) room[i] = matrix(i, i);
    return room;
  }

  // Copies a result. What isn't selected can't go on later.
  void copy(Need result, T* to) const {
    const T* const values = values_of(result, to);
    if (values != to) std::copy_n(values, p, to);
    for (i64 i = 0; task.variable_selection && i < p; ++i) {
      if (!is_selected(task, i)) to[i] = std::numeric_limits<T>::quiet_NaN();
    }
  }

  bool is_last(const LastCall<T>& call) const {
    if (!call.place || call.weights != weights) return false;
    // Arrays that have moved must be asked for the same.
    if (call.place != task.accumulated_weights && call.results != needs) return false;
    bool all_fit = true;
    call.for_telltales([&](Need result, const T* values) { all_fit = all_fit && holds(result, values); });
    return all_fit;
  }

  // Does a result hold these values? One that isn't asked for now can't tell.
  bool holds(Need result, const T* values) const {
    return !(needs & result) || agree(values_of(result, memory_of<T>(task, p)->room()), values);
  }
};
