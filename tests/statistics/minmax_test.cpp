#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <random>
#include <vector>

#include "core_controls.h"
#include "qor/ss_entries.h"

namespace {

i32 minmax(SSTask* task, float, u64 estimates, u64 method) {
  return _kivsSSMinmax(task, estimates, method, core_services());
}
i32 minmax(SSTask* task, double, u64 estimates, u64 method) {
  return _kivdSSMinmax(task, estimates, method, core_services());
}
constexpr u64 both = SS_EST_MINIMUM | SS_EST_MAXIMUM;

template <class T> class Minmax : public testing::Test {};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(Minmax, Precisions);

// Few different values, among them zeros of both signs and NaNs, so that the first of equals is told from the others.
TYPED_TEST(Minmax, FollowThePlainLoop) {
  using T = TypeParam;
  const T nan = std::numeric_limits<T>::quiet_NaN(), infinity = std::numeric_limits<T>::infinity();
  const T values[] = {-0.0, 0.0, 0.0, 1, 2, nan}, starts[] = {infinity, 0.0, -0.0, 1, nan};
  std::mt19937 engine;
  for (i64 p : {1, 3, 4, 5, 9, 18, 700}) {
    for (i64 n : {0, 1, 7, 33, 150}) {
      for (i64 layout : {SS_STORAGE_ROWS, SS_STORAGE_COLUMNS, SS_STORAGE_ROWS | SS_STORAGE_COLUMNS}) {
        for (u64 estimates : {u64(SS_EST_MINIMUM), u64(SS_EST_MAXIMUM), both}) {
          for (bool selective : {false, true}) {
            std::vector<T> x(p * n), low(p), high(p);
            std::vector<i64> selection(p);
            const T sign = n % 2 ? 1 : -1;
            for (T& v : x) v = sign * values[engine() % 6];
            for (i64 i = 0; i < p; ++i) {
              low[i] = starts[engine() % 5], high[i] = -starts[engine() % 5],
              selection[i] = engine() % 2 ? i + 1 : i64(1) << 32;
            }
            SSTask task{};
            task.integer_width = 1;
            task.dimension = &p, task.observation_count = &n, task.observation_storage = &layout;
            task.observations = x.data(), task.minimum = low.data(), task.maximum = high.data();
            if (selective) task.variable_selection = selection.data();

            std::vector<T> least = low, most = high;
            for (i64 i = 0; i < p; ++i) {
              for (i64 j = 0; j < n && (!selective || selection[i] == i + 1); ++j) {
                const T v = layout & SS_STORAGE_ROWS ? x[i * n + j] : x[j * p + i];
                if (estimates & SS_EST_MINIMUM && least[i] > v) least[i] = v;
                if (estimates & SS_EST_MAXIMUM && v > most[i]) most[i] = v;
              }
            }
            ASSERT_EQ(minmax(&task, T(), estimates, 2), SS_OK);
            const auto bits = p * sizeof(T);
            ASSERT_TRUE(!memcmp(low.data(), least.data(), bits) && !memcmp(high.data(), most.data(), bits))
                << "p " << p << ", n " << n << ", layout " << layout << ", estimates " << estimates << selective;
          }
        }
      }
    }
  }
}

TYPED_TEST(Minmax, RefuseWhatIsMissing) {
  using T = TypeParam;
  const i32 p = 1, n = 1, rows = SS_STORAGE_ROWS, none = 1;
  T x = 5, low = 7;
  SSTask task{};
  task.dimension = &p, task.observation_count = &n, task.observation_storage = &none, task.observations = &x;
  EXPECT_EQ(minmax(&task, T(), both, 0), SS_ERR_STORAGE);
  task.observation_storage = &rows;
  EXPECT_EQ(minmax(&task, T(), both, 0), SS_ERR_MINIMUM);
  task.minimum = &low;
  EXPECT_EQ(minmax(&task, T(), both, 0), SS_ERR_MAXIMUM);
  EXPECT_EQ(minmax(&task, T(), SS_EST_MINIMUM, 0x100), SS_ERR_METHOD);
  EXPECT_EQ(low, 7);
  EXPECT_EQ(minmax(&task, T(), SS_EST_MINIMUM, 1), SS_OK);
  EXPECT_EQ(low, 5);
  EXPECT_EQ(minmax(nullptr, T(), both, 1), SS_ERR_NULL_TASK);
}

}  // namespace
