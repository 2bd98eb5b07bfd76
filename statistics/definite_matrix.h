// Telling whether a symmetric matrix is positive definite.
#pragma once
#include "support/qor_blas.h"

// Where variances are near 1, a smaller eigenvalue may be but a rounding error. The covariance of temperatures in
// Kelvin and in Celsius has an eigenvalue of 0. In floats, it mostly comes out below 1e-6, but reaches 4e-6. In doubles
// it grows with the observations that one thread adds up: 4e-15 for 1,000 of them, 1e-14 for 10,000, and 1e-13 for a
// million. An error above the limit passes for a real eigenvalue. Which observations are outliers then depends on the
// order of the columns, for up to 0.4 % of a million.
template <class T> constexpr T least_eigenvalue = sizeof(T) == 4 ? T(1e-6f) : T(1e-14);

// Puts the Cholesky factor of a matrix in the place of its upper triangle, which LAPACK calls the lower one, as it
// counts by columns. False if it has none.
template <class T> bool factorize(i64 p, T* matrix) {
  i64 info = 0;
  by_precision<T>(qor_lapack_spotrf, qor_lapack_dpotrf)("L", &p, matrix, &p, &info);
  return info == 0;
}
