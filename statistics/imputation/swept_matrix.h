// The sweep operator: regression inside a symmetric matrix, one variable after another.
#pragma once
#include <cmath>

#include "statistics/registers.h"

// A symmetric matrix in its lower triangle, row by row. What lies above the diagonal is room for sweeping.
template <class T> struct SweptMatrix {
  i64 size;
  T* data = nullptr;

  T& operator()(i64 i, i64 j) const { return data[std::max(i, j) * size + std::min(i, j)]; }
};

// Makes k one of the variables that the others are regressed on, or in `reverse` again one that is regressed. Of a
// positive definite matrix, the former have a negative diagonal.
template <class T> void _vSSSweepOperator(SweptMatrix<T> a, i64 k, bool reverse = false) {
  const i64 n = a.size;
  T* const row = a.data + k * n;
  for (i64 j = k + 1; j < n; ++j) row[j] = a.data[j * n + k];

  // b_kk = -1 / a_kk, and b_kj = a_kj / a_kk, or in reverse its negative
  const T h = -1 / row[k], pivot = -1 / h;
  for_elements<T>(n, [=](auto at) { at.store(row, at.load(row) * all(reverse ? h : -h)); });

  // b_ij = a_ij - a_kk b_ki b_kj
  for (i64 i = 0; i < n; ++i) {
    if (i == k) continue;
    T* const other = a.data + i * n;
    const T factor = pivot * row[i];
    for_elements<T>(i, [=](auto at) { at.store(other, fma(all(-factor), at.load(row), at.load(other))); });
    const T square = row[i] * row[i];  // may leave the range where the variances are huge or tiny
    other[i] = std::isnormal(square) ? std::fma(-pivot, square, other[i]) : std::fma(-factor, row[i], other[i]);
    if (i > k) other[k] = row[i];
  }
  row[k] = h;
}
