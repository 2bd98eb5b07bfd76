// Symmetric matrices in the forms that tasks store them in.
#pragma once
#include <utility>

#include "statistics/task/task.h"

template <class T> class SymmetricMatrix {
  T* a_;
  i64 p_;
  i64 form_;

  // Where element (i, j) lies, j <= i. Upper forms hold it as (j, i).
  i64 place(i64 i, i64 j) const {
    if (form_ == SS_MATRIX_FULL) return i * p_ + j;
    return form_ & SS_MATRIX_PACKED_U ? j * p_ - j * (j - 1) / 2 + (i - j) : i * (i + 1) / 2 + j;
  }

 public:
  SymmetricMatrix(T* a, i64 p, i64 storage) : a_(a), p_(p), form_(storage & 3) {}

  T* data() const { return a_; }
  bool is_full() const { return form_ == SS_MATRIX_FULL; }
  T operator()(i64 i, i64 j) const { return a_[place(i, j)]; }
  void set(i64 i, i64 j, T value) {
    a_[place(i, j)] = value;
    if (is_full()) a_[j * p_ + i] = value;
  }
};

// Calls f(i, j) for every element with j <= i.
template <class F> void for_lower_triangle(i64 p, F f) {
  for (i64 i = 0; i < p; ++i) {
    for (i64 j = 0; j <= i; ++j) f(i, j);
  }
}
