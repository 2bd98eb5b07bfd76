// Linear splines: the value at each interval's left end, and the slope. Where a function jumps, two breakpoints are
// equal, and the interval between them has slope 0. If the grid ends so, that interval has the value after the jump,
// for it also serves the sites beyond.
#include "data_fitting/construction.h"
#include "qor/zq_entries.h"

namespace {

template <class T> class Linear {
 public:
  // The slopes of a large task are multiplied by the widths' reciprocals, which rounds them differently.
  Linear(const SplineTask<T>& task, bool large) : task_(task), uniform_(task.x_hint & ZQ_X_UNIFORM), large_(large) {
    const T* const x = task.x;
    if (uniform_ && x[0] != x[1]) inverse_step_ = T(task.nx - 1) / (x[1] - x[0]);
  }

  void build(Tile tile) const {
    for (i64 j = tile.first_function; j < tile.end_function; ++j) {
      const Values<T> y(task_, j);
      T* const c = task_.coeff[j];
      for (i64 i = tile.begin; i < tile.end; i += Lanes<T>::count) {
        const i64 n = tile.end - i;
        const V left = load_values(y, i, n), rise = load_values(y, i + 1, n) - left;
        store_lines(c + ZQ_ORDER_LINEAR * i, n, left, slope(rise, i, n));
      }
      if (tile.end == task_.nx - 1 && ends_in_jump_) c[ZQ_ORDER_LINEAR * (tile.end - 1)] = y[tile.end];
    }
  }

 private:
  using V = Register<T>;

  V slope(V rise, i64 i, i64 n) const {
    if (uniform_) return rise * inverse_step_;
    const V width = load_widths(task_.x, i, n);
    const Mask<T> jumps = width == T(0);
    const V divisor = jumps ? all(T(1)) : width;
    return only(~jumps, large_ ? T(1) / divisor * rise : rise / divisor);
  }

  const SplineTask<T>& task_;
  bool uniform_, large_;
  bool ends_in_jump_ = !uniform_ && task_.x[task_.nx - 1] == task_.x[task_.nx - 2];
  T inverse_step_ = 0;
};

template <class T> i32 construct(const SplineTask<T>& task, i64 method, const ThreaderServices* services) {
  if (method != ZQ_METHOD_DEFAULT) return ZQ_ERR_METHOD;
  if (task.nx < 2) return ZQ_ERR_NX;
  if (!is_layout(task.y_hint)) return ZQ_ERR_YHINT;
  if (const i32 refusal = check_arrays(task, ZQ_ORDER_LINEAR)) return refusal;
  if (task.bc_type == ZQ_BC_PERIODIC && !are_closed(task)) return ZQ_ERR_PERIODIC;

  constexpr i64 tile_length = 1024, least_large_values = 128, least_threaded_tiles = 5;
  const i64 functions = function_count(task);
  const bool large = functions * task.nx >= least_large_values;
  const Linear<T> spline(task, large);
  const Tiling tiles(functions, 0, task.nx - 1, tile_length);
  if (large && tiles.count() >= least_threaded_tiles) {
    Threads(services, tiles.count()).for_each(tiles.count(), [&](i64 item, i64) { spline.build(tiles[item]); });
  } else {
    spline.build({0, functions, 0, task.nx - 1});
  }
  return ZQ_OK;
}

}  // namespace

#define ZQ_DEFINE(P, T)                                                                                             \
  i32 qor_zq_kernel_##P##ZQLinearSpline1D(SplineTask<T>* task, i64, i64 method, const ThreaderServices* services) { \
    refresh_buckets(*task);                                                                                         \
    return construct(*task, method, services);                                                                      \
  }
ZQ_PRECISIONS(ZQ_DEFINE)
