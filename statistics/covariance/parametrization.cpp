// Makes a matrix that is meant to hold correlations positive definite.
#include "random/distributions/vector_functions.h"
#include "statistics/basic/matrix.h"
#include "statistics/task/checks.h"
#include "support/qor_blas.h"
#include "support/resources.h"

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

// Replaces a matrix by its eigenvectors, one after the other. False if they couldn't be found.
template <class T> bool find_eigenvectors(i64 p, T* matrix, T* eigenvalues, T* work) {
  const i64 work_length = 50 * p;
  i64 info = 0;
  by_precision<T>(qor_lapack_ssyev, qor_lapack_dsyev)("V", "U", &p, matrix, &p, eigenvalues, work, &work_length, &info);
  return info == 0;
}

// Raises eigenvalues to a least one, and returns how many that were.
template <class T> i64 raise_eigenvalues(i64 p, T* eigenvalues) {
  constexpr T least = sizeof(T) == 4 ? T(1e-6f) : T(1e-14);
  i64 raised = 0;
  for (i64 i = 0; i < p; ++i) {
    if (eigenvalues[i] < least) eigenvalues[i] = least, ++raised;
  }
  return raised;
}

// Makes the matrix again from its eigenvectors, scaled so that its diagonal is 1. The eigenvalues stand right behind p
// values of room, `diagonal`.
template <class T> void rebuild(i64 p, T* vectors, T* diagonal, T* roots, T* matrix) {
  const T* const eigenvalues = diagonal + p;
  std::fill_n(diagonal, p, T(0));
  for (i64 k = 0; k < p; ++k) {
    for (i64 i = 0; i < p; ++i) diagonal[i] += eigenvalues[k] * (vectors[k * p + i] * vectors[k * p + i]);
  }
  T* const scale = diagonal;
  pux::Sqrt<pux::LA>(int(2 * p), diagonal, roots);
  pux::Inv<pux::LA>(int(p), roots, scale);
  for (i64 k = 0; k < p; ++k) {
    for (i64 i = 0; i < p; ++i) vectors[k * p + i] *= roots[p + k] * scale[i];
  }
  const T one = 1, zero = 0;
  by_precision<T>(qor_blas_ssyrk, qor_blas_dsyrk)("U", "N", &p, &p, &one, vectors, &p, &zero, matrix, &p);
}

template <class T> i32 parametrize(const SSTask* task, u64 method) {
  if (const i32 status = check(task, method)) return status;
  const i64 p = integer(*task, task->dimension);
  const i64 from = integer(*task, task->correlation_storage);
  const i64 to = integer(*task, task->parametrized_correlation_storage);
  const SymmetricMatrix<T> in(task->correlation, p, from);
  SymmetricMatrix<T> out(task->parametrized_correlation, p, to);

  const Scratch scratch((52 * p + 2 * p * p) * sizeof(T));
  if (!scratch) return SS_ERR_NO_MEMORY;
  T *const diagonal = scratch.as<T>(), *const eigenvalues = diagonal + p, *const work = eigenvalues + p;
  T *const vectors = work + 50 * p, *const matrix = vectors + p * p;
  // Only an upper packed matrix is asked for its diagonal.
  for_lower_triangle(
      p, [&](i64 i, i64 j) { vectors[i * p + j] = i == j && from != SS_MATRIX_PACKED_U ? T(1) : in(i, j); });
  if (!find_eigenvectors(p, vectors, eigenvalues, work)) return SS_ERR_EIGEN_PARAMETRIZATION;

  const i64 raised = raise_eigenvalues(p, eigenvalues);
  if (raised == p) return SS_ERR_CORRELATION_REPAIR;
  if (raised > 0) {
    rebuild(p, vectors, diagonal, work, matrix);
  } else {
    if (in.data() == out.data() && from == to) return SS_WARN_CORRELATION_UNCHANGED;
    for_lower_triangle(p, [&](i64 i, i64 j) { matrix[i * p + j] = in(i, j); });
  }
  for_lower_triangle(p, [&](i64 i, i64 j) { out.set(i, j, i == j ? T(1) : matrix[i * p + j]); });
  return raised > 0 ? SS_OK : SS_WARN_CORRELATION_UNCHANGED;
}

}  // namespace

#define SS_DEFINE(P, T)                                                                 \
  i32 _kiv##P##SSCorParametrization(SSTask* task, u64, u64 method, const SSServices*) { \
    return parametrize<T>(task, method);                                                \
  }
SS_PRECISIONS(SS_DEFINE)
