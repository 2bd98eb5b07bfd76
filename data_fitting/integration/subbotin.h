// Subbotin's quadratic splines. Their pieces meet at knots between the breakpoints; piece k is written around
// breakpoint k. An integral's different forms only decide last bits. Callers rely on them, so all these forms stay.
#pragma once
#include "data_fitting/integration/intervals.h"

namespace integration {

template <class T> class SubbotinPieces : public Intervals<T> {
  using Base = Intervals<T>;
  using Base::c_, Base::grid_, Base::s_;

  const Knots<T> knots_;
  Buffer<T, 1> uniform_knots_;  // evenly spaced ones, laid out once for all pairs
  const T* t_;                  // null: midpoints
  bool fuses_outside_ = true;

  const T* coefficients(i64 k) const { return c_ + ZQ_ORDER_QUADRATIC * k; }
  T knot(i64 i) const { return t_ ? t_[i] : knots_.at(i); }

  // Adds the integral of piece k between two points, `x` being its breakpoint: its mean, as in
  // quadratic_mean() but rounded otherwise, times the length.
  T add(T sum, i64 k, T x, T from, T to) const {
    const T* const c = coefficients(k);
    const T s = from - x, t = to - x, s_plus_t = s + t;
    // s^2 + s t + t^2
    const T squares = fma(s, -t, s_plus_t * s_plus_t);
    return fma(fma(c[2] * third<T>, squares, fma(c[1] * T(0.5), s_plus_t, c[0])), to - from, sum);
  }

 public:
  explicit SubbotinPieces(const Spline<T>& spline)
      : Base(spline),
        knots_(grid_, spline.ic, spline.ic_type),
        uniform_knots_(knots_.uniform ? grid_.nx + 1 : 0),
        t_(knots_.uniform ? uniform_knots_.data() : spline.ic) {
    if (!knots_.uniform || !t_) return;
    for (i64 i = 0; i <= grid_.nx; ++i) uniform_knots_.data()[i] = knots_.at(i);
  }
  bool has_memory() { return uniform_knots_.data(); }
  static constexpr bool takes_spans = false;

  // Beyond the breakpoints, floats of the functions after the last whole group are rounded more often.
  void select(i64 function) {
    constexpr i64 group = 4;
    Base::select(function);
    fuses_outside_ = is_double<T> || function < s_.ny - s_.ny % group;
  }
  i64 piece(i64 cell, T at) const {
    if (cell <= 0) return 0;
    return cell >= grid_.nx ? grid_.nx - 1 : cell - (knot(cell) > at);
  }

  T within(i64 k, T from, T to) const { return accumulate_within(0, k, from, to); }
  T first(i64 k, T from, Run) const { return accumulate_first(0, k, from); }
  T add_whole(T sum, i64 begin, i64 end, Run) const { return accumulate_whole(sum, begin, end); }
  T add_last(T sum, i64 k, T to) const { return accumulate_last(sum, k, to); }

  i64 right_piece() const { return grid_.nx - 1; }
  i64 start(i64) const { return 0; }
  i64 end(i64) const { return grid_.nx - 1; }
  T callback_limit(i64 i) const { return this->breakpoint(i); }
  static constexpr bool sums_inner_part_apart = !is_double<T>;

  T accumulate_outside(T sum, i64 k, T from, T to, bool) const {
    if (fuses_outside_) return accumulate_within(sum, k, from, to);
    const T* const c = coefficients(k);
    const T x = this->breakpoint(k), s = from - x, t = to - x, s_plus_t = s + t;
    return fma((c[0] + c[1] * T(0.5) * s_plus_t) + c[2] * third<T> * fma(s_plus_t, s_plus_t, -(s * t)), to - from, sum);
  }
  T accumulate_within(T sum, i64 k, T from, T to) const {
    const T x = this->breakpoint(k);
    return fma(quadratic_mean(coefficients(k), from - x, to - x), to - from, sum);
  }
  T accumulate_first(T sum, i64 k, T from) const { return add(sum, k, this->breakpoint(k), from, knot(k + 1)); }
  T accumulate_whole(T sum, i64 begin, i64 end) const {
    T from = knot(begin);
    for (i64 k = begin; k < end; ++k) {
      const T to = knot(k + 1);
      sum = add(sum, k, this->breakpoint(k), from, to);
      from = to;
    }
    return sum;
  }
  T accumulate_last(T sum, i64 k, T to) const { return add(sum, k, grid_.at(k), knot(k), to); }
};

}  // namespace integration
