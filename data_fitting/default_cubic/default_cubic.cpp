// The cubic spline whose second derivatives at the inner breakpoints the caller gives, for all functions alike.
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
    build_right(y, c + 4 * last_);
  }

 private:
  using V = Register<T>;
  static constexpr i64 lanes = Lanes<T>::count;
  static constexpr T third = T(1) / 3, sixth = T(1) / 6;

  void build_inner(const Values<T>& y, T* c) const {
    for (i64 i = 1; i < last_; i += lanes) {
      const i64 n = last_ - i;
      const V h = Lanes<T>::load(h_ + i), r = Lanes<T>::load(r_ + i);
      const V s = load_next(task_.ic + i - 1, n), next = load_next(task_.ic + i, n);
      const V left = load_values(y, i, n), m = (load_values(y, i + 1, n) - left) * r;
      store_cubics(c + 4 * i, n, left, fma(h, -s * third - next * sixth, m), s * T(0.5), (next - s) * sixth * r);
    }
  }

  void build_left(const Values<T>& y, T* c) const {
    const T h = h_[0], r = r_[0], m = (y[1] - y[0]) * r, next = task_.ic[0];
    const T v = ends_.have_values() || ends_.left == End::periodic ? task_.bc[0] : 0;
    auto bend = [&](T c3) { return std::fma(-3 * h, c3, next / 2); };
    auto reach = [&](T c2, T c3) { return std::fma(-h, std::fma(h, c3, c2), m); };
    T c1, c2, c3;
    switch (ends_.left) {
      case End::first_derivative:
        c3 = ((v - m) * (r / 2) + next / 4) * r;
        c2 = bend(c3);
        c1 = v;
        break;
      case End::second_derivative:
        c2 = v / 2;
        c3 = (next / 2 - c2) * third * r;
        c1 = reach(c2, c3);
        break;
      case End::periodic:
        c2 = v / 2;
        c3 = (next - v) * sixth * r;
        c1 = std::fma(-(h * sixth), 2 * v + next, m);
        break;
      case End::free:
        c2 = 0;
        c3 = next * sixth * r;
        c1 = std::fma(-c3, h * h, m);
        break;
      default:                      // not a knot: the third derivative goes on
        c3 = last_ > 1 ? c[7] : 0;  // without an inner interval there is none to go on
        c2 = bend(c3);
        c1 = reach(c2, c3);
    }
    store(c, y[0], c1, c2, c3);
  }

  void build_right(const Values<T>& y, T* c) const {
    const T h = h_[last_], r = r_[last_], m = (y[last_ + 1] - y[last_]) * r, s = task_.ic[last_ - 1], c2 = s / 2;
    const T v = ends_.right == End::periodic ? task_.bc[0] : ends_.have_values() ? task_.bc[1] : 0;
    T c3;
    switch (ends_.right) {
      case End::first_derivative:
        c3 = r / 2 * ((v - m) * r - c2);
        break;
      case End::free:
        c3 = -(s * sixth) * r;
        break;
      case End::not_a_knot:
        c3 = last_ > 1 ? c[-1] : 0;
        break;
      default:
        c3 = (v - s) * sixth * r;
    }
    const T c1 =
        ends_.right == End::periodic ? std::fma(-(h * sixth), 2 * s + v, m) : std::fma(-h, std::fma(h, c3, c2), m);
    store(c, y[last_], c1, c2, c3);
  }

  static void store(T* c, T c0, T c1, T c2, T c3) { c[0] = c0, c[1] = c1, c[2] = c2, c[3] = c3; }

  const SplineTask<T>& task_;
  Ends ends_;
  i64 last_;   // the last interval
  T *h_, *r_;  // widths and their reciprocals
};

template <class T> i32 construct(const SplineTask<T>& task) {
  Ends ends;
  if (task.nx < 3) return ZQ_ERR_NX;
  if (!is_layout(task.y_hint)) return ZQ_ERR_YHINT;
  if (!ends_of(task.bc_type, ends)) return ZQ_ERR_BC_TYPE;
  if ((ends.have_values() || ends.left == End::periodic) && !task.bc) return ZQ_ERR_BC;
  if (const i32 missing = check_arrays(task)) return missing;
  if (!task.ic) return ZQ_ERR_IC;

  const Scratch scratch(DefaultCubic<T>::scratch_size(task.nx) * sizeof(T));
  if (!scratch) return ZQ_ERR_NO_MEMORY;
  const DefaultCubic<T> spline(task, ends, scratch.as<T>());
  for (i64 j = 0; j < function_count(task); ++j) {
    if (ends.left == End::periodic && !is_closed(task, j)) return ZQ_ERR_PERIODIC;
    spline.build(j);
  }
  return ZQ_OK;
}

}  // namespace

#define CONSTRUCTION(P, T)                                                                                \
  i32 qor_zq_kernel_##P##ZQDefaultCubicSpline1D(SplineTask<T>* task, i64, i64, const ThreaderServices*) { \
    return construct(*task);                                                                              \
  }
ZQ_PRECISIONS(CONSTRUCTION)
