// Tridiagonal systems by elimination without pivoting. It goes from both ends to the row in the middle, since two
// chains of dependent divisions side by side take half the time of one.
#include "named_routines.h"

// Whoever calls this runs AVX2 kernels.
#pragma GCC target("avx2,fma")

namespace {

// An even number of rows leaves one without a partner: the last, which is eliminated first.
constexpr i64 last_paired(i64 n) { return n - 1 - (n % 2 == 0); }

// Leaves in d the reciprocals of the pivots, and in dl above the middle and du below it the factors by which each
// row is taken off the next one towards the middle. Returns 0, or the row of a zero pivot, counted from 1.
template <class T> i64 factorise(i64 n, T* dl, T* d, T* du) {
  const auto eliminate = [d](i64 row, i64 next, T& below, T& beside) {
    const T pivot = d[row];
    d[next] -= below * beside / pivot;
    d[row] = 1 / pivot;
    below *= d[row];
    return pivot != 0;
  };
  i64 top = 0, bottom = last_paired(n);
  if (bottom < n - 1 && !eliminate(n - 1, n - 2, du[n - 2], dl[n - 2])) return n;
  for (; top < bottom; ++top, --bottom) {
    if (!eliminate(top, top + 1, dl[top], du[top])) return top + 1;
    if (!eliminate(bottom, bottom - 1, du[bottom - 1], dl[bottom - 1])) return bottom + 1;
  }
  if (d[top] == 0) return top + 1;
  d[top] = 1 / d[top];
  return 0;
}

template <class T> void solve(i64 n, const T* dl, const T* d, const T* du, T* b) {
  i64 top = 0, bottom = last_paired(n);
  if (bottom < n - 1) b[n - 2] -= du[n - 2] * b[n - 1];
  for (; top < bottom; ++top, --bottom) {
    b[top + 1] -= dl[top] * b[top];
    b[bottom - 1] -= du[bottom - 1] * b[bottom];
  }
  b[top] *= d[top];
  while (top > 0) {
    --top, ++bottom;
    b[top] = b[top] * d[top] - du[top] * d[top] * b[top + 1];
    b[bottom] = b[bottom] * d[bottom] - dl[bottom - 1] * d[bottom] * b[bottom - 1];
  }
  if (bottom < n - 1) b[n - 1] = (b[n - 1] - dl[n - 2] * b[n - 2]) * d[n - 1];
}

template <class T> void solve_all(i64 n, i64 nrhs, const T* dl, const T* d, const T* du, T* b, i64 ldb) {
  for (i64 j = 0; n > 0 && j < nrhs; ++j) solve(n, dl, d, du, b + j * ldb);
}

}  // namespace

extern "C" {
#define TRIDIAGONAL(T, p)                                                                                             \
  void qor_lapack_ps_##p##dttrfb(const i64* n, T* dl, T* d, T* du, i64* info) {                                       \
    *info = *n > 0 ? factorise(*n, dl, d, du) : 0;                                                                    \
  }                                                                                                                   \
  void qor_lapack_##p##dttrsb(const char*, const i64* n, const i64* nrhs, const T* dl, const T* d, const T* du, T* b, \
                              const i64* ldb, i64* info, i64) {                                                       \
    solve_all(*n, *nrhs, dl, d, du, b, *ldb);                                                                         \
    *info = 0;                                                                                                        \
  }                                                                                                                   \
  void qor_lapack_ps_##p##dtsvb(const i64* n, const i64* nrhs, T* dl, T* d, T* du, T* b, const i64* ldb, i64* info) { \
    qor_lapack_ps_##p##dttrfb(n, dl, d, du, info);                                                                    \
    if (*info == 0) solve_all(*n, *nrhs, dl, d, du, b, *ldb);                                                         \
  }
TRIDIAGONAL(float, s)
TRIDIAGONAL(double, d)
}
