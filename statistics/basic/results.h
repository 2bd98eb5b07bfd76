// A task's results: written from the state, and turned back into it when a later call continues.
#pragma once
#include <algorithm>
#include <cmath>

#include "qor/pux_service.h"
#include "statistics/basic/matrix.h"
#include "statistics/basic/needs.h"
#include "statistics/basic/state.h"
#include "support/qor_blas.h"
#include "vector_math/records.h"

extern "C" {
PUX_EXPORT extern PuxTTable<void(int, const float*, float*)> qor_pux_kernel_sInvSqrt_ttab;
PUX_EXPORT extern PuxTTable<void(int, const double*, double*)> qor_pux_kernel_dInvSqrt_ttab;
}

inline Need moment_need(int i) { return Need(1 << i); }
inline Need sum_need(int i) { return Need(1 << i << sums_above); }

// What the second central sum and the matrices are divided by.
template <class T> T divisor(const State<T>& s) { return s.weight - s.weight_2 / s.weight; }

// The central sum of an order, found from the raw moments.
template <class T> void central_from_raw(int order, i64 p, const State<T>& s) {
  for (i64 i = 0; i < p; ++i) {
    const T m = s.mean()[i], r2 = s.raw(2)[i];
    const T r3 = order > 2 ? s.raw(3)[i] : 0, r4 = order > 3 ? s.raw(4)[i] : 0;
    const T average = order == 2   ? std::fma(-m, m, r2)
                      : order == 3 ? std::fma(m, 2 * m * m - 3 * r2, r3)
                                   : std::fma(m * m, 6 * r2 - 3 * m * m, r4 - 4 * m * r3);
    s.central(order)[i] = s.weight * average;
  }
}

// Turns moments and sums back into the state. Central sums that were not asked for may still be needed to continue
// those that were: they follow from raw moments if there are some.
template <class T> void restore_moments(const SSTask& task, u32 needs, i64 p, int first, State<T>& s) {
  const T W = s.weight;
  for (int i = first; i < 7; ++i) {
    const int order = i - 2;
    const bool central = order >= 2;
    const u32 raw = central ? raw_needs(moment_need(i)) : 0;
    auto scaled = [&](const T* stored, T factor) {
      for (i64 j = 0; j < p; ++j) s.moment[i][j] = stored[j] * factor;
    };
    if (needs & sum_need(i)) {
      scaled(task.*results[i + sums_above].array, central ? 1 : 1 / W);
    } else if (needs & moment_need(i)) {
      scaled(task.*results[i].array, order == 2 ? divisor(s) : central ? W : 1);
    } else if (central && (needs & raw) == raw) {
      central_from_raw(order, p, s);
    } else {
      std::fill_n(s.moment[i], p, T(0));
    }
  }
}

inline const void* matrix_storage(const SSTask& task, Need matrix) {
  return matrix == COVARIANCE    ? task.covariance_storage
         : matrix == CORRELATION ? task.correlation_storage
                                 : task.cross_product_storage;
}
template <class T> SymmetricMatrix<T> matrix_of(const SSTask& task, Need matrix, i64 p) {
  return {task.*results[std::countr_zero(u32(matrix))].array, p, integer(task, matrix_storage(task, matrix))};
}

// Of the matrices needed, the one that the others are found from.
inline Need main_matrix(u32 needs) {
  return needs & CROSS_PRODUCT ? CROSS_PRODUCT : needs & COVARIANCE ? COVARIANCE : CORRELATION;
}

// Turns the main matrix back into cross-products. A correlation matrix has the variances on its diagonal.
template <class T> void restore_cross_product(const SSTask& task, u32 needs, i64 p, State<T>& s) {
  const Need what = main_matrix(needs);
  const SymmetricMatrix<T> stored = matrix_of<T>(task, what, p);
  T* const c = s.cross_product;
  const T factor = what == CROSS_PRODUCT ? T(1) : divisor(s);
  for_lower_triangle(p, [&](i64 i, i64 j) {
    if (what == CORRELATION && i != j) {
      const T variances = stored(i, i) * stored(j, j);
      c[i * p + j] = T(stored(i, j) * std::sqrt(double(variances)) * double(factor));
    } else if (what != CORRELATION) {
      c[i * p + j] = stored(i, j) * factor;
    }
  });
  if (what == CORRELATION) {
    for (i64 i = 0; i < p; ++i) c[i * p + i] = stored(i, i) * factor;
  }
}

// Writes the selected variables' values, as value(i).
template <class T, class Value> void write(const SSTask& task, i64 p, T* to, Value value) {
  for (i64 i = 0; i < p; ++i) {
    if (is_selected(task, i)) to[i] = value(i);
  }
}

template <class T> void write_moments(const SSTask& task, u32 needs, i64 p, const State<T>& s) {
  const T W = s.weight, spread = W * (1 / std::fma(W, W, -s.weight_2));
  for (int i = 0; i < 7; ++i) {
    const bool central = i >= 4;
    auto scaled = [&](int result, T factor) {
      write<T>(task, p, task.*results[result].array, [&](i64 j) { return s.moment[i][j] * factor; });
    };
    if (needs & sum_need(i)) scaled(i + sums_above, central ? 1 : W);
    if (needs & moment_need(i)) scaled(i, i == 4 ? spread : central ? 1 / W : 1);
  }
}

// Found from the moments that the task holds.
template <class T> void write_shape(const SSTask& task, u32 needs, i64 p) {
  const T *const mean = task.mean, *const c2 = task.central_moment_2;
  const T *const c3 = task.central_moment_3, *const c4 = task.central_moment_4;
  auto kurtosis = [=](i64 i) { return c4[i] / (c2[i] * c2[i]) - 3; };
  auto skewness = [=](i64 i) { return T(c3[i] / std::sqrt(double(c2[i] * c2[i] * c2[i]))); };
  auto variation = [=](i64 i) { return T(std::sqrt(double(c2[i])) / mean[i]); };
  if (needs & KURTOSIS) write<T>(task, p, task.kurtosis, kurtosis);
  if (needs & SKEWNESS) write<T>(task, p, task.skewness, skewness);
  if (needs & VARIATION) write<T>(task, p, task.variation, variation);
}

// Writes the matrices, last of all the one that may hold the state's cross-products.
template <class T> void write_matrices(const SSTask& task, u32 needs, i64 p, const State<T>& s) {
  const T* const c = s.cross_product;
  T* const roots = s.room;  // of the inverse variances
  const T scale = s.weight > 0 ? 1 / divisor(s) : T(1);
  auto write_matrix = [&](Need what, auto value) {
    if (!(needs & what)) return;
    SymmetricMatrix<T> matrix = matrix_of<T>(task, what, p);
    for_lower_triangle(p, [&](i64 i, i64 j) {
      if (is_selected(task, i) && is_selected(task, j)) matrix.set(i, j, value(i, j));
    });
  };
  if (needs & CORRELATION) {
    for (i64 i = 0; i < p; ++i) roots[i] = c[i * p + i];
    const u32 mode = qor_pux_kernel_SetMode(PUX_FTZDAZ_DISABLE);
    by_precision<T>(&qor_pux_kernel_sInvSqrt_ttab, &qor_pux_kernel_dInvSqrt_ttab)->kernel[0](int(p), roots, roots);
    qor_pux_kernel_SetMode(mode);
  }
  write_matrix(CORRELATION,
               [=](i64 i, i64 j) { return i == j ? scale * c[i * p + i] : roots[i] * c[i * p + j] * roots[j]; });
  write_matrix(COVARIANCE, [=](i64 i, i64 j) { return scale * c[i * p + j]; });
  write_matrix(CROSS_PRODUCT, [=](i64 i, i64 j) { return c[i * p + j]; });
}
