// Splines of any order from 5 on, which only the task tells.
#pragma once
#include "data_fitting/integration/intervals.h"

namespace integration {

template <class T> class AnyOrder : public Intervals<T> {
  using Base = Intervals<T>;
  using Base::c_, Base::grid_, Base::s_;

  // How a coefficient is divided by its power.
  enum class Division { direct, by_reciprocal };
  Division in_end_pieces() const { return s_.spans_known ? Division::direct : Division::by_reciprocal; }

  // The integral of interval k between offsets s and t: t M(t) - s M(s), where M(t) is the sum of c[i] t^i / (i + 1).
  // Or one in each lane, for as many intervals from k on.
  template <class V> V integral(i64 k, V s, V t, Division division = Division::direct) const {
    const i64 order = s_.order;
    V mean_s = {}, mean_t = {};
    for (i64 i = order - 1; i >= 0; --i) {
      const V c = lanes<V>([=, c = c_ + k * order + i](i64 lane) { return c[lane * order]; });
      const T power = T(i + 1);
      const V scaled = division == Division::direct ? c / power : c * (1 / power);
      mean_s = fma(mean_s, s, scaled);
      mean_t = fma(mean_t, t, scaled);
    }
    return mean_t * t - mean_s * s;
  }
  template <class V> V whole(i64 k) const {
    const V width = grid_.uniform ? V{} + grid_.h : load<V>(grid_.x + k + 1) - load<V>(grid_.x + k);
    return integral(k, V{}, width);
  }

 public:
  using Base::Base;

  // Without coefficients there is nothing to add to what callbacks give.
  void select(i64 function) {
    if (s_.order > 0) Base::select(function);
  }

  T within(i64 k, T from, T to) const { return integral(k, from - grid_.at(k), to - grid_.at(k)); }
  T first(i64 k, T from, Run) const {
    return integral(k, from - this->breakpoint(k), this->rounded_width(k), in_end_pieces());
  }
  T add_whole(T sum, i64 begin, i64 end, Run run) const {
    const bool up = is_between(run) || run == Run::beside_span;
    // Divisions take most of the time, so a register of integrals is found at once. They are still added one by one.
    using V = Register<T>;
    constexpr i64 count = lane_count<V, T>;
    while (end - begin >= count) {
      const V integrals = whole<V>(up ? begin : end - count);
      for (i64 i = 0; i < count; ++i) sum += integrals[up ? i : count - 1 - i];
      up ? begin += count : end -= count;
    }
    const auto add = [&](T sum, i64 k) { return sum + whole<T>(k); };
    return up ? add_up(sum, begin, end, add) : add_down(sum, begin, end, add);
  }
  T add_last(T sum, i64 k, T to) const { return sum + integral(k, T(0), to - grid_.at(k), in_end_pieces()); }
  T start_to(i64 k, T to) const { return integral(k, T(0), to - grid_.at(k)); }
  T subtract_rest(T sum, T beyond, i64 k, T from) const {
    return integral(k, T(0), from - this->breakpoint(k)) + (sum - (beyond + integral(k, T(0), this->rounded_width(k))));
  }

  T accumulate_outside(T sum, i64 k, T from, T to, bool) const { return accumulate_within(sum, k, from, to); }
  T accumulate_within(T sum, i64 k, T from, T to) const {
    return sum + integral(k, from - this->breakpoint(k), to - this->breakpoint(k));
  }
  T accumulate_first(T sum, i64 k, T from) const {
    return sum + integral(k, from - this->breakpoint(k), this->width(k));
  }
  T accumulate_whole(T sum, i64 begin, i64 end) const { return add_whole(sum, begin, end, Run::between); }
  T accumulate_last(T sum, i64 k, T to) const { return sum + integral(k, T(0), to - this->breakpoint(k)); }
};

}  // namespace integration
