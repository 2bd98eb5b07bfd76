// Every entry on tasks that lack something, in both integer widths, and without threads to borrow.
#include <algorithm>
#include <random>
#include <vector>

#include "statistics/fixture.h"

namespace {

// A task that every entry accepts, with integers of type I.
template <class T, class I> struct Complete : SSTask {
  // Each id has its own share of arrays: id 2, for example, gets the elements from 512 to 767.
  static constexpr i64 room = 256;
  I p = 3, n = 40, storage, zero = 0, one = 1, five = 5, end = 40, roles[3] = {1, -1, 1}, groups[40] = {};
  T half = 0.5, imputation[5] = {1, 1, 0, 1, 1}, identity[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
  std::vector<T> x, unit_weights = std::vector<T>(40, 1), arrays = std::vector<T>(80 * room);

  // The task points at this object's own members, so it must be used where it was built: a copy
  // would still point into the first one.
  Complete(I layout, bool with_gap) : SSTask{}, storage(layout), x(p * n) {
    std::mt19937 engine;
    for (T& value : x) value = T(engine() % 100);
    if (with_gap) x[7] = SS_MISSING_VALUE<T>;
    integer_width = sizeof(I) == 8;
    // Each id is set first as an integer and then as an array. The assignments below must follow
    // this loop, to have the last word on the members they name.
    for (i64 id = 1; id < 80; ++id) {
      __kiviSSEditTask(this, id, &zero);
      Routines<T>::edit(this, id, &arrays[id * room]);
    }
    dimension = &p;
    observation_count = &n;
    observation_storage = sorted_storage = order_statistics_storage = &storage;
    variable_selection = nullptr;
    observations = x.data();
    weights = unit_weights.data();
    covariance = correlation = identity;
    quantile_order_count = stream_order_count = stream_param_count = group_selection = simulated_values_count = &one;
    quantile_orders = stream_orders = stream_params = &half;
    group_indices = groups;
    partial_indices = roles;
    imputation_param_count = &five;
    imputation_params = imputation;
    initial_estimates = nullptr;
    // mean and outlier_weights are taken with the values they have by now, so this has to stay
    // behind the loop.
    mahalanobis = {&zero, &end, mean, identity, outlier_weights, nullptr, {}, nullptr};
  }
  // Every call gets a new task, so what it leaves there is freed here, also after a refusal.
  ~Complete() {
    __kivSQuantilesFreeBuffers(this);
    if (saved_mean) qor_serv_deallocate(saved_mean);
  }
};

struct Entry {
  const char* name;
  SSComputeEntry* call;
  u64 method;
  bool reads_data = true;
  // The statuses expected for p of 0 or -1, for n of 0, and for n of -1. The defaults are
  // refusals: stream names but two, so it accepts n = 0 and still refuses -1.
  i32 without_variables = SS_ERR_DIMENSION, with_no_observations = SS_ERR_OBSERVATION_COUNT,
      with_fewer = SS_ERR_OBSERVATION_COUNT;
};

template <class T> using R = Routines<T>;
template <class T>
const Entry entries[] = {
    {"fast", R<T>::basic, SS_METHOD_FAST},
    {"one-pass", R<T>::basic, SS_METHOD_ONE_PASS},
    {"two-pass", R<T>::basic, SS_METHOD_TWO_PASS},
    {"minmax", R<T>::minmax, SS_METHOD_FAST, true, SS_OK, SS_OK, SS_OK},
    {"quantiles", R<T>::quantiles, SS_METHOD_FAST},
    {"sort", R<T>::sort_task, SS_METHOD_RADIX},
    {"weighted median", R<T>::weighted_median, 0},
    {"stream", R<T>::stream, SS_METHOD_STREAM_COMPUTE, true, SS_ERR_DIMENSION, SS_OK},
    {"pooled", R<T>::pooled, SS_METHOD_ONE_PASS, true, SS_ERR_DIMENSION, SS_OK},
    {"partial", R<T>::partial, SS_METHOD_FAST, false, SS_ERR_PARTIAL_DIMENSION},
    {"parametrization", R<T>::parametrize, SS_METHOD_CORRELATION_SPECTRAL, false},
    {"deviations", R<T>::deviations, SS_METHOD_FAST | SS_METHOD_TWO_PASS},
    {"outliers", R<T>::outliers, SS_METHOD_BACON},
    {"robust", R<T>::robust, SS_METHOD_TBS},
    {"distances", R<T>::distances, 0},
    {"imputation", R<T>::impute, SS_METHOD_MULTIPLE_IMPUTATION, true, SS_ERR_DIMENSION, SS_ERR_MISSING_COUNT,
     SS_ERR_MISSING_COUNT},
};

template <class T, class I> void try_entry(const Entry& entry, I layout) {
  // Builds a complete task, breaks it with change and asks for all estimates at once. As each call
  // starts anew, no change reaches the next check.
  auto status_after = [&](auto change) {
    Complete<T, I> task(layout, entry.call == R<T>::impute);
    change(task);
    return entry.call(&task, ~u64(0), entry.method, nullptr);
  };
  // Unless the complete task passes, a refusal below would prove nothing about what was taken
  // away. A failure ends this call of try_entry, and the other entries still run.
  ASSERT_GE(status_after([](auto&) {}), SS_OK);
  EXPECT_EQ(entry.call(nullptr, ~u64(0), entry.method, nullptr), SS_ERR_NULL_TASK);
  for (I p : {0, -1}) EXPECT_EQ(status_after([=](auto& task) { task.p = p; }), entry.without_variables) << p;
  EXPECT_LT(status_after([](auto& task) { task.dimension = nullptr; }), 0);
  EXPECT_GE(status_after([](auto& task) { task.variable_selection = task.groups; }), SS_OK) << "none is selected";

  if (entry.reads_data) {
    EXPECT_EQ(status_after([](auto& task) { task.n = 0; }), entry.with_no_observations);
    EXPECT_EQ(status_after([](auto& task) { task.n = -1; }), entry.with_fewer);
    EXPECT_EQ(status_after([](auto& task) { task.observation_count = nullptr; }), SS_ERR_OBSERVATION_COUNT);
    EXPECT_EQ(status_after([](auto& task) { task.observations = nullptr; }), SS_ERR_OBSERVATIONS);
    EXPECT_LT(status_after([](auto& task) { task.observation_storage = nullptr; }), 0);
  }

  // Whatever pointer is missing, the entry comes back.
  for (std::size_t at = offsetof(SSTask, dimension); at < sizeof(SSTask); at += sizeof(void*)) {
    // The status isn't checked, since some members may be null, as variable_selection is in the
    // complete task.
    status_after([=](SSTask& task) { std::fill_n(reinterpret_cast<char*>(&task) + at, sizeof(void*), 0); });
  }
}

template <class T> struct IncompleteTask : StatisticsTest<T> {};
TYPED_TEST_SUITE(IncompleteTask, Precisions);

TYPED_TEST(IncompleteTask, IsRefusedByEveryEntry) {
  using T = TypeParam;
  for (const Entry& entry : entries<T>) {
    SCOPED_TRACE(entry.name);
    try_entry<T, i32>(entry, rows);
    try_entry<T, i64>(entry, columns);
  }
  T matrix = 1;
  // These take a dimension instead of a task, so they stand outside the table.
  EXPECT_EQ(this->test_rank(0, &matrix), SS_ERR_DIMENSION);
  EXPECT_EQ(this->invert(-1, &matrix), SS_ERR_DIMENSION);
}

}  // namespace
