// Linear splines: the value at each interval's left end, and the slope.
#include "data_fitting/construction.h"
#include "qor/zq_entries.h"

namespace {

template <class T> class Linear {
 public:
  // The slopes of a large task are multiplied by the widths' reciprocals, which rounds them differently.
  Linear(const SplineTask<T>& task, bool large) : task_(task), uniform_(task.x_hint & ZQ_X_UNIFORM), large_(large) {
    if (uniform_) inv_step_ = T(task.nx - 1) / (task.x[1] - task.x[0]);
  }

  // Builds the intervals [first, last) of a function.
  [[gnu::flatten]] void build(i64 function, i64 first, i64 last) const {
    const Values<T> y(task_, function);
    T* const c = task_.coeff[function];
    for (i64 i = first; i < last; i += Lanes<T>::count) {
      const i64 n = last - i;
      const V left = load_values(y, i, n), rise = load_values(y, i + 1, n) - left;
      store_lines(c + 2 * i, n, left, slope(rise, i, n));
    }
  }

 private:
  using V = Register<T>;

  V slope(V rise, i64 i, i64 n) const {
    if (uniform_) return rise * inv_step_;
    const V width = load_widths(task_.x, i, n);
    return large_ ? T(1) / width * rise : rise / width;
  }

  const SplineTask<T>& task_;
  bool uniform_, large_;
  T inv_step_ = 0;
};

template <class T> i32 construct(const SplineTask<T>& task, i64 method, const ThreaderServices* services) {
  if (method != 0) return ZQ_ERR_METHOD;
  if (task.nx < 2) return ZQ_ERR_NX;
  if (!is_layout(task.y_hint)) return ZQ_ERR_YHINT;
  if (const i32 missing = check_arrays(task)) return missing;
  if (task.bc_type == ZQ_BC_PERIODIC && !are_closed(task)) return ZQ_ERR_PERIODIC;

  // Items of up to 4 functions by 1024 intervals.
  const i64 functions = function_count(task), intervals = task.nx - 1;
  const i64 blocks = (intervals + 1023) / 1024, items = (functions + 3) / 4 * blocks;
  const bool large = functions * task.nx >= 128;
  const Linear<T> spline(task, large);
  auto build = [&](i64 item, i64) {
    const i64 group = item / blocks * 4, begin = item % blocks * 1024;
    for (i64 j = group; j < std::min(group + 4, functions); ++j) {
      spline.build(j, begin, std::min(begin + 1024, intervals));
    }
  };
  if (large && items > 4) {
    Threads(services, items).for_each(items, build);
  } else {
    for (i64 item = 0; item < items; ++item) build(item, 0);
  }
  return ZQ_OK;
}

}  // namespace

#define CONSTRUCTION(P, T)                                                                                          \
  i32 qor_zq_kernel_##P##ZQLinearSpline1D(SplineTask<T>* task, i64, i64 method, const ThreaderServices* services) { \
    return construct(*task, method, services);                                                                      \
  }
ZQ_PRECISIONS(CONSTRUCTION)
