/*
 * Checks sorting, selection, copying and filling routines against results built here with the
 * standard library. Radix sorts are compared bit for bit with std::sort, and index sorts with
 * std::stable_sort, over random, nearly equal and heavily repeated keys. Copies and fills run
 * inside a larger buffer that is compared whole, so a stray write shows. The typed tests sort
 * plain, strided and NaN-laden arrays, then whole tasks in both storage layouts, and end with the
 * error codes. All random input comes from one default-seeded engine, so the data of a test
 * depends on which tests ran before it.
 */
#include <algorithm>
#include <compare>
#include <cstring>
#include <numeric>
#include <random>
#include <vector>

#include "statistics/fixture.h"

// Stands in for the core library's, so that arrays of some MiB exceed the caches.
static i32 cache_size, cache_status;
extern "C" int qor_dft_yibGetMaxCacheSizeB(i32* bytes) {
  *bytes = cache_size;
  // A nonzero status makes the query report failure; CopyAndFill uses this for its last case.
  return cache_status;
}

namespace {

using u8 = std::uint8_t;
using u16 = std::uint16_t;

std::mt19937_64 engine;

enum Kind { any, close, few };  // bits, or differing only in their lowest and highest bits, or few whole numbers

// Keys are made from raw bits rather than by conversion, so floating-point types also get NaNs,
// infinities, subnormals and both zeros.
template <class T> std::vector<T> random_values(i32 n, Kind kind) {
  std::vector<T> values(n);
  for (T& value : values) {
    // The mask keeps the top two bits and the low 24, so 64-bit keys agree in all the bits
    // between. Narrower types take the low bytes of the word: a 4-byte key then has a zero top
    // byte, and keys of up to 3 bytes are as random as under "any".
    const u64 random = engine(), bits = kind == close ? random & 0xc000000000ffffff : random;
    std::memcpy(&value, &bits, sizeof(T));
    // Seven values from -3 to 3 give many duplicates; a remainder of 0 becomes -3, which wraps
    // round in unsigned types.
    if (kind == few) value = T(i32(bits % 7) - 3);
  }
  return values;
}

// strong_order is total even for floating point: -0 comes before +0, and NaNs have places by sign
// and payload. With < instead, NaNs would break the ordering that std::sort requires.
template <class T> bool before(T a, T b) { return std::strong_order(a, b) < 0; }
// Swapping the arguments, rather than negating the result, keeps equal values unordered, as the
// standard sorts demand.
template <class T> bool after(T a, T b) { return before(b, a); }
// Compares memory because == would call equal NaNs different and the two zeros the same.
template <class T> bool same_bits(const std::vector<T>& a, const std::vector<T>& b) {
  return a.size() == b.size() && memcmp(a.data(), b.data(), a.size() * sizeof(T)) == 0;
}

template <class T> void sorts(i32 sort(T*, T*, i32), bool order(T, T)) {
  for (i32 n : {1, 2, 21, 64, 129, 5000, 1'100'000}) {
    for (Kind kind : {any, close, few}) {
      std::vector<T> values = random_values<T>(n, kind), expected = values, buffer(n, T(9)), untouched = buffer;
      // An unstable sort is enough here, since values that tie under the total order have the same
      // bits.
      std::sort(expected.begin(), expected.end(), order);
      ASSERT_EQ(sort(values.data(), buffer.data(), n), YIB_OK);
      ASSERT_TRUE(same_bits(values, expected)) << n << " values, kind " << kind;
      // Sorting one-byte values must leave the work buffer as it was; wider types may use it
      // freely.
      ASSERT_TRUE(sizeof(T) > 1 || buffer == untouched);
    }
  }
  T value = 1;
  // With a length of 0 as well, the null pointer is the error that must be reported, so pointers
  // are checked before the length.
  EXPECT_EQ(sort(nullptr, &value, 0), YIB_ERR_NULL_POINTER);
  EXPECT_EQ(sort(&value, nullptr, 0), YIB_ERR_NULL_POINTER);
  EXPECT_EQ(sort(&value, &value, 0), YIB_ERR_LENGTH);
}

TEST(RadixSort, OrdersValuesByTheirBits) {
#define CASE(name, T)                                                 \
  {                                                                   \
    SCOPED_TRACE(#name);                                              \
    sorts<T>(qor_dft_avx2_yibsSortRadixAscend_##name##_I, before<T>); \
    sorts<T>(qor_dft_avx2_yibsSortRadixDescend_##name##_I, after<T>); \
  }
  YIB_SORTED(CASE)
#undef CASE
}

// Strides count bytes from key to key. They cover packed keys, keys with a 3-byte gap, which end
// up misaligned for wider types, and keys laid out backwards.
template <class T> void sorts_indices(i32 sort(const T*, i32, i32*, i32*, i32), bool order(T, T)) {
  for (i32 n : {1, 5, 3000}) {
    for (i32 stride : {i32(sizeof(T)), i32(sizeof(T)) + 3, -i32(sizeof(T))}) {
      for (Kind kind : {any, close, few}) {
        const std::vector<T> values = random_values<T>(n, kind);
        std::vector<char> records(std::abs(stride) * n);
        // With a negative stride, key 0 sits at the highest address. For five 4-byte keys and
        // stride -4, first is 16 bytes in and key 4 lands on byte 0.
        char* const first = records.data() + (stride < 0 ? (n - 1) * -stride : 0);
        for (i32 k = 0; k < n; ++k) memcpy(first + k * stride, &values[k], sizeof(T));
        std::vector<i32> expected(n), indices(n), buffer(n);
        std::iota(expected.begin(), expected.end(), 0);
        // Stability fixes the one right answer: equal keys keep rising indices, in descending
        // order too.
        std::stable_sort(expected.begin(), expected.end(), [&](i32 a, i32 b) { return order(values[a], values[b]); });
        ASSERT_EQ(sort(reinterpret_cast<const T*>(first), stride, indices.data(), buffer.data(), n), YIB_OK);
        ASSERT_EQ(indices, expected) << n << " keys, stride " << stride << ", kind " << kind;
        ASSERT_TRUE(sizeof(T) > 1 || buffer == std::vector<i32>(n));
      }
    }
  }
  T key = 1;
  i32 index = 7;
  EXPECT_EQ(sort(nullptr, 0, &index, &index, 0), YIB_ERR_NULL_POINTER);
  EXPECT_EQ(sort(&key, 0, nullptr, &index, 0), YIB_ERR_NULL_POINTER);
  EXPECT_EQ(sort(&key, 0, &index, nullptr, 0), YIB_ERR_NULL_POINTER);
  EXPECT_EQ(sort(&key, sizeof(T), &index, &index, 0), YIB_ERR_LENGTH);
  // A stride shorter than the key is refused even for a single key, where it would never be used.
  EXPECT_EQ(sort(&key, sizeof(T) - 1, &index, &index, 1), YIB_ERR_LENGTH);
  EXPECT_EQ(index, 7);
}

TEST(RadixSort, OrdersIndicesStably) {
#define CASE(name, T)                                                          \
  {                                                                            \
    SCOPED_TRACE(#name);                                                       \
    sorts_indices<T>(qor_dft_avx2_yibsSortRadixIndexAscend_##name, before<T>); \
    sorts_indices<T>(qor_dft_avx2_yibsSortRadixIndexDescend_##name, after<T>); \
  }
  YIB_INDEXED(CASE)
#undef CASE
}

// Arrays of some length at a distance from an aligned address. Nothing around them may change.
template <class T, class Write> void writes(T value, i32 count, i32 offset, const Write& write) {
  static std::vector<char> memory, expected;  // kept, since new pages take long
  memory.assign(count * sizeof(T) + 128, 'x');
  expected = memory;
  // Moves to a 64-byte boundary, then on by the offset. If the memory begins 16 bytes past a
  // boundary, start is 48 bytes in plus the offset. Offsets below 64 leave at least one guard byte
  // on both sides within the 128 spare ones.
  char* const start = memory.data() + 64 - reinterpret_cast<std::uintptr_t>(memory.data()) % 64 + offset;
  for (i32 i = 0; i < count; ++i) memcpy(&expected[start - memory.data()] + i * sizeof(T), &value, sizeof(T));
  write(start);
  ASSERT_TRUE(same_bits(memory, expected)) << count << " elements at " << offset;
}

template <class T> void fills(i32 copy(const T*, T*, i32), i32 set(T, T*, i32), i32 zero(T*, i32)) {
  T value;
  // Every byte of the element differs, so a pattern written out of phase or with its parts swapped
  // can't pass.
  for (std::size_t i = 0; i < sizeof value; ++i) reinterpret_cast<char*>(&value)[i] = char(i + 1);
  // 3 MiB exceeds the 2 MiB of cache that the test reports, and 13 more elements leave a remainder
  // after whole blocks. For 8-byte elements this makes 393229.
  const i32 large = 0x300000 / sizeof(T) + 13;
  for (i32 count : {1, 3, 31, 200, large}) {
    // Elements at addresses that suit them, and complex ones at those that suit their parts.
    for (i32 offset : {0, i32(sizeof(T)), 8}) {
      if (offset % alignof(T)) continue;
      const std::vector<T> values(count, value);
      writes(value, count, offset, [&](char* to) { copy(values.data(), reinterpret_cast<T*>(to), count); });
      writes(value, count, offset, [&](char* to) { set(value, reinterpret_cast<T*>(to), count); });
      writes(T{}, count, offset, [&](char* to) { zero(reinterpret_cast<T*>(to), count); });
    }
  }
  EXPECT_EQ(copy(&value, &value, 0), YIB_ERR_LENGTH);
  EXPECT_EQ(copy(nullptr, &value, 0), YIB_ERR_NULL_POINTER);
  EXPECT_EQ(copy(&value, nullptr, 0), YIB_ERR_NULL_POINTER);
  EXPECT_EQ(set(value, nullptr, 0), YIB_ERR_NULL_POINTER);
  EXPECT_EQ(set(value, &value, -1), YIB_ERR_LENGTH);
  EXPECT_EQ(zero(nullptr, 0), YIB_ERR_NULL_POINTER);
  EXPECT_EQ(zero(&value, 0), YIB_ERR_LENGTH);
}

TEST(CopyAndFill, WriteTheArrayAndNothingElse) {
  cache_size = 1 << 21;
  cache_status = 0;
#define CASE(name, T)                                                                                  \
  {                                                                                                    \
    SCOPED_TRACE(#name);                                                                               \
    fills<T>(qor_dft_avx2_yibsCopy_##name, qor_dft_avx2_yibsSet_##name, qor_dft_avx2_yibsZero_##name); \
  }
  YIB_ELEMENTS(CASE)
  cache_status = 1;
  // Runs once more with the cache query failing; the arrays must come out the same.
  CASE(64f, double)
#undef CASE
}

// The loops beneath take any address, and tell where the array lies or ends.
TEST(CopyAndFill, LoopsTakeAnyAddress) {
  // Set again because the test above leaves the status at 1.
  cache_size = 1 << 21;
  cache_status = 0;
  const YibComplex<i64> pair{0x0102030405060708, 0x1112131415161718};
  // The largest count is 2 MiB plus 5, so even one-byte elements exceed the reported cache size.
  for (i32 n : {1, 50, 300, 0x200005}) {
    const std::vector<char> a(n, 'a');
    for (i32 offset : {0, 1, 8}) {
      // The type of value sets the element size. The flag end tells which address the call must
      // return: the start, or the start plus count elements, 400 bytes on for 50 of 8 bytes.
      auto loop = [=](auto value, i32 count, bool end, auto call) {
        writes(value, count, offset, [=](char* to) { ASSERT_EQ(call(to), to + end * count * sizeof value); });
      };
      loop('a', n, false, [&](char* to) { return qor_dft_avx2_ownsCopy_8u(a.data(), to, n); });
      loop('a', n, false, [&](char* to) { return qor_dft_avx2_ownsCopy_8u_E9(a.data(), to, n); });
      loop('a', n, true, [&](char* to) { return qor_dft_avx2_ownsCopy_8u_AVX(a.data(), to, n); });
      // No result is taken from this loop, so the lambda hands back the start itself to satisfy
      // the check.
      loop('a', n, false, [&](char* to) {
        qor_dft_avx2_ownsCopy_8u_repE9(a.data(), to, n);
        return to;
      });
      loop('\0', n, false, [=](char* to) { return qor_dft_avx2_ownsZero_8u(to, n); });
      loop('\0', n, false, [=](char* to) { return qor_dft_avx2_ownsZero_8u_E9(to, n); });
      loop('\0', n, false, [=](char* to) {
        qor_dft_avx2_ownsZero_8u_repE9(to, n);
        return to;
      });
      loop(u8(7), n, false, [=](char* to) { return qor_dft_avx2_ownsSet_8u(7, to, n); });
      loop(u8(7), n, false, [=](char* to) { return qor_dft_avx2_ownsSet_8u_E9(7, to, n); });
      loop(u16(0x708), n, false, [=](char* to) { return qor_dft_avx2_ownsSet_16u(0x708, to, n); });
      loop(u16(0x708), n, false, [=](char* to) { return qor_dft_avx2_ownsSet_16u_E9(0x708, to, n); });
      loop(0x5060708, n, false, [=](char* to) { return qor_dft_avx2_ownsSet_32s(0x5060708, to, n); });
      loop(0x5060708, n, false, [=](char* to) { return qor_dft_avx2_ownsSet_32s_E9(0x5060708, to, n); });
      loop(pair.re, n, true, [=](char* to) { return qor_dft_avx2_ownsSet_64s(pair.re, to, n); });
      loop(pair, n, false, [=](char* to) { return qor_dft_avx2_ownsSet_64sc(pair.re, pair.im, to, n); });
      loop(pair, n, false, [=](char* to) { return qor_dft_avx2_ownsSet_64sc_M7(&pair, to, n); });
    }
  }
}

template <class T> struct Sorting : StatisticsTest<T> {};
TYPED_TEST_SUITE(Sorting, Precisions);

TYPED_TEST(Sorting, ByComparison) {
  using T = TypeParam;
  for (i32 n : {0, 1, 2, 3, 8, 9, 1000}) {
    // The number of possible values: all equal, many duplicates, or nearly all distinct.
    for (i32 different : {1, 5, 1'000'000}) {
      std::vector<T> values(n);
      for (T& value : values) value = T(engine() % different);
      std::vector<T> sorted = values, same = values;
      std::sort(sorted.begin(), sorted.end());
      EXPECT_EQ(this->sort(n, same.data()), 0);
      EXPECT_EQ(same, sorted);

      const i64 stride = 3;
      // The values fill the middle slot of each group of three. The others hold -1, which no value
      // equals, so a write outside the stride shows.
      std::vector<T> table(stride * n, T(-1)), expected = table;
      for (i32 i = 0; i < n; ++i) {
        table[i * stride + 1] = values[i];
        expected[i * stride + 1] = sorted[i];
      }
      EXPECT_EQ(this->sort_step(n, table.data() + 1, stride), 0);
      EXPECT_EQ(table, expected);

      // Each selection works on the order left by the one before. The k-th value must be in place,
      // with nothing larger before it and nothing smaller after it.
      for (i32 k : {0, n / 3, n - 1}) {
        // For no values, k would be -1 in the last step and index outside the array.
        if (n == 0) continue;
        EXPECT_EQ(this->select(n, values.data(), k), sorted[k]);
        EXPECT_EQ(*std::max_element(values.begin(), values.begin() + k + 1), sorted[k]);
        EXPECT_EQ(*std::min_element(values.begin() + k, values.end()), sorted[k]);
      }
      // Sorting what the selections left proves that they only rearranged the values.
      std::sort(values.begin(), values.end());
      EXPECT_EQ(values, sorted);
    }
  }
}

// NaNs have no place among the others, but they don't lead out of the array.
TYPED_TEST(Sorting, ByComparisonStaysInsideWithNaNs) {
  using T = TypeParam;
  for (int round = 0; round < 2000; ++round) {
    std::vector<T> values(3 + engine() % 60);
    // About a third are NaNs and the rest are 0 to 8, so duplicates of the pivot are common too.
    for (T& value : values) value = engine() % 3 ? T(engine() % 9) : not_a_number<T>;
    const i64 n = i64(values.size());
    const auto nans = std::count_if(values.begin(), values.end(), [](T v) { return v != v; });
    this->select(n, values.data(), n / 2);
    this->sort(n, values.data());
    // The order is left open; an unchanged count shows that no NaN was lost or duplicated.
    ASSERT_EQ(std::count_if(values.begin(), values.end(), [](T v) { return v != v; }), nans);
  }
}

TYPED_TEST(Sorting, OfATasksObservations) {
  using T = TypeParam;
  const i64 p = 11, n = 300;
  // Only the low 32 bits of an entry count, and any nonzero value selects. So 1 << 32 leaves
  // variable 2 out while 5 takes variable 3 in.
  const i64 selection[p] = {0, 1, i64(1) << 32, 5, 0, 1, 1, 1, 1, 1, 1};
  core_shuffle_items(1);
  for (i64 from : {rows, columns}) {
    for (i64 to : {rows, columns}) {
      for (bool selective : {false, true}) {
        for (bool in_place : {false, true}) {
          // Sorting in place is tried only without a selection and with equal layouts; the next
          // test expects errors otherwise.
          if (in_place && (selective || from != to)) continue;
          core_set_threads(in_place ? 1 : 3);
          // Index of observation j of variable i. For i = 2 and j = 5 it is 605 by rows and 57 by
          // columns.
          auto place = [=](i64 storage, i64 i, i64 j) { return storage == rows ? i * n + j : j * p + i; };
          std::vector<T> x(p * n), result(p * n, T(-1)), expected = result;
          for (T& value : x) value = T(engine() % 1000);
          // Selected variables are packed together: k = 0, 1, 2 hold variables 1, 3, 5. The places
          // after the last one keep their -1. This is worked out before the call, since sorting in
          // place overwrites x.
          for (i64 i = 0, k = 0; i < p; ++i) {
            if (selective && i32(selection[i]) == 0) continue;
            std::vector<T> values(n);
            for (i64 j = 0; j < n; ++j) values[j] = x[place(from, i, j)];
            std::sort(values.begin(), values.end());
            for (i64 j = 0; j < n; ++j) expected[place(to, k, j)] = values[j];
            ++k;
          }
          SSTask task{};
          set_data(task, p, n, from, x.data());
          task.sorted_storage = &to;
          task.sorted_observations = in_place ? x.data() : result.data();
          if (selective) task.variable_selection = selection;
          ASSERT_EQ(this->sort_task(&task, 0, SS_METHOD_RADIX | SS_METHOD_FAST, core_services()), SS_OK);
          ASSERT_EQ(in_place ? x : result, expected) << "from " << from << ", to " << to << selective;
        }
      }
    }
  }
}

// The task is completed step by step, and each call must name the first requirement still unmet,
// so the order of the assignments matters.
TYPED_TEST(Sorting, RefusesWhatIsMissing) {
  using T = TypeParam;
  const i32 p = 1, n = 2, none = 1;
  T x[] = {2, 1}, sorted[] = {0, 0};
  SSTask task{};
  auto sort = [&](u64 method) { return this->sort_task(&task, 0, method, core_services()); };
  task.dimension = &p;
  task.observation_count = &n;
  task.observation_storage = &none;
  task.observations = x;
  EXPECT_EQ(sort(SS_METHOD_FAST), SS_ERR_SORTED_OBSERVATIONS);
  // The output is now the input, so the rules for sorting in place apply until sorted_observations
  // changes again.
  task.sorted_observations = x;
  EXPECT_EQ(sort(SS_METHOD_FAST), SS_ERR_STORAGE_POINTER);
  task.sorted_storage = &rows;
  EXPECT_EQ(sort(SS_METHOD_FAST), SS_ERR_STORAGE_POINTER);
  task.observation_storage = &rows;
  task.variable_selection = &p;
  EXPECT_EQ(sort(SS_METHOD_FAST), SS_ERR_SORT_IN_PLACE_SELECTION);
  task.sorted_observations = sorted;
  task.observation_storage = &none;
  EXPECT_EQ(sort(SS_METHOD_FAST), SS_ERR_STORAGE);
  task.observation_storage = &columns;
  task.sorted_storage = &none;
  EXPECT_EQ(sort(SS_METHOD_FAST), SS_ERR_STORAGE);
  task.sorted_storage = &rows;
  // The task is now complete, but the fast flag alone is no method; the test above passes it along
  // with radix.
  EXPECT_EQ(sort(SS_METHOD_FAST), SS_ERR_METHOD);
  // A failed allocation must leave no block behind and the output unwritten. The same call then
  // succeeds, so the failure doesn't stick.
  core_fail_allocation(1);
  EXPECT_EQ(sort(SS_METHOD_RADIX), SS_ERR_NO_MEMORY);
  EXPECT_EQ(core_live_blocks(), 0);
  EXPECT_EQ(sorted[0], 0);
  EXPECT_EQ(sort(SS_METHOD_RADIX), SS_OK);
  EXPECT_EQ(sorted[0], 1);
}

}  // namespace
