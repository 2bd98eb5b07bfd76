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

  const T* place = nullptr;       // where ACCUMULATED_WEIGHTS stood,
  Weights<T> weights = {};        // and what they held in the end
  SSBasicNeedMask results = 0;    // what the call has written
  SSBasicNeedMask telltales = 0;  // and by which of it the series is known

  // The telltales' values lie first, in the order of their bits.
  static constexpr int most_telltales = 4;
  T* mean() const { return arrays; }
  T* variances() const { return arrays + p; }  // of a two-pass call for matrices alone; or its sums of squares
  // Calls f(result, values) for each telltale.
  template <class F> void for_telltales(const F& f) const {
    T* values = arrays;
    for (SSBasicNeedMask rest = telltales; rest; rest &= rest - 1) {
      f(result_of(rest).bit, values);
      values += p;
    }
  }

  // What the next call may need: the central sums of orders 2 and 3, or by the two-pass method, what all are about.
  T* central(int order) const { return arrays + (most_telltales + order - 2) * p; }
  T* centre() const { return is_two_pass ? central(2) : nullptr; }
  static constexpr int array_count = most_telltales + 2;
};

template <class T> struct Memory {
  const i64 p;
  // The last by another method than two-pass, and by that. Between two-pass calls, others may find the next mean.
  LastCall<T> calls[2]{{array(1), p, false}, {array(1 + LastCall<T>::array_count), p, true}};

  explicit Memory(i64 p) : p(p) {}
  T* array(i64 k) { return reinterpret_cast<T*>(this + 1) + k * p; }
  T* room() { return array(0); }
  static std::size_t size(i64 p) { return sizeof(Memory) + (1 + 2 * LastCall<T>::array_count) * p * sizeof(T); }
};

// Null if the task has none for p variables.
template <class T> Memory<T>* memory_of(const SSTask& task, i64 p) {
  Memory<T>* const memory = task.saved_mean;
  return memory && memory->p == p ? memory : nullptr;
}
