// Gaussian vectors: a + T z, where z are independent standard numbers.
#include "random/distributions/frame.h"
#include "support/qor_blas.h"
#include "support/resources.h"

namespace {

// r has no element in common with a.
template <class T>
int gaussian_vectors(int method, StreamState* stream, int n, T* __restrict r, int dimen, int mstorage, const T* a,
                     const T* t) {
  const i64 count = i64(dimen) * n;
  const int status = by_precision<T>(_kivsRngGaussian, _kivdRngGaussian)(method, stream, int(count), r, 0, 1);
  if (status < 0) return status;

  constexpr int largest_small_dimen = 10;  // up to it, the core library has a multiply that needs no look-up
  const T one = 1;
  if (mstorage == MatrixFull) {  // by rows, so by columns it's the upper triangle of the transposed matrix
    auto* multiply = dimen <= largest_small_dimen ? by_precision<T>(qor_blas_xstrmm_4pux, qor_blas_xdtrmm_4pux)
                                                  : by_precision<T>(qor_blas4pux_strmm, qor_blas4pux_dtrmm);
    multiply("L", "U", "T", "N", &dimen, &n, &one, t, &dimen, r, &dimen);
  } else if (mstorage == MatrixPacked) {
    by_precision<T>(qor_blas4pux_sptrmm, qor_blas4pux_dptrmm)("L", "L", "N", "N", &dimen, &n, &one, t, r, &dimen);
  }
  for (i64 j = 0; j < count; j += dimen) {
    T* x = r + j;
    if (mstorage == MatrixFull || mstorage == MatrixPacked) {
      for (int k = 0; k < dimen; ++k) x[k] += a[k];
    } else if (mstorage == MatrixDiagonal) {
      for (int k = 0; k < dimen; ++k) x[k] = std::fma(t[k], x[k], a[k]);
    }
  }
  return status;
}

template <class T>
int gaussian_mv(int method, StreamState* stream, int n, T* r, int dimen, int mstorage, const T* a, const T* t) {
  if (dimen == 1) return by_precision<T>(_kivsRngGaussian, _kivdRngGaussian)(method, stream, n, r, a[0], t[0]);
  const i64 count = i64(dimen) * n;
  if (n < 0 || dimen < 0 || count > INT32_MAX) return KIV_ERR_BAD_ARGUMENT;
  if (r + count <= a || a + dimen <= r) return gaussian_vectors(method, stream, n, r, dimen, mstorage, a, t);

  // The results take the place of a, as in the steps of a random walk.
  Buffer<T, 64> mean(dimen);
  if (!mean.data()) return KIV_ERR_NO_MEMORY;
  std::copy_n(a, dimen, mean.data());
  return gaussian_vectors(method, stream, n, r, dimen, mstorage, mean.data(), t);
}

}  // namespace

int _kivsRngGaussianMV(int method, StreamState* stream, int n, float* r, int dimen, int mstorage, const float* a,
                       const float* t) {
  return gaussian_mv(method, stream, n, r, dimen, mstorage, a, t);
}
int _kivdRngGaussianMV(int method, StreamState* stream, int n, double* r, int dimen, int mstorage, const double* a,
                       const double* t) {
  return gaussian_mv(method, stream, n, r, dimen, mstorage, a, t);
}
