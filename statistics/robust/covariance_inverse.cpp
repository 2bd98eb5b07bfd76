// The rank test and the inverse of covariances.
#include "statistics/robust/covariance_inverse.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "statistics/definite_matrix.h"
#include "statistics/ranges.h"
#include "statistics/symmetric_matrix.h"
#include "statistics/task/task.h"
#include "statistics/workspace.h"
#include "support/qor_blas.h"

namespace {

// A variance up to this counts as none: a thousand steps of the subnormal numbers.
template <class T> constexpr T tiny = 1000 * std::numeric_limits<T>::denorm_min();

// A matrix is nearly singular if an eigenvalue is at most `limit`, in units that bring its variances to between 1
// and 4. It then gets a ridge: in these units, all variances grow by this share of the next eigenvalue. That may be
// tiny, too, so the ridge is at least `limit`.
template <class T> constexpr T ridge_share = T(0.01);

// `least` gets the least eigenvalue, if p > 1.
template <class T> i32 test_rank(i64 p, T* matrix, T limit, T& least) {
  if (p < 1) return SS_ERR_DIMENSION;
  if (p == 1) {
    if (!(matrix[0] >= -tiny<T>)) return SS_ERR_COVARIANCE_RANK;
    if (!(matrix[0] > 0)) matrix[0] = tiny<T>;
    return SS_OK;
  }
  const i64 work_length = 3 * p;  // what syev asks for
  T *units, *scaled, *eigenvalues, *work;
  const Workspace workspace(Array(units, p), Array(scaled, p * p), Array(eigenvalues, p), Array(work, work_length));
  if (!workspace) return SS_ERR_NO_MEMORY;
  for (i64 i = 0; i < p; ++i) units[i] = std::sqrt(scale_to_one(matrix[i * (p + 1)]));
  auto scale = [=] {
    for_lower_triangle(
        p, [=](i64 i, i64 k) { scaled[i * p + k] = scaled[k * p + i] = matrix[k * p + i] * (units[i] * units[k]); });
  };

  scale();
  i64 info = 0;
  by_precision<T>(qor_lapack_ssyev, qor_lapack_dsyev)("N", "U", &p, scaled, &p, eigenvalues, work, &work_length, &info);
  if (info != 0) return SS_ERR_EIGEN_RANK;
  least = eigenvalues[0];
  if (least <= limit) {
    const T* const next = std::upper_bound(eigenvalues + 1, eigenvalues + p, limit);
    if (next == eigenvalues + p) return SS_ERR_COVARIANCE_RANK;
    const T ridge = std::max(ridge_share<T> * *next, limit);
    for (i64 i = 0; i < p; ++i) matrix[i * (p + 1)] += ridge / (units[i] * units[i]);
  }

  // Rounding may still keep it from having a factor. Then each variance grows by a share of itself.
  scale();
  if (!factorize(p, scaled)) {
    for (i64 i = 0; i < p; ++i) matrix[i * (p + 1)] *= 1 + ridge_share<T>;
  }
  return SS_OK;
}

template <class T> i32 invert_by_factor(i64 p, T* matrix) {
  if (!factorize(p, matrix)) return SS_ERR_INVCOV_POTRF;
  i64 info = 0;
  by_precision<T>(qor_lapack_spotri, qor_lapack_dpotri)("L", &p, matrix, &p, &info);
  return info != 0 ? SS_ERR_INVCOV_POTRI : SS_OK;
}

// The inverse of [a b; b d] is [d -b; -b a] / (a d - b^2).
template <class T> void InvCov2(T* m) {
  const T a = m[0], b = m[1], d = m[3], r = -1 / std::fma(-d, a, b * b);
  m[0] = d * r;
  m[1] = -b * r;
  m[3] = a * r;
}

// That of [a b c; b d e; c e f] is its cofactors over the determinant a d f + 2 b c e - a e^2 - b^2 f - c^2 d.
template <class T> void InvCov3(T* m) {
  const T a = m[0], b = m[1], c = m[2], d = m[4], e = m[5], f = m[8];
  const T squares = std::fma(b * b, f, e * e * a), rest = std::fma(-(c * c), d, -squares);
  const T determinant = std::fma(c, 2 * (e * b), std::fma(d * a, f, rest)), r = 1 / determinant;

  // The smaller the determinant beside the product of the variances, the more digits the cofactors lose. Where all
  // three columns are alike, a factor loses fewer. Floats need it early: with correlations of 0.995, squared distances
  // are off by 0.1 % with the cofactors, and by 0.0005 % with the factor. Doubles compare as if the variances were 1:
  // callers rely on their last bits.
  const T half_of_digits = std::sqrt(std::numeric_limits<T>::epsilon());
  const T least_determinant = sizeof(T) == 4 ? std::sqrt(half_of_digits) * (a * d * f) : half_of_digits;
  if (std::abs(determinant) < least_determinant && invert_by_factor(3, m) == SS_OK) return;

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
  p == 2 ? InvCov2(matrix) : InvCov3(matrix);
  for_lower_triangle(p, scale);
}

template <class T> i32 invert(i64 p, T* matrix) {
  if (p < 1) return SS_ERR_DIMENSION;
  if (p == 1) {
    matrix[0] = 1 / matrix[0];
    return SS_OK;
  }
  if (p <= 3) {
    invert_equilibrated(p, matrix);
    return SS_OK;
  }
  return invert_by_factor(p, matrix);
}

}  // namespace

i32 invert_covariance(i64 p, double* covariance, bool* has_ridge) {
  double least = 1;
  if (const i32 status = test_rank(p, covariance, least_eigenvalue<double>, least)) return status;
  if (has_ridge) *has_ridge = least <= least_eigenvalue<double>;
  return invert(p, covariance);
}

// In floats, it would depend on the kernels of the core library whether a matrix passes for singular. So it is tested
// in doubles, and inverted in them, too, where a float inverse would lose more than two digits.
//
// Temperatures in Kelvin and in Celsius have an eigenvalue of 0. Their covariance is rounded to floats. If they deviate
// by some degrees, that makes it up to 1.5e-6 of the average variance, but above 8e-7 only once in 600 times. A higher
// limit would cost outliers among columns that do differ, by a thousandth of their deviation.
i32 invert_covariance(i64 p, float* covariance, bool* has_ridge) {
  constexpr double share = 8e-7, well_conditioned = 0.01;
  double* wide;
  const Workspace workspace(Array(wide, p * p));
  if (!workspace) return SS_ERR_NO_MEMORY;
  std::copy_n(covariance, p * p, wide);
  double sum = 0, least = 1;
  for (i64 i = 0; i < p; ++i) sum += wide[i * (p + 1)] * scale_to_one(wide[i * (p + 1)]);
  const double limit = share * sum / double(p);
  if (const i32 status = test_rank(p, wide, limit, least)) return status;
  if (has_ridge) *has_ridge = least <= limit;
  if (least > well_conditioned) return invert(p, covariance);
  const i32 status = invert(p, wide);
  std::copy_n(wide, p * p, covariance);
  return status;
}

#define SS_DEFINE(P, T)                                      \
  i32 __kiv##P##TestCovRank(i64 p, T* matrix) {              \
    T least;                                                 \
    return test_rank(p, matrix, least_eigenvalue<T>, least); \
  }                                                          \
  i32 __kiv##P##InvCov(i64 p, T* matrix) { return invert(p, matrix); }
SS_PRECISIONS(SS_DEFINE)
