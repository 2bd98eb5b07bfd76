// Symmetric matrices in the forms that tasks store them in.
#pragma once
#include "qor/ss_types.h"
#include "support/integers.h"

// Of a storage code only the two low bits count. Both together mean the upper triangle.
constexpr i64 matrix_form(i64 storage) { return storage & (SS_MATRIX_PACKED_L | SS_MATRIX_PACKED_U); }

// The number of elements in a triangle, with the diagonal.
constexpr i64 packed_size(i64 p) { return p * (p + 1) / 2; }

template <class T> class SymmetricMatrix {
  T* a_;
  i64 p_;
  i64 form_;

  // Where element (i, j) lies, j <= i. Upper forms hold it as (j, i).
  i64 place(i64 i, i64 j) const {
    if (form_ == SS_MATRIX_FULL) return i * p_ + j;
    return form_ & SS_MATRIX_PACKED_U ? j * p_ - j * (j - 1) / 2 + (i - j) : packed_size(i) + j;
  }

 public:
  SymmetricMatrix(T* a, i64 p, i64 storage) : a_(a), p_(p), form_(matrix_form(storage)) {}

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
