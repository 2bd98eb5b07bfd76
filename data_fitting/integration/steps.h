// Step functions, which take the value at breakpoint k on all of piece k: up to that breakpoint, or from it on.
#pragma once
#include "data_fitting/integration/intervals.h"

namespace integration {

template <class T, bool up_to> class Steps : public Intervals<T> {
  using Base = Intervals<T>;
  using Base::grid_, Base::s_;
  static constexpr bool is_double = Prec<T>::is_double;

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
    if (up_to && s_.spans_known) return fma(-grid_.h, e, at - grid_.x[0]);
    return fma(-grid_.h, e, at) - grid_.x[0];
  }

  // Floats are added as doubles.
  static T add_product(T sum, T length, T value) { return T(double(sum) + double(length) * double(value)); }

  T add_whole_doubles(T sum, i64 begin, i64 end, Run run) const {
    using V = D4;
    const auto rounded = [&](auto sum, i64 k) {
      using V = decltype(sum);
      return sum + length<V>(k) * value<V>(k);
    };
    const auto fused = [&](auto sum, i64 k) {
      using V = decltype(sum);
      return fma(length<V>(k), value<V>(k), sum);
    };
    const bool uniform = grid_.uniform, in_columns = s_.y_hint == ZQ_LAYOUT_COLUMNS, is_long = end - begin + 1 >= 19;
    if (is_between(run) && !in_columns && (is_long || s_.spans_known)) {
      const auto join = [=](V a, V b, V c, V d) { return uniform ? (c + d) + (b + a) : total(a, b, c, d); };
      return add_in_sixteen_lanes(sum, begin, end, join, fused, rounded);
    }
    if (run == Run::between_descending && !is_long && grid_.nx >= 17) return add_up(sum, begin, end, fused);

    const auto group = [&](i64 k) { return total(uniform ? fused(rounded(V{}, k + 4), k) : rounded(V{}, k)); };
    const bool down = !is_between(run) && run != Run::beside_span && (uniform || in_columns);
    const i64 size = uniform ? 8 : 4;
    return down ? add_groups_down(sum, begin, end, size, group, fused)
                : add_groups(sum, begin, end, size, group, fused);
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
    if (!up_to) return std::max<i64>(cell - 1, 0);
    const bool at_start = cell > 0 && at == grid_.at(cell - 1) && at != grid_.at(nx - 1);
    return cell - at_start - (cell == nx);
  }
  i64 start(i64 k) const { return up_to ? std::max<i64>(k - 1, 0) : k; }
  i64 end(i64 k) const { return up_to ? k : k + 1; }

  T within(i64 k, T from, T to) const { return (to - from) * value<T>(k); }
  T first(i64 k, T from, Run) const { return -beyond_end(k, from) * value<T>(k); }
  T add_whole(T sum, i64 begin, i64 end, Run run) const {
    if constexpr (is_double) return add_whole_doubles(sum, begin, end, run);
    return add_between(sum, begin, end);
  }
  T add_last(T sum, i64 k, T to) const { return fma(to - grid_.at(start(k)), value<T>(k), sum); }
  T start_to(i64 k, T to) const { return (to - grid_.at(start(k))) * value<T>(k); }
  T take_off(T sum, T beyond, i64 k, T from) const { return sum + fma(beyond_end(k, from), value<T>(k), -beyond); }

  i64 right_piece() const { return grid_.nx - 1; }
  i64 inner_piece(i64 k) const {
    if (!up_to) return std::min(k, grid_.nx - 2);
    return is_double ? k : std::max<i64>(k, 1);
  }
  T breakpoint(i64 i) const { return up_to ? grid_.at(i) : Base::breakpoint(i); }

  T add_beyond(T sum, i64 k, T from, T to, bool) const { return fma(to - from, value<T>(k), sum); }
  T add_within(T sum, i64 k, T from, T to) const {
    if (up_to && grid_.uniform) return fma(to - from, value<T>(k), sum);
    return sum + (to - from) * value<T>(k);
  }
  T add_first(T sum, i64 k, T from) const { return fma(breakpoint(end(k)) - from, value<T>(k), sum); }
  T add_between(T sum, i64 begin, i64 end) const {
    return add_up(sum, begin, end, [&](T sum, i64 k) { return add_product(sum, length<T>(k), value<T>(k)); });
  }
  T add_final(T sum, i64 k, T to) const {
    const T length = to - breakpoint(start(k));
    return is_double ? fma(length, value<T>(k), sum) : add_product(sum, length, value<T>(k));
  }
};

}  // namespace integration
