// Step functions, which take the value at breakpoint k on all of piece k. An integral is the sum of lengths times
// values. Its different forms and orders of terms only decide last bits. Callers rely on them, so all these forms stay.
#pragma once
#include "data_fitting/integration/intervals.h"

namespace integration {

// Continuous from the left, piece k ends at breakpoint k; from the right, it starts there.
enum class Continuous { from_left, from_right };

template <class T, Continuous side> class Steps : public Intervals<T> {
  using Base = Intervals<T>;
  using Base::grid_, Base::s_;
  static constexpr bool left_continuous = side == Continuous::from_left;

  const T* y_ = nullptr;
  i64 stride_ = 1;

  template <class V> V value(i64 k) const {
    return lanes<V>([=, y = y_ + k * stride_, stride = stride_](i64 lane) { return y[lane * stride]; });
  }
  template <class V> V length(i64 k) const {
    if (grid_.uniform) return V{} + grid_.h;
    return load<V>(grid_.x + end(k)) - load<V>(grid_.x + start(k));
  }

  // How far a limit lies beyond the end of piece k.
  T beyond_end(i64 k, T at) const {
    const T e = T(end(k));
    if (!grid_.uniform) return at - grid_.x[end(k)];
    if (left_continuous && s_.spans_known) return fma(-grid_.h, e, at - grid_.x[0]);
    return fma(-grid_.h, e, at) - grid_.x[0];
  }

  // Floats are added as doubles.
  static T add_product(T sum, T length, T value) { return T(double(sum) + double(length) * double(value)); }

  // The orders of summation for doubles. A group is a register's pieces, or those of two on a uniform grid.
  enum class Order { in_sixteen_lanes, one_by_one, by_groups, by_groups_down };

  Order order(i64 count, Run run) const {
    constexpr i64 long_run = 18, few_breakpoints = 16;
    const bool in_columns = s_.y_hint == ZQ_LAYOUT_COLUMNS, is_long = count >= long_run;
    if (is_between(run) && !in_columns && (is_long || s_.spans_known)) return Order::in_sixteen_lanes;
    if (run == Run::between_descending && !is_long && grid_.nx > few_breakpoints) return Order::one_by_one;
    const bool subtracted = run == Run::left_of_pair || run == Run::right_of_pair;
    return subtracted && (grid_.uniform || in_columns) ? Order::by_groups_down : Order::by_groups;
  }

  T add_whole_doubles(T sum, i64 begin, i64 end, Run run) const {
    const auto rounded = [&]<class V>(V sum, i64 k) { return sum + length<V>(k) * value<V>(k); };
    const auto fused = [&]<class V>(V sum, i64 k) { return fma(length<V>(k), value<V>(k), sum); };
    constexpr i64 lanes = Lanes<double>::count;
    const bool uniform = grid_.uniform;
    const i64 size = uniform ? 2 * lanes : lanes;
    const auto group = [&](i64 k) { return total(uniform ? fused(rounded(D4{}, k + lanes), k) : rounded(D4{}, k)); };
    const auto join = [=](D4 a, D4 b, D4 c, D4 d) { return uniform ? (c + d) + (b + a) : total(a, b, c, d); };
    switch (order(end - begin, run)) {
      case Order::in_sixteen_lanes:
        return add_in_sixteen_lanes(sum, begin, end, join, fused, rounded);
      case Order::one_by_one:
        return add_up(sum, begin, end, fused);
      case Order::by_groups:
        return add_groups(sum, begin, end, size, group, fused);
      default:
        return add_groups_down(sum, begin, end, size, group, fused);
    }
  }

 public:
  using Base::Base;

  void select(i64 function) {
    const Values<T> y(s_.y, s_.y_hint, s_.ny, function);
    y_ = y.p;
    stride_ = y.stride;
  }
  i64 piece(i64 cell, T at) const {
    const i64 nx = grid_.nx;
    cell = std::clamp<i64>(cell, 0, nx);
    if (!left_continuous) return std::max<i64>(cell - 1, 0);
    // A limit on a breakpoint lies in the piece that ends there. Right of the breakpoints the last piece goes on.
    const bool at_start = cell > 0 && at == grid_.at(cell - 1) && at != grid_.at(nx - 1);
    return at_start || cell == nx ? cell - 1 : cell;
  }
  i64 start(i64 k) const { return left_continuous ? std::max<i64>(k - 1, 0) : k; }
  i64 end(i64 k) const { return left_continuous ? k : k + 1; }

  T within(i64 k, T from, T to) const { return (to - from) * value<T>(k); }
  T first(i64 k, T from, Run) const { return -beyond_end(k, from) * value<T>(k); }
  T add_whole(T sum, i64 begin, i64 end, Run run) const {
    if constexpr (is_double<T>) return add_whole_doubles(sum, begin, end, run);
    return accumulate_whole(sum, begin, end);
  }
  T add_last(T sum, i64 k, T to) const { return fma(to - grid_.at(start(k)), value<T>(k), sum); }
  T start_to(i64 k, T to) const { return (to - grid_.at(start(k))) * value<T>(k); }
  T subtract_rest(T sum, T beyond, i64 k, T from) const { return sum + fma(beyond_end(k, from), value<T>(k), -beyond); }

  i64 right_piece() const { return grid_.nx - 1; }
  i64 inner_piece(i64 k) const {
    if (!left_continuous) return std::min(k, grid_.nx - 2);
    return is_double<T> ? k : std::max<i64>(k, 1);
  }
  T breakpoint(i64 i) const { return left_continuous ? grid_.at(i) : Base::breakpoint(i); }

  T accumulate_outside(T sum, i64 k, T from, T to, bool) const { return fma(to - from, value<T>(k), sum); }
  T accumulate_within(T sum, i64 k, T from, T to) const {
    if (left_continuous && grid_.uniform) return fma(to - from, value<T>(k), sum);
    return sum + (to - from) * value<T>(k);
  }
  T accumulate_first(T sum, i64 k, T from) const { return fma(breakpoint(end(k)) - from, value<T>(k), sum); }
  T accumulate_whole(T sum, i64 begin, i64 end) const {
    return add_up(sum, begin, end, [&](T sum, i64 k) { return add_product(sum, length<T>(k), value<T>(k)); });
  }
  T accumulate_last(T sum, i64 k, T to) const {
    const T length = to - breakpoint(start(k));
    return is_double<T> ? fma(length, value<T>(k), sum) : add_product(sum, length, value<T>(k));
  }
};

}  // namespace integration
