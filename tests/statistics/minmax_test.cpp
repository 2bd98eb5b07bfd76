/*
 * Checks the minimum and maximum against a plain loop, bit for bit, over many shapes, layouts and
 * selections of random data. The results are also inputs: each array starts with values that the
 * call may only improve on. A second test adds the missing pieces of a task one by one, and
 * expects the error to move on to the next.
 */
#include <cmath>
#include <cstring>
#include <random>
#include <vector>

#include "statistics/fixture.h"

namespace {

constexpr u64 both = SS_EST_MINIMUM | SS_EST_MAXIMUM;

template <class T> struct Minmax : StatisticsTest<T> {};
TYPED_TEST_SUITE(Minmax, Precisions);

// Few different values, among them zeros of both signs and NaNs, so that the first of equals is told from the others.
TYPED_TEST(Minmax, FollowThePlainLoop) {
  using T = TypeParam;
  // A NaN fails every comparison, so as a value it is skipped, and as a start it stays.
  const T values[] = {-0.0, 0.0, 0.0, 1, 2, not_a_number<T>}, starts[] = {infinity<T>, 0.0, -0.0, 1, not_a_number<T>};
  std::mt19937 engine;
  for (i64 p : {1, 3, 4, 5, 9, 18, 700}) {
    for (i64 n : {0, 1, 7, 33, 150}) {
      for (i64 layout : {rows, columns, rows | columns}) {
        for (u64 estimates : {u64(SS_EST_MINIMUM), u64(SS_EST_MAXIMUM), both}) {
          for (bool selective : {false, true}) {
            std::vector<T> x(p * n), low(p), high(p);
            std::vector<i64> selection(p);
            const T sign = n % 2 ? 1 : -1;
            for (T& v : x) v = sign * values[engine() % 6];
            for (i64 i = 0; i < p; ++i) {
              low[i] = starts[engine() % 5];
              high[i] = -starts[engine() % 5];
              // A selected variable holds its own number, counted from 1. The others hold 2^32,
              // which a mere test for nonzero would wrongly take in.
              selection[i] = engine() % 2 ? i + 1 : i64(1) << 32;
            }
            SSTask task{};
            set_data(task, p, n, layout, x.data());
            task.minimum = low.data();
            task.maximum = high.data();
            if (selective) task.variable_selection = selection.data();

            std::vector<T> least = low, greatest = high;
            for (i64 i = 0; i < p; ++i) {
              for (i64 j = 0; j < n && (!selective || selection[i] == i + 1); ++j) {
                // Rows win if both bits are set. With p = 3 and n = 7, observation 2 of variable 1
                // is x[9] in rows and x[7] in columns.
                const T v = layout & rows ? x[i * n + j] : x[j * p + i];
                if (estimates & SS_EST_MINIMUM && least[i] > v) least[i] = v;
                if (estimates & SS_EST_MAXIMUM && v > greatest[i]) greatest[i] = v;
              }
            }
            ASSERT_EQ(this->minmax(&task, estimates, SS_METHOD_ONE_PASS, nullptr), SS_OK);
            const auto bits = p * sizeof(T);
            // Bytes are compared because 0.0 == -0.0 and NaN != NaN. This also shows that an
            // estimate nobody asked for is left alone.
            ASSERT_TRUE(!memcmp(low.data(), least.data(), bits) && !memcmp(high.data(), greatest.data(), bits))
                << "p " << p << ", n " << n << ", layout " << layout << ", estimates " << estimates << selective;
          }
        }
      }
    }
  }
}

TYPED_TEST(Minmax, RefuseWhatIsMissing) {
  using T = TypeParam;
  const i32 p = 1, n = 1, none = 1;
  T x = 5, low = 7;
  SSTask task{};
  task.dimension = &p;
  task.observation_count = &n;
  task.observation_storage = &none;
  task.observations = &x;
  EXPECT_EQ(this->minmax(&task, both, 0, nullptr), SS_ERR_STORAGE);
  task.observation_storage = &rows;
  EXPECT_EQ(this->minmax(&task, both, 0, nullptr), SS_ERR_MINIMUM);
  task.minimum = &low;
  EXPECT_EQ(this->minmax(&task, both, 0, nullptr), SS_ERR_MAXIMUM);
  EXPECT_EQ(this->minmax(&task, SS_EST_MINIMUM, SS_METHOD_TWO_PASS, nullptr), SS_ERR_METHOD);
  // The refused calls, two of which had this array, wrote nothing.
  EXPECT_EQ(low, 7);
  EXPECT_EQ(this->minmax(&task, SS_EST_MINIMUM, SS_METHOD_FAST, nullptr), SS_OK);
  EXPECT_EQ(low, 5);
  EXPECT_EQ(this->minmax(nullptr, both, SS_METHOD_FAST, nullptr), SS_ERR_NULL_TASK);
}

}  // namespace
