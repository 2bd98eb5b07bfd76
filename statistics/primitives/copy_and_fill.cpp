// Copies, fills and clears.
#include <immintrin.h>

#include <algorithm>
#include <cstring>
#include <iterator>

#include "qor/ss_primitives.h"
#include "support/qor_core.h"

namespace {

using u8 = std::uint8_t;
using u16 = std::uint16_t;

constexpr i64 register_bytes = sizeof(__m256i);

// As many copies of a value as a register holds.
template <class T> __m256i repeat(const T& value) {
  // The size of T must divide 32, so that each register starts with a whole element. The aligned
  // load below needs the alignment.
  alignas(register_bytes) T values[register_bytes / sizeof(T)];
  std::fill(std::begin(values), std::end(values), value);
  return _mm256_load_si256(reinterpret_cast<const __m256i*>(values));
}

// Stores the pattern with ordinary writes, at any alignment. Of 70 bytes, two registers take 64
// and the last 6 are copied from the pattern's start, which fits as only whole registers came
// before.
void* fill_cached(__m256i pattern, void* array, i64 bytes) {
  char* to = static_cast<char*>(array);
  char* const end = to + bytes;
  for (; end - to >= 4 * register_bytes; to += 4 * register_bytes) {
    for (int i = 0; i < 4; ++i) _mm256_storeu_si256(reinterpret_cast<__m256i*>(to) + i, pattern);
  }
  for (; end - to >= register_bytes; to += register_bytes) _mm256_storeu_si256(reinterpret_cast<__m256i*>(to), pattern);
  std::memcpy(to, &pattern, end - to);
  return array;
}

bool exceeds_caches(i64 bytes) {
  constexpr i64 surely_cached = 2 << 20;  // not worth asking
  i32 largest = 0;
  // If the cache size can't be told, the array counts as cached and gets ordinary writes.
  return bytes > surely_cached && qor_dft_yibGetMaxCacheSizeB(&largest) == 0 && largest > 0 && bytes > largest;
}

// An array that no cache holds is written past them, if its start lets the pattern be aligned.
void* fill(__m256i pattern, i64 element, void* array, i64 bytes) {
  char* to = static_cast<char*>(array);
  // Going on to a register boundary must skip whole elements, or the pattern would be out of step.
  // From address 4, an i32 array skips 28 bytes, which are seven elements; from address 2 it would
  // be seven and a half.
  if (reinterpret_cast<std::uintptr_t>(to) % element != 0 || !exceeds_caches(bytes)) {
    return fill_cached(pattern, array, bytes);
  }
  // This covers the bytes before the first boundary, at most 31. The array has room for it, being
  // larger than surely_cached, and the overlap with the next store gets the same values.
  _mm256_storeu_si256(reinterpret_cast<__m256i*>(to), pattern);
  char* const end = to + bytes;
  // The distance to the next multiple of 32, by unsigned wraparound: 24 for address 40, and 0 for
  // one that is aligned already. The streaming stores fault on other addresses.
  to += -reinterpret_cast<std::uintptr_t>(to) % register_bytes;
  for (; end - to >= register_bytes; to += register_bytes) {
    _mm256_stream_si256(reinterpret_cast<__m256i*>(to), pattern);
  }
  // Streaming stores are weakly ordered; without the fence, another thread could see a later write
  // before these.
  _mm_sfence();
  fill_cached(pattern, to, end - to);
  return array;
}

template <class T> void* fill_with(const T& value, void* to, i64 count) {
  // The product is taken in 64 bits, as the bytes of a large count may exceed an i32.
  return fill(repeat(value), sizeof(T), to, count * i64(sizeof(T)));
}

// A null pointer is reported before a bad length, and a count of zero is an error too.
i32 check(bool arrays, i32 count) { return !arrays ? YIB_ERR_NULL_POINTER : count < 1 ? YIB_ERR_LENGTH : YIB_OK; }

}  // namespace

// The check comes before the size is computed, where a negative count would turn into a huge
// unsigned one.
#define YIB_DEFINE(name, T)                                           \
  i32 qor_dft_avx2_yibsCopy_##name(const T* from, T* to, i32 count) { \
    const i32 status = check(from && to, count);                      \
    if (status == YIB_OK) std::memcpy(to, from, count * sizeof(T));   \
    return status;                                                    \
  }                                                                   \
  i32 qor_dft_avx2_yibsSet_##name(T value, T* to, i32 count) {        \
    const i32 status = check(to, count);                              \
    if (status == YIB_OK) fill_with(value, to, count);                \
    return status;                                                    \
  }                                                                   \
  i32 qor_dft_avx2_yibsZero_##name(T* to, i32 count) { return qor_dft_avx2_yibsSet_##name({}, to, count); }
YIB_ELEMENTS(YIB_DEFINE)

// The C library's copy picks the best instructions by itself.
void* qor_dft_avx2_ownsCopy_8u(const void* from, void* to, i32 bytes) { return std::memcpy(to, from, bytes); }
void* qor_dft_avx2_ownsCopy_8u_E9(const void* from, void* to, i32 bytes) { return std::memcpy(to, from, bytes); }
// Unlike its neighbours, this returns the end of the copy, to + bytes.
void* qor_dft_avx2_ownsCopy_8u_AVX(const void* from, void* to, i32 bytes) { return mempcpy(to, from, bytes); }
void qor_dft_avx2_ownsCopy_8u_repE9(const void* from, void* to, i32 bytes) { std::memcpy(to, from, bytes); }

void* qor_dft_avx2_ownsZero_8u(void* to, i32 bytes) { return fill_with(u8(0), to, bytes); }
void* qor_dft_avx2_ownsZero_8u_E9(void* to, i32 bytes) { return std::memset(to, 0, bytes); }
void qor_dft_avx2_ownsZero_8u_repE9(void* to, i32 bytes) { std::memset(to, 0, bytes); }

// The plain form may stream past the caches, while the E9 form keeps to ordinary writes at any
// size.
#define YIB_DEFINE_FILL(name, T)                                                                          \
  void* qor_dft_avx2_ownsSet_##name(T value, void* to, i32 count) { return fill_with(value, to, count); } \
  void* qor_dft_avx2_ownsSet_##name##_E9(T value, void* to, i32 count) {                                  \
    return fill_cached(repeat(value), to, count * i64(sizeof(T)));                                        \
  }
YIB_DEFINE_FILL(8u, u8)
YIB_DEFINE_FILL(16u, u16)
YIB_DEFINE_FILL(32s, i32)

void* qor_dft_avx2_ownsSet_64s(i64 value, void* to, i32 count) {
  // The result is the end of the filled part, not its start as for the other fills.
  return static_cast<char*>(fill_with(value, to, count)) + count * sizeof(value);
}
void* qor_dft_avx2_ownsSet_64sc(i64 re, i64 im, void* to, i32 count) {
  return fill_with(YibComplex<i64>{re, im}, to, count);
}
void* qor_dft_avx2_ownsSet_64sc_M7(const YibComplex<i64>* value, void* to, i32 count) {
  // The value is copied into the pattern before anything is written, so it may itself lie in the
  // array.
  return fill_with(*value, to, count);
}
