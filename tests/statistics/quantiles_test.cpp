/*
 * Compares the quantile, order statistics, weighted median and stream routines with sorted copies,
 * hand-worked values and rank bounds. Tests fill an SSTask with addresses of local variables, then
 * call an entry point; as the task holds pointers, changing a local between calls changes what the
 * next call reads. The template quantile serves as the reference for plain quantiles, and
 * quantile_of runs a single variable through either the plain or the weighted entry. Stream keeps
 * one task alive over many calls, since its portions accumulate. Thread counts and planned
 * allocation failures are set through core functions outside the task, before the call they are
 * meant for.
 */
#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>
#include <random>
#include <vector>

#include "statistics/fixture.h"
#include "statistics/primitives/random_places.h"

namespace {

constexpr u64 both = SS_EST_QUANTILES | SS_EST_ORDER_STATISTICS;

template <class T> struct Quantiles : StatisticsTest<T> {};
TYPED_TEST_SUITE(Quantiles, Precisions);

// Needs at least one sorted value and an order from 0 to 1. Of 4 values, order 0.5 gives position
// 1.5, halfway between sorted[1] and sorted[2]. Order 1 gives position 3, where high is held at 3
// too, so the difference is 0 and nothing is read past the end.
template <class T> T quantile(const std::vector<T>& sorted, T order) {
  const T position = T(sorted.size() - 1) * order;
  const i64 low = i64(position), high = std::min<i64>(low + 1, i64(sorted.size()) - 1);
  // Rounded once, by fma. Tests compare with this result exactly, so another formula here could
  // fail them in the last bit.
  return std::fma(sorted[high] - sorted[low], position - T(low), sorted[low]);
}

// From long variables a few are selected; others are sorted. Wide columns are copied in groups.
TYPED_TEST(Quantiles, LieBetweenSortedNeighbours) {
  using T = TypeParam;
  // Deliberately unsorted, with both ends among them. A count of 1 takes just the median.
  const std::vector<T> orders = {0.5, 1, 0, T(0.123), T(0.77), T(0.999), T(0.25), T(0.75), T(0.9)};
  std::mt19937 engine;
  core_shuffle_items(1);
  for (auto [p, n] : {std::pair<i64, i64>{3, 1}, {3, 2}, {3, 4}, {256, 300}, {3, 20'001}}) {
    // The second flag has only zeros in its low 32 bits, and the expected results leave that
    // variable out. The 7 that fills the rest does select, so a flag needn't be 1.
    std::vector<i64> selection = {1, i64(1) << 32};
    selection.resize(p, 7);
    for (i64 count : {0, 1, 9}) {
      for (u64 estimates : {u64(SS_EST_QUANTILES), both, u64(SS_EST_ORDER_STATISTICS)}) {
        for (i64 storage : {rows, columns, rows + columns}) {
          // Sorted values are asked for in the layout that the observations don't have. With both
          // bits set, the observations are laid out by rows, as place does too.
          const i64 other = storage & rows ? columns : rows;
          const bool selective = count == 1;
          core_set_threads(count == 9 ? 1 : 4);
          // The -1 marks what must stay untouched: output that wasn't requested, and the space
          // left over at the end when a variable is not selected.
          std::vector<T> x(p * n), results(p * count, T(-1)), expected = results, order_statistics(p * n, T(-1)),
                                                              expected_order = order_statistics;
          // Whole numbers below 100,000 divided by at most 128 are exact even in a float.
          for (T& value : x) value = std::ldexp(T(engine() % 100'000), -int(engine() % 8));
          auto place = [=](i64 storage, i64 i, i64 j) { return storage & rows ? i * n + j : j * p + i; };
          for (i64 i = 0, k = 0; i < p; ++i) {
            // Results are packed: k advances only for selected variables. With p = 3 the third
            // variable lands in the second place, and the third place keeps its -1.
            if (selective && i == 1) continue;
            std::vector<T> values(n);
            for (i64 j = 0; j < n; ++j) values[j] = x[place(storage, i, j)];
            std::sort(values.begin(), values.end());
            for (i64 r = 0; r < count && estimates & SS_EST_QUANTILES; ++r) {
              expected[k * count + r] = quantile(values, orders[r]);
            }
            for (i64 j = 0; j < n && estimates & SS_EST_ORDER_STATISTICS; ++j) {
              expected_order[place(other, k, j)] = values[j];
            }
            ++k;
          }
          SSTask task{};
          set_data(task, p, n, storage, x.data());
          task.order_statistics_storage = &other;
          task.quantile_order_count = &count;
          task.quantile_orders = orders.data();
          task.quantiles = results.data();
          task.order_statistics = order_statistics.data();
          // Without orders, results is empty and its data() may be null, which would count as a
          // missing array. Any other address will do, as there is nothing to write.
          if (count == 0) task.quantiles = &n;
          if (selective) task.variable_selection = selection.data();
          ASSERT_EQ(this->quantiles(&task, estimates, SS_METHOD_FAST | SS_METHOD_RADIX, core_services()), SS_OK);
          ASSERT_EQ(results, expected) << n << " values, " << count << " orders, storage " << storage;
          ASSERT_EQ(order_statistics, expected_order) << n << " values, storage " << storage;
        }
      }
    }
  }
}

// Values that a sample tells nothing about, and infinite ones.
TYPED_TEST(Quantiles, OfUnusualValues) {
  using T = TypeParam;
  const i32 p = 1, n = 1'000'000, layout = rows, two = 2;  // to sort them takes about the longest buffer
  std::vector<T> x(n, T(5));
  RandomPlaces places;
  // One value in each 64 becomes -1. A sample from those places would see nothing but -1, although
  // 63 of 64 values are 5. As n is 15,625 times 64, the last group is whole and no index passes
  // the end.
  for (i32 i = 0; i < n; i += 64) x[i + places.next(64)] = -1;  // just where the sample is taken
  T orders[2], results[2];
  SSTask task{};
  task.dimension = &p;
  task.observation_count = &n;
  task.observations = x.data();
  task.observation_storage = &layout;
  task.quantile_order_count = &two;
  task.quantile_orders = orders;
  task.quantiles = results;
  auto find = [&](T order) {
    // The same order twice must give the same bits, which memcmp checks more strictly than ==
    // would: it tells the two zeros apart.
    orders[0] = orders[1] = order;
    EXPECT_EQ(this->quantiles(&task, SS_EST_QUANTILES, SS_METHOD_FAST, core_services()), SS_OK);
    EXPECT_EQ(memcmp(results, results + 1, sizeof(T)), 0);
    return results[0];
  };
  EXPECT_EQ(find(0.5), 5);
  EXPECT_EQ(find(0), -1);
  // Three quarters are now infinite, so the median's neighbours both are. Their difference is not
  // a number, yet the result must be infinity. Order 0.125 still falls among the fives, behind
  // fewer than 4,000 values of -1.
  std::fill(x.begin() + n / 4, x.end(), infinity<T>);
  EXPECT_EQ(find(1), infinity<T>);
  EXPECT_EQ(find(0.5), infinity<T>);
  EXPECT_EQ(find(T(0.125)), 5);
  std::iota(x.begin(), x.end(), T(0));
  // Position 999,999 / 2 = 499,999.5 lies between two different neighbours, and a float holds the
  // result exactly.
  EXPECT_EQ(find(0.5), T(499'999.5));
}

// Runs one variable and one order; an empty weights vector chooses the plain entry. A failed call
// is reported by the expectation, and the caller then gets the initial -1 if nothing was written.
template <class T> T quantile_of(const std::vector<T>& x, T order, const std::vector<T>& weights = {}) {
  const i64 one = 1, n = std::ssize(x);
  T result = -1;
  SSTask task{};
  set_data(task, one, n, rows, x.data());
  task.weights = weights.data();
  task.quantile_order_count = &one;
  task.quantile_orders = &order;
  task.quantiles = &result;
  const auto entry = weights.empty() ? Routines<T>::quantiles : Routines<T>::weighted_median;
  EXPECT_EQ(entry(&task, SS_EST_QUANTILES, SS_METHOD_FAST, core_services()), SS_OK);
  return result;
}

// Flags and ratings: many values equal the one that is found, or its neighbour. Half of the zeros have a minus sign.
// Each variable holds twice the one before.
TYPED_TEST(Quantiles, OfFewDifferentValues) {
  using T = TypeParam;
  const i64 p = 9, n = 20'000, count = 4;
  std::mt19937 engine;
  core_set_threads(1);
  for (i64 kinds : {2, 3, 5}) {
    std::vector<T> first(n), x;
    // Integer division makes equal runs that are already in order. For 2 kinds the first 10,000
    // values are -1 and the others 0, so the median, at position 9999.5, is -0.5.
    for (i64 j = 0; j < n; ++j) first[j] = T(j * kinds / n - 1);
    for (i64 j = 0; j < n; j += 2) first[j] = first[j] == 0 ? -T(0) : first[j];
    // Copied before the shuffle, to serve as the sorted reference. The mixed signs of the zeros
    // don't disturb it, since both zeros compare equal.
    const std::vector<T> sorted = first;
    std::shuffle(first.begin(), first.end(), engine);
    const i64 storage = kinds == 3 ? rows : columns;
    for (i64 k = 0; k < p * n; ++k) {
      const auto [i, j] = storage == rows ? std::pair(k / n, k % n) : std::pair(k % p, k / p);
      // Doubling is exact, so the quantiles of variable i are those of the first, scaled by the
      // same power of two. A mix-up of variables would show.
      x.push_back(std::ldexp(first[j], int(i)));
    }
    for (const std::vector<T>& orders :
         {std::vector<T>{0.25, 0.5, 0.75, 1}, {T(0.2), T(0.21), T(0.4), 0}, {T(0.34), T(0.3), T(0.66), T(0.7)}}) {
      std::vector<T> results(p * count), expected;
      for (i64 k = 0; k < p * count; ++k) {
        expected.push_back(std::ldexp(quantile(sorted, orders[k % count]), int(k / count)));
      }
      SSTask task{};
      set_data(task, p, n, storage, x.data());
      task.quantile_order_count = &count;
      task.quantile_orders = orders.data();
      task.quantiles = results.data();
      EXPECT_EQ(this->quantiles(&task, SS_EST_QUANTILES, SS_METHOD_FAST, core_services()), SS_OK);
      EXPECT_EQ(results, expected) << kinds << " kinds";
    }
  }
  // Of 2000 zeros, the 900 negative ones come first.
  std::vector<T> zeros(2000);
  for (i64 j = 0; j < 900; ++j) zeros[2 * j] = -T(0);
  // Position 0.4 * 1999 = 799.6 lies among the 900 negative zeros, and 999.5 in the next check
  // lies behind them.
  EXPECT_TRUE(std::signbit(quantile_of(zeros, T(0.4))));
  EXPECT_FALSE(std::signbit(quantile_of(zeros, T(0.5))));
  // Among 10,000 and more, callers rely on the one that the selection comes upon.
  std::vector<T> many(10'000);
  for (i64 j = 1; j < 10'000; j += 2) many[j] = -T(0);
  // Only 5,000 of these zeros are negative, so in sorted order position 8999.1 would hold a
  // positive one. The expected minus sign therefore pins down what selection returns, not what a
  // sort would.
  EXPECT_TRUE(std::signbit(quantile_of(many, T(0.9))));
  // One of each sign, in the middle of other numbers.
  for (bool negative : {false, true}) {
    std::vector<T> x(2001);
    std::iota(x.begin(), x.end(), T(-1000));
    // Index 1000 already holds 0. Replacing the 1 behind it leaves 1000 smaller values, so the
    // negative zero takes the middle rank 1000. Replacing the -1 before it leaves 999, and the
    // positive zero takes the middle.
    x[negative ? 1001 : 999] = -T(0);
    EXPECT_EQ(std::signbit(quantile_of(x, T(0.5))), negative);
  }
  // Half of the days without rain: the median lies between 0 and the least of the others.
  std::iota(zeros.begin() + 1000, zeros.end(), T(1));
  EXPECT_EQ(quantile_of(zeros, T(0.5)), 0.5);
}

// Ten days' ozone, two of them without a measurement: neither the quantiles nor the median deviation are numbers, and
// the weighted median is one only if those days have no weight. Another variable doesn't suffer, nor do sorted values.
TYPED_TEST(Quantiles, OfAVariableWithANanAreNone) {
  using T = TypeParam;
  const i64 p = 2, count = 3;
  const T orders[] = {0, T(0.5), 1};
  // Both signs of the same NaN are tried because the sign decides at which end of the sorted
  // values it lands.
  for (T missing : {SS_MISSING_VALUE<T>, -SS_MISSING_VALUE<T>}) {
    const std::vector<T> ozone = {41, 36, 12, 18, missing, 28, 23, 19, 8, missing};
    for (i64 n : {10, 20'000}) {
      for (i64 storage : {rows, columns}) {
        std::vector<T> x(p * n), sorted(p * n);
        for (i64 j = 0; j < n; ++j) {
          x[storage == rows ? j : j * p] = ozone[j % 10];
          // The second variable repeats 0 to 9, so order r has the quantile 9 * r for both sizes:
          // with 20,000 values, position 9999.5 lies between a 4 and a 5, which gives 4.5.
          x[storage == rows ? n + j : j * p + 1] = T(j % 10);
        }
        T quantiles[p * count], deviations[p];
        SSTask task{};
        set_data(task, p, n, storage, x.data());
        task.quantile_order_count = &count;
        task.quantile_orders = orders;
        task.quantiles = quantiles;
        task.order_statistics = sorted.data();
        task.order_statistics_storage = &rows;
        task.median_abs_deviation = deviations;
        for (u64 estimates : {u64(SS_EST_QUANTILES), both}) {
          EXPECT_EQ(this->quantiles(&task, estimates, SS_METHOD_FAST, core_services()), SS_OK);
          for (i64 r = 0; r < count; ++r) {
            EXPECT_TRUE(std::isnan(quantiles[r]));
            EXPECT_EQ(quantiles[count + r], 9 * orders[r]);
          }
        }
        // A negative NaN sorts before the numbers and leaves the maximum 41 at the end; a positive
        // one sorts behind them and leaves the minimum 8 in front.
        EXPECT_EQ(sorted[std::signbit(missing) ? n - 1 : 0], std::signbit(missing) ? 41 : 8);
        EXPECT_EQ(this->deviations(&task, SS_EST_MEDIAN_ABS_DEVIATION, SS_METHOD_FAST, core_services()), SS_OK);
        EXPECT_TRUE(std::isnan(deviations[0]));
        // Around the median 4.5, the distances are 0.5, 1.5, 2.5, 3.5 and 4.5, equally often, so
        // the middle one is 2.5.
        EXPECT_EQ(deviations[1], 2.5);
      }
    }
    std::vector<T> many(20'001);
    std::iota(many.begin(), many.end(), T(0));
    many[std::signbit(missing) ? 123 : 20'000] = missing;
    EXPECT_TRUE(std::isnan(quantile_of(many, T(0.5))));  // found by selection, without a sort
    EXPECT_TRUE(std::isnan(quantile_of<T>({missing}, 1)));
    // A weight of 0.1 on a missing day is enough to spoil the result. With both at 0, eight values
    // remain, and 21 is halfway between the middle ones, 19 and 23.
    EXPECT_TRUE(std::isnan(quantile_of(ozone, T(0.5), {1, 1, 1, 1, 0, 1, 1, 1, 1, T(0.1)})));
    EXPECT_EQ(quantile_of(ozone, T(0.5), {1, 1, 1, 1, 0, 1, 1, 1, 1, 0}), 21);
    EXPECT_EQ(quantile_of<T>({missing, 5}, 0.5, {0, 0}), 5);
    // A weight that is not a number spoils the result as well, though the values are fine.
    EXPECT_TRUE(std::isnan(quantile_of<T>({5, 6, 7}, 0.5, {1, missing, 1})));
  }
}

TYPED_TEST(Quantiles, LieBetweenNeighboursOfAnySize) {
  using T = TypeParam;
  const T huge = std::numeric_limits<T>::max(), tiny = std::numeric_limits<T>::min();
  // The difference of the neighbours overflows here, so the routine can't simply interpolate as
  // the reference quantile does.
  EXPECT_EQ(quantile_of<T>({-huge, huge}, 0.5), 0);
  EXPECT_EQ(quantile_of<T>({-infinity<T>, 1}, 0.5), -infinity<T>);
  EXPECT_EQ(quantile_of<T>({huge, huge}, 0.5, {1, 1}), huge);
  // A weight of 100 times huge would overflow, and in the next case 2^-40 times the value falls
  // below the normal range. Three quarters of the weight is 150 of 200, half of the second value's
  // share, hence huge / 2.
  EXPECT_EQ(quantile_of<T>({0, huge}, 0.75, {100, 100}), huge / 2);
  EXPECT_EQ(quantile_of<T>({0, 2 * tiny}, 0.75, {0x1p-40, 0x1p-40}), tiny);
}

// Positions and sums of weights that a float doesn't hold.
TEST(Quantiles, OfManyFloats) {
  // The maximum is at position 2^24 + 1, which a float rounds to 2^24. As a single value is 1 and
  // the rest are 0, being off by one place gives 0.
  std::vector<float> x((1 << 24) + 2);
  x[5] = 1;
  EXPECT_EQ(quantile_of(x, 1.0f), 1);
  x.resize(1'000'001);
  std::iota(x.begin(), x.end(), 0.0f);
  // The values equal their ranks, so the tolerance of 1 is one rank. Adding up a million weights
  // of 0.1 in a float would drift much further.
  EXPECT_NEAR(quantile_of(x, 0.5f, std::vector(x.size(), 0.1f)), 500'000, 1);
}

TYPED_TEST(Quantiles, RefuseWhatIsMissing) {
  using T = TypeParam;
  // Each step supplies one more field and expects the next complaint, so the order of the
  // routine's checks is part of what is tested. Moving a check in the routine changes the status a
  // caller sees when several things are wrong.
  const i32 p = 1, n = 2, layout = rows, none = 1, two = 2, negative = -1;
  const T x[] = {4, 2}, orders[] = {0.5, not_a_number<T>}, high[] = {0, T(1.5)};
  T results[2] = {}, order_statistics[2] = {};
  SSTask task{};
  auto find = [&](u64 method) { return this->quantiles(&task, both, method, core_services()); };
  EXPECT_EQ(this->quantiles(nullptr, both, SS_METHOD_FAST, core_services()), SS_ERR_NULL_TASK);
  EXPECT_EQ(find(SS_METHOD_FAST), SS_ERR_OBSERVATION_COUNT);
  task.dimension = &p;
  task.observation_count = &n;
  EXPECT_EQ(find(SS_METHOD_FAST), SS_ERR_OBSERVATIONS);
  task.observations = x;
  EXPECT_EQ(find(SS_METHOD_FAST), SS_ERR_STORAGE_POINTER);
  task.observation_storage = &none;
  EXPECT_EQ(find(SS_METHOD_FAST), SS_ERR_STORAGE);
  task.observation_storage = &layout;
  EXPECT_EQ(find(SS_METHOD_FAST), SS_ERR_QUANTILES);
  task.quantiles = results;
  EXPECT_EQ(find(SS_METHOD_FAST), SS_ERR_QUANTILE_ORDERS);
  // The first order of each array is valid and the second isn't. A bad order is reported with the
  // same status as a missing or negative count.
  for (const T* wrong : {orders, high}) {
    task.quantile_orders = wrong;
    task.quantile_order_count = nullptr;
    for (const i32* count : {static_cast<const i32*>(nullptr), &negative, &two}) {
      task.quantile_order_count = count;
      EXPECT_EQ(find(SS_METHOD_FAST), SS_ERR_QUANTILE_ORDER_COUNT);
    }
  }
  task.quantile_orders = orders;
  // With a count of 1, the NaN behind the first order is not looked at.
  task.quantile_order_count = &p;
  EXPECT_EQ(find(0), SS_ERR_ORDER_STATISTICS);
  task.order_statistics = order_statistics;
  EXPECT_EQ(find(0), SS_ERR_STORAGE_POINTER);
  task.order_statistics_storage = &none;
  EXPECT_EQ(find(0), SS_ERR_STORAGE);
  task.order_statistics_storage = &layout;
  EXPECT_EQ(find(SS_METHOD_RADIX), SS_ERR_METHOD);
  // The failure happens once: the result is still 0 after it, and the same call then succeeds
  // without any reset.
  core_fail_allocation(1);
  EXPECT_EQ(find(SS_METHOD_FAST), SS_ERR_NO_MEMORY);
  EXPECT_EQ(results[0], 0);
  EXPECT_EQ(find(SS_METHOD_FAST), SS_OK);
  EXPECT_EQ(results[0], 3);
  EXPECT_EQ(order_statistics[0], 2);
}

TYPED_TEST(Quantiles, OfWeightedValues) {
  using T = TypeParam;
  // Each case holds values, their weights, an order and the expected result. For the result 1.125
  // the weights sum to 5, and a quarter is 1.25; value 1 takes up 1 of that, and the remaining
  // 0.25 is an eighth of the weight 2 of the next value, so 1 + 1/8.
  struct {
    std::vector<T> x, weights;
    T order, result;
  } const cases[] = {
      {{5, 3, 1, 4, 2}, {1, 1, 1, 1, 1}, 0.5, 3},
      {{3, 1, 4, 2}, {1, 1, 1, 1}, 0.5, 2.5},
      {{3, 1, 2}, {2, 1, 1}, 0.5, 2},
      {{4, 3, 2, 1}, {3, 1, 1, 1}, 0.5, 3.5},
      {{20, 10}, {T(0x3p126), T(0x1p126)}, 0.5, T(10) / 3 + 10},  // a float can't hold the sum
      {{20, 10}, {3, 1}, 0.5, T(10) / 3 + 10},
      {{1, 2, 3}, {0, 1, 1}, 0.5, 2.5},  // a value without weight doesn't count
      {{1, 2, 3, 99}, {1, 1, 1, 0}, 0.5, 2},
      {{1, 2, 3, 4, 5}, {1, 1, 0, 1, 1}, 0.5, 3},  // nor is it a neighbour, behind
      {{1, 2, 5}, {1, 0, 2}, 0.5, 2},              // or before
      {{7, 6}, {1, 1}, 0, 6},
      {{7, -infinity<T>, 6, infinity<T>}, {1, 0, 1, 0}, 0, 6},  // nor is it an end
      {{7, -infinity<T>, 6, infinity<T>}, {1, 0, 1, 0}, 1, 7},
      {{9, not_a_number<T>, 1, 3, 2}, {1, 0, 1, 1, 2}, 0.25, T(1.125)},
      {{7, 6, 9}, {T(0.1), T(0.7), T(0.1)}, 1, 9},
      {{7, 9}, {1, T(1e-10)}, 1, 9},
      {{0, 1, 1}, {2, 5, 1}, 0.5, 1},  // the order of equal values doesn't count
      {{0, 1, 1}, {2, 1, 5}, 0.5, 1},
      {{0, 4, 4, 9}, {3, 2.5, 2, 0.5}, 0.5, 2},
      {{0, 4, 4, 9}, {3, 2, 2.5, 0.5}, 0.5, 2},
      {{8, 6, 7, 9}, {0, 0, 0, 0}, 0.5, 7.5},
      {{8, 6, 7}, {0, 0, 0}, 0.5, 6},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const i32 p = 2, n = i32(c.x.size());
    for (i32 storage : {i32(rows), i32(columns), i32(rows + columns)}) {
      std::vector<T> x(p * n);  // the second variable holds twice the first
      for (i32 j = 0; j < n; ++j) {
        // Storage with both bits set is filled by columns here, whereas the first test fills it by
        // rows for the plain entry.
        x[storage == rows ? j : p * j] = c.x[j];
        x[storage == rows ? n + j : p * j + 1] = 2 * c.x[j];
      }
      T results[p];
      SSTask task{};
      task.dimension = &p;
      task.observation_count = &n;
      task.observations = x.data();
      task.observation_storage = &storage;
      task.weights = c.weights.data();
      // No order count is set: the weighted entry takes a single order, shared by both variables.
      task.quantile_orders = &c.order;
      task.quantiles = results;
      core_fail_allocation(1);
      EXPECT_EQ(this->weighted_median(&task, 0, 0, nullptr), SS_ERR_NO_MEMORY);
      EXPECT_EQ(this->weighted_median(&task, 0, 0, nullptr), SS_OK);
      EXPECT_EQ(results[0], c.result);
      EXPECT_EQ(results[1], 2 * c.result);
    }
  }
}

// Sums of such weights are rounded, but a median between two of them is found.
TYPED_TEST(Quantiles, OfEqualWeightsAreThoseOfUnitWeights) {
  using T = TypeParam;
  for (i64 n : {3, 10, 1000, 8000, 8001}) {
    std::vector<T> x(n);
    // Squares have gaps that grow, so picking a wrong pair of neighbours changes the result.
    for (i64 j = 0; j < n; ++j) x[j] = T(j * j);
    for (T weight : {T(1) / 3, T(0.1)}) {
      const std::vector<T> weights(n, weight), units(n, T(1));
      for (T order : {T(0), T(0.1), T(0.5), T(0.8), T(1)}) {
        if (n == 3 && order != 0.5) continue;
        EXPECT_EQ(quantile_of(x, order, weights), quantile_of(x, order, units)) << n << " values, order " << order;
      }
      // Only the median is compared with the plain entry, because the two place other orders
      // differently. Between two values of equal weight, order 0.75 lies at three quarters of the
      // gap for the plain entry, but at half of it for the weighted one.
      EXPECT_EQ(quantile_of(x, T(0.5), weights), quantile_of(x, T(0.5)));
    }
  }
}

// What lies below weighs no more than the order's share, and with the next value no less.
TYPED_TEST(Quantiles, OfManyWeightedValuesPartTheirWeight) {
  using T = TypeParam;
  const i32 p = 1, n = 501, storage = rows;
  std::mt19937 engine;
  std::vector<T> x(n), weights(n);
  for (i32 j = 0; j < n; ++j) {
    x[j] = T(engine() % 300);
    // Small whole weights keep the sums exact, so the bounds below need no tolerance. About a
    // quarter of the weights are 0.
    weights[j] = T(engine() % 4);
  }
  for (T order : {T(0), T(0.1), T(0.5), T(0.8), T(1)}) {
    T result;
    SSTask task{};
    task.dimension = &p;
    task.observation_count = &n;
    task.observations = x.data();
    task.observation_storage = &storage;
    task.weights = weights.data();
    task.quantile_orders = &order;
    task.quantiles = &result;
    ASSERT_EQ(this->weighted_median(&task, 0, 0, nullptr), SS_OK);
    // The result may lie between two values, so next becomes the least value with weight that is
    // not below it; 300 exceeds all values. For a result of 2.5 between 2 and 3, below is the
    // weight under 2.5 and with_next the weight up to 3.
    T below = 0, next = 300, with_next = 0, total = 0;
    for (i32 j = 0; j < n; ++j) {
      total += weights[j];
      below += x[j] < result ? weights[j] : 0;
      if (x[j] >= result && weights[j] > 0) next = std::min(next, x[j]);
    }
    for (i32 j = 0; j < n; ++j) with_next += x[j] <= next ? weights[j] : 0;
    EXPECT_LE(below, total * order);
    EXPECT_GE(with_next, total * order);
  }
}

// A task with a stream of p variables.
template <class T> struct Stream : Routines<T> {
  // The task points at these members, so a Stream must not be copied or moved; a copy would also
  // delete the same task again. The constructor computes the size of results from count, which
  // must therefore be declared before it.
  i64 p, n = 0, storage, count, one = 1;
  T epsilon;
  std::vector<T> orders, results;
  std::vector<i64> selection;
  SSTask* task = nullptr;

  Stream(i64 p, i64 storage, T epsilon, std::vector<T> orders)
      : p(p), storage(storage), count(i64(orders.size())), epsilon(epsilon), orders(orders), results(p * count, T(-1)) {
    // The parameters hide the members of the same name. Without this-> the task would keep
    // addresses of parameters that are gone when the constructor returns.
    this->create(&task, &this->p, nullptr, nullptr, nullptr, nullptr, nullptr, 1);
    task->observation_count = &n;
    task->observation_storage = &this->storage;
    task->stream_param_count = &one;
    task->stream_params = &this->epsilon;
    task->stream_order_count = &count;
    task->stream_orders = this->orders.data();
    task->stream_quantiles = results.data();
  }
  ~Stream() { __kivSSDeleteTask(&task); }

  // Passes one portion; its size must be a multiple of p, and an empty one gives n = 0. The task
  // keeps the address of x after the call, often that of a temporary, so go through add for each
  // call, which sets it anew.
  i32 add(const std::vector<T>& x, u64 method) {
    n = i64(x.size()) / p;
    task->observations = x.data();
    return this->stream(task, 0, method, core_services());
  }
};

TYPED_TEST(Quantiles, OfAShortStream) {
  using T = TypeParam;
  Stream<T> stream(1, rows, T(0.5), {0, T(0.5), 1});
  EXPECT_EQ(stream.add({}, SS_METHOD_STREAM_COMPUTE), SS_OK);
  // Without observations, computing succeeds and writes nothing. Adding alone doesn't write
  // results either.
  EXPECT_EQ(stream.results, (std::vector<T>{-1, -1, -1}));
  EXPECT_EQ(stream.add({5, 3, 1, 4, 2}, SS_METHOD_STREAM_ADD), SS_OK);
  EXPECT_EQ(stream.results, (std::vector<T>{-1, -1, -1}));
  EXPECT_EQ(stream.add({}, SS_METHOD_STREAM_COMPUTE | SS_METHOD_STREAM_ADD), SS_OK);
  // With so coarse an epsilon, 2 may stand for the maximum 5: it is 3 ranks away, and 0.5 * 5 + 1
  // = 3.5 are allowed by the measure of the next test.
  EXPECT_EQ(stream.results, (std::vector<T>{1, 2, 2}));

  Stream<T> growing(1, rows, T(0.1), {T(0.5)});  // asked after each observation
  for (int n = 1; n < 100; ++n) {
    ASSERT_EQ(growing.add({T(n)}, SS_METHOD_STREAM_COMPUTE), SS_OK);
    // Values equal their ranks, so this bounds the rank error: after 99 observations, 49.5 give or
    // take 10.9.
    EXPECT_NEAR(growing.results[0], 0.5 * n, 0.1 * n + 1);
  }
}

// The ranks are as near as promised, whatever the portions, the layout and the threads, which change nothing.
TYPED_TEST(Quantiles, OfAStreamAreNear) {
  using T = TypeParam;
  const i64 p = 3, n = 50'000;
  std::vector<T> orders;
  for (int percent = 0; percent <= 100; ++percent) orders.push_back(T(percent) / 100);
  std::mt19937 engine;
  for (T epsilon : {T(0.001), T(0.01), T(0.1), T(0.45), T(0.8), T(1)}) {
    std::vector<T> by_rows(p * n), by_columns(p * n), sorted;
    for (i64 i = 0; i < p * n; ++i) {
      // The first variable ascends, the second is random with few repetitions, and the third has
      // just 50 different values.
      by_rows[i] = i < n ? T(i) : T(engine() % (i < 2 * n ? 1'000'000 : 50));
      // Transposes: i / n is the variable and i % n the observation. Index n + 2 is observation 2
      // of variable 1 and goes to 2 * 3 + 1 = 7.
      by_columns[i % n * p + i / n] = by_rows[i];
    }
    core_set_threads(4);
    Stream<T> whole(p, rows, epsilon, orders), parts(p, columns, epsilon, orders);
    ASSERT_EQ(whole.add(by_rows, SS_METHOD_STREAM_COMPUTE), SS_OK);
    core_set_threads(1);
    // Portions grow as 1, 3, 9 up to 6561, then wrap to 5681 and go on irregularly. They never
    // become 0, which would loop forever, because 3 and 7001 have no common factor.
    for (i64 first = 0, portion = 1; first < n; first += portion, portion = portion * 3 % 7001) {
      const auto begin = by_columns.begin() + first * p;
      ASSERT_EQ(parts.add({begin, begin + std::min(portion, n - first) * p}, SS_METHOD_STREAM_ADD), SS_OK);
    }
    ASSERT_EQ(parts.add({}, SS_METHOD_STREAM_COMPUTE), SS_OK);
    ASSERT_EQ(whole.results, parts.results);
    for (i64 i = 0; i < p; ++i) {
      sorted.assign(by_rows.begin() + i * n, by_rows.begin() + (i + 1) * n);
      std::sort(sorted.begin(), sorted.end());
      for (i64 r = 0; r < whole.count; ++r) {
        const auto [first, last] = std::equal_range(sorted.begin(), sorted.end(), whole.results[i * whole.count + r]);
        // The result must be one of the observed values, not something interpolated.
        ASSERT_LT(first, last);
        // A repeated value occupies all ranks from first to last, and it is near enough if that
        // range comes within the allowed distance. For epsilon 0.01 this is 501 ranks of 50,000.
        const double rank = double(orders[r]) * n, allowed = epsilon * n + 1;
        EXPECT_LE(double(first - sorted.begin()), rank + allowed) << "epsilon " << epsilon << ", order " << orders[r];
        EXPECT_GE(double(last - sorted.begin()), rank - allowed) << "epsilon " << epsilon << ", order " << orders[r];
      }
    }
  }
}

// Wherever it came, in a block that is full or not, and whatever follows it.
TYPED_TEST(Quantiles, OfAStreamWithANanAreNone) {
  using T = TypeParam;
  const i64 n = 10'000;
  for (T missing : {SS_MISSING_VALUE<T>, not_a_number<T>}) {
    for (i64 at : {i64(0), i64(1234), n - 1}) {
      std::vector<T> x(2 * n);
      for (i64 j = 0; j < n; ++j) x[2 * j] = x[2 * j + 1] = T(j);
      Stream<T> stream(2, columns, T(0.01), {T(0.5)});
      x[2 * at] = missing;
      EXPECT_EQ(stream.add(x, SS_METHOD_STREAM_COMPUTE), SS_OK);
      EXPECT_TRUE(std::isnan(stream.results[0]));
      // The other variable holds the same numbers without the NaN and must keep its accuracy.
      EXPECT_NEAR(stream.results[1], n / 2, n / 100);
      // The second portion is free of NaNs, yet the variable stays spoilt: the stream remembers.
      x[2 * at] = 0;
      EXPECT_EQ(stream.add(x, SS_METHOD_STREAM_COMPUTE), SS_OK);
      EXPECT_TRUE(std::isnan(stream.results[0]));
    }
  }
}

TYPED_TEST(Quantiles, OfAStreamsFirstSelection) {
  using T = TypeParam;
  Stream<T> stream(3, columns, T(0.1), {0, 1});
  const std::vector<i64> two = {1, 0, 1}, one = {1, i64(1) << 32, 0}, others = {0, 1, 0};
  stream.task->variable_selection = two.data();
  EXPECT_EQ(stream.add({1, 2, 3, 11, 12, 13}, SS_METHOD_STREAM_COMPUTE), SS_OK);
  // The two selected variables are packed in front, and the room for a third keeps its -1.
  EXPECT_EQ(stream.results, (std::vector<T>{1, 11, 3, 13, -1, -1}));
  stream.task->variable_selection = others.data();
  // Variable 1 wasn't selected when the stream began, so the call is refused. Its zeros aren't
  // added either, or the minimum 3 of the last variable would be 0 below.
  EXPECT_EQ(stream.add({0, 0, 0}, SS_METHOD_STREAM_COMPUTE), SS_ERR_VARIABLE_SELECTION);
  stream.task->variable_selection = one.data();
  EXPECT_EQ(stream.add({0, 0, 23}, SS_METHOD_STREAM_COMPUTE), SS_OK);
  // A later selection may name fewer variables, but the first one stays in force: the last
  // variable still receives 23 although its flag is 0.
  EXPECT_EQ(stream.results, (std::vector<T>{0, 11, 3, 23, -1, -1}));

  Stream<T> nothing(1, rows, T(0.1), {0});
  nothing.task->variable_selection = others.data();
  // The first flag of others is 0, so this stream selects nothing. The first call accepts that,
  // the second refuses it, and neither writes a result.
  EXPECT_EQ(nothing.add({5}, SS_METHOD_STREAM_COMPUTE), SS_OK);
  EXPECT_EQ(nothing.add({5}, SS_METHOD_STREAM_COMPUTE), SS_ERR_VARIABLE_SELECTION);
  EXPECT_EQ(nothing.results[0], -1);
}

// A portion is added as a whole or not at all: whichever allocation fails, the call can be repeated.
TYPED_TEST(Quantiles, OfAStreamOutlastFailedAllocations) {
  using T = TypeParam;
  std::vector<T> x(1000), more(1000);
  std::iota(x.begin(), x.end(), T(1));
  std::iota(more.begin(), more.end(), T(1001));
  for (u64 method : {SS_METHOD_STREAM_ADD, SS_METHOD_STREAM_COMPUTE}) {
    Stream<T> expected(1, rows, T(0.05), {T(0.5)});
    EXPECT_EQ(expected.add(x, method), SS_OK);
    EXPECT_EQ(expected.add(more, SS_METHOD_STREAM_COMPUTE), SS_OK);
    int failures = 0;
    // Lets the first allocation fail, then the second and so on, with a fresh stream each time,
    // until the call needs fewer allocations than that and succeeds.
    for (i32 status = SS_ERR_NO_MEMORY; status != SS_OK;) {
      Stream<T> stream(1, rows, T(0.05), {T(0.5)});
      core_fail_allocation(failures + 1);
      status = stream.add(x, method);
      if (status != SS_OK) {
        ++failures;
        ASSERT_EQ(status, SS_ERR_NO_MEMORY);
        // Had the failed call kept part of the portion, repeating it would count those values
        // twice and could shift the result away from the expected one.
        ASSERT_EQ(stream.add(x, method), SS_OK);
      }
      // In the last round the planned failure hasn't happened yet; it is called off so that it
      // can't strike the next call.
      core_fail_allocation(0);
      EXPECT_EQ(stream.add(more, SS_METHOD_STREAM_COMPUTE), SS_OK);
      EXPECT_EQ(stream.results, expected.results) << "after failure " << failures;
    }
    // Guards the loop itself: without failures it would prove nothing.
    EXPECT_GT(failures, 2);
  }

  // The smallest normal number as epsilon asks for more memory than there can be, which must end
  // in an error status and not in an overflowing size.
  Stream<T> vast(1, rows, std::numeric_limits<T>::min(), {T(0.5)});
  EXPECT_EQ(vast.add(x, SS_METHOD_STREAM_ADD), SS_ERR_NO_MEMORY);
}

TYPED_TEST(Quantiles, OfAStreamRefuseWhatIsMissing) {
  using T = TypeParam;
  const i64 layout = rows, none = 1, negative = -1, two = 2, n = 1;
  const T x = 1, wrong_order = T(1.5), order = 0;
  T result = 0, epsilon = 0;
  Stream<T> stream(1, rows, T(0.5), {});
  SSTask& task = *stream.task;
  // The constructor has filled these fields; they are cleared so that each can be missed in turn.
  for (auto field : {&SSTask::observation_count, &SSTask::observation_storage, &SSTask::stream_param_count,
                     &SSTask::stream_order_count}) {
    task.*field = nullptr;
  }
  task.stream_params = task.stream_orders = task.stream_quantiles = SSArray();
  // The method is not one for streams and is refused last, so all the checks before it can be seen
  // without starting a stream.
  auto expect = [&](i32 status) { EXPECT_EQ(this->stream(&task, 0, SS_METHOD_TWO_PASS, core_services()), status); };
  expect(SS_ERR_OBSERVATION_COUNT);
  task.observation_count = &negative;
  expect(SS_ERR_OBSERVATION_COUNT);
  task.observation_count = &n;
  expect(SS_ERR_OBSERVATIONS);
  task.observations = &x;
  expect(SS_ERR_STORAGE_POINTER);
  task.observation_storage = &none;
  expect(SS_ERR_STORAGE);
  task.observation_storage = &layout;
  expect(SS_ERR_STREAM_QUANTILES);
  task.stream_quantiles = &result;
  expect(SS_ERR_STREAM_ORDERS);
  task.stream_orders = &wrong_order;
  expect(SS_ERR_STREAM_ORDER_COUNT);
  task.stream_order_count = &negative;
  expect(SS_ERR_STREAM_ORDER_COUNT);
  task.stream_order_count = &n;
  expect(SS_ERR_STREAM_PARAM_COUNT);
  task.stream_param_count = &two;
  expect(SS_ERR_STREAM_PARAM_COUNT_VALUE);
  task.stream_param_count = &n;
  // The value of an order is checked only after the parameter count, though the order count itself
  // is checked before.
  expect(SS_ERR_STREAM_ORDER_COUNT);
  task.stream_orders = &order;
  expect(SS_ERR_STREAM_PARAMS);
  task.stream_params = &epsilon;
  // An epsilon of 0 isn't reported yet: its value is looked at only once the method is accepted.
  expect(SS_ERR_METHOD);
  auto compute = [&](T e) {
    epsilon = e;
    return this->stream(&task, 0, SS_METHOD_STREAM_COMPUTE, core_services());
  };
  for (T wrong : {T(0), T(1.5), not_a_number<T>}) EXPECT_EQ(compute(wrong), SS_ERR_STREAM_EPSILON);
  // Refused calls leave no state behind, so the stream can still begin with a valid epsilon.
  EXPECT_EQ(task.stream_state, nullptr);
  EXPECT_EQ(compute(1), SS_OK);
  EXPECT_EQ(result, 1);
  // Once the stream has begun, its epsilon and its dimension are fixed.
  EXPECT_EQ(compute(T(0.5)), SS_ERR_STREAM_EPSILON);
  task.dimension = &two;
  EXPECT_EQ(compute(1), SS_ERR_DIMENSION);
}

}  // namespace
