// The tridiagonal system for the derivatives d of a natural cubic spline at its breakpoints. With the widths h and the
// slopes m of the intervals, a continuous second derivative at breakpoint k means
//   h[k] d[k - 1] + 2 (h[k - 1] + h[k]) d[k] + h[k - 1] d[k + 1] = 3 (h[k] m[k - 1] + h[k - 1] m[k]).
// The first row is one of these, and the last row the mirror image of one:
//   first derivative    d[0] = y'
//   second derivative   2 d[0] + d[1] = 3 m[0] - h[0] y'' / 2, where a free end has y'' = 0
//   not a knot          h[1] d[0] + (h[0] + h[1]) d[1] = ((3 h[0] + 2 h[1]) h[1] m[0] + h[0]^2 m[1]) / (h[0] + h[1])
// The matrix is the same for all functions.
#pragma once
#include "data_fitting/construction.h"
#include "data_fitting/natural/closed_forms.h"

inline namespace fitting {

// A uniform grid's rows are divided by its step, which leaves weights of 1 for its intervals.
template <class T, bool uniform> class NaturalSystem {
 public:
  // A non-uniform grid keeps the reciprocals of its intervals' widths in `reciprocals`.
  NaturalSystem(const SplineTask<T>& task, Ends ends, T* __restrict reciprocals)
      : n_(task.nx), x_(task.x), bc_type_(task.bc_type), bc_(task.bc), ends_(ends), reciprocals_(reciprocals) {
    if constexpr (uniform) {
      step_ = uniform_step(x_, n_);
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
      // The last breakpoint is the first again, so its row stands alone and the others are cyclic. This is their matrix
      // less u v', where fill_corners() gives u, and v has ones in the first and the last cyclic place.
      const T last = weight(n_ - 2);
      d[0] = std::fma(T(2), last, weight(0));
      du[0] = last;
      d[n_ - 2] = std::fma(T(2), last, weight(n_ - 3));
      du[n_ - 2] = 0;
      dl[n_ - 2] = 0;
      d[n_ - 1] = 1;
    } else {
      fill_end(ends_.left, weight(1), both_weights(1), d[0], du[0]);
      fill_end(ends_.right, weight(n_ - 3), both_weights(n_ - 2), d[n_ - 1], dl[n_ - 2]);
    }
  }

  void fill_corners(T* u) const {
    std::fill(u, u + n_, T(0));
    u[0] = weight(0);
    u[n_ - 2] = weight(n_ - 3);
  }

  // The right-hand side for a function with values y.
  void fill_right_side(const T* __restrict y, T* __restrict b) const {
    for (i64 k = 1; k < n_ - 1; ++k) b[k] = inner_row(y, k - 1, k);
    b[0] = is_periodic() ? inner_row(y, n_ - 2, 0) : first_row(y);
    b[n_ - 1] = is_periodic() ? 0 : last_row(y);
  }

  // The derivatives of a function with two or three breakpoints.
  void solve_directly(const T* y, T* d) const {
    const T m = slope(y, 0);
    if (n_ == 2) {
      solve_two_points(bc_type_, width(0), m, bc_, d);
    } else if constexpr (uniform) {
      solve_three_uniform_points(bc_type_, step_, m, slope(y, 1), bc_, d);
    } else {
      solve_three_points(bc_type_, width(0), width(1), both_weights(1), m, slope(y, 1), bc_, d);
    }
  }

  // Writes the coefficients of a function with values y and derivatives d, those of the cubic Hermite interpolant:
  // c2 = (3 m - d[i + 1] - 2 d[i]) / h, and c3 = (d[i] + d[i + 1] - 2 m) / h^2.
  void store(const T* __restrict y, const T* __restrict d, T* __restrict out) const {
    for (i64 i = 0; i < n_ - 1; ++i) {
      const T r = reciprocal(i), m = slope(y, i);
      out[4 * i] = y[i];
      out[4 * i + 1] = d[i];
      out[4 * i + 2] = (std::fma(T(3), m, -d[i + 1]) - (d[i] + d[i])) * r;
      out[4 * i + 3] = ((d[i] + d[i + 1]) - (m + m)) * (uniform ? 1 / (step_ * step_) : r * r);
    }
  }

  bool is_periodic() const { return ends_.are_periodic(); }

 private:
  T width(i64 i) const { return uniform ? step_ : x_[i + 1] - x_[i]; }
  T reciprocal(i64 i) const { return uniform ? 1 / step_ : reciprocals_[i]; }
  T slope(const T* y, i64 i) const { return (y[i + 1] - y[i]) * reciprocal(i); }
  T weight(i64 i) const { return uniform ? 1 : width(i); }
  T both_weights(i64 k) const { return uniform ? 2 : x_[k + 1] - x_[k - 1]; }  // of the intervals beside breakpoint k

  // The two entries of the first or the last row: on the diagonal, and beside it.
  static void fill_end(End end, T next_weight, T both, T& diagonal, T& beside) {
    const bool not_a_knot = end == End::not_a_knot, derivative = end == End::first_derivative;
    diagonal = not_a_knot ? next_weight : derivative ? 1 : 2;
    beside = not_a_knot ? both : derivative ? 0 : 1;
  }

  // The right-hand sides. This is for the breakpoint between two intervals.
  T inner_row(const T* y, i64 before, i64 after) const {
    if constexpr (uniform) return 3 * reciprocal(0) * (y[after + 1] - y[before]);
    return 3 * std::fma(slope(y, before), width(after), slope(y, after) * width(before));
  }

  T first_row(const T* y) const {
    if (ends_.left == End::first_derivative) return bc_[0];
    if (ends_.left == End::not_a_knot) return not_a_knot_row(y, 0, 1, both_weights(1));
    const T half_h_bc = ends_.left == End::second_derivative ? T(0.5) * width(0) * bc_[0] : 0;
    return std::fma(T(3), slope(y, 0), -half_h_bc);
  }
  T last_row(const T* y) const {
    if (ends_.right == End::first_derivative) return bc_[1];
    if (ends_.right == End::not_a_knot) return not_a_knot_row(y, n_ - 2, n_ - 3, both_weights(n_ - 2));
    const T three_m = 3 * slope(y, n_ - 2);
    return ends_.right == End::second_derivative ? std::fma(T(0.5) * width(n_ - 2), bc_[1], three_m) : three_m;
  }
  T not_a_knot_row(const T* y, i64 at_end, i64 next, T both) const {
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

}  // namespace fitting
