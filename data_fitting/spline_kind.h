// What interpolation and integration ask of a task before they read its spline.
#pragma once
#include "data_fitting/views.h"

inline namespace fitting {

// Codes 4, 5 and 9 mean the same as ZQ_TYPE_CUBIC.
inline bool is_cubic_type(i64 type) {
  return type == ZQ_TYPE_STANDARD || type == ZQ_TYPE_HERMITE || type == ZQ_TYPE_CUBIC || type == 4 || type == 5 ||
         type == 9;
}

// Steps and look-ups have no coefficients.
inline bool reads_values(i64 kind) {
  return kind == ZQ_KIND_STEP_LEFT || kind == ZQ_KIND_STEP_RIGHT || kind == ZQ_KIND_LOOKUP;
}

// A SplineKind, or a negative status. What is no spline can still be left to callbacks.
template <class T> i64 choose_kind(const SplineTask<T>& task, bool all_callbacks) {
  switch (task.order) {
    case ZQ_ORDER_CONSTANT:
      if (task.type == ZQ_TYPE_LOOKUP) return ZQ_KIND_LOOKUP;
      if (task.type == ZQ_TYPE_STEP_RIGHT) return ZQ_KIND_STEP_RIGHT;
      if (task.type == ZQ_TYPE_STEP_LEFT) return ZQ_KIND_STEP_LEFT;
      if (all_callbacks) return ZQ_KIND_ARBITRARY;
      break;
    case ZQ_ORDER_LINEAR:
      return ZQ_KIND_LINEAR;
    case ZQ_ORDER_QUADRATIC:
      if (task.type == ZQ_TYPE_STANDARD) return ZQ_KIND_QUADRATIC;
      if (task.type == ZQ_TYPE_SUBBOTIN) return ZQ_KIND_SUBBOTIN;
      break;
    case ZQ_ORDER_CUBIC:
      if (is_cubic_type(task.type)) return ZQ_KIND_CUBIC;
      break;
    default:
      if (task.order > ZQ_ORDER_CUBIC) return ZQ_KIND_ARBITRARY;
  }
  return ZQ_ERR_TYPE;
}

// Refuses a task without the values or coefficients that the kind is read from. Knots can be missing: then they are
// midpoints.
template <class T> i32 check_spline(const SplineTask<T>& task, i64 kind, i64 functions, bool all_callbacks) {
  if (reads_values(kind)) return has_values(task) ? ZQ_OK : ZQ_ERR_Y;
  return all_callbacks || all_present(task.coeff, functions) ? ZQ_OK : ZQ_ERR_COEFF;
}

}  // namespace fitting
