// Subbotin's quadratic splines. Their pieces meet at knots between the breakpoints; piece k is written around
// breakpoint k.
#pragma once
#include "data_fitting/integration/intervals.h"

namespace integration {

template <class T> class SubbotinPieces : public Intervals<T> {
  using Base = Intervals<T>;
  using Base::c_, Base::grid_, Base::s_;

  const Knots<T> knots_;
  Buffer<T, 1> even_knots_;  // those of an even subgrid, laid out once for all pairs
  const T* t_;               // null: midpoints
  bool fuses_ = true;

  T knot(i64 i) const { return t_ ? t_[i] : knots_.at(i); }

  // Adds the integral of piece k between two points, `x` being its breakpoint.
  T add(T sum, i64 k, T x, T from, T to) const {
    const T *const c = c_ + 3 * k, s = from - x, t = to - x, both = s + t;
    const T squares = fma(s, -t, both * both);
    return fma(fma(c[2] * third<T>, squares, fma(c[1] * T(0.5), both, c[0])), to - from, sum);
  }

 public:
  explicit SubbotinPieces(const Spline<T>& spline)
      : Base(spline),
        knots_(grid_, spline.ic, spline.ic_type),
        even_knots_(knots_.even ? grid_.nx + 1 : 0),
        t_(knots_.even ? even_knots_.data() : spline.ic) {
    if (!knots_.even || !t_) return;
    for (i64 i = 0; i <= grid_.nx; ++i) even_knots_.data()[i] = knots_.at(i);
  }
  bool has_memory() { return even_knots_.data(); }
  static constexpr bool takes_spans = false;

  // Beyond the breakpoints, floats of functions after the last group of four are rounded more often.
  void select(i64 function) {
    Base::select(function);
    fuses_ = Prec<T>::is_double || function < s_.ny - s_.ny % 4;
  }
  i64 piece(i64 cell, T at) const {
    if (cell <= 0) return 0;
    return cell >= grid_.nx ? grid_.nx - 1 : cell - (knot(cell) > at);
  }

  T within(i64 k, T from, T to) const { return add_within(0, k, from, to); }
  T first(i64 k, T from, Run) const { return add_first(0, k, from); }
  T add_whole(T sum, i64 begin, i64 end, Run) const { return add_between(sum, begin, end); }
  T add_last(T sum, i64 k, T to) const { return add_final(sum, k, to); }

  i64 right_piece() const { return grid_.nx - 1; }
  i64 start(i64) const { return 0; }
  i64 end(i64) const { return grid_.nx - 1; }
  T callback_limit(i64 i) const { return this->breakpoint(i); }
  static constexpr bool sums_apart = !Prec<T>::is_double;

  T add_beyond(T sum, i64 k, T from, T to, bool) const {
    if (fuses_) return add_within(sum, k, from, to);
    const T *const c = c_ + 3 * k, x = this->breakpoint(k), s = from - x, t = to - x, both = s + t;
    return fma((c[0] + c[1] * T(0.5) * both) + c[2] * third<T> * fma(both, both, -(s * t)), to - from, sum);
  }
  T add_within(T sum, i64 k, T from, T to) const {
    const T x = this->breakpoint(k);
    return fma(quadratic_mean(c_ + 3 * k, from - x, to - x), to - from, sum);
  }
  T add_first(T sum, i64 k, T from) const { return add(sum, k, this->breakpoint(k), from, knot(k + 1)); }
  T add_between(T sum, i64 begin, i64 end) const {
    return add_up(sum, begin, end,
                  [&](T sum, i64 k) { return add(sum, k, this->breakpoint(k), knot(k), knot(k + 1)); });
  }
  T add_final(T sum, i64 k, T to) const { return add(sum, k, grid_.at(k), knot(k), to); }
};

}  // namespace integration
