/*
 * Checks how a statistics task is created, filled and deleted, in float and double where the entry
 * points depend on the precision. The editors store the caller's addresses in the task, so the
 * tests give each parameter id an address of its own and then look for it in the struct. The group
 * editors are held against the single editors, which are tested one id at a time. The last test
 * hands a task memory and a cleanup routine, and expects deletion to use both.
 */
#include <array>
#include <cstring>
#include <set>
#include <tuple>
#include <vector>

#include "statistics/fixture.h"

namespace {

template <class T> struct StatisticsTask : StatisticsTest<T> { SSTask* task = nullptr; };
TYPED_TEST_SUITE(StatisticsTask, Precisions);

TYPED_TEST(StatisticsTask, IsCheckedBeforeItIsCreated) {
  using T = TypeParam;
  const T x[6] = {};
  const T* const none = nullptr;
  // With integer_width 1 the integers are read as 64 bits, with 0 as 32. The low half of wide_p is
  // 0, so the same variable is a valid dimension in one case and a refused one in the other.
  const i64 p = 3, n = 2, wide_p = i64(1) << 32, both = rows + columns, zero = 0;
  const i32 narrow_negative = -1;
  // The failing rows fix the order of the checks: dimension, then storage, then observation count.
  // With p alone the storage pointer is reported, not the missing n. Without observations neither
  // n nor storage is looked at, so even the invalid sum of both storage codes passes.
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
    // The pointer starts at a local task, so a refused creation that still wrote to it, even a
    // null, would show.
    SSTask untouched{}, *task = &untouched;
    EXPECT_EQ(this->create(&task, c.p, c.n, c.storage, c.x, none, nullptr, c.integer_width), c.status);
    if (c.status) {
      EXPECT_EQ(task, &untouched);
    } else {
      EXPECT_EQ(task->precision, sizeof(T) == 8);
      EXPECT_EQ(__kivSSDeleteTask(&task), SS_OK);
      // The second deletion expects the first to have set the caller's pointer to null.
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
    // Ids outside 1 to 79 get a valid address as well, so their refusal can't come from a null
    // pointer, and the vector isn't indexed with -1 or 81.
    T* const value = array || integer ? &values[id] : values.data();
    EXPECT_EQ(__kiviSSEditTask(nullptr, id, value), SS_ERR_NULL_TASK);
    EXPECT_EQ(this->edit(nullptr, id, value), SS_ERR_NULL_TASK);
    EXPECT_EQ(__kiviSSEditTask(&task, id, value), integer ? SS_OK : SS_ERR_PARAM_ID);
    EXPECT_EQ(this->edit(&task, id, value), array ? SS_OK : SS_ERR_PARAM_ID);
  }
  std::set<const void*> fields;
  const void* const* const words = reinterpret_cast<const void* const*>(&task);
  // If two ids shared a field, the later edit would overwrite the earlier address and fewer than
  // 79 distinct ones would remain. The first two words aren't counted.
  for (std::size_t i = 2; i < sizeof task / sizeof *words; ++i) {
    if (words[i]) fields.insert(words[i]);
  }
  EXPECT_EQ(fields.size(), 79u);
  // The count can't tell whether two fields are swapped, so a few are checked by name.
  EXPECT_EQ(task.dimension, &values[SS_PARAM_DIMENSION]);
  EXPECT_EQ(static_cast<T*>(task.mean), &values[SS_PARAM_MEAN]);
  EXPECT_EQ(static_cast<T*>(task.sorted_observations), &values[78]);

  // Null pointers must be refused without clearing the address stored before.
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

// A group's editor does what one edit after the other does, and nothing with null pointers.
template <class T, class... Pointers>
void expect_edits(i32 (*edit_group)(SSTask*, Pointers...), const std::array<i64, sizeof...(Pointers)>& ids) {
  SSTask task{}, expected{};
  T values[80] = {};
  for (i64 id : ids) {
    // A nonzero status from the integer editor means that the id belongs to an array, which the
    // editor for T then takes.
    if (__kiviSSEditTask(&expected, id, &values[id])) Routines<T>::edit(&expected, id, &values[id]);
  }
  // The ids become arguments in their listed order, so two exchanged parameters end up in each
  // other's fields and the comparison fails.
  std::apply([&](auto... id) { EXPECT_EQ(edit_group(&task, &values[id]...), SS_OK); }, ids);
  EXPECT_EQ(memcmp(&task, &expected, sizeof task), 0) << "parameter " << ids[0] << " and others";
  EXPECT_EQ(edit_group(&task, Pointers()...), SS_OK);
  EXPECT_EQ(memcmp(&task, &expected, sizeof task), 0);
  EXPECT_EQ(edit_group(nullptr, Pointers()...), SS_ERR_NULL_TASK);
}

TEST(StatisticsTask, TakesGroupsOfParameters) {
// A list with too many ids doesn't compile. One too short is padded with id 0, which the single
// editors refuse, so the comparison fails.
#define EXPECT_EDITS(name, ...)                           \
  expect_edits<float>(__kivsSSEdit##name, {__VA_ARGS__}); \
  expect_edits<double>(__kivdSSEdit##name, {__VA_ARGS__})
  EXPECT_EDITS(Moments, 7, 8, 9, 10, 11, 12, 13);
  EXPECT_EDITS(Sums, 67, 68, 69, 70, 71, 72, 73);
  EXPECT_EDITS(CovCor, 7, 19, 20, 21, 22);
  EXPECT_EDITS(CP, 7, 67, 74, 75);
  EXPECT_EDITS(PartialCovCor, 45, 19, 20, 21, 22, 46, 47, 48, 49);
  EXPECT_EDITS(Quantiles, 24, 25, 26, 27, 44);
  EXPECT_EDITS(StreamQuantiles, 64, 65, 66, 62, 63);
  EXPECT_EDITS(PooledCovariance, 28, 30, 31, 32, 33, 35);
  EXPECT_EDITS(RCov, 36, 37, 38, 39, 40);
  EXPECT_EDITS(OutDetect, 41, 42, 43);
  EXPECT_EDITS(MissingVals, 50, 51, 52, 53, 58, 59, 54, 55, 56, 57);
  EXPECT_EDITS(MtxParametrz, 21, 22, 60, 61);
#undef EXPECT_EDITS
}

TEST(StatisticsTask, GivesItsOwnStateBack) {
  const i32 p = 1;
  static int cleaned;
  SSTask* task;
  ASSERT_EQ(__kivdSSNewTask(&task, &p, nullptr, nullptr, nullptr, nullptr, nullptr, 0), SS_OK);
  task->saved_mean = qor_serv_allocate(8, 128);
  // Adding the count instead of 1 shows two things: the sum is 1 only if the routine ran once and
  // the count still stood at 1 when it did.
  task->cleanup_routines[0] = [](SSTask* task) { cleaned += task->cleanup_count; };
  task->cleanup_count = 1;
  EXPECT_EQ(__kivSSDeleteTask(&task), SS_OK);
  EXPECT_EQ(cleaned, 1);
  EXPECT_EQ(core_live_blocks(), 0);
}

}  // namespace
