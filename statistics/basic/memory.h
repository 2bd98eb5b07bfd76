// What a task remembers of its last calls with ACCUMULATED_WEIGHTS, in the block that `saved_mean` owns.
#pragma once
#include "statistics/basic/needs.h"

// One call. Its arrays of p values lie in the block, too.
template <class T> struct LastCall {
  T* const arrays;
  const i64 p;
  u64 method = 0;
  const T* place = nullptr;       // where ACCUMULATED_WEIGHTS stood,
  T weight = 0, weight_2 = 0;     // and what they held in the end
  SSBasicNeedMask results = 0;    // what the call has written,
  SSBasicNeedMask telltales = 0;  // and by which of it the series is known again
  bool is_alone = true;           // has the task served this series alone, from its beginning?

  T* central(int order) const { return arrays + (order - 2) * p; }  // the central sums of orders 2 and 3
  T* mean() const { return arrays + 2 * p; }                        // the first telltale
  // What all central sums are about, if a mean was given for some, or else null.
  T* centre() const { return method & SS_METHOD_TWO_PASS && results & MEAN ? arrays + 11 * p : nullptr; }

  // Calls f(result, copy) for each telltale. Of a matrix, the copy has the diagonal.
  template <class F> void for_telltales(const F& f) const {
    T* copy = mean();
    for (Need result : {MEAN, RAW_MOMENT_2, RAW_MOMENT_3, CENTRAL_SUM_2, CENTRAL_SUM_3, CENTRAL_SUM_4, COVARIANCE,
                        CORRELATION, CROSS_PRODUCT}) {
      if (telltales & result) f(result, copy);
      copy += p;
    }
  }
  static constexpr int array_count = 12;
};

template <class T> struct Memory {
  const i64 p;
  LastCall<T> calls[2]{{array(1), p}, {array(13), p}};  // the last by another method than two-pass, and by that

  explicit Memory(i64 p) : p(p) {}
  T* array(i64 k) { return reinterpret_cast<T*>(this + 1) + k * p; }
  T* room() { return array(0); }
  static std::size_t size(i64 p) { return sizeof(Memory) + (1 + 2 * LastCall<T>::array_count) * p * sizeof(T); }
};
