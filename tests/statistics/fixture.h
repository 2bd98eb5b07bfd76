// What the tests of statistics share: the routines of each precision, and a fixture that leaves nothing behind.
#pragma once
#include <gtest/gtest.h>

#include <limits>

#include "core_controls.h"
#include "qor/ss_entries.h"
#include "qor/ss_primitives.h"

// Named objects rather than literals, because a task takes the address of its storage argument.
constexpr i64 rows = SS_STORAGE_ROWS, columns = SS_STORAGE_COLUMNS;
template <class T> constexpr T infinity = std::numeric_limits<T>::infinity();
// Imputation takes this one as an ordinary value, since its marker for missing values is a
// negative NaN.
template <class T> constexpr T not_a_number = std::numeric_limits<T>::quiet_NaN();

// Declared but not defined, so that a type without routines fails to compile.
template <class T> struct Routines;
// P is the precision's letter within the routines' names: `pooled` is _kivsSSPooledCovariance for
// float. The members are static, so they can be called with or without a fixture.
#define SS_ROUTINES(P, T)                                              \
  template <> struct Routines<T> {                                     \
    static constexpr auto create = __kiv##P##SSNewTask;                \
    static constexpr auto edit = __kiv##P##SSEditTask;                 \
    static constexpr auto basic = _kiv##P##SSBasic;                    \
    static constexpr auto minmax = _kiv##P##SSMinmax;                  \
    static constexpr auto quantiles = _kiv##P##SSQuantiles;            \
    static constexpr auto sort_task = _kiv##P##SSSort;                 \
    static constexpr auto weighted_median = _kiv##P##SSWMedian;        \
    static constexpr auto stream = _kiv##P##SSStreamQuantiles;         \
    static constexpr auto pooled = _kiv##P##SSPooledCovariance;        \
    static constexpr auto partial = _kiv##P##SSPartialCovariance;      \
    static constexpr auto parametrize = _kiv##P##SSCorParametrization; \
    static constexpr auto deviations = _kiv##P##SSMAD;                 \
    static constexpr auto outliers = _kiv##P##SSOutliersDetection;     \
    static constexpr auto robust = _kiv##P##SSRobustCovariance;        \
    static constexpr auto distances = _kiv##P##SSMahDistance;          \
    static constexpr auto impute = _kiv##P##SSMissingValues;           \
    static constexpr auto test_rank = __kiv##P##TestCovRank;           \
    static constexpr auto invert = __kiv##P##InvCov;                   \
    static constexpr auto select = __kiv##P##QSortSelect;              \
    static constexpr auto sort = __kiv##P##QSort;                      \
    static constexpr auto sort_step = __kiv##P##QSortStep;             \
  };
SS_ROUTINES(s, float)
SS_ROUTINES(d, double)
#undef SS_ROUTINES

template <class T> struct StatisticsTest : testing::Test, Routines<T> {
  // Runs after a failed ASSERT as well, so thread count and shuffling don't carry over into the
  // next test.
  ~StatisticsTest() {
    core_set_threads(0);
    core_shuffle_items(0);
    // Memory that a routine didn't free fails the test here.
    EXPECT_EQ(core_live_blocks(), 0);
  }
};
using Precisions = testing::Types<float, double>;

// Gives a task 64-bit integers and its data.
template <class T> void set_data(SSTask& task, const i64& p, const i64& n, const i64& storage, const T* x) {
  // The task keeps the addresses of p, n and storage, so they must outlive its calls. They have to
  // be i64 variables: a literal or an i32 would bind to a temporary that is gone on return.
  task.integer_width = 1;
  task.dimension = &p;
  task.observation_count = &n;
  task.observation_storage = &storage;
  task.observations = x;
}
