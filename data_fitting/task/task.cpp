// Creation and deletion of tasks.
#include <cstring>
#include <new>

#include "data_fitting/search/buckets.h"
#include "data_fitting/task/arrays.h"
#include "qor/zq_entries.h"

namespace {

// What was built before memory ran out stays in the handle, for the caller to delete.
template <class T>
i32 new_task(SplineTask<T>** handle, i64 nx, const T* x, i64 x_hint, i64 ny, const T* y, i64 y_hint, i32 int64_flag) {
  // All arguments are checked before the handle is written, so a refused call leaves it as it was.
  if (nx < 2) return ZQ_ERR_NX;
  if (!x) return ZQ_ERR_X;
  if (!is_x_hint(x_hint)) return ZQ_ERR_XHINT;
  if (ny <= 0 && y) return ZQ_ERR_NY;
  // Only ny = 0 with a null y passes both checks, and makes a task without functions. A count of 3
  // without y gives ZQ_ERR_Y, and a count of 0 with y gives ZQ_ERR_NY.
  if (ny != 0 && !y) return ZQ_ERR_Y;
  if (!is_layout(y_hint)) return ZQ_ERR_YHINT;

  void* const block = qor_serv_allocate(sizeof(SplineTask<T>), 128);
  // The braces zero every field, so free_task finds null rather than garbage in whatever isn't
  // built yet.
  SplineTask<T>* const task = block ? new (block) SplineTask<T>{} : nullptr;
  *handle = task;
  if (!task) return ZQ_ERR_NO_MEMORY;
  task->nx = nx;
  task->x = x;
  task->x_hint = x_hint;
  task->ny = ny;
  task->y_hint = y_hint;
  // Length and stride are read from nx, ny and y_hint, which must be stored by now.
  if (y && replace_array(task->y, y_length(*task), const_cast<T*>(y), y_stride(*task))) return ZQ_ERR_NO_MEMORY;
  task->int64_flag = u32(int64_flag);
  task->marker = task_marker;
  task->precision = is_double<T>;
  task->kind = task_kind;
  // A uniform grid holds just its two ends, so there are no inner breakpoints to build buckets
  // from.
  return x_hint == ZQ_X_UNIFORM ? i32(ZQ_OK) : build_buckets(*task);
}

template <class T> void free_task(SplineTask<T>* task) {
  free_array(task->y);
  free_array(task->coeff);
  drop_buckets(*task);
  // Goes last, because the record holds the pointers freed above. The values and coefficients
  // themselves remain the caller's.
  qor_serv_deallocate(task);
}

}  // namespace

#define ZQ_DEFINE(P, T)                                                                                      \
  i32 qor_zq_kernel_##P##NewTask1D(SplineTask<T>** task, i64 nx, const T* x, i64 x_hint, i64 ny, const T* y, \
                                   i64 y_hint, i32 int64_flag) {                                             \
    return new_task(task, nx, x, x_hint, ny, y, y_hint, int64_flag);                                         \
  }
ZQ_PRECISIONS(ZQ_DEFINE)

i32 qor_zq_kernel_DeleteTask(SplineTaskHandle handle) {
  // The caller's pointer has one of several types, so it is read and cleared as bytes.
  SplineTaskHead* task;
  std::memcpy(&task, handle.address, sizeof task);
  if (!task) return ZQ_ERR_NULL_TASK;
  with_precision(task, [](auto* typed) { free_task(typed); });
  // Clearing the handle makes a second deletion through it return ZQ_ERR_NULL_TASK instead of
  // freeing twice.
  std::memset(handle.address, 0, sizeof task);
  return ZQ_OK;
}
