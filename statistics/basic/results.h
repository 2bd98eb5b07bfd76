// A task's results: written from the state, and turned back into it when a later call continues.
#pragma once
#include <algorithm>
#include <cmath>

#include "statistics/basic/memory.h"
#include "statistics/basic/needs.h"
#include "statistics/basic/state.h"
#include "statistics/ranges.h"
#include "statistics/symmetric_matrix.h"
#include "support/by_precision.h"
#include "vector_math/functions.h"

// W - W2 / W: what makes the variances unbiased. Without weights it is n - 1. For a single observation it is 0,
// whatever is left of weights that were rounded to T.
template <class T, class S, class M> S divisor(const State<S, M>& s) {
  return Weights<T>{T(s.weight), T(s.weight_2)}.are_single() ? 0 : s.weight - s.weight_2 / s.weight;
}

// Has W2 left the range, although W hasn't?
template <class T> bool has_lost_squares(T weight, T weight_2) {
  return !std::isfinite(weight_2) || (weight_2 < std::numeric_limits<T>::min() && !is_moderate_weight<T>(weight));
}

// The central sum of an order, found from the mean m and the raw moments. It is W times
//   r2 - m^2,  r3 + m (2 m^2 - 3 r2),  or r4 - 4 m r3 + m^2 (6 r2 - 3 m^2).
template <class T, class M> void central_from_raw(int order, i64 p, const State<T, M>& s) {
  for (i64 i = 0; i < p; ++i) {
    const T m = s.mean()[i], r2 = s.raw(2)[i];
    const T r3 = order > 2 ? s.raw(3)[i] : 0, r4 = order > 3 ? s.raw(4)[i] : 0;
    const T average = order == 2   ? std::fma(-m, m, r2)
                      : order == 3 ? std::fma(m, 2 * m * m - 3 * r2, r3)
                                   : std::fma(m * m, 6 * r2 - 3 * m * m, r4 - 4 * m * r3);
    s.central(order)[i] = s.weight * average;
  }
}

// Turns the needed moments and sums back into the state, whose weights are set. The task's arrays are of T.
template <class T, class S, class M>
void restore_moments(const SSTask& task, SSBasicNeedMask needs, i64 p, State<S, M>& s) {
  auto restore = [&](S* to, Moment which, S sum_factor, S moment_factor) {
    if (!(needs & which.either())) return;
    const bool from_sum = needs & which.sum;
    const T* const stored = array_of<T>(task, which.held(needs));
    for (i64 i = 0; i < p; ++i) to[i] = stored[i] * (from_sum ? sum_factor : moment_factor);
  };
  for (int order = 1; order <= 4; ++order) restore(s.raw(order), raw_moment(order), 1 / s.weight, 1);
  for (int order = 2; order <= 4; ++order) {
    restore(s.central(order), central_moment(order), 1, order == 2 ? divisor<T>(s) : s.weight);
  }
}

inline SSIntegers matrix_storage(const SSTask& task, Need matrix) {
  return matrix == COVARIANCE    ? task.covariance_storage
         : matrix == CORRELATION ? task.correlation_storage
                                 : task.cross_product_storage;
}
template <class T> SymmetricMatrix<T> matrix_of(const SSTask& task, Need matrix, i64 p) {
  return {array_of<T>(task, matrix), p, integer(task, matrix_storage(task, matrix))};
}

// Of the matrices needed, the one that the others are found from.
inline Need main_matrix(SSBasicNeedMask needs) {
  return needs & CROSS_PRODUCT ? CROSS_PRODUCT : needs & COVARIANCE ? COVARIANCE : CORRELATION;
}

// Turns the main matrix back into cross-products. A correlation matrix has the variances on its diagonal.
template <class T, class S, class M>
void restore_cross_product(const SSTask& task, SSBasicNeedMask needs, i64 p, State<S, M>& s) {
  const Need what = main_matrix(needs);
  const SymmetricMatrix<T> stored = matrix_of<T>(task, what, p);
  const M factor = what == CROSS_PRODUCT ? M(1) : M(divisor<T>(s));
  auto off_diagonal = [&](i64 i, i64 j) -> M {
    if (what != CORRELATION) return stored(i, j) * factor;
    if (stored(i, i) <= 0 || stored(j, j) <= 0) return 0;  // a constant's correlation is no number
    return M(stored(i, j) * geometric_mean(stored(i, i), stored(j, j)) * double(factor));
  };
  // The diagonal comes last, for the state's matrix may be the stored one.
  for_lower_triangle(p, [&](i64 i, i64 j) {
    if (i != j) s.cross_product[i * p + j] = off_diagonal(i, j);
  });
  for (i64 i = 0; i < p; ++i) s.cross_product[i * p + i] = stored(i, i) * factor;
}

// Writes the selected variables' values, as value(i).
template <class T, class Value> void write(const SSTask& task, i64 p, T* to, Value value) {
  for (i64 i = 0; i < p; ++i) {
    if (is_selected(task, i)) to[i] = T(value(i));
  }
}

// The state's weights are the caller's over `unit`.
template <class T, class S, class M>
void write_moments(const SSTask& task, SSBasicNeedMask needs, i64 p, const State<S, M>& s, T unit) {
  // 1 / (W - W2 / W) = W / (W^2 - W2)
  const S W = s.weight, D = divisor<T>(s);
  const S inverse_divisor = std::isinf(W * W) || D == 0 ? 1 / D : W * (1 / std::fma(W, W, -s.weight_2));
  auto write_scaled = [&](Need result, const S* values, S factor) {
    if (needs & result) write(task, p, array_of<T>(task, result), [=](i64 i) { return values[i] * factor; });
  };
  for (int order = 1; order <= 4; ++order) {
    write_scaled(raw_moment(order).sum, s.raw(order), W * unit);
    write_scaled(raw_moment(order).moment, s.raw(order), 1);
  }
  for (int order = 2; order <= 4; ++order) {
    write_scaled(central_moment(order).sum, s.central(order), unit);
    write_scaled(central_moment(order).moment, s.central(order), order == 2 ? inverse_divisor : 1 / W);
  }
}

// m / variance^(order / 2) for a central moment m of order 3 or 4, where a power of the variance has left the range.
// Where m has underflown it tells nothing.
template <class T> T standardized_at_range_end(T moment, T variance, int order) {
  const double root = order == 3 ? std::sqrt(double(variance)) : variance;
  if (variance * root < std::numeric_limits<T>::min()) return std::numeric_limits<T>::quiet_NaN();
  return T(double(moment) / variance / root);
}

template <class T> T skewness_of(T c2, T c3) {
  const T cube = c2 * c2 * c2;
  return std::isnormal(cube) || !(c2 > 0) ? T(c3 / std::sqrt(double(cube))) : standardized_at_range_end(c3, c2, 3);
}

template <class T> T kurtosis_of(T c2, T c4) {
  const T square = c2 * c2;
  return (std::isnormal(square) || !(c2 > 0) ? c4 / square : standardized_at_range_end(c4, c2, 4)) - 3;
}

// Found from the moments that the task holds.
template <class T> void write_shape(const SSTask& task, SSBasicNeedMask needs, i64 p) {
  const T *const mean = task.mean, *const c2 = task.central_moment_2;
  const T *const c3 = task.central_moment_3, *const c4 = task.central_moment_4;
  auto kurtosis = [=](i64 i) { return kurtosis_of(c2[i], c4[i]); };
  auto skewness = [=](i64 i) { return skewness_of(c2[i], c3[i]); };
  auto variation = [=](i64 i) { return T(std::sqrt(double(c2[i])) / mean[i]); };
  if (needs & KURTOSIS) write<T>(task, p, task.kurtosis, kurtosis);
  if (needs & SKEWNESS) write<T>(task, p, task.skewness, skewness);
  if (needs & VARIATION) write<T>(task, p, task.variation, variation);
}

// Writes the matrices, last of all the one that may hold the state's cross-products.
template <class T, class S, class M>
void write_matrices(const SSTask& task, SSBasicNeedMask needs, i64 p, const State<S, M>& s, T unit) {
  const M* const c = s.cross_product;
  M* const inverse_roots = s.matrix_room;  // 1 / sqrt(C_ii)
  const M scale = s.weight > 0 ? M(1 / divisor<T>(s)) : M(1);
  auto write_matrix = [&](Need what, auto value) {
    if (!(needs & what)) return;
    SymmetricMatrix<T> matrix = matrix_of<T>(task, what, p);
    auto set = [&](i64 i, i64 j) { matrix.set(i, j, T(value(i, j))); };
    if (!task.variable_selection) return for_lower_triangle(p, set);
    for_lower_triangle(p, [&](i64 i, i64 j) {
      if (is_selected(task, i) && is_selected(task, j)) set(i, j);
    });
  };
  if (needs & CORRELATION) {
    for (i64 i = 0; i < p; ++i) inverse_roots[i] = c[i * p + i];
    pux::call(*by_precision<M>(&qor_pux_kernel_sInvSqrt_ttab, &qor_pux_kernel_dInvSqrt_ttab), pux::LA, int(p),
              inverse_roots, inverse_roots);
  }
  write_matrix(CORRELATION, [=](i64 i, i64 j) {
    return i == j ? scale * c[i * p + i] : drop_excess(inverse_roots[i] * c[i * p + j] * inverse_roots[j]);
  });
  write_matrix(COVARIANCE, [=](i64 i, i64 j) { return scale * c[i * p + j]; });
  write_matrix(CROSS_PRODUCT, [=](i64 i, i64 j) { return unit * c[i * p + j]; });
}
