// Makes a matrix that is meant to hold correlations positive definite, by the spectral method of Rebonato and Jäckel:
//
//   1. find its eigenvectors V and eigenvalues L
//   2. raise those eigenvalues that are below a least one
//   3. make the matrix V L V' again, scaled so that its diagonal is 1
//   4. where rounding could hide that this is indefinite, try a Cholesky factor; if there is none, repeat steps 2 and 3
//      with a least eigenvalue at least twice as large
//
// Rounding gives each eigenvalue an error of up to p epsilon times the largest. Of 100 share prices and their mean, the
// one that should be 0 may be above the least one, and nothing would be raised.
#include <algorithm>
#include <cmath>
#include <limits>

#include "statistics/definite_matrix.h"
#include "statistics/symmetric_matrix.h"
#include "statistics/task/checks.h"
#include "statistics/workspace.h"
#include "support/qor_blas.h"
#include "vector_math/functions.h"

namespace {

bool is_matrix_storage(i64 code) { return code >= SS_MATRIX_FULL && code <= SS_MATRIX_PACKED_U; }

i32 check(const SSTask* task, u64 method) {
  if (const i32 status = check_observations(task, {Check::dimension})) return status;
  if (!task->correlation) return SS_ERR_CORRELATION;
  if (!task->correlation_storage) return SS_ERR_STORAGE_POINTER;
  const i64 from = integer(*task, task->correlation_storage);
  if (!is_matrix_storage(from)) return SS_ERR_STORAGE;
  if (!task->parametrized_correlation) return SS_ERR_PARAMETRIZED_CORRELATION;
  if (!task->parametrized_correlation_storage) return SS_ERR_STORAGE_POINTER;
  const i64 to = integer(*task, task->parametrized_correlation_storage);
  if (!is_matrix_storage(to)) return SS_ERR_STORAGE;
  const char *const in = task->correlation, *const out = task->parametrized_correlation;
  if (in == out && to == SS_MATRIX_FULL && from != SS_MATRIX_FULL) return SS_ERR_STORAGE;  // it has no room
  return method & SS_METHOD_CORRELATION_SPECTRAL ? SS_OK : SS_ERR_METHOD;
}

constexpr i64 work_per_variable = 50;  // room for the blocked form of syev

// Replaces a matrix by its eigenvectors, one after the other. False if they couldn't be found.
template <class T> bool find_eigenvectors(i64 p, T* matrix, T* eigenvalues, T* work) {
  const i64 work_length = work_per_variable * p;
  i64 info = 0;
  by_precision<T>(qor_lapack_ssyev, qor_lapack_dsyev)("V", "U", &p, matrix, &p, eigenvalues, work, &work_length, &info);
  return info == 0 && std::all_of(eigenvalues, eigenvalues + p, [](T value) { return std::isfinite(value); });
}

// Raises eigenvalues to a least one, and returns how many that were.
template <class T> i64 raise_eigenvalues(i64 p, T* eigenvalues, T least) {
  i64 raised = 0;
  for (i64 i = 0; i < p; ++i) {
    if (eigenvalues[i] < least) {
      eigenvalues[i] = least;
      ++raised;
    }
  }
  return raised;
}

// Makes the matrix again from its eigenvectors V and eigenvalues L, scaled so that its diagonal is 1.
template <class T> void rebuild(i64 p, const T* vectors, const T* eigenvalues, T* work, T* scaled, T* matrix) {
  T *const roots = work, *const scales = work + p;
  // d = the diagonal of V L V'
  std::fill_n(scales, p, T(0));
  for (i64 k = 0; k < p; ++k) {
    for (i64 i = 0; i < p; ++i) scales[i] += eigenvalues[k] * (vectors[k * p + i] * vectors[k * p + i]);
  }
  // B = d^(-1/2) V L^(1/2), and the matrix is B B'
  pux::Sqrt<pux::LA>(int(p), eigenvalues, roots);
  pux::Sqrt<pux::LA>(int(p), scales, scales);
  pux::Inv<pux::LA>(int(p), scales, scales);
  for (i64 k = 0; k < p; ++k) {
    for (i64 i = 0; i < p; ++i) scaled[k * p + i] = vectors[k * p + i] * (roots[k] * scales[i]);
  }
  const T one = 1, zero = 0;
  by_precision<T>(qor_blas_ssyrk, qor_blas_dsyrk)("U", "N", &p, &p, &one, scaled, &p, &zero, matrix, &p);
}

// Whether a matrix with a diagonal of 1 has a Cholesky factor with some to spare: also with half the least eigenvalue
// taken from its diagonal, so that it has one in any order of the variables. Reads what lies below the diagonal, and
// keeps only that.
template <class T> bool has_factor(i64 p, T* matrix) {
  const T diagonal = 1 - least_eigenvalue<T> / 2;
  for_lower_triangle(p, [=](i64 i, i64 j) { matrix[j * p + i] = i == j ? diagonal : matrix[i * p + j]; });
  return factorize(p, matrix);
}

template <class T> i32 _vSSMtxParametrzSD(const SSTask* task, u64 method) {
  if (const i32 status = check(task, method)) return status;
  const i64 p = variable_count(*task);
  const i64 from = integer(*task, task->correlation_storage);
  const i64 to = integer(*task, task->parametrized_correlation_storage);
  const SymmetricMatrix<T> in(task->correlation, p, from);
  SymmetricMatrix<T> out(task->parametrized_correlation, p, to);

  T *vectors, *eigenvalues, *work, *scaled, *matrix;
  const Workspace workspace(Array(vectors, p * p), Array(eigenvalues, p), Array(work, work_per_variable * p),
                            Array(scaled, p * p), Array(matrix, p * p));
  if (!workspace) return SS_ERR_NO_MEMORY;
  // The diagonal stands for 1, also where it holds variances. Only an upper packed matrix of zeros stays zero.
  auto is_zero = [](T element) { return element == 0; };
  const bool all_zero = from == SS_MATRIX_PACKED_U && std::all_of(in.data(), in.data() + packed_size(p), is_zero);
  for_lower_triangle(p, [&](i64 i, i64 j) { vectors[i * p + j] = i == j ? T(!all_zero) : in(i, j); });
  if (!find_eigenvectors(p, vectors, eigenvalues, work)) return SS_ERR_EIGEN_PARAMETRIZATION;

  const T rounding = std::numeric_limits<T>::epsilon() * eigenvalues[p - 1];
  const T largest_error = T(p) * rounding;
  i64 raised = 0;
  for (T least = least_eigenvalue<T>;; least = std::max(2 * least, rounding)) {
    raised = raise_eigenvalues(p, eigenvalues, least);
    if (raised == p) return SS_ERR_CORRELATION_REPAIR;
    if (raised > 0) {
      rebuild(p, vectors, eigenvalues, work, scaled, matrix);
    } else {
      for_lower_triangle(p, [&](i64 i, i64 j) { matrix[i * p + j] = in(i, j); });
    }
    const bool is_in_doubt = eigenvalues[0] < largest_error;
    if (!is_in_doubt || has_factor(p, matrix)) break;
  }
  if (raised == 0 && in.data() == out.data() && from == to) return SS_WARN_CORRELATION_UNCHANGED;
  for_lower_triangle(p, [&](i64 i, i64 j) { out.set(i, j, i == j ? T(1) : matrix[i * p + j]); });
  return raised > 0 ? SS_OK : SS_WARN_CORRELATION_UNCHANGED;
}

}  // namespace

#define SS_DEFINE(P, T)                                                                 \
  i32 _kiv##P##SSCorParametrization(SSTask* task, u64, u64 method, const SSServices*) { \
    return _vSSMtxParametrzSD<T>(task, method);                                         \
  }
SS_PRECISIONS(SS_DEFINE)
