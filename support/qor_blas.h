// The core library's linear algebra, as the kernel library calls it: BLAS and LAPACK in their standard meaning, on
// column-major matrices, with 64-bit integers and without string lengths. The x forms mean the same as the plain ones.
#pragma once
#include "support/by_precision.h"
#include "support/integers.h"

extern "C" {
// Both the plain and the x form are declared from this one signature. Only the triangle of c named
// by uplo is read and written, so a caller who needs the full matrix must mirror it. With trans
// "N" a is n by k, with "T" it is k by n, and lda must fit accordingly.
#define QOR_BLAS_SYRK(T, name)                                                                           \
  void name(const char* uplo, const char* trans, const i64* n, const i64* k, const T* alpha, const T* a, \
            const i64* lda, const T* beta, T* c, const i64* ldc);
// Int is a parameter because the two routines declared from this differ in width: the plain one
// reads i64 sizes, the 4pux one i32. As they go by pointer, a variable of the other width won't
// compile. The product replaces b.
#define QOR_BLAS_TRMM(T, Int, name)                                                                               \
  void name(const char* side, const char* uplo, const char* transa, const char* diag, const Int* m, const Int* n, \
            const T* alpha, const T* a, const Int* lda, T* b, const Int* ldb);

// The letter p is pasted into each name, so p = d gives qor_blas_dgemm and qor_blas_xdsyrk.
// Scalars and sizes go by address, so even a constant needs a variable. The LAPACK routines report
// through info: 0 is success, a negative value names a bad argument, and a positive one means that
// the computation failed, for potrf because the matrix isn't positive definite. potri expects the
// factor that potrf left in a.
#define QOR_BLAS(T, p)                                                                                                 \
  void qor_blas_##p##gemm(const char* transa, const char* transb, const i64* m, const i64* n, const i64* k,            \
                          const T* alpha, const T* a, const i64* lda, const T* b, const i64* ldb, const T* beta, T* c, \
                          const i64* ldc);                                                                             \
  void qor_blas_##p##gemv(const char* trans, const i64* m, const i64* n, const T* alpha, const T* a, const i64* lda,   \
                          const T* x, const i64* incx, const T* beta, T* y, const i64* incy);                          \
  QOR_BLAS_SYRK(T, qor_blas_##p##syrk)                                                                                 \
  QOR_BLAS_SYRK(T, qor_blas_x##p##syrk)                                                                                \
  void qor_blas_x##p##symm(const char* side, const char* uplo, const i64* m, const i64* n, const T* alpha, const T* a, \
                           const i64* lda, const T* b, const i64* ldb, const T* beta, T* c, const i64* ldc);           \
  QOR_BLAS_TRMM(T, i64, qor_blas_##p##trmm)                                                                            \
  QOR_BLAS_TRMM(T, i32, qor_blas_x##p##trmm_4pux)                                                                      \
  void qor_lapack_##p##potrf(const char* uplo, const i64* n, T* a, const i64* lda, i64* info);                         \
  void qor_lapack_##p##potri(const char* uplo, const i64* n, T* a, const i64* lda, i64* info);                         \
  void qor_lapack_##p##trtri(const char* uplo, const char* diag, const i64* n, T* a, const i64* lda, i64* info);       \
  void qor_lapack_##p##syev(const char* jobz, const char* uplo, const i64* n, T* a, const i64* lda, T* w, T* work,     \
                            const i64* lwork, i64* info);                                                              \
  void qor_lapack_##p##spevd(const char* jobz, const char* uplo, const i64* n, T* ap, T* w, T* z, const i64* ldz,      \
                             T* work, const i64* lwork, i64* iwork, const i64* liwork, i64* info);
// C linkage rules out overloads, so each precision gets names of its own, and templates pick one
// with by_precision.
QOR_BLAS(float, s)
QOR_BLAS(double, d)

#undef QOR_BLAS
#undef QOR_BLAS_SYRK
#undef QOR_BLAS_TRMM
}
