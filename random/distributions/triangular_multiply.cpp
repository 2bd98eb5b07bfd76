// The core library's triangular multiplies, reached by name. They count in 64 bits, and strings' lengths come last.
#include "qor/kiv_engines.h"
#include "support/core_routine.h"

// The type that a routine found by name is called through. No compiler checks it against the
// routine itself, so the order and width of the arguments must be kept exactly. The four lengths
// at the end belong to side, uplo, transa and diag, in that order.
template <class T>
using Multiply = void(const char*, const char*, const char*, const char*, const i64* m, const i64* n, const T* alpha,
                      const T* a, const i64* lda, T* b, const i64* ldb, i64, i64, i64, i64);
// A packed triangle has no leading dimension, so lda is missing here and b moves up one place. The
// two types can't stand in for each other.
template <class T>
using PackedMultiply = void(const char*, const char*, const char*, const char*, const i64* m, const i64* n,
                            const T* alpha, const T* ap, T* b, const i64* ldb, i64, i64, i64, i64);

// For P = s the pieces join to "qor_blas_strmm" and "qor_blas_sptrmm". The counts are widened into
// locals because the routine reads 64 bits through each pointer, and a caller's i32 has only 32.
// Each function keeps one static routine object for all its calls. If get() gives null, b stays as
// it was.
#define TRIANGULAR_MULTIPLIES(P, T)                                                                                    \
  void qor_blas4pux_##P##trmm(const char* side, const char* uplo, const char* transa, const char* diag, const i32* m,  \
                              const i32* n, const T* alpha, const T* a, const i32* lda, T* b, const i32* ldb) {        \
    static constinit CoreRoutine<Multiply<T>> routine("qor_blas_" #P "trmm");                                          \
    const i64 m64 = *m, n64 = *n, lda64 = *lda, ldb64 = *ldb;                                                          \
    if (auto* multiply = routine.get())                                                                                \
      multiply(side, uplo, transa, diag, &m64, &n64, alpha, a, &lda64, b, &ldb64, 1, 1, 1, 1);                         \
  }                                                                                                                    \
  void qor_blas4pux_##P##ptrmm(const char* side, const char* uplo, const char* transa, const char* diag, const i32* m, \
                               const i32* n, const T* alpha, const T* ap, T* b, const i32* ldb) {                      \
    static constinit CoreRoutine<PackedMultiply<T>> routine("qor_blas_" #P "ptrmm");                                   \
    const i64 m64 = *m, n64 = *n, ldb64 = *ldb;                                                                        \
    if (auto* multiply = routine.get())                                                                                \
      multiply(side, uplo, transa, diag, &m64, &n64, alpha, ap, b, &ldb64, 1, 1, 1, 1);                                \
  }
// The letter picks the routine's name and T its argument types, so the two must agree.
TRIANGULAR_MULTIPLIES(s, float)
TRIANGULAR_MULTIPLIES(d, double)
