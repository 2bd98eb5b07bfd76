// What a task remembers of its last calls with ACCUMULATED_WEIGHTS, in the block that `saved_mean` owns.
#pragma once
#include <cmath>
#include <limits>

#include "statistics/basic/needs.h"

// What ACCUMULATED_WEIGHTS hold.
template <class T> struct Weights {
  T sum = 0, squares = 0;  // W and W2

  bool operator==(const Weights&) const = default;

  // How many observations of equal weight would count the same: W^2 / W2.
  double count() const { return sum > 0 ? sum * (double(sum) / squares) : 0; }

  // Are they those of one observation, so that W - W2 / W is zero but for rounding?
  bool are_single() const {
    return sum > 0 && std::abs(sum - squares / sum) <= 4 * std::numeric_limits<T>::epsilon() * sum;
  }
};

template <class T> Weights<T> accumulated_weights(const SSTask& task) {
  const T* const weights = task.accumulated_weights;
  return weights ? Weights<T>{weights[0], weights[1]} : Weights<T>{};
}

// One call. Its arrays of p values lie in the block, too.
template <class T> struct LastCall {
  T* const arrays;
  const i64 p;
  const bool is_two_pass;
  bool is_fast = false;  // then its central sums are less exact

  const T* place = nullptr;       // where ACCUMULATED_WEIGHTS stood, or null if no call is known,
  Weights<T> weights = {};        // and what they held in the end
  SSBasicNeedMask results = 0;    // what the call has written
  SSBasicNeedMask telltales = 0;  // and by which of it the series is known

  // The telltales' values lie first, in the order of their bits.
  static constexpr int most_telltales = 4;
  // Calls f(result, values) for each telltale.
  template <class F> void for_telltales(const F& f) const {
    T* values = arrays;
    for (SSBasicNeedMask rest = telltales; rest; rest &= rest - 1) {
      f(result_of(rest).bit, values);
      values += p;
    }
  }

  // Behind them lie two arrays for the next call. By the two-pass method these hold what the central sums are about,
  // and how far the observations' own mean lies off that; by the others, the central sums of orders 2 and 3.
  T* for_next_call(int k) const { return arrays + (most_telltales + k) * p; }
  T* centre() const { return is_two_pass ? for_next_call(0) : nullptr; }
  T* offsets() const { return for_next_call(1); }
  T* central(int order) const { return for_next_call(order - 2); }
  static constexpr int array_count = most_telltales + 2;
};

// A task remembers the last call of each kind. So another method may find the next mean between two-pass calls.
enum CallKind { OTHER_METHODS, TWO_PASS, TWO_PASS_MATRICES };  // the last: with no other central results
inline CallKind kind_of_call(SSBasicNeedMask needs, u64 method) {
  if (!(method & SS_METHOD_TWO_PASS)) return OTHER_METHODS;
  return needs & MATRICES && highest_central(needs) == 1 ? TWO_PASS_MATRICES : TWO_PASS;
}

template <class T> struct Memory {
  const i64 p;
  LastCall<T> calls[3]{
      {arrays_of(OTHER_METHODS), p, false}, {arrays_of(TWO_PASS), p, true}, {arrays_of(TWO_PASS_MATRICES), p, true}};

  explicit Memory(i64 p) : p(p) {}
  T* room() { return reinterpret_cast<T*>(this + 1); }
  T* arrays_of(CallKind kind) { return room() + (1 + kind * LastCall<T>::array_count) * p; }
  static std::size_t size(i64 p) { return sizeof(Memory) + (1 + 3 * LastCall<T>::array_count) * p * sizeof(T); }
};

// Null if the task has none for p variables.
template <class T> Memory<T>* memory_of(const SSTask& task, i64 p) {
  Memory<T>* const memory = task.saved_mean;
  return memory && memory->p == p ? memory : nullptr;
}
