// Quicksort's split, a register at a time.
#pragma once
#include <array>
#include <utility>

#include "vector_math/lanes.h"

// A value's bits as an unsigned number, and a register of them.
template <class T>
using Unsigned = std::conditional_t<
    sizeof(T) == 8, u64,
    std::conditional_t<sizeof(T) == 4, u32, std::conditional_t<sizeof(T) == 2, std::uint16_t, std::uint8_t>>>;
template <class T> using BitLanes = std::conditional_t<sizeof(T) == 8, U4, U8>;

template <class T> BitLanes<T> load_bits(const T* from) {
  return BitLanes<T>(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(from)));
}
template <class T> void store_bits(T* to, BitLanes<T> v) {
  _mm256_storeu_si256(reinterpret_cast<__m256i*>(to), __m256i(v));
}

// For each set of lanes an order of the register's eight words in which these lanes come last.
template <int lanes>
constexpr auto orders_with_last = [] {
  constexpr int words_each = 8 / lanes;
  std::array<std::array<std::uint8_t, 8>, 1 << lanes> orders{};
  for (unsigned set = 0; set < orders.size(); ++set) {
    int next = 0;
    for (unsigned is_last : {0, 1}) {
      for (int word = 0; word < 8; ++word) {
        if ((set >> word / words_each & 1) == is_last) orders[set][next++] = std::uint8_t(word);
      }
    }
  }
  return orders;
}();

// A register with the lanes of a set behind the others. Both keep their order.
template <class T> BitLanes<T> with_last(BitLanes<T> v, unsigned set) {
  const __m128i order = _mm_loadu_si64(orders_with_last<32 / sizeof(T)>[set].data());
  return BitLanes<T>(_mm256_permutevar8x32_epi32(__m256i(v), _mm256_cvtepu8_epi32(order)));
}

// Brings some of n values behind the others, and returns how many others there are. `is_last` tells of a value's bits,
// or of a register of them, which those are.
//
// The middle is still to be read. Two blocks wait in registers, so that as much room is free beside it:
//
//     others | free | unread | free | last
//
// The next block is read where less is free. Then either side has room for a whole one.
template <class T, class IsLast> i64 split(T* values, i64 n, const IsLast& is_last) {
  constexpr int lanes = 32 / sizeof(T), registers = 4, block_size = lanes * registers;
  using Block = std::array<BitLanes<T>, registers>;
  T *unread = values, *unread_end = values + n;
  for (i64 single = n % block_size; single > 0; --single) {
    if (is_last(std::bit_cast<Unsigned<T>>(*unread))) {
      std::swap(*unread, *--unread_end);
    } else {
      ++unread;
    }
  }
  if (unread == unread_end) return unread - values;

  T *others_end = unread, *last = unread_end;
  auto read = [](const T* from) {
    Block block;
    for (int i = 0; i < registers; ++i) block[i] = load_bits(from + i * lanes);
    return block;
  };
  auto write = [&](const Block& block) {
    for (BitLanes<T> v : block) {
      const unsigned set = bits(is_last(v));
      const BitLanes<T> ordered = with_last<T>(v, set);
      store_bits(others_end, ordered);
      store_bits(last - lanes, ordered);
      const int count = std::popcount(set);
      others_end += lanes - count;
      last -= count;
    }
  };
  const Block first = read(unread);
  unread += block_size;
  if (unread < unread_end) {
    unread_end -= block_size;
    const Block second = read(unread_end);
    while (unread < unread_end) {
      if (last - unread_end < unread - others_end) {
        unread_end -= block_size;
        write(read(unread_end));
      } else {
        unread += block_size;
        write(read(unread - block_size));
      }
    }
    write(second);
  }
  write(first);
  return others_end - values;
}
