// Regression inside a symmetric matrix, one variable after another.
#pragma once
#include <cmath>

#include "statistics/registers.h"

// A symmetric matrix in its lower triangle, row by row. What lies above the diagonal is room for sweeping.
template <class T> class SweptMatrix {
  T* a_;
  i64 n_;

 public:
  SweptMatrix(T* a, i64 n) : a_(a), n_(n) {}

  T* data() const { return a_; }
  T& operator()(i64 i, i64 j) const { return a_[std::max(i, j) * n_ + std::min(i, j)]; }

  // Makes k one of the variables that the others are regressed on, or `back` again one that is regressed. Of a positive
  // definite matrix, the former have a negative diagonal.
  void sweep(i64 k, bool back = false) const {
    T* const row = a_ + k * n_;
    for (i64 j = k + 1; j < n_; ++j) row[j] = a_[j * n_ + k];
    const T h = -1 / row[k], pivot = -1 / h;
    for_elements<T>(n_, [=](auto at) { at.store(row, at.load(row) * all(back ? h : -h)); });
    for (i64 i = 0; i < n_; ++i) {
      if (i == k) continue;
      T* const other = a_ + i * n_;
      const T factor = pivot * row[i];
      for_elements<T>(i, [=](auto at) { at.store(other, fma(all(-factor), at.load(row), at.load(other))); });
      other[i] = std::fma(-pivot, row[i] * row[i], other[i]);
      if (i > k) other[k] = row[i];
    }
    row[k] = h;
  }
};
