// The cubic spline whose second derivatives at the inner breakpoints the caller gives, for all functions alike.
//
// An interval has the width h = 1 / r, the slope m = (y[i + 1] - y[i]) / h, and the second derivatives s0 and s1 at its
// ends. Its cubic has c2 = s0 / 2, c3 = (s1 - s0) / (6 h) and c1 = m - h (c2 + h c3) = m - h (s0 / 3 + s1 / 6).
#include "data_fitting/construction.h"
#include "qor/zq_entries.h"

namespace {

template <class T> class DefaultCubic {
 public:
  // `scratch` has room for scratch_size(nx) numbers.
  DefaultCubic(const SplineTask<T>& task, Ends ends, T* scratch)
      : task_(task), ends_(ends), last_(task.nx - 2), h_(scratch), r_(scratch + task.nx + lanes) {
    const Grid<T> grid(task);
    for (i64 i = 0; i <= last_; i += lanes) {
      const V h = grid.uniform ? all(grid.h) : load_widths(task.x, i, last_ + 1 - i);
      Lanes<T>::store(h_ + i, h);
      Lanes<T>::store(r_ + i, T(1) / h);
    }
  }
  static i64 scratch_size(i64 nx) { return 2 * (nx + lanes); }

  void build(i64 function) const {
    const Values<T> y(task_, function);
    T* const c = task_.coeff[function];
    build_inner(y, c);
    build_left(y, c);
    build_right(y, c + order * last_);
  }

 private:
  using V = Register<T>;
  static constexpr i64 lanes = Lanes<T>::count, order = ZQ_ORDER_CUBIC;
  static constexpr T third = T(1) / 3, sixth = T(1) / 6;

  void build_inner(const Values<T>& y, T* c) const {
    for (i64 i = 1; i < last_; i += lanes) {
      const i64 n = last_ - i;
      const V h = load_next(h_ + i, n, T(1)), r = load_next(r_ + i, n, T(1));
      const V s0 = load_next(task_.ic + i - 1, n), s1 = load_next(task_.ic + i, n);
      const V y0 = load_values(y, i, n), m = (load_values(y, i + 1, n) - y0) * r;
      store_cubics(c + order * i, n, y0, fma(h, -s0 * third - s1 * sixth, m), s0 * T(0.5), (s1 - s0) * sixth * r);
    }
  }

  // The c1 with which a cubic meets the next value.
  static T c1_from(T h, T m, T c2, T c3) { return std::fma(-h, std::fma(h, c3, c2), m); }
  // The same at a periodic end: m - h (2 s0 + s1) / 6.
  static T periodic_c1(T h, T m, T s0, T s1) { return std::fma(-(h * sixth), 2 * s0 + s1, m); }

  // The first interval, where the boundary condition stands for s0.
  void build_left(const Values<T>& y, T* c) const {
    const T h = h_[0], r = r_[0], m = (y[1] - y[0]) * r, s1 = task_.ic[0];
    // 2 c2 + 6 h c3 = s1
    const auto c2_from = [&](T c3) { return std::fma(-3 * h, c3, s1 / 2); };
    T c1, c2, c3;
    switch (ends_.left) {
      case End::first_derivative:
        // c3 = ((c1 - m) / (2 h) + s1 / 4) / h
        c1 = task_.bc[0];
        c3 = ((c1 - m) * (r / 2) + s1 / 4) * r;
        c2 = c2_from(c3);
        break;
      case End::second_derivative:
        c2 = task_.bc[0] / 2;
        c3 = (s1 / 2 - c2) * third * r;
        c1 = c1_from(h, m, c2, c3);
        break;
      case End::periodic:
        c2 = task_.bc[0] / 2;
        c3 = (s1 - task_.bc[0]) * sixth * r;
        c1 = periodic_c1(h, m, task_.bc[0], s1);
        break;
      case End::free:
        c2 = 0;
        c3 = s1 * sixth * r;
        c1 = std::fma(-c3, h * h, m);
        break;
      default:  // not a knot: c3 is that of the next interval, if that is an inner one
        c3 = last_ > 1 ? c[order + 3] : 0;
        c2 = c2_from(c3);
        c1 = c1_from(h, m, c2, c3);
    }
    store(c, y[0], c1, c2, c3);
  }

  // The last interval, where it stands for s1.
  void build_right(const Values<T>& y, T* c) const {
    const T h = h_[last_], r = r_[last_], m = (y[last_ + 1] - y[last_]) * r, s0 = task_.ic[last_ - 1], c2 = s0 / 2;
    T c3;
    switch (ends_.right) {
      case End::first_derivative:
        // c1 + 2 h c2 + 3 h^2 c3 = bc[1], so c3 = ((bc[1] - m) / h - c2) / (2 h)
        c3 = r / 2 * ((task_.bc[1] - m) * r - c2);
        break;
      case End::second_derivative:
        c3 = (task_.bc[1] - s0) * sixth * r;
        break;
      case End::periodic:
        c3 = (task_.bc[0] - s0) * sixth * r;
        break;
      case End::free:
        c3 = -(s0 * sixth) * r;
        break;
      default:  // not a knot
        c3 = last_ > 1 ? c[3 - order] : 0;
    }
    const T c1 = ends_.are_periodic() ? periodic_c1(h, m, s0, task_.bc[0]) : c1_from(h, m, c2, c3);
    store(c, y[last_], c1, c2, c3);
  }

  static void store(T* c, T c0, T c1, T c2, T c3) {
    c[0] = c0;
    c[1] = c1;
    c[2] = c2;
    c[3] = c3;
  }

  const SplineTask<T>& task_;
  Ends ends_;
  i64 last_;   // the last interval
  T *h_, *r_;  // widths and their reciprocals
};

template <class T> i32 construct(const SplineTask<T>& task) {
  if (const i32 refusal = check_cubic(task, {.min_nx = 3, .inner_derivatives = true})) return refusal;
  const Ends ends = ends_of(task.bc_type);

  const Scratch scratch(DefaultCubic<T>::scratch_size(task.nx) * sizeof(T));
  if (!scratch) return ZQ_ERR_NO_MEMORY;
  const DefaultCubic<T> spline(task, ends, scratch.as<T>());
  for (i64 j = 0; j < function_count(task); ++j) {
    if (ends.are_periodic() && !is_closed(task, j)) return ZQ_ERR_PERIODIC;
    spline.build(j);
  }
  return ZQ_OK;
}

}  // namespace

#define ZQ_DEFINE(P, T)                                                                                   \
  i32 qor_zq_kernel_##P##ZQDefaultCubicSpline1D(SplineTask<T>* task, i64, i64, const ThreaderServices*) { \
    refresh_buckets(*task);                                                                               \
    return construct(*task);                                                                              \
  }
ZQ_PRECISIONS(ZQ_DEFINE)
