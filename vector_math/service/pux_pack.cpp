// Pack gathers selected elements of a vector into a dense one, and Unpack scatters them back: elements at a stride (I),
// where a mask is set (M), or at the positions of an index vector (V).
#include <immintrin.h>

#include <algorithm>
#include <bit>

#include "qor/pux_functions.h"
#include "support/integers.h"

namespace {

constexpr i32 width_32 = 1;   // the width at which counts, increments, masks and indices have 32 bits rather than 64
constexpr float cost = 1111;  // the figure in every record here

// A register holds eight words of 32 bits: 8, 4 or 2 elements. This tells how to pack or unpack those that are
// selected. For elements a b c d of which b and d are, packing makes b d, and unpacking b d makes - b - d.
struct Selection {
  signed char packed[8], unpacked[8];  // which word each one is taken from
  signed char selected[8], first[8];   // -1 in the words of selected elements; and in as many words from the start
};

// For elements of `size` words, by the bits of those that are selected.
template <int size> struct Selections {
  Selection by_bits[1 << 8 / size] = {};

  constexpr Selections() {
    for (int bits = 0; bits < 1 << 8 / size; ++bits) {
      Selection& s = by_bits[bits];
      for (int word = 0, k = 0; word < 8; ++word) {
        s.unpacked[word] = char(k);
        if (!(bits >> word / size & 1)) continue;
        s.selected[word] = s.first[k] = -1;
        s.packed[k++] = char(word);
      }
    }
  }
};
template <int size> constexpr Selections<size> selections;

inline __m256i words(const signed char (&bytes)[8]) {
  return _mm256_cvtepi8_epi32(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(bytes)));
}

// Copies elements between a vector and a dense one: the k-th of the dense one belongs to element i of the other.
template <class T, bool unpacks> struct Copy {
  const T* a;
  T* y;

  void operator()(i64 k, i64 i, i64 count = 1) const {
    unpacks ? std::copy_n(a + k, count, y + i) : std::copy_n(a + i, count, y + k);
  }

  // Those of eight neighbours from i on whose bits are set. It neither reads nor writes any other.
  void selected(i64 k, i64 i, unsigned bits) const {
    constexpr int size = sizeof(T) / 4, count = 8 / size;
#pragma GCC unroll 4
    for (int begin = 0; begin < 8; begin += count) {
      const unsigned own_bits = bits >> begin & ((1 << count) - 1);
      const Selection& s = selections<size>.by_bits[own_bits];
      if (unpacks) {
        move(a + k, s.first, s.unpacked, y + i + begin, s.selected);
      } else {
        move(a + i + begin, s.selected, s.packed, y + k, s.first);
      }
      k += std::popcount(own_bits);
    }
  }

 private:
  static void move(const T* from, const signed char (&read)[8], const signed char (&order)[8], T* to,
                   const signed char (&written)[8]) {
    const __m256i source = _mm256_maskload_epi32(reinterpret_cast<const int*>(from), words(read));
    _mm256_maskstore_epi32(reinterpret_cast<int*>(to), words(written),
                           _mm256_permutevar8x32_epi32(source, words(order)));
  }
};

// Each form calls copy(k, i) when the k-th selected position is i, in ascending order of k; copy(k, i, count) covers
// `count` neighbours at once.
struct Stride {
  using Selector = i64;
  using EntrySelector = i64;
  template <class Int> static void select(Int n, i64 increment, auto copy) {
    i64 step = Int(increment);
    if (step == 1 && n > 0) return copy(0, 0, n);
    for (i64 k = 0; k < n; ++k) copy(k, k * step);
  }
};
struct Mask {
  using Selector = const void*;
  using EntrySelector = const i32*;

  // Where a mask follows no pattern, a branch for each entry takes five times as long or more.
  template <class Int> static void select(Int n, const void* selector, auto copy) {
    auto mask = static_cast<const Int*>(selector);
    i64 i = 0, k = 0;
    for (; i + 8 <= n; i += 8) {
      const unsigned bits = nonzero(mask + i);
      if (bits == 0) continue;
      if (bits == 0xff) {
#pragma GCC unroll 8
        for (int j = 0; j < 8; ++j) copy(k + j, i + j);
      } else {
        copy.selected(k, i, bits);
      }
      k += std::popcount(bits);
    }
#pragma GCC unroll 4
    for (; i < n; ++i)
      if (mask[i]) copy(k++, i);
  }

 private:
  static __m256i load(const void* entries) { return _mm256_loadu_si256(static_cast<const __m256i_u*>(entries)); }

  // A bit for each of eight entries.
  static unsigned nonzero(const i32* mask) {
    return 0xff ^ _mm256_movemask_ps(__m256(_mm256_cmpeq_epi32(load(mask), __m256i{})));
  }
  static unsigned nonzero(const i64* mask) {
    const auto zeros = [](const i64* four) {
      return _mm256_movemask_pd(__m256d(_mm256_cmpeq_epi64(load(four), __m256i{})));
    };
    return 0xff ^ (zeros(mask) | zeros(mask + 4) << 4);
  }
};
struct Index {
  using Selector = const void*;
  using EntrySelector = const i32*;
  template <class Int> static void select(Int n, const void* selector, auto copy) {
    auto index = static_cast<const Int*>(selector);
    for (i64 k = 0; k < n; ++k) copy(k, index[k]);
  }
};

template <class Form> void select(i64 n, typename Form::Selector selector, i32 width, auto copy) {
  if (width == width_32)
    Form::template select<i32>(i32(n), selector, copy);
  else
    Form::template select<i64>(n, selector, copy);
}

template <class Form, class T> void pack(i64 n, const T* a, typename Form::Selector selector, T* y, i32 width) {
  select<Form>(n, selector, width, Copy<T, false>{a, y});
}
template <class Form, class T> void unpack(i64 n, const T* a, T* y, typename Form::Selector selector, i32 width) {
  select<Form>(n, selector, width, Copy<T, true>{a, y});
}

}  // namespace

// clang-format off
// A function's one kernel, its record and its entry points, whose integers have 32 bits.
#define FUNCTION(name, la, ep, run, T, Second, Third, EntrySecond, EntryThird)                                      \
  void qor_pux_kernel_##name##_EXHAynn(i64 n, const T* a, Second b, Third c, i32 width) { run(n, a, b, c, width); } \
  PuxTTable<decltype(qor_pux_kernel_##name##_EXHAynn)> qor_pux_kernel_##name##_ttab = {                             \
      {qor_pux_kernel_##name##_EXHAynn, qor_pux_kernel_##name##_EXHAynn, qor_pux_kernel_##name##_EXHAynn}};         \
  PuxCTable qor_pux_kernel_##name##_ctab = {{cost, cost, cost}};                                                    \
  ENTRY(name, la, 0, T, EntrySecond, EntryThird)                                                                    \
  ENTRY(name, _HA, 1, T, EntrySecond, EntryThird)                                                                   \
  ENTRY(name, , 1, T, EntrySecond, EntryThird)                                                                      \
  ENTRY(name, ep, 2, T, EntrySecond, EntryThird)
#define ENTRY(name, suffix, slot, T, Second, Third)                                                                 \
  void _pux##name##suffix(i64 n, const T* a, Second b, Third c) {                                                   \
    qor_pux_kernel_##name##_ttab.kernel[slot](n, a, b, c, width_32);                                                \
  }
#define FORM(p, T, la, ep, letter, Form)                                                                            \
  FUNCTION(p##Pack##letter, la, ep, pack<Form>, T, Form::Selector, T*, Form::EntrySelector, T*)                     \
  FUNCTION(p##Unpack##letter, la, ep, unpack<Form>, T, T*, Form::Selector, T*, Form::EntrySelector)
#define PRECISION(p, T, la, ep) FORM(p, T, la, ep, I, Stride) FORM(p, T, la, ep, M, Mask) FORM(p, T, la, ep, V, Index)
// clang-format on

extern "C" {
PRECISION(s, float, _21, _11)
PRECISION(d, double, _50, _26)
PRECISION(c, PuxComplex8, _21, _11)
PRECISION(z, PuxComplex16, _50, _26)
}
