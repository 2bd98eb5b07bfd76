// Routines that callers reach by name, through qor_serv_load_thread_fun.
#pragma once
#include "support/integers.h"

extern "C" {
// The quasi-random generators' loop and its thread count.
using NamedWorker = void(int item, int thread, int count, void* context);
int qor_kiv_serv_threader_get_num_threads_limit();
void qor_kiv_serv_threader_for(int items, int zero, void* context, NamedWorker*);

// ptrmm multiplies b by a packed triangular matrix. The tridiagonal routines take a matrix by its diagonals, where
// dl[i] is in row i + 1 and du[i] in row i: dttrfb factorises it in place, dttrsb solves with the factors, which
// threads may share, and dtsvb does both. None of them pivots; info tells a zero pivot's row, counted from 1. The
// integers without a name, at the end, are the lengths of the strings.
#define QOR_NAMED(T, p)                                                                                               \
  void qor_blas_##p##ptrmm(const char* side, const char* uplo, const char* transa, const char* diag, const i64* m,    \
                           const i64* n, const T* alpha, const T* ap, T* b, const i64* ldb, i64, i64, i64, i64);      \
  void qor_lapack_ps_##p##dttrfb(const i64* n, T* dl, T* d, T* du, i64* info);                                        \
  void qor_lapack_##p##dttrsb(const char* trans, const i64* n, const i64* nrhs, const T* dl, const T* d, const T* du, \
                              T* b, const i64* ldb, i64* info, i64);                                                  \
  void qor_lapack_ps_##p##dtsvb(const i64* n, const i64* nrhs, T* dl, T* d, T* du, T* b, const i64* ldb, i64* info);
QOR_NAMED(float, s)
QOR_NAMED(double, d)
#undef QOR_NAMED
}
