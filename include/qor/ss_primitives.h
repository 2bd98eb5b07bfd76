// Summary statistics: the routines beneath the entries, which work on plain numbers and arrays.
#pragma once
#include <cstdint>

#include "qor/ss_types.h"

enum YibStatus : std::int32_t { YIB_OK = 0, YIB_ERR_LENGTH = -6, YIB_ERR_NULL_POINTER = -8 };

template <class T> struct YibComplex { T re, im; };

// Calls M(name, T) for each type of element: those that are copied and filled, and those that are sorted.
// clang-format off
#define YIB_ELEMENTS(M) \
  M(8u, std::uint8_t) M(16s, std::int16_t) M(32s, std::int32_t) M(64s, std::int64_t) M(32f, float) M(64f, double) \
  M(16sc, YibComplex<std::int16_t>) M(32sc, YibComplex<std::int32_t>) M(64sc, YibComplex<std::int64_t>) \
  M(32fc, YibComplex<float>) M(64fc, YibComplex<double>)
#define YIB_INDEXED(M) \
  M(8u, std::uint8_t) M(16u, std::uint16_t) M(16s, std::int16_t) M(32u, std::uint32_t) \
  M(32s, std::int32_t) M(32f, float)
#define YIB_SORTED(M) YIB_INDEXED(M) M(64f, double)
// clang-format on

#pragma GCC visibility push(default)
extern "C" {

// ---- Distributions

// The chi-square distribution with nu degrees of freedom.
double __kivdChi2CDF(double nu, double x);
double __kivdChi2PDF(double nu, double x);   // 0 at x = 0, whatever nu
double __kivdChi2ICDF(double nu, double p);  // where the CDF is within 1e-7 of p; NaN unless 0 <= p <= 1 and nu > 0

// ln |gamma(x)|, and infinity at its poles. It reports no error.
double __kivdLGamma(double x);

// ---- Covariances. Each routine works in place on a full p by p matrix, and returns an SSStatus. It reads and writes
// only the diagonal and what is above it: elements (i, k) at i p + k for k >= i.

// Makes sure that the matrix can be inverted, if need be by a larger diagonal.
// Statuses: SS_ERR_COVARIANCE_RANK, SS_ERR_EIGEN_RANK, SS_ERR_NO_MEMORY.
std::int32_t __kivsTestCovRank(std::int64_t p, float* matrix);
std::int32_t __kivdTestCovRank(std::int64_t p, double* matrix);

// Inverts it. Statuses, for p > 3: SS_ERR_INVCOV_POTRF, SS_ERR_INVCOV_POTRI.
std::int32_t __kivsInvCov(std::int64_t p, float* matrix);
std::int32_t __kivdInvCov(std::int64_t p, double* matrix);

// ---- Quicksort

// Sort n values in ascending order, and return 0. Those of the second pair lie `stride` elements apart. None may be a
// NaN: {3, NaN, 1, 2, 0} stays unsorted.
std::int32_t __kivsQSort(std::int64_t n, float* values);
std::int32_t __kivdQSort(std::int64_t n, double* values);
std::int32_t __kivsQSortStep(std::int64_t n, float* values, std::int64_t stride);
std::int32_t __kivdQSortStep(std::int64_t n, double* values, std::int64_t stride);

// Return the value of rank k, 0 <= k < n. They move it to values[k], with none greater before it and none less behind.
float __kivsQSortSelect(std::int64_t n, float* values, std::int64_t k);
double __kivdQSortSelect(std::int64_t n, double* values, std::int64_t k);

// ---- Copies, fills and radix sorts. Each returns a YibStatus; `count` is a number of elements, at least 1.

// Copy elements, set them all to one value, or to zero: qor_dft_avx2_yibsCopy_32f and so on.
#define YIB_DECLARE(name, T)                                                           \
  std::int32_t qor_dft_avx2_yibsCopy_##name(const T* from, T* to, std::int32_t count); \
  std::int32_t qor_dft_avx2_yibsSet_##name(T value, T* to, std::int32_t count);        \
  std::int32_t qor_dft_avx2_yibsZero_##name(T* to, std::int32_t count);
YIB_ELEMENTS(YIB_DECLARE)
#undef YIB_DECLARE

// Sort in place. The buffer has room for as many elements. Floats stand in the order of their bits: negative NaNs,
// numbers, positive NaNs; and -0 before 0.
#define YIB_DECLARE(name, T)                                                                        \
  std::int32_t qor_dft_avx2_yibsSortRadixAscend_##name##_I(T* data, T* buffer, std::int32_t count); \
  std::int32_t qor_dft_avx2_yibsSortRadixDescend_##name##_I(T* data, T* buffer, std::int32_t count);
YIB_SORTED(YIB_DECLARE)
#undef YIB_DECLARE

// Write the numbers of the keys, which lie `stride` bytes apart, in the keys' order. Equal keys keep theirs.
#define YIB_DECLARE(name, T)                                                                                           \
  std::int32_t qor_dft_avx2_yibsSortRadixIndexAscend_##name(const T* keys, std::int32_t stride, std::int32_t* indices, \
                                                            std::int32_t* buffer, std::int32_t count);                 \
  std::int32_t qor_dft_avx2_yibsSortRadixIndexDescend_##name(                                                          \
      const T* keys, std::int32_t stride, std::int32_t* indices, std::int32_t* buffer, std::int32_t count);
YIB_INDEXED(YIB_DECLARE)
#undef YIB_DECLARE

// ---- The loops beneath copies and fills

// These check nothing. The addresses need no alignment. Each returns `to` unless it says otherwise.
void* qor_dft_avx2_ownsCopy_8u(const void* from, void* to, std::int32_t bytes);
void* qor_dft_avx2_ownsCopy_8u_E9(const void* from, void* to, std::int32_t bytes);
void* qor_dft_avx2_ownsCopy_8u_AVX(const void* from, void* to, std::int32_t bytes);  // returns the end of the copy
void qor_dft_avx2_ownsCopy_8u_repE9(const void* from, void* to, std::int32_t bytes);
void* qor_dft_avx2_ownsZero_8u(void* to, std::int32_t bytes);
void* qor_dft_avx2_ownsZero_8u_E9(void* to, std::int32_t bytes);
void qor_dft_avx2_ownsZero_8u_repE9(void* to, std::int32_t bytes);
void* qor_dft_avx2_ownsSet_8u(std::uint8_t value, void* to, std::int32_t count);
void* qor_dft_avx2_ownsSet_8u_E9(std::uint8_t value, void* to, std::int32_t count);
void* qor_dft_avx2_ownsSet_16u(std::uint16_t value, void* to, std::int32_t count);
void* qor_dft_avx2_ownsSet_16u_E9(std::uint16_t value, void* to, std::int32_t count);
void* qor_dft_avx2_ownsSet_32s(std::int32_t value, void* to, std::int32_t count);
void* qor_dft_avx2_ownsSet_32s_E9(std::int32_t value, void* to, std::int32_t count);
void* qor_dft_avx2_ownsSet_64s(std::int64_t value, void* to, std::int32_t count);  // returns the end of the array
void* qor_dft_avx2_ownsSet_64sc(std::int64_t re, std::int64_t im, void* to, std::int32_t count);
void* qor_dft_avx2_ownsSet_64sc_M7(const YibComplex<std::int64_t>* value, void* to, std::int32_t count);
}
#pragma GCC visibility pop
