// Numbers of many distributions, drawn from any stream: `n` of them into `r`. Every routine returns a KivStatus, or
// the negative status of the stream's generator. Few parameters are checked.
#pragma once
#include "qor/kiv_types.h"

// Added to a method: no result lies outside the distribution's range by rounding.
constexpr int KIV_ACCURATE_BIT = 0x40000000;

enum KivGaussianMethod {
  GaussianBoxMuller,   // one number of each pair of uniform numbers
  GaussianBoxMuller2,  // two; the stream keeps the second for the next call
  GaussianInverse,     // one of each uniform number
};
enum KivPoissonMethod { PoissonPtpe, PoissonNormal };

// How the triangular matrix T of GaussianMV is stored, where T T' is the covariance.
enum KivMatrixStorage {
  MatrixFull,      // by rows
  MatrixPacked,    // the lower triangle by columns
  MatrixDiagonal,  // only its diagonal
};

#pragma GCC visibility push(default)
extern "C" {
#define KIV_CONTINUOUS_DISTRIBUTIONS(P, T)                                                                      \
  int _kiv##P##RngUniform(int method, StreamState* stream, int n, T* r, T a, T b);                              \
  int _kiv##P##RngGaussian(int method, StreamState* stream, int n, T* r, T a, T sigma);                         \
  int _kiv##P##RngGaussianMV(int method, StreamState* stream, int n, T* r, int dimen, int mstorage, const T* a, \
                             const T* t);                                                                       \
  int _kiv##P##RngLognormal(int method, StreamState* stream, int n, T* r, T a, T sigma, T b, T beta);           \
  int _kiv##P##RngExponential(int method, StreamState* stream, int n, T* r, T a, T beta);                       \
  int _kiv##P##RngLaplace(int method, StreamState* stream, int n, T* r, T a, T beta);                           \
  int _kiv##P##RngGumbel(int method, StreamState* stream, int n, T* r, T a, T beta);                            \
  int _kiv##P##RngCauchy(int method, StreamState* stream, int n, T* r, T a, T beta);                            \
  int _kiv##P##RngRayleigh(int method, StreamState* stream, int n, T* r, T a, T beta);                          \
  int _kiv##P##RngWeibull(int method, StreamState* stream, int n, T* r, T alpha, T a, T beta);                  \
  int _kiv##P##RngChiSquare(int method, StreamState* stream, int n, T* r, int nu);                              \
  int _kiv##P##RngGamma(int method, StreamState* stream, int n, T* r, T alpha, T a, T beta);                    \
  int _kiv##P##RngBeta(int method, StreamState* stream, int n, T* r, T p, T q, T a, T beta);
KIV_CONTINUOUS_DISTRIBUTIONS(s, float)
KIV_CONTINUOUS_DISTRIBUTIONS(d, double)
#undef KIV_CONTINUOUS_DISTRIBUTIONS

int _kiviRngUniform(int method, StreamState* stream, int n, i32* r, i32 a, i32 b);
int _kiviRngUniformBits(int method, StreamState* stream, int n, u32* r);  // raw words, as long as the generator's
int _kiviRngUniformBits32(int method, StreamState* stream, int n, u32* r);
int _kiviRngUniformBits64(int method, StreamState* stream, int n, u64* r);
int _kiviRngBernoulli(int method, StreamState* stream, int n, i32* r, double p);
int _kiviRngGeometric(int method, StreamState* stream, int n, i32* r, double p);
int _kiviRngBinomial(int method, StreamState* stream, int n, i32* r, i32 ntrial, double p);
int _kiviRngMultinomial(int method, StreamState* stream, int n, i32* r, i32 ntrial, i32 k, const double* p);
int _kiviRngHypergeometric(int method, StreamState* stream, int n, i32* r, i32 l, i32 s, i32 m);
int _kiviRngNegbinomial(int method, StreamState* stream, int n, i32* r, double a, double p);
int _kiviRngPoisson(int method, StreamState* stream, int n, i32* r, double lambda);
int _kiviRngPoissonV(int method, StreamState* stream, int n, i32* r, const double* lambda);

// Functions of single numbers. Logarithms take positive numbers, and 0 for the smallest of them.
double __kivdFloor(double x);
double __kivdSqrt(double x);
double __kivdLn(double x);
float __kivsLn(float x);

// The core library's triangular multiplies, for matrices in full and in packed storage. They do nothing if it has none.
#define KIV_TRIANGULAR_MULTIPLIES(P, T)                                                                                \
  void qor_blas4pux_##P##trmm(const char* side, const char* uplo, const char* transa, const char* diag, const i32* m,  \
                              const i32* n, const T* alpha, const T* a, const i32* lda, T* b, const i32* ldb);         \
  void qor_blas4pux_##P##ptrmm(const char* side, const char* uplo, const char* transa, const char* diag, const i32* m, \
                               const i32* n, const T* alpha, const T* ap, T* b, const i32* ldb);
KIV_TRIANGULAR_MULTIPLIES(s, float)
KIV_TRIANGULAR_MULTIPLIES(d, double)
#undef KIV_TRIANGULAR_MULTIPLIES
}
#pragma GCC visibility pop
