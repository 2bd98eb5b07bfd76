// Queries of a task. Of a task of unknown kind they tell nothing.
#include "data_fitting/task/record.h"
#include "qor/zq_entries.h"

namespace {

// Reads single fields of a task back to the caller without changing it. Pointer queries are
// compiled for each precision, while the integer query finds the precision from the task's head
// and writes its answer in the width the task was created with. A record of another kind yields
// ZQ_OK with the output untouched, so a caller that may hold one should set the output beforehand.
// For values and coefficients, the plain query gives the first function's place and the indexed
// one gives any other.
template <class T> i32 get_pointer(const SplineTask<T>* task, i64 attribute, T** out) {
  if (!task) return ZQ_ERR_NULL_TASK;
  if (!out) return ZQ_ERR_NULL_OUTPUT;
  if (task->kind != task_kind) return ZQ_OK;
  switch (attribute) {
    case ZQ_ATTR_X:
      *out = const_cast<T*>(task->x);
      return ZQ_OK;
    case ZQ_ATTR_Y:
      *out = task->y ? task->y[0] : nullptr;
      return ZQ_OK;
    case ZQ_ATTR_IC:
      *out = const_cast<T*>(task->ic);
      return ZQ_OK;
    case ZQ_ATTR_BC:
      *out = const_cast<T*>(task->bc);
      return ZQ_OK;
    case ZQ_ATTR_COEFF:
      *out = task->coeff ? task->coeff[0] : nullptr;
      return ZQ_OK;
    default:
      return ZQ_ERR_ATTRIBUTE;
  }
}

template <class T> i32 get_function_pointer(const SplineTask<T>* task, i64 attribute, i64 index, T** out) {
  if (!task) return ZQ_ERR_NULL_TASK;
  if (!out) return ZQ_ERR_NULL_OUTPUT;
  // Stands ahead of the kind check, so an index out of range is an error whatever the kind. With
  // ny = 0 every index is refused.
  if (index < 0 || index >= task->ny) return ZQ_ERR_INDEX;
  if (task->kind != task_kind) return ZQ_OK;
  if (attribute != ZQ_ATTR_Y && attribute != ZQ_ATTR_COEFF) return ZQ_ERR_ATTRIBUTE;
  // By columns only one pointer exists, and indexing past it would leave the array.
  if (attribute == ZQ_ATTR_Y && task->y_hint == ZQ_LAYOUT_COLUMNS) return ZQ_ERR_YHINT;
  T** const array = attribute == ZQ_ATTR_Y ? task->y : task->coeff;
  *out = array ? array[index] : nullptr;
  return ZQ_OK;
}

// The output must have room for 8 bytes if int64_flag is non-zero, else for 4. The entry below has
// already checked task, output and kind.
template <class T> i32 get_value(const SplineTask<T>* task, i64 attribute, void* out) {
  const auto answer = [&](i64 value) {
    if (task->wide()) {
      *static_cast<i64*>(out) = value;
    } else {
      *static_cast<i32*>(out) = i32(value);
    }
    return ZQ_OK;
  };
  switch (attribute) {
    case ZQ_ATTR_NX:
      return answer(task->nx);
    case ZQ_ATTR_XHINT:
      return answer(task->x_hint);
    case ZQ_ATTR_NY:
      return answer(task->ny);
    case ZQ_ATTR_YHINT:
      return answer(task->y_hint);
    case ZQ_ATTR_ORDER:
      return answer(task->order);
    case ZQ_ATTR_TYPE:
      return answer(task->type);
    case ZQ_ATTR_IC_TYPE:
      return answer(task->ic_type);
    case ZQ_ATTR_BC_TYPE:
      return answer(task->bc_type);
    case ZQ_ATTR_COEFF_HINT:
      return answer(task->coeff_hint);
    case ZQ_ATTR_FLAG:
      return answer(task->flag);
    default:
      return ZQ_ERR_ATTRIBUTE;
  }
}

}  // namespace

#define ZQ_DEFINE(P, T)                                                                              \
  i32 qor_zq_kernel_##P##QueryPtr(const SplineTask<T>* task, i64 attribute, T** out) {               \
    return get_pointer(task, attribute, out);                                                        \
  }                                                                                                  \
  i32 qor_zq_kernel_##P##QueryIdxPtr(const SplineTask<T>* task, i64 attribute, i64 index, T** out) { \
    return get_function_pointer(task, attribute, index, out);                                        \
  }
// Gives four functions, a plain and an indexed query for each of float and double.
ZQ_PRECISIONS(ZQ_DEFINE)

i32 qor_zq_kernel_iQueryVal(const SplineTaskHead* task, i64 attribute, void* out) {
  if (!task) return ZQ_ERR_NULL_TASK;
  if (!out) return ZQ_ERR_NULL_OUTPUT;
  if (task->kind != task_kind) return ZQ_OK;
  // The cast is there only because with_precision takes a mutable head; get_value takes the task
  // as const again.
  return with_precision(const_cast<SplineTaskHead*>(task),
                        [=](auto* typed) { return get_value(typed, attribute, out); });
}
