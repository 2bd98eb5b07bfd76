// Local cubic splines. Every breakpoint's derivative comes from the data around it, so any stretch of intervals can be
// built alone. They are built in windows of a few intervals, for several functions at a time.
//
// An interval has the width h and the slope m = (y[i + 1] - y[i]) / h, and d is the derivative at its left end.
#include <new>

#include "data_fitting/construction.h"
#include "data_fitting/local_cubic/slopes.h"
#include "qor/zq_entries.h"

namespace {

// Up to `size` successive intervals. Its rows are indexed from the first of them, and go on for `halo` more on either
// side.
template <class T> struct alignas(128) Window {
  static constexpr i64 size = 128, halo = Akima::reach;
  static constexpr i64 margin = 16;  // for the halos, and for what the last register reads beyond them

  struct Row {
    T elements[size + margin];

    T& operator[](i64 k) { return elements[halo + k]; }
    const T& operator[](i64 k) const { return elements[halo + k]; }
    Register<T> load(i64 k) const { return Lanes<T>::load(&(*this)[k]); }
    void store(i64 k, Register<T> v) { Lanes<T>::store(&(*this)[k], v); }
  };

  i64 first, n;              // the intervals to build
  i64 grid_begin, grid_end;  // the indices of the grid's first and last breakpoint, which may lie far outside
  i64 begin, end;            // those of the window and its halos, as far as the grid has them
  Row h, inverse_h;
  Row y, m, d;  // of one function

  // What lies beyond the ends of the grid enters no result, but is computed with.
  explicit Window(i64 nx) {
    for (Row* row : {&h, &inverse_h, &y, &m, &d}) std::fill_n(row->elements, std::min(nx, size) + margin, T(1));
  }

  void move_to(i64 first_interval, i64 intervals, i64 nx) {
    first = first_interval;
    n = std::min(intervals, size);
    grid_begin = -first;
    grid_end = nx - 1 - first;
    begin = std::max(-halo, grid_begin);
    end = std::min(n + halo, grid_end);
  }
};

template <class Kind, class T> class LocalCubic {
 public:
  LocalCubic(const SplineTask<T>& task, Ends ends) : task_(task), grid_(task), ends_(ends) {}

  void build(Window<T>& w, const Tile& tile, Stretch stretch) const {
    for (i64 first = tile.begin; first < tile.end; first += w.size) {
      w.move_to(first, tile.end - first, grid_.nx);
      find_widths(w);
      for (i64 j = tile.first_function; j < tile.end_function; ++j) {
        find_slopes(w, j);
        find_inner_derivatives(w, stretch);
        if (w.grid_begin == 0) w.d[0] = end_derivative(w, Side::left, j);
        if (w.grid_end == w.n) w.d[w.n] = end_derivative(w, Side::right, j);
        store(w, task_.coeff[j] + ZQ_ORDER_CUBIC * first);
      }
    }
  }

 private:
  using V = Register<T>;
  static constexpr i64 lanes = Lanes<T>::count;
  static constexpr bool is_hermite = std::is_same_v<Kind, Hermite>;

  void find_widths(Window<T>& w) const {
    for (i64 k = w.begin; k < w.end; k += lanes) {
      w.h.store(k, grid_.uniform ? all(grid_.h) : load_widths(grid_.x, w.first + k, w.end - k));
    }
    for (i64 k = 0; k < w.n; k += lanes) w.inverse_h.store(k, T(1) / w.h.load(k));
  }

  void find_slopes(Window<T>& w, i64 function) const {
    const Values<T> y(task_, function);
    for (i64 k = w.begin; k <= w.end; k += lanes) w.y.store(k, load_values(y, w.first + k, w.end + 1 - k));
    for (i64 k = -w.halo; k < w.n + w.halo; k += lanes) w.m.store(k, (w.y.load(k + 1) - w.y.load(k)) / w.h.load(k));
    // Beyond an end the slopes are mirrored, so that there they change as much as beside it.
    if (w.grid_begin > -w.halo) w.m[w.grid_begin - 1] = w.m[w.grid_begin + 1];
    if (w.grid_end < w.n + w.halo) w.m[w.grid_end] = w.m[w.grid_end - 2];
  }

  void find_inner_derivatives(Window<T>& w, Stretch stretch) const {
    if constexpr (is_hermite) {
      const i64 begin = std::max<i64>(0, w.grid_begin + 1), end = std::min(w.n + 1, w.grid_end);
      for (i64 k = begin; k < end; ++k) w.d[k] = task_.ic[w.first + k - 1];
    } else {
      for (i64 k = 0; k <= w.n; k += lanes) {
        const Neighbourhood<V> around{w.h.load(k - 1), w.h.load(k), w.m.load(k - 2),
                                      w.m.load(k - 1), w.m.load(k), w.m.load(k + 1)};
        w.d.store(k, Kind::template derivative<T>(around, stretch));
      }
    }
  }

  // The formulas are those of the left end, where intervals 0 and 1 meet at breakpoint 1. The right end is its mirror
  // image, with negative widths.
  T end_derivative(const Window<T>& w, Side side, i64 function) const {
    const int inward = side == Side::left ? 1 : -1;
    const i64 outermost = side == Side::left ? 0 : w.n - 1;
    const T h0 = inward * w.h[outermost], m0 = w.m[outermost], m1 = w.m[outermost + inward];
    const T d1 = w.d[side == Side::left ? 1 : w.n - 1];
    switch (ends_.at(side)) {
      case End::not_a_knot: {
        // h1 d0 + (h0 + h1) d1 = ((3 h0 + 2 h1) h1 m0 + h0^2 m1) / (h0 + h1)
        const T h1 = inward * w.h[outermost + inward], both = h0 + h1;
        return (((2 * both + h0) * h1 * m0 + h0 * h0 * m1) / both - both * d1) / h1;
      }
      case End::first_derivative:
        return boundary_value(task_, side);
      case End::second_derivative:
        // 2 d0 + d1 = 3 m0 - h0 y'' / 2
        return T(1.5) * m0 - T(0.25) * h0 * boundary_value(task_, side) - T(0.5) * d1;
      case End::free:
        return T(1.5) * m0 - T(0.5) * d1;
      case End::periodic:
        return seam_derivative(function);
      case End::none:
        // Akima's own end: the mean of m0 and of the slope 2 m0 - m1 before it
        return T(0.5) * (3 * m0 - m1);
    }
    __builtin_unreachable();
  }

  // Where a periodic function closes, the last intervals come before the first.
  T seam_derivative(i64 function) const {
    if constexpr (is_hermite) {
      return task_.bc[0];
    } else {
      const Values<T> y(task_, function);
      const auto slope = [&](i64 i) { return (y[i + 1] - y[i]) / grid_.width(i); };
      const i64 last = grid_.nx - 2;
      return Kind::Seam::template derivative<T, T>(
          {grid_.width(last), grid_.width(0), slope(last - 1), slope(last), slope(0), slope(1)}, Stretch::rest);
    }
  }

  // The cubic Hermite interpolant: c2 = (3 m - d[k + 1] - 2 d[k]) / h, and c3 = (d[k] + d[k + 1] - 2 m) / h^2.
  void store(const Window<T>& w, T* out) const {
    for (i64 k = 0; k < w.n; k += lanes) {
      const V inverse_h = w.inverse_h.load(k), m = w.m.load(k), d = w.d.load(k), next = w.d.load(k + 1);
      const V c2 = (T(3) * m - next - T(2) * d) * inverse_h;
      const V c3 = (d + next - T(2) * m) * inverse_h * inverse_h;
      store_cubics(out + ZQ_ORDER_CUBIC * k, w.n - k, w.y.load(k), d, c2, c3);
    }
  }

  const SplineTask<T>& task_;
  Grid<T> grid_;
  Ends ends_;
};

// The tiles cover the intervals that no end reaches. The first and the last tile also build those at their end.
template <class Kind, class T> i32 build(const SplineTask<T>& task, Ends ends, const ThreaderServices* services) {
  constexpr i64 least_threaded_values = 512, tile_length = 2048, bulk_group = 8;
  const LocalCubic<Kind, T> spline(task, ends);
  const i64 functions = function_count(task), intervals = task.nx - 1;
  const i64 inner_begin = Kind::reach, inner_end = intervals - Kind::reach;
  const Tiling tiles(functions, inner_begin, inner_end, tile_length);

  const Threads threads(services, tiles.count());
  const Scratch scratch(threads.count() * sizeof(Window<T>));
  if (!scratch) return ZQ_ERR_NO_MEMORY;
  Window<T>* const windows = scratch.as<Window<T>>();
  for (i64 i = 0; i < threads.count(); ++i) new (windows + i) Window<T>(task.nx);

  if (functions * task.nx < least_threaded_values) {
    spline.build(windows[0], {0, functions, 0, intervals}, Stretch::rest);
    return ZQ_OK;
  }
  threads.for_each(tiles.count(), [&](i64 item, i64 thread) {
    const Tile tile = tiles[item];
    const auto build = [&](i64 begin, i64 end, Stretch stretch) {
      spline.build(windows[thread], {tile.first_function, tile.end_function, begin, end}, stretch);
    };
    const i64 bulk_end = tile.end - (tile.end - tile.begin) % bulk_group;
    if (tile.begin == inner_begin) build(0, inner_begin, Stretch::rest);
    build(tile.begin, bulk_end, Stretch::bulk);
    build(bulk_end, tile.end == inner_end ? intervals : tile.end, Stretch::rest);
  });
  return ZQ_OK;
}

template <class Kind, class T> i32 construct(const SplineTask<T>& task, const ThreaderServices* services) {
  constexpr CubicNeeds needs = {.min_nx = Kind::min_nx,
                                .inner_derivatives = std::is_same_v<Kind, Hermite>,
                                .condition_is_optional = std::is_same_v<Kind, Akima>};
  if (const i32 refusal = check_cubic(task, needs)) return refusal;
  const Ends ends = ends_of(task.bc_type);
  if (ends.are_periodic() && !are_closed(task)) return ZQ_ERR_PERIODIC;
  return build<Kind>(task, ends, services);
}

}  // namespace

#define ZQ_DEFINE(P, T, KIND)                                                                                       \
  i32 qor_zq_kernel_##P##ZQ##KIND##CubicSpline1D(SplineTask<T>* task, i64, i64, const ThreaderServices* services) { \
    refresh_buckets(*task);                                                                                         \
    return construct<KIND>(*task, services);                                                                        \
  }
ZQ_PRECISIONS(ZQ_DEFINE, Akima)
ZQ_PRECISIONS(ZQ_DEFINE, Bessel)
ZQ_PRECISIONS(ZQ_DEFINE, Hyman)
ZQ_PRECISIONS(ZQ_DEFINE, Hermite)
