// Creation and deletion of tasks.
#include <new>
#include <type_traits>

#include "statistics/task/checks.h"
#include "support/qor_core.h"

namespace {

constexpr unsigned char statistics_kind = 2;

// The task keeps the caller's pointers, not copies of what they point to, so p, n, x, weights and
// the rest must stay valid as long as the task is used. After a failed check *handle is untouched;
// without memory it becomes null.
template <class T>
i32 new_task(SSTask** handle, SSIntegers p, SSIntegers n, SSIntegers x_storage, const T* x, const T* weights,
             SSIntegers variable_selection, i32 integer_width) {
  if (!handle) return SS_ERR_NULL_TASK;
  // The empty braces clear what isn't set below, such as saved_mean and cleanup_count, which
  // deletion tests.
  SSTask task{};
  task.integer_width = integer_width;
  task.kind = statistics_kind;
  task.precision = std::is_same_v<T, double>;
  task.dimension = p;
  task.observation_count = n;
  task.variable_selection = variable_selection;
  task.observations = x;
  task.weights = weights;
  task.observation_storage = x_storage;

  using enum Check;
  if (const i32 status = check_observations(&task, {dimension})) return status;
  // A null x is accepted, and then storage and count go unchecked.
  if (x) {
    if (const i32 status = check_observations(&task, {storage_pointer, storage_code, count})) return status;
  }
  // Allocation comes last, so the returns above have nothing to free.
  void* const block = qor_serv_allocate(sizeof(SSTask), 128);
  *handle = block ? new (block) SSTask(task) : nullptr;
  return block ? SS_OK : SS_ERR_NO_MEMORY;
}

}  // namespace

#define SS_DEFINE(P, T)                                                                                \
  i32 __kiv##P##SSNewTask(SSTask** task, SSIntegers p, SSIntegers n, SSIntegers x_storage, const T* x, \
                          const T* weights, SSIntegers variable_selection, i32 integer_width) {        \
    return new_task(task, p, n, x_storage, x, weights, variable_selection, integer_width);             \
  }
SS_PRECISIONS(SS_DEFINE)

i32 __kivSSDeleteTask(SSTask** handle) {
  if (!handle || !*handle) return SS_ERR_NULL_TASK;
  SSTask* const task = *handle;
  if (task->saved_mean) qor_serv_deallocate(task->saved_mean);
  // The routine is handed the task, so it must run before the task's block is freed.
  if (task->cleanup_count > 0) task->cleanup_routines[0](task);
  qor_serv_deallocate(task);
  *handle = nullptr;
  return SS_OK;
}
