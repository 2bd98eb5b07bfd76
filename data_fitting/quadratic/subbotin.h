// Subbotin's quadratic spline: piece i has breakpoint i inside and joins its neighbours at knots between the
// breakpoints. A tridiagonal system gives the derivatives at the breakpoints.
#pragma once
#include "data_fitting/construction.h"
#include "qor/zq_kernels.h"

inline void solve_tridiagonal(i32 n, float* dl, float* d, float* du, float* b, i32* info) {
  const i32 one = 1;
  sdtsvb_4zql(&n, &one, dl, d, du, b, &n, info);
}
inline void solve_tridiagonal(i32 n, double* dl, double* d, double* du, double* b, i32* info) {
  const i32 one = 1;
  ddtsvb_4zql(&n, &one, dl, d, du, b, &n, info);
}

template <class T> class Subbotin {
 public:
  // `scratch` has room for scratch_size(nx) numbers.
  Subbotin(const SplineTask<T>& task, Ends ends, T* scratch)
      : task_(task), knots_(Grid<T>(task), task.ic, task.ic_type), grid_(knots_.grid), n_(task.nx), ends_(ends) {
    for (T** array : {&t_, &offset_, &rise_, &sub_, &diagonal_, &super_, &slope_}) {
      *array = scratch;
      scratch += n_ + 1;
    }
    for (i64 i = 0; i <= n_; ++i) t_[i] = knots_.at(i);
  }
  static i64 scratch_size(i64 nx) { return 7 * (nx + 1); }

  // Does every knot that the caller gives lie where it should?
  bool knots_fit() const {
    const T* const ic = task_.ic;
    if (!ic) return true;
    if (knots_.even) {
      if (grid_.at(0) >= ic[0] || ic[1] >= grid_.at(n_ - 1)) return false;
    } else if (!is_end(ic[0], grid_.at(0)) || !is_end(ic[n_], grid_.at(n_ - 1))) {
      return false;
    }
    for (i64 i = 1; i < n_; ++i) {
      if (grid_.at(i - 1) >= t_[i] || t_[i] >= grid_.at(i)) return false;
    }
    return true;
  }

  [[gnu::flatten]] i32 build(i64 function) const {
    const Values<T> y(task_, function);
    for (i64 i = 0; i < n_ - 1; ++i) {
      rise_[i] = y[i + 1] - y[i];
      offset_[i] = t_[i + 1] - grid_.at(i);
    }
    if (!find_slopes()) return ZQ_ERR_SOLVER;
    store(y, task_.coeff[function]);
    return ZQ_OK;
  }

 private:
  // Evenly spaced breakpoints are computed, and not always with the same rounding: here the product is rounded too.
  T rounded_at(i64 i) const { return grid_.uniform ? grid_.x[0] + T(i) * grid_.h : grid_.x[i]; }
  T width(i64 i) const { return grid_.uniform ? grid_.h : grid_.x[i + 1] - grid_.x[i]; }
  T span(i64 i) const { return grid_.uniform ? grid_.h + grid_.h : grid_.x[i + 1] - grid_.x[i - 1]; }

  bool is_end(T knot, T end) const {
    const T difference = knot - end;
    return grid_.uniform ? !(std::abs(difference) > Prec<T>::lookup_tolerance) : difference == 0;
  }

  bool find_slopes() const {
    const bool left_given = ends_.left == End::first_derivative, right_given = ends_.right == End::first_derivative;
    const i64 first = left_given, last = right_given ? n_ - 2 : n_ - 1;  // the unknown ones
    build_rows(left_given, right_given);
    if (left_given) slope_[0] = task_.bc[0];
    if (right_given) slope_[n_ - 1] = task_.bc[1];
    if (first > last) return true;
    if (left_given) slope_[1] -= task_.bc[0] * sub_[1];
    if (right_given) slope_[n_ - 2] = std::fma(-task_.bc[1], super_[n_ - 2], slope_[n_ - 2]);

    i32 info = 0;
    solve_tridiagonal(i32(last - first + 1), sub_ + first + 1, diagonal_ + first, super_ + first, slope_ + first,
                      &info);
    return info == 0;
  }

  // Row i says sub[i] * slope[i - 1] + diagonal[i] * slope[i] + super[i] * slope[i + 1] = the right-hand side, which
  // stands where the slopes will.
  void build_rows(bool left_given, bool right_given) const {
    // Long systems on an even grid round two products differently, except next to a given slope.
    const bool is_long = grid_.uniform && n_ - 2 - left_given - right_given > 64;
    T behind = grid_.at(1) - t_[1];  // from a breakpoint back to its knot
    if (!left_given) {
      const T share = behind / width(0);
      diagonal_[0] = 2 - share;
      super_[0] = share;
      slope_[0] = std::fma(-offset_[0], bend(ends_.left, 0), 2 * rise_[0] / width(0));
    }
    for (i64 i = 1; i < n_ - 1; ++i) {
      const bool beside_given = (left_given && i == 1) || (right_given && i == n_ - 2);
      const bool in_long = is_long && !beside_given;
      const T next = (in_long || (right_given && i == n_ - 2) ? rounded_at(i + 1) : grid_.at(i + 1)) - t_[i + 1];
      const T left = width(i) / (span(i) * behind), right = width(i - 1) / (offset_[i] * span(i));
      sub_[i] = offset_[i - 1] * left;
      super_[i] = right * next;
      diagonal_[i] = 2 + super_[i] + sub_[i];
      slope_[i] = 2 * (in_long ? std::fma(rise_[i - 1], left, right * rise_[i])
                               : std::fma(rise_[i], right, rise_[i - 1] * left));
      behind = next;
    }
    if (!right_given) {
      const i64 i = n_ - 1;
      behind = rounded_at(i) - t_[i];
      const T share = behind / width(i - 1);
      sub_[i] = 1 - share;
      diagonal_[i] = share + 1;
      slope_[i] = std::fma(behind, bend(ends_.right, 1), 2 * rise_[i - 1] / width(i - 1));
    }
  }
  // The second derivative at an end.
  T bend(End end, int side) const { return end == End::free ? T(0) : task_.bc[side]; }

  // The last two pieces follow from the ones before them.
  void store(const Values<T>& y, T* c) const {
    T c2 = 0;
    for (i64 i = 0; i < n_; ++i) {
      if (i < n_ - 2 || i == 0) {
        const T h = width(i), twice = h + h;
        c2 = (2 * rise_[i] - (slope_[i] + slope_[i + 1]) * h) / (twice * offset_[i]) +
             (slope_[i + 1] - slope_[i]) / twice;
      } else {
        const T h = width(i - 1), behind = rounded_at(i) - t_[i];
        c2 += std::fma((slope_[i] + slope_[i - 1]) * T(0.5), h, -rise_[i - 1]) / ((h - behind) * behind);
      }
      c[3 * i] = y[i];
      c[3 * i + 1] = slope_[i];
      c[3 * i + 2] = c2;
    }
  }

  const SplineTask<T>& task_;
  Knots<T> knots_;
  const Grid<T>& grid_;
  i64 n_;
  Ends ends_;
  T *t_, *offset_, *rise_;  // knots; from each breakpoint to the next knot; from each value to the next
  T *sub_, *diagonal_, *super_, *slope_;
};
