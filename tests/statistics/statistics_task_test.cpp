#include <set>
#include <vector>

#include "statistics/fixture.h"

namespace {

template <class T> struct StatisticsTask : StatisticsTest<T> { SSTask* task = nullptr; };
TYPED_TEST_SUITE(StatisticsTask, Precisions);

TYPED_TEST(StatisticsTask, IsCheckedBeforeItIsCreated) {
  using T = TypeParam;
  const T x[6] = {};
  const T* const none = nullptr;
  const i64 p = 3, n = 2, wide_p = i64(1) << 32, both = rows + columns, zero = 0;
  const i32 narrow_negative = -1;
  struct {
    const void *p, *n, *storage;
    const T* x;
    i32 integer_width, status;
  } cases[] = {
      {&p, &n, &rows, x, 1, SS_OK},
      {&p, &n, &columns, x, 0, SS_OK},
      {&p, nullptr, nullptr, none, 1, SS_OK},
      {&p, nullptr, &both, none, 1, SS_OK},
      {&wide_p, &n, &rows, x, 1, SS_OK},
      {&wide_p, &n, &rows, x, 0, SS_ERR_DIMENSION},
      {&narrow_negative, &n, &rows, x, 0, SS_ERR_DIMENSION},
      {nullptr, nullptr, nullptr, x, 1, SS_ERR_DIMENSION},
      {&p, nullptr, nullptr, x, 1, SS_ERR_STORAGE_POINTER},
      {&p, nullptr, &both, x, 1, SS_ERR_STORAGE},
      {&p, nullptr, &rows, x, 1, SS_ERR_OBSERVATION_COUNT},
      {&p, &zero, &rows, x, 1, SS_ERR_OBSERVATION_COUNT},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    SSTask untouched{}, *task = &untouched;
    EXPECT_EQ(this->create(&task, c.p, c.n, c.storage, c.x, none, nullptr, c.integer_width), c.status);
    if (c.status) {
      EXPECT_EQ(task, &untouched);
    } else {
      EXPECT_EQ(task->precision, sizeof(T) == 8);
      EXPECT_EQ(__kivSSDeleteTask(&task), SS_OK);
      EXPECT_EQ(__kivSSDeleteTask(&task), SS_ERR_NULL_TASK);
    }
  }
  core_fail_allocation(1);
  EXPECT_EQ(this->create(&this->task, &p, &n, &rows, x, none, nullptr, 1), SS_ERR_NO_MEMORY);
  EXPECT_EQ(this->task, nullptr);
  EXPECT_EQ(__kivSSDeleteTask(nullptr), SS_ERR_NULL_TASK);
}

// Every parameter has a number, an editor and a field of its own.
TYPED_TEST(StatisticsTask, TakesEachParameterThroughOneEditor) {
  using T = TypeParam;
  const std::set<i64> integers = {1,  2,  4,  5,  20, 22, 24, 28, 29, 32, 34, 36, 37, 41,
                                  44, 45, 47, 49, 50, 52, 54, 56, 58, 61, 62, 64, 75, 79};
  SSTask task{};
  std::vector<T> values(80);
  for (i64 id = -1; id <= 81; ++id) {
    SCOPED_TRACE(id);
    const bool integer = integers.count(id), array = !integer && id >= 1 && id <= 79;
    T* const value = array || integer ? &values[id] : values.data();
    EXPECT_EQ(__kiviSSEditTask(nullptr, id, value), SS_ERR_NULL_TASK);
    EXPECT_EQ(this->edit(nullptr, id, value), SS_ERR_NULL_TASK);
    EXPECT_EQ(__kiviSSEditTask(&task, id, value), integer ? SS_OK : SS_ERR_PARAM_ID);
    EXPECT_EQ(this->edit(&task, id, value), array ? SS_OK : SS_ERR_PARAM_ID);
  }
  std::set<const void*> fields;
  const void* const* const words = reinterpret_cast<const void* const*>(&task);
  for (std::size_t i = 2; i < sizeof task / sizeof *words; ++i) {
    if (words[i]) fields.insert(words[i]);
  }
  EXPECT_EQ(fields.size(), 79u);
  EXPECT_EQ(task.dimension, &values[SS_PARAM_DIMENSION]);
  EXPECT_EQ(static_cast<T*>(task.mean), &values[SS_PARAM_MEAN]);
  EXPECT_EQ(static_cast<T*>(task.sorted_observations), &values[78]);

  const SSTask before = task;
  for (auto [id, status] :
       {std::pair{7, SS_ERR_MEAN}, {67, SS_ERR_SUM}, {74, SS_ERR_CROSS_PRODUCT}, {77, SS_ERR_MEAN_ABS_DEVIATION}}) {
    EXPECT_EQ(this->edit(&task, id, nullptr), status);
  }
  for (auto [id, status] : {std::pair{1, SS_ERR_DIMENSION},
                            {28, SS_ERR_GROUP_INDEX_VALUE},
                            {32, SS_ERR_GROUP_INDEX_VALUE},
                            {62, SS_ERR_STREAM_PARAM_COUNT_VALUE},
                            {79, SS_ERR_STORAGE_POINTER}}) {
    EXPECT_EQ(__kiviSSEditTask(&task, id, nullptr), status);
  }
  EXPECT_EQ(memcmp(&before, &task, sizeof task), 0);
}

TYPED_TEST(StatisticsTask, TakesGroupsOfParameters) {
  using T = TypeParam;
  SSTask task{};
  T values[8] = {};
  const i64 storage = 0;
  EXPECT_EQ(this->edit_moments(nullptr, values, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr),
            SS_ERR_NULL_TASK);
  EXPECT_EQ(this->edit_moments(&task, values, values + 1, nullptr, values + 3, values + 4, values + 5, values + 6),
            SS_OK);
  EXPECT_EQ(this->edit_cp(&task, nullptr, values + 7, nullptr, &storage), SS_OK);
  EXPECT_EQ(static_cast<T*>(task.mean), values);
  EXPECT_EQ(static_cast<T*>(task.raw_moment_4), values + 3);
  EXPECT_EQ(static_cast<T*>(task.central_moment_4), values + 6);
  EXPECT_EQ(static_cast<T*>(task.sum), values + 7);
  EXPECT_EQ(task.cross_product_storage, &storage);
  EXPECT_FALSE(task.raw_moment_3 || task.cross_product);
}

TEST(StatisticsTask, GivesItsOwnStateBack) {
  const i32 p = 1;
  static int cleaned;
  SSTask* task;
  ASSERT_EQ(__kivdSSNewTask(&task, &p, nullptr, nullptr, nullptr, nullptr, nullptr, 0), SS_OK);
  task->saved_mean = qor_serv_allocate(8, 128);
  task->cleanup_routines[0] = [](SSTask* task) { cleaned += task->cleanup_count; };
  task->cleanup_count = 1;
  EXPECT_EQ(__kivSSDeleteTask(&task), SS_OK);
  EXPECT_EQ(cleaned, 1);
  EXPECT_EQ(core_live_blocks(), 0);
}

}  // namespace
