// Least-significant-digit radix sorts.
#include <algorithm>
#include <bit>
#include <cstring>
#include <iterator>
#include <numeric>
#include <type_traits>

#include "qor/ss_primitives.h"
#include "support/integers.h"

namespace {

using u8 = std::uint8_t;
using u16 = std::uint16_t;

template <class T>
using Bits = std::conditional_t<sizeof(T) == 8, u64,
                                std::conditional_t<sizeof(T) == 4, u32, std::conditional_t<sizeof(T) == 2, u16, u8>>>;

// A value's bits, changed so that they stand as unsigned numbers in the wanted order of the values.
template <class T, bool descending> Bits<T> key(T value) {
  constexpr int sign = 8 * sizeof(T) - 1;
  constexpr Bits<T> top = Bits<T>(1) << sign;
  Bits<T> bits = std::bit_cast<Bits<T>>(value);
  if constexpr (std::is_floating_point_v<T>) {
    bits ^= -(bits >> sign) | top;
  } else if constexpr (std::is_signed_v<T>) {
    bits ^= top;
  }
  return descending ? Bits<T>(~bits) : bits;
}

// How many keys have each digit from bit `low` on, and then where those go.
template <class U, int width, int low = 0> class Digits {
  u32 table_[(8 * sizeof(U) - low + width - 1) / width][1 << width] = {};

  u32& entry(int i, U key) { return table_[i][key >> (low + i * width) & ((1 << width) - 1)]; }

 public:
  static constexpr int count = sizeof table_ / sizeof table_[0];

  void add(U key) {
    for (int i = 0; i < count; ++i) ++entry(i, key);
  }
  // Are the keys, one of which is given, to be moved for digit i? Not if all have the same.
  bool differ(int i, U key, i32 keys) { return entry(i, key) != u32(keys); }
  // Moves items to their places by digit i.
  template <class Item, class Key> void move(int i, i32 items, auto item_at, Item* to, Key key) {
    std::exclusive_scan(std::begin(table_[i]), std::end(table_[i]), table_[i], 0u);
    for (i32 k = 0; k < items; ++k) {
      const Item item = item_at(k);
      to[entry(i, key(item))++] = item;
    }
  }
};

// A few values are sorted by comparison. Wide digits take fewer passes, but their tables pay only for many values.
constexpr i32 most_compared = 16, fewest_for_wide_digits = 4096;
constexpr int narrow_digit = 8, wide_digit = 11;

template <class T, class Key> void sort_by_comparison(T* first, T* end, Key key) {
  std::sort(first, end, [=](T a, T b) { return key(a) < key(b); });
}

// Brings values in order that are so already by their keys' bits from `low` on.
template <int low, class T, class Key> void sort_runs(T* data, i32 count, Key key) {
  T* const end = data + count;
  for (T* at = data + 1; at < end; ++at) {
    if (key(at[-1]) <= key(*at)) continue;
    auto same_run = [=, high = key(*at) >> low](T value) { return key(value) >> low == high; };
    T* first = at - 1;
    while (first > data && same_run(first[-1])) --first;
    T* const last = std::find_if_not(at, end, same_run);
    sort_by_comparison(first, last, key);
    at = last - 1;
  }
}

// Of long keys few agree in their high half, so that it pays to sort by that alone at first.
template <int width, class T, class Key> void sort_by_digits(T* data, T* buffer, i32 count, Key key) {
  constexpr int low = sizeof(T) == 8 ? 64 - (32 + width - 1) / width * width : 0;
  Digits<Bits<T>, width, low> digits;
  for (i32 k = 0; k < count; ++k) digits.add(key(data[k]));
  T *from = data, *to = buffer;
  for (int i = 0; i < digits.count; ++i) {
    if (!digits.differ(i, key(*from), count)) continue;
    auto item = [=](i32 k) { return from[k]; };
    digits.move(i, count, item, to, key);
    std::swap(from, to);
  }
  if (from != data) std::copy_n(from, count, data);
  if constexpr (low > 0) sort_runs<low>(data, count, key);
}

// Bytes with equal keys are equal: it is enough to count them.
template <class Key> void sort_bytes(u8* data, i32 count, Key key) {
  i32 counts[256] = {};
  for (i32 k = 0; k < count; ++k) ++counts[key(data[k])];
  for (int i = 0; i < 256; ++i) data = std::fill_n(data, counts[i], key(u8(i)));  // the key's key is the value
}

template <bool descending, class T> i32 sort(T* data, T* buffer, i32 count) {
  if (!data || !buffer) return YIB_ERR_NULL_POINTER;
  if (count < 1) return YIB_ERR_LENGTH;
  constexpr auto key = [](T value) { return ::key<T, descending>(value); };  // unlike a pointer it is inlined
  if constexpr (sizeof(T) == 1) {
    sort_bytes(data, count, key);
  } else if (count <= most_compared) {
    sort_by_comparison(data, data + count, key);
  } else if (sizeof(T) == 2 || count < fewest_for_wide_digits) {
    sort_by_digits<narrow_digit>(data, buffer, count, key);
  } else {
    sort_by_digits<wide_digit>(data, buffer, count, key);
  }
  return YIB_OK;
}

template <bool descending, class T> i32 sort_indices(const T* keys, i32 stride, i32* indices, i32* buffer, i32 count) {
  if (!keys || !indices || !buffer) return YIB_ERR_NULL_POINTER;
  if (count < 1 || u32(stride) < sizeof(T)) return YIB_ERR_LENGTH;
  auto key_of = [=](i32 k) {
    T value;
    std::memcpy(&value, reinterpret_cast<const char*>(keys) + i64(k) * stride, sizeof(T));
    return key<T, descending>(value);
  };
  Digits<Bits<T>, sizeof(T) == 4 ? wide_digit : narrow_digit> digits;
  for (i32 k = 0; k < count; ++k) digits.add(key_of(k));

  // The first move takes the numbers as they come; the last one shall end in `indices`.
  int moves = 0;
  for (int i = 0; i < digits.count; ++i) moves += digits.differ(i, key_of(0), count);
  if (moves == 0) std::iota(indices, indices + count, 0);
  const i32* from = nullptr;
  for (int i = 0; moves > 0; ++i) {
    if (!digits.differ(i, key_of(0), count)) continue;
    i32* const to = moves-- % 2 ? indices : buffer;
    auto index = [=](i32 k) { return from ? from[k] : k; };
    digits.move(i, count, index, to, key_of);
    from = to;
  }
  return YIB_OK;
}

}  // namespace

#define YIB_DEFINE(name, T)                                                         \
  i32 qor_dft_avx2_yibsSortRadixAscend_##name##_I(T* data, T* buffer, i32 count) {  \
    return sort<false>(data, buffer, count);                                        \
  }                                                                                 \
  i32 qor_dft_avx2_yibsSortRadixDescend_##name##_I(T* data, T* buffer, i32 count) { \
    return sort<true>(data, buffer, count);                                         \
  }
YIB_SORTED(YIB_DEFINE)

#define YIB_DEFINE_INDEXED(name, T)                                                                                    \
  i32 qor_dft_avx2_yibsSortRadixIndexAscend_##name(const T* keys, i32 stride, i32* indices, i32* buffer, i32 count) {  \
    return sort_indices<false>(keys, stride, indices, buffer, count);                                                  \
  }                                                                                                                    \
  i32 qor_dft_avx2_yibsSortRadixIndexDescend_##name(const T* keys, i32 stride, i32* indices, i32* buffer, i32 count) { \
    return sort_indices<true>(keys, stride, indices, buffer, count);                                                   \
  }
YIB_INDEXED(YIB_DEFINE_INDEXED)
