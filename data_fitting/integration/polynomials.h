// Linear, quadratic and cubic splines, a polynomial for each interval. Which operations are fused, and the order of
// summation, are part of the results.
#pragma once
#include "data_fitting/integration/even_intervals.h"

namespace integration {

template <class T, int N> class Polynomials : public Intervals<T> {
  using Base = Intervals<T>;
  using Base::c_, Base::grid_, Base::s_;
  static constexpr bool is_double = Prec<T>::is_double;
  using ManyLanes = std::conditional_t<N == 4, Register<T>, Four<T>>;

  const EvenIntervals<T, N> even_{grid_.h};

  template <class V> V coefficient(i64 k, int i) const { return integration::coefficient<V, N>(c_, k, i); }

  // The mean from the interval's start on over a length of t; t times that is the integral.
  template <class V> V mean_to(i64 k, V t) const {
    constexpr T scale[] = {1, T(0.5), third<T>, T(0.25)};
    V p = coefficient<V>(k, N - 1) * scale[N - 1];
    for (int i = N - 2; i > 0; --i) p = fma(p, t, coefficient<V>(k, i) * scale[i]);
    return fma(p, t, coefficient<V>(k, 0));
  }
  T mean(i64 k, T s, T t) const { return quadratic_mean(c_ + k * N, s, t); }

  // Adds the integral over the first t of an interval.
  template <class V> V add_start(V sum, i64 k, V t) const {
    if constexpr (N != 3 || is_double) {
      return sum + t * mean_to(k, t);
    } else {
      const V line = fma(coefficient<V>(k, 1) * T(0.5), t, coefficient<V>(k, 0));
      return narrow(fma(widen(t), fma(widen(t * t), widen(coefficient<V>(k, 2) * third<T>), widen(line)), widen(sum)));
    }
  }
  template <class V> V add_uneven(V sum, i64 k) const {
    return add_start(sum, k, load<V>(grid_.x + k + 1) - load<V>(grid_.x + k));
  }

  T add_uneven_run(T sum, i64 begin, i64 end, Run run) const {
    const auto add = [&](auto sum, i64 k) { return add_uneven(sum, k); };
    if (run == Run::left_of_pair) return add_down(sum, begin, end, add);
    if (!is_between(run) || (N == 3 && !is_double)) return add_up(sum, begin, end, add);
    return add_long_run<ManyLanes>(sum, begin, end, add);
  }

 public:
  using Base::Base;

  // The integral between two limits in piece k.
  T within(i64 k, T from, T to) const {
    const T s = from - grid_.at(k), t = to - grid_.at(k);
    if constexpr (N == 3) return mean(k, s, t) * (to - from);
    return fma(t, mean_to(k, t), -(s * mean_to(k, s)));
  }

  // From a limit in piece k to the piece's end.
  T first(i64 k, T from, Run run) const {
    const T s = from - this->breakpoint(k), t = this->width(k);
    if constexpr (N == 3) return mean(k, s, t) * (grid_.uniform ? t - s : grid_.x[k + 1] - from);
    // Cubics round both products if there are few breakpoints, or a span beside them.
    const T whole = mean_to(k, t), start = s * mean_to(k, s);
    const bool rounds_both = !grid_.uniform && (s_.spans_known ? !is_between(run) : grid_.nx < 33);
    return N == 4 && rounds_both ? t * whole - start : fma(t, whole, -start);
  }

  // Adds pieces begin .. end - 1.
  T add_whole(T sum, i64 begin, i64 end, Run run) const {
    if (!grid_.uniform) return add_uneven_run(sum, begin, end, run);
    return even_.add_run(sum, c_, begin, end, run, s_.spans_known);
  }

  // Adds the integral from the start of piece k to a limit.
  T add_last(T sum, i64 k, T to) const {
    const T t = to - grid_.at(k);
    if (N == 3 && grid_.uniform) {
      const T* const c = c_ + k * N;
      return fma(fma(fma(t * third<T>, c[N - 1], c[1] * T(0.5)), t, c[0]), t, sum);
    }
    return fma(t, mean_to(k, t), sum);
  }

  // From the start of piece k to a limit.
  T start_to(i64 k, T to) const {
    const T t = to - grid_.at(k);
    if (N == 4 && !is_double && grid_.uniform) {
      const T* const c = c_ + k * N;
      return t * fma(fma(c[2] * third<T> + c[N - 1] * T(0.25) * t, t, c[1] * T(0.5)), t, c[0]);
    }
    return t * mean_to(k, t);
  }

  // Takes off what lies right of a limit in piece k: the rest of the piece, and `beyond`.
  T take_off(T sum, T beyond, i64 k, T from) const {
    const T s = from - this->breakpoint(k), t = this->width(k);
    if constexpr (N == 3) return fma(mean(k, s, t), grid_.uniform ? s - t : from - grid_.x[k + 1], sum - beyond);
    const T piece_and_beyond = fma(t, mean_to(k, t), beyond), start = mean_to(k, s);
    if (grid_.uniform && !is_double) return fma(s, start, sum - piece_and_beyond);
    return fma(s, start, sum) - piece_and_beyond;
  }

  // Beside callbacks.
  T add_beyond(T sum, i64 k, T from, T to, bool left) const {
    if (N == 3 || !left) return add_within(sum, k, from, to);
    const T s = from - this->breakpoint(k), t = to - this->breakpoint(k);
    return fma(t, mean_to(k, t), fma(-s, mean_to(k, s), sum));
  }
  T add_within(T sum, i64 k, T from, T to) const {
    const T s = from - this->breakpoint(k), t = to - this->breakpoint(k);
    if constexpr (N == 3) return fma(mean(k, s, t), to - from, sum);
    return fma(-s, mean_to(k, s), fma(t, mean_to(k, t), sum));
  }
  T add_first(T sum, i64 k, T from) const {
    const T s = from - this->breakpoint(k);
    if constexpr (N == 3) return fma(mean(k, s, this->rounded_width(k)), this->breakpoint(k + 1) - from, sum);
    const T t = this->width(k);
    if (N == 4 && !grid_.uniform) return (sum + t * mean_to(k, t)) - s * mean_to(k, s);
    return fma(-s, mean_to(k, s), fma(t, mean_to(k, t), sum));
  }
  T add_between(T sum, i64 begin, i64 end) const {
    if (!grid_.uniform) return add_uneven_run(sum, begin, end, Run::between);
    return add_in_lanes<ManyLanes>(sum, begin, end,
                                   [&](auto sum, i64 k) { return add_start(sum, k, decltype(sum){} + grid_.h); });
  }
  T add_final(T sum, i64 k, T to) const { return add_start(sum, k, to - this->breakpoint(k)); }
};

}  // namespace integration
