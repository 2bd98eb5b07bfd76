// The construction of quadratic splines. All of it runs on the calling thread.
#include "data_fitting/quadratic/standard.h"
#include "data_fitting/quadratic/subbotin.h"
#include "qor/zq_entries.h"

namespace {

template <class T> i32 construct_standard(const SplineTask<T>& task) {
  if (task.bc_type != ZQ_BC_QUADRATIC) return ZQ_ERR_BC_TYPE;
  // build_standard() reads bc[0], the value in the middle of the first interval, without a test of
  // its own.
  if (!task.bc) return ZQ_ERR_BC;
  if (const i32 refusal = check_arrays(task, ZQ_ORDER_QUADRATIC)) return refusal;
  for (i64 j = 0; j < function_count(task); ++j) build_standard(task, j);
  return ZQ_OK;
}

template <class T> i32 construct_subbotin(const SplineTask<T>& task) {
  if (!(task.ic_type & ZQ_IC_KNOTS)) return ZQ_ERR_IC_TYPE;
  const Ends ends = ends_of(task.bc_type);
  if (ends.left != End::free && !ends.are_derivatives()) return ZQ_ERR_BC_TYPE;
  // Free ends need no bc, since their second derivative is taken as 0 without reading it.
  if (ends.are_derivatives() && !task.bc) return ZQ_ERR_BC;
  if (const i32 refusal = check_arrays(task, ZQ_ORDER_QUADRATIC)) return refusal;
  // A single breakpoint has no interval, so the coefficients stay untouched.
  if (task.nx < 2) return ZQ_OK;
  if (task.nx > INT32_MAX) return ZQ_ERR_NX;  // more than the solver counts

  // One allocation serves all functions in turn. It holds seven arrays of nx + 1 numbers, so 42
  // for nx = 5.
  const Scratch scratch(Subbotin<T>::scratch_size(task.nx) * sizeof(T));
  if (!scratch) return ZQ_ERR_NO_MEMORY;
  const Subbotin<T> spline(task, ends, scratch.as<T>());
  // The constructor has already filled in the knots that this compares with the breakpoints. They
  // are the same for every function, so one test before any coefficient is written is enough.
  if (!spline.knots_fit()) return ZQ_ERR_IC;
  for (i64 j = 0; j < function_count(task); ++j) {
    // The first failure ends the loop, and functions before it keep their finished coefficients.
    if (const i32 status = spline.build(j)) return status;
  }
  return ZQ_OK;
}

template <class T> i32 construct(const SplineTask<T>& task) {
  if (!is_layout(task.y_hint)) return ZQ_ERR_YHINT;
  switch (task.type) {
    case ZQ_TYPE_STANDARD:
      return construct_standard(task);
    case ZQ_TYPE_SUBBOTIN:
      return construct_subbotin(task);
    default:
      return ZQ_ERR_METHOD;
  }
}

}  // namespace

// The spline is chosen by task->type, and the two integer arguments are ignored. The buckets are
// refreshed before any check, so even for a task that is then refused.
#define ZQ_DEFINE(P, T)                                                                                \
  i32 qor_zq_kernel_##P##ZQQuadraticSpline1D(SplineTask<T>* task, i64, i64, const ThreaderServices*) { \
    refresh_buckets(*task);                                                                            \
    return construct(*task);                                                                           \
  }
ZQ_PRECISIONS(ZQ_DEFINE)
