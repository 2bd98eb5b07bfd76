// The construction of natural cubic splines: one tridiagonal matrix, and a right-hand side for each function.
#include "data_fitting/natural/system.h"
#include "qor/zq_entries.h"
#include "qor/zq_kernels.h"
#include "support/by_precision.h"

namespace {

template <class T, bool uniform> class NaturalCubic {
 public:
  // The reciprocal widths, three diagonals and the corners are shared. A slice has the derivatives and values of one
  // function at a time.
  static i64 scratch_size(const SplineTask<T>& task, i64 slices) {
    constexpr i64 shared_arrays = 5, arrays_per_slice = 2;
    return (shared_arrays + arrays_per_slice * slices) * task.nx;
  }

  NaturalCubic(const SplineTask<T>& task, Ends ends, T* scratch, i64 slices)
      : task_(task),
        n_(task.nx),
        slices_(slices),
        system_(task, ends, scratch),
        dl_(scratch + n_),
        d_(dl_ + n_),
        du_(d_ + n_),
        derivatives_(du_ + n_),
        corners_(derivatives_ + slices * n_),
        values_(corners_ + n_) {}

  // Two or three breakpoints need no solver. A periodic function that ends elsewhere than it starts is refused in
  // columns, as on longer grids. In rows it gets a spline with equal slopes at both ends, and callers may rely on that.
  i32 build_small() const {
    if (system_.is_periodic() && task_.y_hint == ZQ_LAYOUT_COLUMNS && !are_closed(task_)) return ZQ_ERR_PERIODIC;
    for (i64 j = 0; j < function_count(task_); ++j) {
      gather(j, 0);
      system_.solve_directly(values(j, 0), derivatives(0));
      store(j, 0);
    }
    return ZQ_OK;
  }

  // A single function is solved for while the matrix is factorised.
  i32 build_single() const {
    system_.fill_matrix(dl_, d_, du_);
    gather(0, 0);
    system_.fill_right_side(values(0, 0), derivatives(0));
    if (!factorise_and_solve()) return ZQ_ERR_SOLVER;
    store(0, 0);
    return ZQ_OK;
  }

  // Solves for as many functions at once as there are slices. Periodic ones have a slice each.
  i32 build_together() const {
    const i64 functions = function_count(task_);
    const bool periodic = system_.is_periodic();
    system_.fill_matrix(dl_, d_, du_);
    if (!factorise()) return ZQ_ERR_SOLVER;
    if (periodic && !are_closed(task_)) return ZQ_ERR_PERIODIC;
    for (i64 first = 0; first < functions; first += slices_) {
      const i64 count = std::min(slices_, functions - first);
      for (i64 slice = 0; slice < count; ++slice) {
        gather(first + slice, slice);
        system_.fill_right_side(values(first + slice, slice), derivatives(slice));
      }
      if (periodic) system_.fill_corners(corners_);  // they follow the last slice, and are solved with the slices
      if (!solve(derivatives(0), periodic ? count + 1 : count)) return ZQ_ERR_SOLVER;
      for (i64 slice = 0; slice < count; ++slice) {
        if (periodic) correct_for_corners(derivatives(slice), false);
        store(first + slice, slice);
      }
    }
    return ZQ_OK;
  }

  // Solves for one function after another, with a slice for each thread.
  i32 build_apart(const Threads& threads) const {
    const i64 functions = function_count(task_);
    system_.fill_matrix(dl_, d_, du_);
    if (!factorise()) return ZQ_ERR_SOLVER;
    const Scratch scratch(functions * sizeof(i32));
    if (!scratch) return ZQ_ERR_NO_MEMORY;
    if (system_.is_periodic()) {
      system_.fill_corners(corners_);
      if (!solve(corners_, 1)) return ZQ_ERR_SOLVER;
    }
    i32* const status = scratch.as<i32>();
    threads.for_each(functions, [&](i64 j, i64 thread) { status[j] = build_one(j, thread); });
    for (i64 j = 0; j < functions; ++j) {
      if (status[j]) return status[j];
    }
    return ZQ_OK;
  }

 private:
  i32 build_one(i64 j, i64 slice) const {
    if (system_.is_periodic() && !is_closed(task_, j)) return ZQ_ERR_PERIODIC;
    gather(j, slice);
    system_.fill_right_side(values(j, slice), derivatives(slice));
    if (!solve(derivatives(slice), 1)) return ZQ_ERR_SOLVER;
    if (system_.is_periodic()) correct_for_corners(derivatives(slice), true);
    store(j, slice);
    return ZQ_OK;
  }

  T* derivatives(i64 slice) const { return derivatives_ + slice * n_; }
  void store(i64 j, i64 slice) const { system_.store(values(j, slice), derivatives(slice), task_.coeff[j]); }

  // A function's values one after another: where the task has them, or in the slice's copy.
  const T* values(i64 j, i64 slice) const {
    const Values<T> y(task_, j);
    return y.stride == 1 ? y.p : values_ + slice * n_;
  }
  void gather(i64 j, i64 slice) const {
    const Values<T> y(task_, j);
    if (y.stride == 1) return;
    for (i64 i = 0; i < n_; ++i) values_[slice * n_ + i] = y[i];
  }

  bool factorise() const {
    const i32 n = i32(n_);
    i32 info = 0;
    by_precision<T>(sdttrfb_4zql, ddttrfb_4zql)(&n, dl_, d_, du_, &info);
    return info == 0;
  }
  bool solve(T* right_sides, i64 count) const {
    const i32 n = i32(n_), columns = i32(count);
    i32 info = 0;
    by_precision<T>(sdttrsb_4zql, ddttrsb_4zql)("N", &n, &columns, dl_, d_, du_, right_sides, &n, &info);
    return info == 0;
  }
  bool factorise_and_solve() const {
    const i32 n = i32(n_), columns = 1;
    i32 info = 0;
    by_precision<T>(sdtsvb_4zql, ddtsvb_4zql)(&n, &columns, dl_, d_, du_, derivatives(0), &n, &info);
    return info == 0;
  }

  // The Sherman-Morrison formula makes up for the corners u v' that the cyclic matrix was solved without:
  // d -= (v'd) / (1 + v'z) z, where z solves the same system for u. Functions solved apart are rounded another way.
  void correct_for_corners(T* d, bool apart) const {
    const T* z = corners_;
    const T scale = 1 / (1 + z[0] + z[n_ - 2]), v_d = d[0] + d[n_ - 2];
    if (apart) {
      for (i64 i = 0; i < n_ - 1; ++i) d[i] = std::fma(-(v_d * scale), z[i], d[i]);
    } else {
      for (i64 i = 0; i < n_ - 1; ++i) d[i] = std::fma(-scale, v_d * z[i], d[i]);
    }
    d[n_ - 1] = d[0];
  }

  const SplineTask<T>& task_;
  i64 n_, slices_;
  NaturalSystem<T, uniform> system_;
  T *dl_, *d_, *du_;  // the matrix, then its factors
  T* derivatives_;    // each slice's right-hand side, then the solution
  T* corners_;        // of a periodic system: u, then z, as one more such column
  T* values_;         // each slice's copy of values that lie apart
};

bool threads_pay(i64 nx, i64 threads) { return threads > 1 && nx >= (threads >= 8 ? 300 : 600); }

// How many functions one thread solves for at once: all periodic ones. Of others, several short ones take less time
// than one after another, but long ones don't, and would fill the memory.
i64 functions_at_once(i64 nx, i64 functions, Ends ends) {
  constexpr i64 breakpoints_at_once = 4096;
  if (functions == 1 || ends.are_periodic()) return functions;
  return std::clamp<i64>(breakpoints_at_once / nx, 1, functions);
}

template <class T, bool uniform> i32 build(const SplineTask<T>& task, Ends ends, const ThreaderServices* services) {
  const i64 n = task.nx, functions = function_count(task);
  const Threads threads(services, functions);
  const bool small = n <= max_closed_form_nx, apart = threads_pay(n, threads.count());
  const i64 slices = small ? 1 : apart ? threads.count() : functions_at_once(n, functions, ends);

  constexpr i64 scratch_on_stack = 256;
  Buffer<T, scratch_on_stack> scratch(NaturalCubic<T, uniform>::scratch_size(task, slices));
  if (!scratch.data()) return ZQ_ERR_NO_MEMORY;
  const NaturalCubic<T, uniform> spline(task, ends, scratch.data(), slices);
  if (small) return spline.build_small();
  if (functions == 1 && !ends.are_periodic()) return spline.build_single();
  return apart ? spline.build_apart(threads) : spline.build_together();
}

template <class T> i32 construct(const SplineTask<T>& task, i64 method, const ThreaderServices* services) {
  if (method != ZQ_METHOD_DEFAULT) return ZQ_ERR_METHOD;
  if (const i32 refusal = check_cubic(task, {.min_nx = task.bc_type == ZQ_BC_NOT_A_KNOT ? 3 : 2})) return refusal;
  const Ends ends = ends_of(task.bc_type);
  // The solver counts in 32 bits.
  if (task.nx > INT32_MAX) return ZQ_ERR_NX;
  if (function_count(task) >= INT32_MAX) return ZQ_ERR_NY;
  return task.x_hint & ZQ_X_UNIFORM ? build<T, true>(task, ends, services) : build<T, false>(task, ends, services);
}

}  // namespace

#define ZQ_DEFINE(P, T)                                                               \
  i32 qor_zq_kernel_##P##ZQNaturalCubicSpline1D(SplineTask<T>* task, i64, i64 method, \
                                                const ThreaderServices* services) {   \
    refresh_buckets(*task);                                                           \
    return construct(*task, method, services);                                        \
  }
ZQ_PRECISIONS(ZQ_DEFINE)
