// One variable's values among those of all.
#pragma once
#include "statistics/task/task.h"

template <class T> class Series {
  T* first_;
  i64 stride_;

 public:
  Series(T* first, i64 stride) : first_(first), stride_(stride) {}
  // Of variable i in an array of p by n values.
  Series(T* array, bool rows, i64 p, i64 n, i64 i) : Series(array + (rows ? i * n : i), rows ? 1 : p) {}

  T& operator[](i64 j) const { return first_[j * stride_]; }
  // Where they lie without gaps, or null.
  T* dense() const { return stride_ == 1 ? first_ : nullptr; }
  Series from(i64 j) const { return {first_ + j * stride_, stride_}; }
};
