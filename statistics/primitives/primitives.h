// Copies, fills and sorts of plain arrays, which the core library calls by name.
#pragma once
#include "qor/integers.h"

enum YibStatus : i32 { YIB_OK = 0, YIB_ERR_LENGTH = -6, YIB_ERR_NULL_POINTER = -8 };

using u8 = std::uint8_t;
using u16 = std::uint16_t;
using i16 = std::int16_t;
template <class T> struct YibComplex { T re, im; };

// Calls M(name, T) for each type of element: those that are copied and filled, and those that are sorted.
// clang-format off
#define YIB_ELEMENTS(M) \
  M(8u, u8) M(16s, i16) M(32s, i32) M(64s, i64) M(32f, float) M(64f, double) M(16sc, YibComplex<i16>) \
  M(32sc, YibComplex<i32>) M(64sc, YibComplex<i64>) M(32fc, YibComplex<float>) M(64fc, YibComplex<double>)
#define YIB_INDEXED(M) M(8u, u8) M(16u, u16) M(16s, i16) M(32u, u32) M(32s, i32) M(32f, float)
#define YIB_SORTED(M) YIB_INDEXED(M) M(64f, double)
// clang-format on

#pragma GCC visibility push(default)
extern "C" {

// Each returns a YibStatus. Lengths are numbers of elements.
#define YIB_DECLARE(name, T)                                         \
  i32 qor_dft_avx2_yibsCopy_##name(const T* from, T* to, i32 count); \
  i32 qor_dft_avx2_yibsSet_##name(T value, T* to, i32 count);        \
  i32 qor_dft_avx2_yibsZero_##name(T* to, i32 count);
YIB_ELEMENTS(YIB_DECLARE)
#undef YIB_DECLARE

// The buffer has room for as many elements. Floats stand in the order of their bits: negative NaNs, numbers, positive
// NaNs; and -0 before 0.
#define YIB_DECLARE(name, T)                                                      \
  i32 qor_dft_avx2_yibsSortRadixAscend_##name##_I(T* data, T* buffer, i32 count); \
  i32 qor_dft_avx2_yibsSortRadixDescend_##name##_I(T* data, T* buffer, i32 count);
YIB_SORTED(YIB_DECLARE)
#undef YIB_DECLARE

// Write the numbers of the keys, which lie `stride` bytes apart, in the keys' order. Equal keys keep theirs.
#define YIB_DECLARE(name, T)                                                                                         \
  i32 qor_dft_avx2_yibsSortRadixIndexAscend_##name(const T* keys, i32 stride, i32* indices, i32* buffer, i32 count); \
  i32 qor_dft_avx2_yibsSortRadixIndexDescend_##name(const T* keys, i32 stride, i32* indices, i32* buffer, i32 count);
YIB_INDEXED(YIB_DECLARE)
#undef YIB_DECLARE

// The loops beneath, which check nothing. The addresses need no alignment. Copies and clears count bytes.
void* qor_dft_avx2_ownsCopy_8u(const void* from, void* to, i32 bytes);
void* qor_dft_avx2_ownsCopy_8u_E9(const void* from, void* to, i32 bytes);
void* qor_dft_avx2_ownsCopy_8u_AVX(const void* from, void* to, i32 bytes);  // returns the end of the copy
void qor_dft_avx2_ownsCopy_8u_repE9(const void* from, void* to, i32 bytes);
void* qor_dft_avx2_ownsZero_8u(void* to, i32 bytes);
void* qor_dft_avx2_ownsZero_8u_E9(void* to, i32 bytes);
void qor_dft_avx2_ownsZero_8u_repE9(void* to, i32 bytes);
void* qor_dft_avx2_ownsSet_8u(u8 value, void* to, i32 count);
void* qor_dft_avx2_ownsSet_8u_E9(u8 value, void* to, i32 count);
void* qor_dft_avx2_ownsSet_16u(u16 value, void* to, i32 count);
void* qor_dft_avx2_ownsSet_16u_E9(u16 value, void* to, i32 count);
void* qor_dft_avx2_ownsSet_32s(i32 value, void* to, i32 count);
void* qor_dft_avx2_ownsSet_32s_E9(i32 value, void* to, i32 count);
void* qor_dft_avx2_ownsSet_64s(i64 value, void* to, i32 count);  // returns the end of the array
void* qor_dft_avx2_ownsSet_64sc(i64 re, i64 im, void* to, i32 count);
void* qor_dft_avx2_ownsSet_64sc_M7(const YibComplex<i64>* value, void* to, i32 count);
}
#pragma GCC visibility pop
