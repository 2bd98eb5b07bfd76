// Creation and deletion of tasks.
#include "statistics/task/task.h"

#include <new>
#include <type_traits>

#include "support/qor_core.h"

namespace {

template <class T>
i32 new_task(SSTask** handle, SSIntegers p, SSIntegers n, SSIntegers x_storage, const T* x, const T* weights,
             SSIntegers variable_selection, i32 integer_width) {
  if (!handle) return SS_ERR_NULL_TASK;
  SSTask task{};
  task.integer_width = integer_width;
  task.kind = 2;
  task.precision = std::is_same_v<T, double>;
  task.dimension = p;
  task.observation_count = n;
  task.variable_selection = variable_selection;
  task.observations = x;
  task.weights = weights;
  task.observation_storage = x_storage;

  if (!p || integer(task, p) < 1) return SS_ERR_DIMENSION;
  if (x) {
    if (!x_storage) return SS_ERR_STORAGE_POINTER;
    const i64 storage = integer(task, x_storage);
    if (storage != SS_STORAGE_ROWS && storage != SS_STORAGE_COLUMNS) return SS_ERR_STORAGE;
    if (!n || integer(task, n) < 1) return SS_ERR_OBSERVATION_COUNT;
  }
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
  if (task->cleanup_count > 0) task->cleanup_routines[0](task);
  qor_serv_deallocate(task);
  *handle = nullptr;
  return SS_OK;
}
