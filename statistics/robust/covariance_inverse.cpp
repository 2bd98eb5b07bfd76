// The rank test and the inverse of covariances.
#include <algorithm>
#include <bit>
#include <cmath>

#include "statistics/basic/matrix.h"
#include "statistics/ranges.h"
#include "statistics/task/task.h"
#include "support/qor_blas.h"
#include "support/resources.h"

namespace {

// The subnormal number of pattern 1000.
template <class T> constexpr T tiny = sizeof(T) == 4 ? std::bit_cast<float>(1000) : std::bit_cast<double>(i64(1000));

template <class T> i32 test_rank(i64 p, T* matrix) {
  if (p < 1) return SS_ERR_DIMENSION;
  if (p == 1) {
    if (!(matrix[0] >= -tiny<T>)) return SS_ERR_COVARIANCE_RANK;
    if (!(matrix[0] > 0)) matrix[0] = tiny<T>;
    return SS_OK;
  }
  const Scratch scratch(5 * p * sizeof(T));
  if (!scratch) return SS_ERR_NO_MEMORY;
  T *const eigenvalues = scratch.as<T>(), *const diagonal = eigenvalues + p, *const work = diagonal + p;
  for (i64 i = 0; i < p; ++i) diagonal[i] = matrix[i * (p + 1)];
  const i64 work_length = 3 * p;
  i64 info = 0;
  by_precision<T>(qor_lapack_ssyev, qor_lapack_dsyev)("N", "U", &p, matrix, &p, eigenvalues, work, &work_length, &info);
  if (info != 0) return SS_ERR_EIGEN_RANK;

  constexpr T least = sizeof(T) == 4 ? T(1e-6f) : T(1e-15);
  T more = 0;
  if (eigenvalues[0] <= least) {
    const T* const next = std::find_if(eigenvalues + 1, eigenvalues + p, [](T value) { return value >= tiny<T>; });
    if (next != eigenvalues + p) more = (sizeof(T) == 4 ? T(0.01f) : T(0.01)) * *next;
  }
  for (i64 i = 0; i < p; ++i) matrix[i * (p + 1)] = diagonal[i] + more;
  return eigenvalues[0] <= least && more == 0 ? SS_ERR_COVARIANCE_RANK : SS_OK;
}

template <class T> void invert_2(T* m) {
  const T a = m[0], b = m[1], d = m[3], r = -1 / std::fma(-d, a, b * b);
  m[0] = d * r, m[1] = -b * r, m[3] = a * r;
}

template <class T> void invert_3(T* m) {
  const T a = m[0], b = m[1], c = m[2], d = m[4], e = m[5], f = m[8];
  const T squares = std::fma(b * b, f, e * e * a), rest = std::fma(-(c * c), d, -squares);
  const T determinant = std::fma(c, 2 * (e * b), std::fma(d * a, f, rest)), r = 1 / determinant;
  m[0] = std::fma(d, f, -(e * e)) * r;
  m[1] = std::fma(e, c, -(b * f)) * r;
  m[2] = std::fma(-c, d, e * b) * r;
  m[4] = std::fma(a, f, -(c * c)) * r;
  m[5] = std::fma(b, c, -(e * a)) * r;
  m[8] = (d * a - b * b) * r;
}

// Inverts M as D (D M D)^-1 D, where the diagonal D of powers of 2 brings that of M near 1. That rounds nothing, and
// keeps the determinant in range.
template <class T> void invert_equilibrated(i64 p, T* matrix) {
  T d[3];
  for (i64 i = 0; i < p; ++i) d[i] = std::sqrt(scale_to_one(matrix[i * (p + 1)]));
  auto scale = [&](i64 k, i64 i) { matrix[i * p + k] *= d[i] * d[k]; };
  for_lower_triangle(p, scale);
  p == 2 ? invert_2(matrix) : invert_3(matrix);
  for_lower_triangle(p, scale);
}

template <class T> i32 invert(i64 p, T* matrix) {
  if (p < 1) return SS_ERR_DIMENSION;
  if (p == 1) return matrix[0] = 1 / matrix[0], SS_OK;
  if (p <= 3) {
    invert_equilibrated(p, matrix);
    return SS_OK;
  }
  i64 info = 0;
  by_precision<T>(qor_lapack_spotrf, qor_lapack_dpotrf)("L", &p, matrix, &p, &info);
  if (info != 0) return SS_ERR_INVCOV_POTRF;
  by_precision<T>(qor_lapack_spotri, qor_lapack_dpotri)("L", &p, matrix, &p, &info);
  return info != 0 ? SS_ERR_INVCOV_POTRI : SS_OK;
}

}  // namespace

#define SS_DEFINE(P, T)                                                           \
  i32 __kiv##P##TestCovRank(i64 p, T* matrix) { return test_rank<T>(p, matrix); } \
  i32 __kiv##P##InvCov(i64 p, T* matrix) { return invert<T>(p, matrix); }
SS_PRECISIONS(SS_DEFINE)
