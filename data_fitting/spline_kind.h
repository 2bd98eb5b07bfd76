// What interpolation and integration ask of a task before they read its spline.
#pragma once
#include "data_fitting/zq_views.h"

// A SplineKind, or a negative status. What is no spline can still be left to callbacks.
template <class T> i64 choose_kind(const SplineTask<T>& task, bool all_callbacks) {
  const i64 order = task.order, type = task.type;
  switch (order) {
    case 0:
      if (type == ZQ_TYPE_LOOKUP) return ZQ_KIND_LOOKUP;
      if (type == ZQ_TYPE_STEP_RIGHT) return ZQ_KIND_STEP_RIGHT;
      if (type == ZQ_TYPE_STEP_LEFT) return ZQ_KIND_STEP_LEFT;
      return all_callbacks ? ZQ_KIND_ARBITRARY : i64(ZQ_ERR_TYPE);
    case 2:
      return ZQ_KIND_LINEAR;
    case 3:
      return type == ZQ_TYPE_STANDARD   ? ZQ_KIND_QUADRATIC
             : type == ZQ_TYPE_SUBBOTIN ? ZQ_KIND_SUBBOTIN
                                        : i64(ZQ_ERR_TYPE);
    case 4:
      return type == 0 || (type >= 2 && type <= 5) || type == 9 ? ZQ_KIND_CUBIC : i64(ZQ_ERR_TYPE);
    default:
      return order >= 5 ? ZQ_KIND_ARBITRARY : i64(ZQ_ERR_TYPE);
  }
}

// Refuses a task without the values or coefficients that the kind is read from. Knots can be missing: then they are
// midpoints.
template <class T> i32 check_spline(const SplineTask<T>& task, i64 kind, i64 functions, bool all_callbacks) {
  if (kind >= ZQ_KIND_STEP_LEFT) return has_values(task) ? ZQ_OK : ZQ_ERR_Y;
  return all_callbacks || all_present(task.coeff, functions) ? ZQ_OK : ZQ_ERR_COEFF;
}
