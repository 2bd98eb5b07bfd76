// The covariance of some variables while others are held fixed: the Schur complement of those others.
#include <cmath>

#include "statistics/ranges.h"
#include "statistics/symmetric_matrix.h"
#include "statistics/task/task.h"
#include "statistics/workspace.h"
#include "support/qor_blas.h"

namespace {

constexpr i64 kept_role = 1, fixed_role = -1;

i32 check(const SSTask* task, u64 estimates, u64 method) {
  if (!task) return SS_ERR_NULL_TASK;
  if (!task->covariance && !task->correlation) return SS_ERR_COVARIANCE;
  if (!(task->covariance ? task->covariance_storage : task->correlation_storage)) return SS_ERR_STORAGE_POINTER;
  if (!task->partial_indices) return SS_ERR_PARTIAL_INDICES;
  if (estimates & SS_EST_PARTIAL_COVARIANCE) {
    if (!task->partial_covariance) return SS_ERR_PARTIAL_COVARIANCE;
    if (!task->partial_covariance_storage) return SS_ERR_STORAGE_POINTER;
  }
  if (estimates & SS_EST_PARTIAL_CORRELATION) {
    if (!task->partial_correlation) return SS_ERR_PARTIAL_CORRELATION;
    if (!task->partial_correlation_storage) return SS_ERR_STORAGE_POINTER;
  }
  if (!(method & SS_METHOD_FAST)) return SS_ERR_METHOD;
  return variable_count(*task) < 1 ? SS_ERR_PARTIAL_DIMENSION : SS_OK;
}

// Covariances as the task holds them, or as correlations with the variances on the diagonal.
template <class T> class Covariances {
  const bool correlations_;
  const SymmetricMatrix<T> matrix_;

  // Of a full matrix only the upper triangle is read.
  T stored(i64 i, i64 j) const {
    return matrix_.is_full() ? matrix_(std::min(i, j), std::max(i, j)) : matrix_(std::max(i, j), std::min(i, j));
  }
  T deviation(i64 i) const { return T(std::sqrt(double(stored(i, i)))); }

 public:
  explicit Covariances(const SSTask& task)
      : correlations_(!task.covariance),
        matrix_(correlations_ ? task.correlation : task.covariance, variable_count(task),
                integer(task, correlations_ ? task.correlation_storage : task.covariance_storage)) {}

  T operator()(i64 i, i64 j) const {
    return correlations_ && i != j ? stored(i, j) * deviation(i) * deviation(j) : stored(i, j);
  }
};

// Replaces a positive definite matrix A by F, the inverse of its triangular factor: F F' is the inverse of A. Only the
// upper triangle counts.
template <class T> i32 invert_factor(i64 n, T* matrix) {
  i64 info = 0;
  by_precision<T>(qor_lapack_spotrf, qor_lapack_dpotrf)("U", &n, matrix, &n, &info);
  if (info != 0) return SS_ERR_PARTIAL_POTRF;
  by_precision<T>(qor_lapack_strtri, qor_lapack_dtrtri)("U", "N", &n, matrix, &n, &info);
  return info != 0 ? SS_ERR_PARTIAL_POTRI : SS_OK;
}

template <class T> i32 partial_covariance(const SSTask* task, u64 estimates, u64 method) {
  if (const i32 status = check(task, estimates, method)) return status;
  const i64 p = variable_count(*task);
  auto count = [=](i64 role) {
    i64 variables = 0;
    for (i64 i = 0; i < p; ++i) variables += integer(*task, task->partial_indices, i) == role;
    return variables;
  };
  const i64 k = count(kept_role), c = count(fixed_role);
  if (k == 0 || c == 0) return SS_ERR_PARTIAL_DIMENSION;

  i64 *kept, *fixed;
  T *result, *between, *among_fixed;
  const Workspace workspace(Array(kept, k), Array(fixed, c), Array(result, k * k), Array(between, c * k),
                            Array(among_fixed, c * c));
  if (!workspace) return SS_ERR_NO_MEMORY;
  auto list = [=](i64 role, i64* variables) {
    for (i64 i = 0; i < p; ++i) {
      if (integer(*task, task->partial_indices, i) == role) *variables++ = i;
    }
  };
  list(kept_role, kept);
  list(fixed_role, fixed);

  const Covariances<T> covariance(*task);
  for_lower_triangle(k, [&](i64 a, i64 b) { result[a * k + b] = result[b * k + a] = covariance(kept[b], kept[a]); });
  for_lower_triangle(
      c, [&](i64 r, i64 q) { among_fixed[r * c + q] = among_fixed[q * c + r] = covariance(fixed[q], fixed[r]); });
  for (i64 a = 0; a < k; ++a) {
    for (i64 r = 0; r < c; ++r) between[a * c + r] = covariance(fixed[r], kept[a]);
  }

  // result -= P' P with P = F' between. Where fixed variables add up, as 0/1 columns for all seasons do, the inverse
  // F F' has no right digit, but P does.
  if (const i32 status = invert_factor(c, among_fixed)) return status;
  const T one = 1, minus_one = -1;
  by_precision<T>(qor_blas_strmm, qor_blas_dtrmm)("L", "U", "T", "N", &c, &k, &one, among_fixed, &c, between, &c);
  by_precision<T>(qor_blas_ssyrk, qor_blas_dsyrk)("U", "T", &k, &c, &minus_one, between, &c, &one, result, &k);

  if (estimates & SS_EST_PARTIAL_COVARIANCE) {
    SymmetricMatrix<T> out(task->partial_covariance, k, integer(*task, task->partial_covariance_storage));
    for_lower_triangle(k, [&](i64 i, i64 j) { out.set(i, j, result[i * k + j]); });
  }
  if (estimates & SS_EST_PARTIAL_CORRELATION) {  // with the variances on the diagonal
    SymmetricMatrix<T> out(task->partial_correlation, k, integer(*task, task->partial_correlation_storage));
    for_lower_triangle(k, [&](i64 i, i64 j) {
      const T value = result[i * k + j];
      const double deviations = geometric_mean(result[i * k + i], result[j * k + j]);
      out.set(i, j, i == j ? value : T(drop_excess(value / deviations)));
    });
  }
  return SS_OK;
}

}  // namespace

#define SS_DEFINE(P, T)                                                                          \
  i32 _kiv##P##SSPartialCovariance(SSTask* task, u64 estimates, u64 method, const SSServices*) { \
    return partial_covariance<T>(task, estimates, method);                                       \
  }
SS_PRECISIONS(SS_DEFINE)
