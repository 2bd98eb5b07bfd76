// What the task routines know of the record itself.
#pragma once
#include "data_fitting/views.h"

inline namespace fitting {

// The constants in the head of every task that was created whole.
inline constexpr unsigned char task_marker = 4;
inline constexpr u32 task_kind = 1;

inline bool is_x_hint(i64 hint) {
  return hint == ZQ_NO_HINT || hint == ZQ_X_NON_UNIFORM || hint == ZQ_X_QUASI_UNIFORM || hint == ZQ_X_UNIFORM;
}

// Calls f with the whole of a task whose precision isn't known.
template <class F> auto with_precision(SplineTaskHead* task, F f) {
  return task->precision ? f(static_cast<SplineTask<double>*>(task)) : f(static_cast<SplineTask<float>*>(task));
}

}  // namespace fitting
