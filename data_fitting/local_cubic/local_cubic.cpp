// Local cubic splines. Every breakpoint's derivative comes from the data around it, so any stretch of intervals can be
// built alone. They are built in windows of a few intervals, for several functions at a time.
#include <new>

#include "data_fitting/construction.h"
#include "qor/zq_entries.h"

namespace {

// What a derivative may depend on: the widths of the two intervals beside its breakpoint, and the slopes of the two on
// either side. V is a number, or a register of them.
template <class V> struct Around {
  V h_left, h_right;
  V m_far_left, m_left, m_right, m_far_right;
};

template <class V> V magnitude(V x) { return x < V{} ? -x : x; }

// The kinds. `end` intervals on either side belong to no thread's own stretch, and an `inner` stretch is one that a
// thread builds in full steps. Where a periodic function closes, the derivative is that of the kind `Seam`.

struct Bessel {
  static constexpr i64 min_nx = 4, end = 1;
  using Seam = Bessel;

  // The slope of the parabola through three points.
  template <class T, class V> static V derivative(const Around<V>& a, bool /*inner*/) {
    return (a.h_right * a.m_left + a.h_left * a.m_right) / (a.h_left + a.h_right);
  }
};

struct Hyman {
  static constexpr i64 min_nx = 4, end = 1;
  using Seam = Bessel;

  // Bessel's, but flat at an extremum and at most three times as steep as either neighbour.
  template <class T, class V> static V derivative(const Around<V>& a, bool inner) {
    const V estimate = a.m_left * a.m_right <= V{} ? V{} : Bessel::derivative<T>(a, inner);
    const V left = magnitude(a.m_left), right = magnitude(a.m_right);
    const V limit = T(3) * (left < right ? left : right);
    return magnitude(estimate) > limit ? estimate < V{} ? -limit : limit : estimate;
  }
};

struct Akima {
  static constexpr i64 min_nx = 5, end = 2;
  using Seam = Akima;

  // The slopes beside the breakpoint, each weighted by how much they change on the other side.
  template <class T, class V> static V derivative(const Around<V>& a, bool inner) {
    constexpr T threshold = T(Prec<T>::akima_threshold);
    const V left = magnitude(a.m_left - a.m_far_left), right = magnitude(a.m_far_right - a.m_right);
    const V sum = left + right;
    const V mean = (a.m_left + a.m_right) * T(0.5);
    const V weighted = (right * a.m_left + left * a.m_right) / sum;
    // A sum at the threshold, or none at all, counts as small in an inner stretch only. As a float the threshold lies
    // below its own value.
    if (inner) return sum > threshold ? weighted : mean;
    return (Prec<T>::is_double ? sum < threshold : sum <= threshold) ? mean : weighted;
  }
};

// The caller gives every derivative.
struct Hermite {
  static constexpr i64 min_nx = 3, end = 1;
};

// Successive intervals with two more on either side: element k is of interval or breakpoint first + k - 2.
template <class T> struct alignas(128) Window {
  static constexpr i64 size = 128;
  static constexpr i64 margin = 16;  // holds what registers read too much as well
  using Array = T[size + margin];
  i64 first, n;
  Array h, r;     // widths and their reciprocals
  Array y, m, d;  // one function's values, slopes and derivatives

  // What lies beyond the ends of the data enters no result, but is computed with.
  explicit Window(i64 nx) {
    for (Array* a : {&h, &r, &y, &m, &d}) std::fill_n(*a, std::min(nx, size) + margin, T(1));
  }
};

template <class Kind, class T> class LocalCubic {
 public:
  LocalCubic(const SplineTask<T>& task, Ends ends) : task_(task), grid_(task), ends_(ends) {}

  // Builds the intervals [first, last) of the functions [begin, end).
  [[gnu::flatten]] void build(Window<T>& w, i64 begin, i64 end, i64 first, i64 last, bool inner) const {
    for (; first < last; first += w.size) {
      w.first = first;
      w.n = std::min(w.size, last - first);
      load_widths(w);
      for (i64 j = begin; j < end; ++j) {
        load_slopes(w, j);
        find_derivatives(w, inner);
        find_end_derivatives(w, j);
        store(w, task_.coeff[j] + 4 * first);
      }
    }
  }

 private:
  using V = Register<T>;
  static constexpr bool is_given = std::is_same_v<Kind, Hermite>;
  static constexpr i64 lanes = Lanes<T>::count;
  static V load(const T* p) { return Lanes<T>::load(p); }

  T width(i64 i) const { return grid_.uniform ? grid_.h : grid_.x[i + 1] - grid_.x[i]; }
  T slope(const Values<T>& y, i64 i) const { return (y[i + 1] - y[i]) / width(i); }

  void load_widths(Window<T>& w) const {
    const i64 begin = std::max<i64>(w.first - 2, 0), end = std::min(w.first + w.n + 2, task_.nx - 1);
    for (i64 i = begin; i < end; ++i) w.h[i - w.first + 2] = width(i);
    for (i64 k = 0; k < w.n + 4; k += lanes) Lanes<T>::store(w.r + k, T(1) / load(w.h + k));
  }

  void load_slopes(Window<T>& w, i64 function) const {
    const Values<T> y(task_, function);
    const i64 begin = std::max<i64>(w.first - 2, 0), end = std::min(w.first + w.n + 2, task_.nx - 1);
    for (i64 i = begin; i <= end; ++i) w.y[i - w.first + 2] = y[i];
    for (i64 k = 0; k < w.n + 4; k += lanes) {
      Lanes<T>::store(w.m + k, (load(w.y + k + 1) - load(w.y + k)) / load(w.h + k));
    }
    // Beyond an end the slopes go back, so that there they change as much as beside it.
    if (begin == 0 && w.first < 2) w.m[1 - w.first] = w.m[3 - w.first];
    if (end == task_.nx - 1 && end - w.first < w.n + 2) w.m[end - w.first + 2] = w.m[end - w.first];
  }

  void find_derivatives(Window<T>& w, bool inner) const {
    if constexpr (is_given) {
      const i64 begin = std::max<i64>(w.first, 1), end = std::min(w.first + w.n, task_.nx - 2);
      for (i64 i = begin; i <= end; ++i) w.d[i - w.first + 2] = task_.ic[i - 1];
    } else {
      for (i64 k = 2; k <= w.n + 2; k += lanes) {
        const Around<V> around{load(w.h + k - 1), load(w.h + k), load(w.m + k - 2),
                               load(w.m + k - 1), load(w.m + k), load(w.m + k + 1)};
        Lanes<T>::store(w.d + k, Kind::template derivative<T>(around, inner));
      }
    }
  }

  void find_end_derivatives(Window<T>& w, i64 function) const {
    if (w.first == 0) w.d[2] = end_derivative(w, 2, 1, w.d[3], ends_.left, 0, function);
    const i64 last = task_.nx - 2 - w.first + 2;  // of the last interval
    if (last == w.n + 1) w.d[last + 1] = end_derivative(w, last, -1, w.d[last], ends_.right, 1, function);
  }

  // Of the end beside interval k of the window. It is seen from there, so at the right end widths are negative.
  T end_derivative(const Window<T>& w, i64 k, int inward, T next, End end, int side, i64 function) const {
    const T h = inward * w.h[k], m = w.m[k];
    switch (end) {
      case End::not_a_knot: {
        const T h1 = inward * w.h[k + inward], m1 = w.m[k + inward], both = h + h1;
        return (((2 * both + h) * h1 * m + h * h * m1) / both - both * next) / h1;
      }
      case End::first_derivative:
        return task_.bc[side];
      case End::second_derivative:
        return T(1.5) * m - T(0.25) * h * task_.bc[side] - T(0.5) * next;
      case End::periodic:
        return seam(function);
      case End::open:
        return T(0.5) * (3 * m - w.m[k + inward]);
      case End::free:
        return T(1.5) * m - T(0.5) * next;
    }
    __builtin_unreachable();
  }

  // The derivative where a periodic function closes.
  T seam(i64 function) const {
    if constexpr (is_given) {
      return task_.bc[0];
    } else {
      const Values<T> y(task_, function);
      const i64 n = task_.nx;
      return Kind::Seam::template derivative<T, T>(
          {width(n - 2), width(0), slope(y, n - 3), slope(y, n - 2), slope(y, 0), slope(y, 1)}, false);
    }
  }

  void store(const Window<T>& w, T* out) const {
    for (i64 i = 0; i < w.n; i += lanes) {
      const i64 k = i + 2;
      const V r = load(w.r + k), m = load(w.m + k), d = load(w.d + k), next = load(w.d + k + 1);
      const V c2 = (T(3) * m - next - T(2) * d) * r;
      const V c3 = (d + next - T(2) * m) * r * r;
      store_cubics(out + 4 * i, w.n - i, load(w.y + k), d, c2, c3);
    }
  }

  const SplineTask<T>& task_;
  Grid<T> grid_;
  Ends ends_;
};

// Small tasks are built by the calling thread, others in items of up to 4 functions by 2048 intervals.
template <class Kind, class T> i32 build(const SplineTask<T>& task, Ends ends, const ThreaderServices* services) {
  const LocalCubic<Kind, T> spline(task, ends);
  const i64 functions = function_count(task), first = Kind::end, last = task.nx - 1 - Kind::end;
  const i64 blocks = std::max<i64>((last - first + 2047) / 2048, 1), items = (functions + 3) / 4 * blocks;

  const Threads threads(services, items);
  const Scratch scratch(threads.count() * sizeof(Window<T>));
  if (!scratch) return ZQ_ERR_NO_MEMORY;
  Window<T>* const windows = scratch.as<Window<T>>();
  for (i64 i = 0; i < threads.count(); ++i) new (windows + i) Window<T>(task.nx);

  if (functions * task.nx < 512) {
    spline.build(windows[0], 0, functions, 0, task.nx - 1, false);
    return ZQ_OK;
  }
  threads.for_each(items, [&](i64 item, i64 thread) {
    const i64 group = item / blocks * 4, group_end = std::min(group + 4, functions);
    const i64 begin = first + item % blocks * 2048, end = std::min(begin + 2048, last);
    const i64 full_steps = begin + (end - begin) / 8 * 8;
    Window<T>& w = windows[thread];
    if (begin == first) spline.build(w, group, group_end, 0, first, false);
    spline.build(w, group, group_end, begin, full_steps, true);
    spline.build(w, group, group_end, full_steps, end == last ? task.nx - 1 : end, false);
  });
  return ZQ_OK;
}

template <class Kind, class T> i32 construct(const SplineTask<T>& task, const ThreaderServices* services) {
  constexpr bool given = std::is_same_v<Kind, Hermite>;
  if (task.nx < Kind::min_nx) return ZQ_ERR_NX;
  if (!is_layout(task.y_hint)) return ZQ_ERR_YHINT;
  Ends ends{End::open, End::open};
  const bool open = std::is_same_v<Kind, Akima> && task.bc_type == 0;
  if (!open && !ends_of(task.bc_type, ends)) return ZQ_ERR_BC_TYPE;
  const bool closed = ends.left == End::periodic;
  const bool needs_bc =
      ends.have_values() || (closed && (given || task.type == ZQ_TYPE_STANDARD || task.type == ZQ_TYPE_HERMITE));
  if (needs_bc && !task.bc) return ZQ_ERR_BC;
  if (const i32 missing = check_arrays(task)) return missing;
  if (given && !task.ic) return ZQ_ERR_IC;
  if (closed && !are_closed(task)) return ZQ_ERR_PERIODIC;
  return build<Kind>(task, ends, services);
}

}  // namespace

#define CONSTRUCTION(P, T, KIND)                                                                                    \
  i32 qor_zq_kernel_##P##ZQ##KIND##CubicSpline1D(SplineTask<T>* task, i64, i64, const ThreaderServices* services) { \
    return construct<KIND>(*task, services);                                                                        \
  }
ZQ_PRECISIONS(CONSTRUCTION, Akima)
ZQ_PRECISIONS(CONSTRUCTION, Bessel)
ZQ_PRECISIONS(CONSTRUCTION, Hyman)
ZQ_PRECISIONS(CONSTRUCTION, Hermite)
