// Linear, quadratic and cubic splines, a polynomial for each interval. Which operations are fused, and the order of
// summation, are part of the results.
//
// Limits are taken as offsets s and t from the start of their interval. The integral up to t is t M(t), with the mean
// M(t) = c0 + c1 t / 2 + c2 t^2 / 3 + c3 t^3 / 4. Between s and t it is t M(t) - s M(s), or for quadratics their mean
// over that stretch times its length.
#pragma once
#include "data_fitting/integration/uniform_intervals.h"

namespace integration {

template <class T, int N> class Polynomials : public Intervals<T> {
  using Base = Intervals<T>;
  using Base::c_, Base::grid_, Base::s_;
  static constexpr bool is_quadratic = N == ZQ_ORDER_QUADRATIC, is_cubic = N == ZQ_ORDER_CUBIC;
  using ManyLanes = std::conditional_t<is_cubic, Register<T>, Four<T>>;

  const UniformIntervals<T, N> uniform_{grid_.h};

  template <class V> V coefficient(i64 k, int i) const { return integration::coefficient<V, N>(c_, k, i); }

  // M(t) of interval k, by Horner's scheme.
  template <class V> V mean_to(i64 k, V t) const {
    constexpr T scale[] = {1, T(0.5), third<T>, T(0.25)};
    V p = coefficient<V>(k, N - 1) * scale[N - 1];
    for (int i = N - 2; i > 0; --i) p = fma(p, t, coefficient<V>(k, i) * scale[i]);
    return fma(p, t, coefficient<V>(k, 0));
  }
  T mean(i64 k, T s, T t) const { return quadratic_mean(c_ + k * N, s, t); }

  // Adds the integral over the first t of an interval.
  template <class V> V add_start(V sum, i64 k, V t) const {
    if constexpr (!is_quadratic || is_double<T>) {
      return sum + t * mean_to(k, t);
    } else {
      // sum + t ((c0 + c1 t / 2) + t^2 c2 / 3), the last two steps in double precision
      const V line = fma(coefficient<V>(k, 1) * T(0.5), t, coefficient<V>(k, 0));
      return narrow(fma(widen(t), fma(widen(t * t), widen(coefficient<V>(k, 2) * third<T>), widen(line)), widen(sum)));
    }
  }
  template <class V> V add_non_uniform(V sum, i64 k) const {
    return add_start(sum, k, load<V>(grid_.x + k + 1) - load<V>(grid_.x + k));
  }

  T add_non_uniform_run(T sum, i64 begin, i64 end, Run run) const {
    const auto add = [&](auto sum, i64 k) { return add_non_uniform(sum, k); };
    if (run == Run::left_of_pair) return add_down(sum, begin, end, add);
    if (!is_between(run) || (is_quadratic && !is_double<T>)) return add_up(sum, begin, end, add);
    return add_long_run<ManyLanes>(sum, begin, end, add);
  }

 public:
  using Base::Base;

  T within(i64 k, T from, T to) const {
    const T s = from - grid_.at(k), t = to - grid_.at(k);
    if constexpr (is_quadratic) return mean(k, s, t) * (to - from);
    return fma(t, mean_to(k, t), -(s * mean_to(k, s)));
  }

  T first(i64 k, T from, Run run) const {
    const T s = from - this->breakpoint(k), t = this->width(k);
    if constexpr (is_quadratic) return mean(k, s, t) * (grid_.uniform ? t - s : grid_.x[k + 1] - from);
    // Cubics round both products if there are few breakpoints, or a span beside them.
    const T mean_of_piece = mean_to(k, t), before_limit = s * mean_to(k, s);
    const bool rounds_both =
        !grid_.uniform && (s_.spans_known ? !is_between(run) : grid_.nx < nx_for_fused_cubic_start);
    return is_cubic && rounds_both ? t * mean_of_piece - before_limit : fma(t, mean_of_piece, -before_limit);
  }

  T add_whole(T sum, i64 begin, i64 end, Run run) const {
    if (!grid_.uniform) return add_non_uniform_run(sum, begin, end, run);
    return uniform_.add_run(sum, c_, begin, end, run, s_.spans_known);
  }

  T add_last(T sum, i64 k, T to) const {
    const T t = to - grid_.at(k);
    if (is_quadratic && grid_.uniform) {
      // sum + t ((t / 3 c2 + c1 / 2) t + c0)
      const T* const c = c_ + k * N;
      return fma(fma(fma(t * third<T>, c[N - 1], c[1] * T(0.5)), t, c[0]), t, sum);
    }
    return fma(t, mean_to(k, t), sum);
  }

  T start_to(i64 k, T to) const {
    const T t = to - grid_.at(k);
    if (is_cubic && !is_double<T> && grid_.uniform) {
      // t M(t), with the innermost step not fused
      const T* const c = c_ + k * N;
      return t * fma(fma(c[2] * third<T> + c[N - 1] * T(0.25) * t, t, c[1] * T(0.5)), t, c[0]);
    }
    return t * mean_to(k, t);
  }

  T subtract_rest(T sum, T beyond, i64 k, T from) const {
    const T s = from - this->breakpoint(k), t = this->width(k);
    if constexpr (is_quadratic) return fma(mean(k, s, t), grid_.uniform ? s - t : from - grid_.x[k + 1], sum - beyond);
    const T piece_and_beyond = fma(t, mean_to(k, t), beyond), mean_before = mean_to(k, s);
    if (grid_.uniform && !is_double<T>) return fma(s, mean_before, sum - piece_and_beyond);
    return fma(s, mean_before, sum) - piece_and_beyond;
  }

  T accumulate_outside(T sum, i64 k, T from, T to, bool left) const {
    if (is_quadratic || !left) return accumulate_within(sum, k, from, to);
    const T s = from - this->breakpoint(k), t = to - this->breakpoint(k);
    return fma(t, mean_to(k, t), fma(-s, mean_to(k, s), sum));
  }
  T accumulate_within(T sum, i64 k, T from, T to) const {
    const T s = from - this->breakpoint(k), t = to - this->breakpoint(k);
    if constexpr (is_quadratic) return fma(mean(k, s, t), to - from, sum);
    return fma(-s, mean_to(k, s), fma(t, mean_to(k, t), sum));
  }
  T accumulate_first(T sum, i64 k, T from) const {
    const T s = from - this->breakpoint(k);
    if constexpr (is_quadratic) return fma(mean(k, s, this->rounded_width(k)), this->breakpoint(k + 1) - from, sum);
    const T t = this->width(k);
    if (is_cubic && !grid_.uniform) return (sum + t * mean_to(k, t)) - s * mean_to(k, s);
    return fma(-s, mean_to(k, s), fma(t, mean_to(k, t), sum));
  }
  T accumulate_whole(T sum, i64 begin, i64 end) const {
    if (!grid_.uniform) return add_non_uniform_run(sum, begin, end, Run::between);
    return add_in_lanes<ManyLanes>(sum, begin, end,
                                   [&](auto sum, i64 k) { return add_start(sum, k, decltype(sum){} + grid_.h); });
  }
  T accumulate_last(T sum, i64 k, T to) const { return add_start(sum, k, to - this->breakpoint(k)); }
};

}  // namespace integration
