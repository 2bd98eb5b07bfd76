// Subbotin's quadratic spline: piece i has breakpoint i inside and joins its neighbours at knots between the
// breakpoints. A tridiagonal system gives the derivatives d at the breakpoints.
//
// Interval i has the width h[i], and the function rises over it by dy[i]. Breakpoint i lies a[i] after knot t[i], and
// e[i] before knot t[i + 1].
#pragma once
#include <array>

#include "data_fitting/construction.h"
#include "qor/zq_kernels.h"
#include "support/by_precision.h"

inline namespace fitting {

template <class T> class Subbotin {
 public:
  // `scratch` has room for scratch_size(nx) numbers.
  Subbotin(const SplineTask<T>& task, Ends ends, T* scratch)
      : task_(task), knots_(Grid<T>(task), task.ic, task.ic_type), grid_(knots_.grid), n_(task.nx), ends_(ends) {
    for (T** array : std::array<T**, array_count>{&t_, &e_, &dy_, &sub_, &diagonal_, &super_, &d_}) {
      *array = scratch;
      scratch += n_ + 1;
    }
    for (i64 i = 0; i <= n_; ++i) t_[i] = knots_.at(i);
  }
  static i64 scratch_size(i64 nx) { return array_count * (nx + 1); }

  // Does every knot that the caller gives lie where it should?
  bool knots_fit() const {
    const T* const ic = task_.ic;
    if (!ic) return true;
    if (knots_.uniform) {
      if (grid_.at(0) >= ic[0] || ic[1] >= grid_.at(n_ - 1)) return false;
    } else if (!is_end(ic[0], grid_.at(0)) || !is_end(ic[n_], grid_.at(n_ - 1))) {
      return false;
    }
    for (i64 i = 1; i < n_; ++i) {
      if (grid_.at(i - 1) >= t_[i] || t_[i] >= grid_.at(i)) return false;
    }
    return true;
  }

  i32 build(i64 function) const {
    const Values<T> y(task_, function);
    for (i64 i = 0; i < n_ - 1; ++i) {
      dy_[i] = y[i + 1] - y[i];
      e_[i] = t_[i + 1] - grid_.at(i);
    }
    if (!find_derivatives()) return ZQ_ERR_SOLVER;
    store(y, task_.coeff[function]);
    return ZQ_OK;
  }

 private:
  static constexpr int array_count = 7;

  // The distance between the breakpoints before and after breakpoint i.
  T two_widths(i64 i) const { return grid_.uniform ? grid_.h + grid_.h : grid_.x[i + 1] - grid_.x[i - 1]; }

  bool is_end(T knot, T end) const {
    const T difference = knot - end;
    return grid_.uniform ? !(std::abs(difference) > uniform_tolerance<T>) : difference == 0;
  }

  bool find_derivatives() const {
    const bool left_given = ends_.left == End::first_derivative, right_given = ends_.right == End::first_derivative;
    const i64 first = left_given ? 1 : 0, last = right_given ? n_ - 2 : n_ - 1;  // the unknown ones
    build_rows(left_given, right_given);
    if (left_given) d_[0] = task_.bc[0];
    if (right_given) d_[n_ - 1] = task_.bc[1];
    if (first > last) return true;
    // A given derivative moves to the right-hand side of the row beside it.
    if (left_given) d_[1] -= task_.bc[0] * sub_[1];
    if (right_given) d_[n_ - 2] = std::fma(-task_.bc[1], super_[n_ - 2], d_[n_ - 2]);

    const i32 rows = i32(last - first + 1), columns = 1;
    i32 info = 0;
    by_precision<T>(sdtsvb_4zql, ddtsvb_4zql)(&rows, &columns, sub_ + first + 1, diagonal_ + first, super_ + first,
                                              d_ + first, &rows, &info);
    return info == 0;
  }

  // Row i says sub[i] d[i - 1] + diagonal[i] d[i] + super[i] d[i + 1] = the right-hand side, which stands where d[i]
  // will. It equates the c2 of piece i that follows from the knot before it with the one from the knot after it.
  void build_rows(bool left_given, bool right_given) const {
    // On a uniform grid the inner rows round in three ways, and on others all as the second one:
    //   row                               breakpoint i + 1          half the right-hand side
    //   before a given derivative         x[0] + round((i + 1) h)   round(alpha dy[i - 1]) + beta dy[i]
    //   after one, or in a short system   x[0] + (i + 1) h          round(alpha dy[i - 1]) + beta dy[i]
    //   any other                         x[0] + round((i + 1) h)   alpha dy[i - 1] + round(beta dy[i])
    constexpr i64 max_short_rows = 64;
    const bool is_long = grid_.uniform && n_ - 2 - left_given - right_given > max_short_rows;
    T a = grid_.at(1) - t_[1];
    if (!left_given) build_first_row(a);
    for (i64 i = 1; i < n_ - 1; ++i) {
      const bool after_given = left_given && i == 1, before_given = right_given && i == n_ - 2;
      const bool in_long = is_long && !after_given && !before_given;
      const T next_breakpoint = in_long || before_given ? grid_.twice_rounded_at(i + 1) : grid_.at(i + 1);
      const T next_a = next_breakpoint - t_[i + 1];
      build_inner_row(i, a, next_a, in_long);
      a = next_a;
    }
    if (!right_given) build_last_row();
  }

  // (2 - q) d[0] + q d[1] = 2 dy[0] / h[0] - e[0] y'', with q = a[1] / h[0]
  void build_first_row(T a) const {
    const T h = grid_.width(0), q = a / h;
    diagonal_[0] = 2 - q;
    super_[0] = q;
    d_[0] = std::fma(-e_[0], second_derivative(Side::left), 2 * dy_[0] / h);
  }

  // e[i - 1] alpha d[i - 1] + (2 + e[i - 1] alpha + a[i + 1] beta) d[i] + a[i + 1] beta d[i + 1]
  //   = 2 (alpha dy[i - 1] + beta dy[i]),
  // with alpha = h[i] / (s a[i]), beta = h[i - 1] / (s e[i]) and s = h[i - 1] + h[i].
  void build_inner_row(i64 i, T a, T next_a, bool in_long) const {
    const T alpha = grid_.width(i) / (two_widths(i) * a), beta = grid_.width(i - 1) / (e_[i] * two_widths(i));
    sub_[i] = e_[i - 1] * alpha;
    super_[i] = beta * next_a;
    diagonal_[i] = 2 + super_[i] + sub_[i];
    d_[i] = 2 * (in_long ? std::fma(dy_[i - 1], alpha, beta * dy_[i]) : std::fma(dy_[i], beta, dy_[i - 1] * alpha));
  }

  // (1 - q) d[i - 1] + (1 + q) d[i] = 2 dy[i - 1] / h[i - 1] + a[i] y'', with q = a[i] / h[i - 1]
  void build_last_row() const {
    const i64 i = n_ - 1;
    const T h = grid_.width(i - 1), a = grid_.twice_rounded_at(i) - t_[i], q = a / h;
    sub_[i] = 1 - q;
    diagonal_[i] = q + 1;
    d_[i] = std::fma(a, second_derivative(Side::right), 2 * dy_[i - 1] / h);
  }

  T second_derivative(Side side) const { return ends_.at(side) == End::free ? T(0) : boundary_value(task_, side); }

  // A piece's c2 follows from the knot after it, but that of the last two pieces from the piece before them.
  void store(const Values<T>& y, T* c) const {
    T c2 = 0;
    for (i64 i = 0; i < n_; ++i, c += ZQ_ORDER_QUADRATIC) {
      if (i < n_ - 2 || i == 0) {
        // c2 = (2 dy - (d[i] + d[i + 1]) h) / (2 h e) + (d[i + 1] - d[i]) / (2 h)
        const T h = grid_.width(i), two_h = h + h;
        c2 = (2 * dy_[i] - (d_[i] + d_[i + 1]) * h) / (two_h * e_[i]) + (d_[i + 1] - d_[i]) / two_h;
      } else {
        // c2 grows by ((d[i - 1] + d[i]) h / 2 - dy) / ((h - a) a), with h and dy of the interval before
        const T h = grid_.width(i - 1), a = grid_.twice_rounded_at(i) - t_[i];
        c2 += std::fma((d_[i] + d_[i - 1]) * T(0.5), h, -dy_[i - 1]) / ((h - a) * a);
      }
      c[0] = y[i];
      c[1] = d_[i];
      c[2] = c2;
    }
  }

  const SplineTask<T>& task_;
  Knots<T> knots_;
  const Grid<T>& grid_;
  i64 n_;
  Ends ends_;
  T *t_, *e_, *dy_;
  T *sub_, *diagonal_, *super_, *d_;
};

}  // namespace fitting
