// Variables that are the same in all observations with weight, as rounded or rare ones may be. They have no variance,
// and a covariance with them has no inverse.
#pragma once
#include <cmath>
#include <limits>

#include "statistics/robust/covariance_inverse.h"
#include "statistics/robust/requests.h"

// The first observation with weight from j on, or their number if there is none.
template <class T> i64 next_weighted(const Observations<T>& x, i64 j) {
  while (x.weights && j < x.n && x.weights[j] == 0) ++j;
  return j;
}

template <class T> bool is_constant(const Observations<T>& x, i64 variable) {
  const i64 first = next_weighted(x, 0);
  for (i64 j = next_weighted(x, first + 1); j < x.n; j = next_weighted(x, j + 1)) {
    if (x(variable, j) != x(variable, first)) return false;
  }
  return true;
}

// Whether all observations with weight are the same.
template <class T> bool are_equal(const Observations<T>& x) {
  i64 variable = 0;
  while (variable < x.p && is_constant(x, variable)) ++variable;
  return variable == x.p;
}

// Tells of each variable whether it is constant.
template <class T> void find_constants(const Observations<T>& x, bool* constant) {
  for (i64 i = 0; i < x.p; ++i) constant[i] = is_constant(x, i);
}

// Replaces a covariance by its inverse, which leaves the constant variables out.
template <class T> i32 invert_covariance(i64 p, const bool* constant, T* covariance, bool* has_ridge = nullptr) {
  for (i64 i = 0; i < p; ++i) {
    if (constant[i]) covariance[i * (p + 1)] = 1;
  }
  if (p == 1 && std::isinf(*covariance)) return SS_ERR_COVARIANCE_RANK;  // its inverse would make all distances 0
  if (const i32 status = invert_covariance(p, covariance, has_ridge)) return status;
  for (i64 i = 0; i < p; ++i) {
    if (constant[i]) covariance[i * (p + 1)] = 0;
  }
  return SS_OK;
}

// Puts observations that have another value of a variable beyond all others.
template <class T> void put_others_beyond(const Observations<T>& x, i64 variable, T value, T* distances) {
  for (i64 j = 0; j < x.n; ++j) {
    if (x(variable, j) != value) distances[j] = std::numeric_limits<T>::infinity();
  }
}
