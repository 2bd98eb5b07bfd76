// The tridiagonal system that the derivatives of a natural cubic spline at its breakpoints solve: the second derivative
// is continuous, and each end is as the task says. The matrix is the same for all functions.
#pragma once
#include "data_fitting/construction.h"
#include "data_fitting/natural/closed_forms.h"

// An even grid's rows are divided by its step, which leaves weights of 1 for its intervals.
template <class T, bool even> class System {
 public:
  // An uneven grid keeps the reciprocals of its intervals' widths in `reciprocals`.
  System(const SplineTask<T>& task, Ends ends, T* __restrict reciprocals)
      : n_(task.nx), x_(task.x), bc_type_(task.bc_type), bc_(task.bc), ends_(ends), reciprocals_(reciprocals) {
    if constexpr (even) {
      step_ = even_step(x_, n_);
    } else {
      for (i64 i = 0; i < n_ - 1; ++i) reciprocals[i] = 1 / width(i);
    }
  }

  void fill_matrix(T* __restrict dl, T* __restrict d, T* __restrict du) const {
    for (i64 k = 1; k < n_ - 1; ++k) {
      dl[k - 1] = weight(k);
      d[k] = 2 * both_weights(k);
      du[k] = weight(k - 1);
    }
    if (is_periodic()) {
      // The cyclic matrix less its corners, which fill_corners() gives. The last row stands alone.
      const T last = weight(n_ - 2);
      d[0] = std::fma(T(2), last, weight(0));
      du[0] = last;
      d[n_ - 2] = std::fma(T(2), last, weight(n_ - 3));
      du[n_ - 2] = dl[n_ - 2] = 0;
      d[n_ - 1] = 1;
    } else {
      fill_end(ends_.left, weight(1), both_weights(1), d[0], du[0]);
      fill_end(ends_.right, weight(n_ - 3), both_weights(n_ - 2), d[n_ - 1], dl[n_ - 2]);
    }
  }

  void fill_corners(T* z) const {
    std::fill(z, z + n_, T(0));
    z[0] = weight(0);
    z[n_ - 2] = weight(n_ - 3);
  }

  // What each row adds up to for a function with values y.
  void fill_sums(const T* __restrict y, T* __restrict b) const {
    for (i64 k = 1; k < n_ - 1; ++k) b[k] = sum(y, k - 1, k);
    b[0] = is_periodic() ? sum(y, n_ - 2, 0) : left_sum(y);
    b[n_ - 1] = is_periodic() ? 0 : right_sum(y);
  }

  // The derivatives of a function with two or three breakpoints.
  void solve_directly(const T* y, T* d) const {
    const T m = slope(y, 0);
    if (n_ == 2) {
      solve_two_points(bc_type_, width(0), m, bc_, d);
    } else if constexpr (even) {
      solve_three_even_points(bc_type_, step_, m, slope(y, 1), bc_, d);
    } else {
      solve_three_points(bc_type_, width(0), width(1), both_weights(1), m, slope(y, 1), bc_, d);
    }
  }

  // Writes the coefficients of a function with values y and derivatives d.
  void store(const T* __restrict y, const T* __restrict d, T* __restrict out) const {
    for (i64 i = 0; i < n_ - 1; ++i) {
      const T r = reciprocal(i), m = slope(y, i);
      out[4 * i] = y[i];
      out[4 * i + 1] = d[i];
      out[4 * i + 2] = (std::fma(T(3), m, -d[i + 1]) - (d[i] + d[i])) * r;
      out[4 * i + 3] = ((d[i] + d[i + 1]) - (m + m)) * (even ? 1 / (step_ * step_) : r * r);
    }
  }

  bool is_periodic() const { return ends_.left == End::periodic; }

 private:
  T width(i64 i) const { return even ? step_ : x_[i + 1] - x_[i]; }
  T reciprocal(i64 i) const { return even ? 1 / step_ : reciprocals_[i]; }
  T slope(const T* y, i64 i) const { return (y[i + 1] - y[i]) * reciprocal(i); }
  T weight(i64 i) const { return even ? 1 : width(i); }
  T both_weights(i64 k) const { return even ? 2 : x_[k + 1] - x_[k - 1]; }  // of the intervals beside breakpoint k

  // For the breakpoint between two intervals.
  T sum(const T* y, i64 before, i64 after) const {
    if constexpr (even) return 3 * reciprocal(0) * (y[after + 1] - y[before]);
    return 3 * std::fma(slope(y, before), width(after), slope(y, after) * width(before));
  }

  static void fill_end(End end, T next_weight, T both, T& at_end, T& beside) {
    const bool not_a_knot = end == End::not_a_knot, derivative = end == End::first_derivative;
    at_end = not_a_knot ? next_weight : derivative ? 1 : 2;
    beside = not_a_knot ? both : derivative ? 0 : 1;
  }
  T left_sum(const T* y) const {
    if (ends_.left == End::first_derivative) return bc_[0];
    if (ends_.left == End::not_a_knot) return not_a_knot_sum(y, 0, 1, both_weights(1));
    const T bend = ends_.left == End::second_derivative ? T(0.5) * width(0) * bc_[0] : 0;
    return std::fma(T(3), slope(y, 0), -bend);
  }
  T right_sum(const T* y) const {
    if (ends_.right == End::first_derivative) return bc_[1];
    if (ends_.right == End::not_a_knot) return not_a_knot_sum(y, n_ - 2, n_ - 3, both_weights(n_ - 2));
    const T line = 3 * slope(y, n_ - 2);
    return ends_.right == End::second_derivative ? std::fma(T(0.5) * width(n_ - 2), bc_[1], line) : line;
  }
  T not_a_knot_sum(const T* y, i64 at_end, i64 next, T both) const {
    const T w = weight(at_end);
    return std::fma(std::fma(both, T(2), w) * weight(next), slope(y, at_end), w * w * slope(y, next)) / both;
  }

  i64 n_;
  const T* x_;
  i64 bc_type_;
  const T* bc_;
  Ends ends_;
  const T* reciprocals_;
  T step_ = 0;
};
