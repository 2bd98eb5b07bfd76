// Sorts by the bits of the values. How depends on the length of an array:
//
//     up to 3 values          by insertion
//     up to 64                each is compared with all
//     up to a million or so   digit by digit, the least significant first
//     more                    quicksort's splits make parts that fit into a cache
#include <algorithm>
#include <bit>
#include <cstring>
#include <iterator>
#include <limits>
#include <numeric>
#include <type_traits>

#include "qor/ss_primitives.h"
#include "statistics/primitives/random_places.h"
#include "statistics/primitives/sort.h"
#include "statistics/primitives/split.h"
#include "support/integers.h"

namespace {

using u8 = std::uint8_t;

// Changes a value's bits so that they stand as unsigned numbers in the wanted order of the values: that gives a key.
template <class T, bool descending> struct Key {
  // Of one value's bits, or of those in a register.
  template <class V> static V of_bits(V bits) {
    constexpr int sign = 8 * sizeof(T) - 1;
    constexpr Unsigned<T> top = Unsigned<T>(1) << sign;
    if constexpr (std::is_floating_point_v<T>) {
      bits ^= -(bits >> sign) | top;
    } else if constexpr (std::is_signed_v<T>) {
      bits ^= top;
    }
    return descending ? V(~bits) : bits;
  }
  Unsigned<T> operator()(T value) const { return of_bits(std::bit_cast<Unsigned<T>>(value)); }
};

// How many keys have each digit, of `bits` bits from number `low` on, and then where those go.
template <int bits, int width> class Digits {
  static constexpr u32 mask = (1 << width) - 1;
  const int low_;
  u32 table_[(bits + width - 1) / width][1 << width] = {};

 public:
  static constexpr int count = (bits + width - 1) / width;

  explicit Digits(int low = 0) : low_(low) {}
  template <class U> void add(U key) {
    key >>= low_;
    for (int i = 0; i < count; ++i) ++table_[i][key >> i * width & mask];
  }
  // Are the keys, one of which is given, to be moved for digit i? Not if all have the same.
  template <class U> bool differ(int i, U key, i32 keys) {
    return table_[i][key >> (low_ + i * width) & mask] != u32(keys);
  }
  // Moves items to their places by digit i.
  template <class Item, class Key> void move(int i, i32 items, auto item_at, Item* to, Key key) {
    u32* const places = table_[i];
    std::exclusive_scan(places, places + mask + 1, places, 0u);
    const int shift = low_ + i * width;
    for (i32 k = 0; k < items; ++k) {
      const Item item = item_at(k);
      to[places[key(item) >> shift & mask]++] = item;
    }
  }
};

// Wide digits take fewer passes, but their tables pay only for many values.
constexpr i32 most_inserted = 3, most_compared = 64, fewest_for_wide_digits = 4096;
constexpr int narrow_digit = 8, wide_digit = 11;

// Brings each value to the place that is the number of lesser ones, and equal ones behind each other. In 5 3 5 there
// are 1, 0 and 1 lesser ones, so that the values go to places 1, 0 and 2.
template <class T, class Key> void sort_few(T* data, int count, Key key) {
  using Compared = std::conditional_t<sizeof(T) == 8, i64, i32>;
  using Lanes = MaskOf<BitLanes<T>>;  // signed, as registers compare best
  constexpr int lanes = 32 / sizeof(Compared);
  constexpr auto least = std::numeric_limits<Compared>::min();
  T values[most_compared];
  Compared keys[most_compared] = {}, lesser[most_compared];
  for (int k = 0; k < count; ++k) {
    values[k] = data[k];
    keys[k] = Compared(key(data[k])) ^ least;
  }
  for (int k = 0; k < count; k += 2 * lanes) {
    const auto a = Lanes(load_bits(keys + k)), b = Lanes(load_bits(keys + k + lanes));
    Lanes below_a{}, below_b{};
    for (int i = 0; i < count; ++i) {
      below_a -= keys[i] < a;
      below_b -= keys[i] < b;
    }
    store_bits(lesser + k, BitLanes<T>(below_a));
    store_bits(lesser + k + lanes, BitLanes<T>(below_b));
  }
  u8 equal[most_compared] = {};
  for (int k = 0; k < count; ++k) data[lesser[k] + equal[lesser[k]]++] = values[k];
}

// The number of the lowest bit to sort by at first, `most` or less. Few keys agree in two whole digits, which begin at
// the highest bit that isn't the same in all. With digits of 8 bits:
//
//   41b207 9c1505 41b203 30d201   the highest such bit is number 23, so the lowest to sort by is number 8
//   30d201 41b207 41b203 9c1505   in order by 30d2, 41b2, 41b2 and 9c15
//   30d201 41b203 41b207 9c1505   sort_runs has sorted the two that agree in these
template <int width, int most, class T> int lowest_bit(const T* data, i32 count) {
  constexpr int enough = most + 2 * width;
  auto bits = [=](i32 k) { return std::bit_cast<Unsigned<T>>(data[k]); };
  Unsigned<T> differences = 0;
  for (i32 k = 1; k < count && differences >> (enough - 1) == 0; ++k) differences |= bits(k) ^ bits(0);
  return std::clamp(int(std::bit_width(differences)) - 2 * width, 0, most);
}

template <class T, class Key> void sort_whole(T* data, T* buffer, i32 count, Key key);

// Brings values in order that are so already by their keys' bits from `low` on.
template <class T, class Key> [[gnu::noinline]] void sort_runs(T* data, T* buffer, i32 count, int low, Key key) {
  T* const end = data + count;
  for (T* at = data + 1; at < end; ++at) {
    if (key(at[-1]) <= key(*at)) continue;
    auto same_run = [=, high = key(*at) >> low](T value) { return key(value) >> low == high; };
    T* first = at - 1;
    while (first > data && same_run(first[-1])) --first;
    T* const last = std::find_if_not(at, end, same_run);
    sort_whole(first, buffer, i32(last - first), key);
    at = last - 1;
  }
}

// Sorts by up to three digits, and what agrees in these by the rest.
template <int width, class T, class Key> [[gnu::noinline]] void sort_by_digits(T* data, T* buffer, i32 count, Key key) {
  constexpr int length = 8 * sizeof(T), bits = std::min(3 * width, length);
  const int low = lowest_bit<width, length - bits>(data, count);
  Digits<bits, width> digits(low);
  for (i32 k = 0; k < count; ++k) digits.add(key(data[k]));
  T *from = data, *to = buffer;
  for (int i = 0; i < digits.count; ++i) {
    if (!digits.differ(i, key(*from), count)) continue;
    auto item = [=](i32 k) { return from[k]; };
    digits.move(i, count, item, to, key);
    std::swap(from, to);
  }
  if (from != data) std::copy_n(from, count, data);
  if (low > 0) sort_runs(data, buffer, count, low, key);
}

// Sorts an array without parting it.
template <class T, class Key> void sort_whole(T* data, T* buffer, i32 count, Key key) {
  if (count <= most_inserted) {
    std::sort(data, data + count, [=](T a, T b) { return key(a) < key(b); });
  } else if (count <= most_compared) {
    sort_few(data, count, key);
  } else if (sizeof(T) == 2 || count < fewest_for_wide_digits) {
    sort_by_digits<narrow_digit>(data, buffer, count, key);
  } else {
    sort_by_digits<wide_digit>(data, buffer, count, key);
  }
}

// A value that most likely parts an array in two of like lengths: the median of some that are taken from all over it.
template <class T, class Key> T near_median(const T* data, i64 count, Key key) {
  constexpr int size = 31;
  T sample[size];
  RandomPlaces places;
  for (T& value : sample) value = data[places.next(count)];
  sort_few(sample, size, key);
  return sample[size / 2];
}

// Parts a long array until its parts fit into a cache, and sorts these. Should the medians be far off time after time,
// the rest is left to a sort that is slower, but never much.
template <class T, class Key> void sort_parts(T* data, T* buffer, i64 count, Key key) {
  constexpr i64 longest_part = 1 << 17;
  int splits_left = 2 * std::bit_width(u64(count));
  while (count > longest_part) {
    if (splits_left-- == 0) return std::sort(data, data + count, [=](T a, T b) { return key(a) < key(b); });
    const Unsigned<T> pivot = key(near_median(data, count, key));
    const i64 others = split(data, count, [=](auto bits) { return Key::of_bits(bits) > pivot; });
    if (others == count) {
      // Nothing is above the pivot, so that what equals it goes to the end and is done.
      count = split(data, count, [=](auto bits) { return Key::of_bits(bits) >= pivot; });
    } else if (others < count / 2) {
      sort_parts(data, buffer, others, key);
      data += others;
      count -= others;
    } else {
      sort_parts(data + others, buffer, count - others, key);
      count = others;
    }
  }
  sort_whole(data, buffer, i32(count), key);
}

// Sorts any number of values. Only of long arrays the splits cost less than they save.
template <class T, class Key> void sort_any(T* data, T* buffer, i64 count, Key key) {
  if (count <= longest_whole_sort) {
    sort_whole(data, buffer, i32(count), key);
  } else {
    sort_parts(data, buffer, count, key);
  }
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
  constexpr Key<T, descending> key;
  if constexpr (sizeof(T) == 1) {
    sort_bytes(data, count, key);
  } else if constexpr (sizeof(T) == 2) {
    sort_whole(data, buffer, count, key);
  } else {
    sort_any(data, buffer, count, key);
  }
  return YIB_OK;
}

template <bool descending, class T> i32 sort_indices(const T* keys, i32 stride, i32* indices, i32* buffer, i32 count) {
  if (!keys || !indices || !buffer) return YIB_ERR_NULL_POINTER;
  if (count < 1 || u32(stride) < sizeof(T)) return YIB_ERR_LENGTH;
  auto key_of = [=](i32 k) {
    T value;
    std::memcpy(&value, reinterpret_cast<const char*>(keys) + i64(k) * stride, sizeof(T));
    return Key<T, descending>()(value);
  };
  Digits<8 * sizeof(T), sizeof(T) == 4 ? wide_digit : narrow_digit> digits;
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

template <class T> void sort_values(T* values, T* buffer, i64 n) { sort_any(values, buffer, n, Key<T, false>()); }
template void sort_values(float*, float*, i64);
template void sort_values(double*, double*, i64);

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
