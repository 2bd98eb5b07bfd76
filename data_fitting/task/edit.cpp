// Edits of a task. A task of unknown kind is left as it is.
#include "data_fitting/search/buckets.h"
#include "data_fitting/spline_kind.h"
#include "data_fitting/task/arrays.h"
#include "qor/zq_entries.h"

namespace {

// Changes the fields of an existing task, and makes or lengthens its owned pointer arrays where
// the number or layout of the functions calls for it. The exported entries pass straight on to the
// templates here; the integer editor alone has no precision in its name and finds it in the task.
// Most pointers are stored as given, but one for values or coefficients is spread over an array by
// a stride taken from nx, order, type and layout. Those fields therefore have to be right before
// that pointer is set.
template <class T> i32 set_coefficients(SplineTask<T>* task, T* coeff, i64 coeff_hint) {
  if (task->ny == 0) return ZQ_ERR_NY;
  return replace_array(task->coeff, function_count(*task), coeff, coeff_stride(*task, coeff_hint));
}

template <class T> i32 set_pointer(SplineTask<T>* task, i64 attribute, T* pointer) {
  if (!task) return ZQ_ERR_NULL_TASK;
  if (task->kind != task_kind) return ZQ_OK;
  switch (attribute) {
    case ZQ_ATTR_X:
      if (!pointer) return ZQ_ERR_X;
      task->x = pointer;
      // The buckets belong to the old breakpoints. None are built here; set_value builds them when
      // it sets ZQ_X_NON_UNIFORM.
      drop_buckets(*task);
      return ZQ_OK;
    case ZQ_ATTR_Y:
      if (!pointer) return ZQ_ERR_Y;
      // Replaces every place, also those set one by one through set_function_pointer. With nx = 10
      // and three functions in rows, the places become pointer, pointer + 10 and pointer + 20.
      // With separate arrays only the first is known and the others are null.
      return replace_array(task->y, y_length(*task), pointer, y_stride(*task));
    case ZQ_ATTR_IC:
      if (!pointer) return ZQ_ERR_IC;
      task->ic = pointer;
      return ZQ_OK;
    case ZQ_ATTR_BC:
      if (!pointer) return ZQ_ERR_BC;
      task->bc = pointer;
      return ZQ_OK;
    case ZQ_ATTR_COEFF:
      if (!pointer) return ZQ_ERR_COEFF;
      return set_coefficients(task, pointer, task->coeff_hint);
    default:
      return ZQ_ERR_ATTRIBUTE;
  }
}

// The place of one function's values or coefficients.
template <class T> i32 set_function_pointer(SplineTask<T>* task, i64 attribute, i64 index, T* pointer) {
  if (!task) return ZQ_ERR_NULL_TASK;
  if (task->kind != task_kind) return ZQ_OK;
  if (attribute != ZQ_ATTR_Y && attribute != ZQ_ATTR_COEFF) return ZQ_ERR_ATTRIBUTE;
  // By columns the array holds a single pointer for all functions, so there is no place of its own
  // to set.
  if (attribute == ZQ_ATTR_Y && task->y_hint == ZQ_LAYOUT_COLUMNS) return ZQ_ERR_YHINT;
  if (index < 0 || index >= task->ny) return ZQ_ERR_INDEX;
  T** const array = attribute == ZQ_ATTR_Y ? task->y : task->coeff;
  // The array itself comes from a whole pointer set earlier; this routine only fills in a place
  // and never makes one.
  if (!pointer || !array) return attribute == ZQ_ATTR_Y ? ZQ_ERR_Y : ZQ_ERR_COEFF;
  array[index] = pointer;
  return ZQ_OK;
}

template <class T>
i32 set_spline(SplineTask<T>* task, i64 order, i64 type, i64 bc_type, const T* bc, i64 ic_type, const T* ic, T* coeff,
               i64 coeff_hint) {
  if (!task) return ZQ_ERR_NULL_TASK;
  if (order < 0) return ZQ_ERR_ORDER;
  if (type < 0) return ZQ_ERR_TYPE;
  task->order = order;
  task->type = type;
  // These four conditions are complete without numbers from the caller, so for them bc may be
  // null.
  const bool needs_values =
      bc_type != ZQ_BC_NONE && bc_type != ZQ_BC_NOT_A_KNOT && bc_type != ZQ_BC_FREE_END && bc_type != ZQ_BC_PERIODIC;
  if (needs_values && !bc) return ZQ_ERR_BC;
  task->bc_type = bc_type;
  task->bc = bc;
  // Internal conditions and their type come together or not at all.
  if (ic_type && !ic) return ZQ_ERR_IC;
  if (!ic_type && ic) return ZQ_ERR_IC_TYPE;
  task->ic_type = ic_type;
  task->ic = ic;
  if (coeff) {
    // The stride depends on order and type, which is why both are stored above. A null coeff skips
    // this and keeps the present array.
    if (i32 status = set_coefficients(task, coeff, coeff_hint)) return status;
  }
  task->coeff_hint = coeff_hint;
  return ZQ_OK;
}

// More functions, or functions that no longer lie in one array, need longer arrays.
template <class T> i32 set_functions(SplineTask<T>* task, i64 ny, i64 y_hint) {
  // A copy with the new count and layout, from which lengths and strides are computed while the
  // task still holds the old ones.
  SplineTask<T> edited = *task;
  edited.ny = ny;
  edited.y_hint = y_hint;
  i32 status = extend_array(task->y, y_length(edited), y_stride(edited));
  // If this fails after y has grown, the old ny stays and the extra places of y go unused. Going
  // from 2 to 4 functions of order 4 with nx = 5, not Subbotin, keeps places 0 and 1 and puts the
  // new ones 32 and 48 elements after the first.
  if (!status) status = extend_array(task->coeff, ny, coeff_stride(edited, task->coeff_hint));
  if (status) return status;
  task->ny = ny;
  task->y_hint = y_hint;
  return ZQ_OK;
}

template <class T> i32 set_value(SplineTask<T>* task, i64 attribute, i64 value) {
  // Generic because flag is a u32 and the other fields are i64. ZQ_OK is cast so that both returns
  // have the type i32.
  auto set = [&](auto& field, bool valid, i32 error) {
    if (!valid) return error;
    field = value;
    return i32(ZQ_OK);
  };
  switch (attribute) {
    case ZQ_ATTR_NX:
      if (value < 2) return ZQ_ERR_NX;
      task->nx = value;
      drop_buckets(*task);
      return ZQ_OK;
    case ZQ_ATTR_XHINT:
      if (!is_x_hint(value)) return ZQ_ERR_XHINT;
      task->x_hint = value;
      return value == ZQ_X_NON_UNIFORM ? build_buckets(*task) : i32(ZQ_OK);
    case ZQ_ATTR_NY:
      // Zero is refused here, though a task may be created without functions.
      return value > 0 ? set_functions(task, value, task->y_hint) : i32(ZQ_ERR_NY);
    case ZQ_ATTR_YHINT:
      return is_layout(value) ? set_functions(task, task->ny, value) : i32(ZQ_ERR_YHINT);
    case ZQ_ATTR_ORDER:
      return set(task->order, value >= 0, ZQ_ERR_ORDER);
    case ZQ_ATTR_TYPE:
      // Steps and look-ups can only be set together with their order.
      return set(task->type, is_cubic_type(value) || value == ZQ_TYPE_SUBBOTIN, ZQ_ERR_TYPE);
    case ZQ_ATTR_IC_TYPE:
      return set(task->ic_type, (value >= ZQ_IC_NONE && value <= ZQ_IC_2ND) || value & ZQ_IC_KNOTS, ZQ_ERR_IC_TYPE);
    case ZQ_ATTR_BC_TYPE:
      return set(task->bc_type, value >= 0, ZQ_ERR_BC_TYPE);
    case ZQ_ATTR_COEFF_HINT:
      return set(task->coeff_hint, is_layout(value), ZQ_ERR_COEFF_HINT);
    case ZQ_ATTR_FLAG:
      return set(task->flag, value == 0 || value == 1, ZQ_ERR_FLAG_VALUE);
    default:
      return ZQ_ERR_ATTRIBUTE;
  }
}

}  // namespace

#define ZQ_DEFINE(P, T)                                                                                     \
  i32 qor_zq_kernel_##P##EditPtr(SplineTask<T>* task, i64 attribute, T* pointer) {                          \
    return set_pointer(task, attribute, pointer);                                                           \
  }                                                                                                         \
  i32 qor_zq_kernel_##P##EditIdxPtr(SplineTask<T>* task, i64 attribute, i64 index, T* pointer) {            \
    return set_function_pointer(task, attribute, index, pointer);                                           \
  }                                                                                                         \
  i32 qor_zq_kernel_##P##EditPPSpline1D(SplineTask<T>* task, i64 order, i64 type, i64 bc_type, const T* bc, \
                                        i64 ic_type, const T* ic, T* coeff, i64 coeff_hint) {               \
    return set_spline(task, order, type, bc_type, bc, ic_type, ic, coeff, coeff_hint);                      \
  }
ZQ_PRECISIONS(ZQ_DEFINE)

i32 qor_zq_kernel_iEditVal(SplineTaskHead* task, i64 attribute, i64 value) {
  if (!task) return ZQ_ERR_NULL_TASK;
  // Comes before with_precision, since the precision field means something only in a record of the
  // known kind.
  if (task->kind != task_kind) return ZQ_OK;
  return with_precision(task, [=](auto* typed) { return set_value(typed, attribute, value); });
}
