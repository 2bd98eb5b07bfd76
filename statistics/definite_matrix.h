// Telling whether a symmetric matrix is positive definite.
#pragma once
#include "support/qor_blas.h"

// Where variances are near 1, a smaller eigenvalue may be but a rounding error. The covariance of 1,000 temperatures in
// Kelvin and in Celsius has an eigenvalue of 0, which comes out as up to 6e-15; of a million, as up to 4e-14.
template <class T> constexpr T least_eigenvalue = sizeof(T) == 4 ? T(1e-6f) : T(1e-14);

// Puts the Cholesky factor of a matrix in the place of its upper triangle, which LAPACK calls the lower one, as it
// counts by columns. False if it has none.
template <class T> bool factorize(i64 p, T* matrix) {
  i64 info = 0;
  by_precision<T>(qor_lapack_spotrf, qor_lapack_dpotrf)("L", &p, matrix, &p, &info);
  return info == 0;
}
