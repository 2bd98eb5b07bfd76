// Linear, quadratic and cubic splines, a polynomial for each interval. Which operations are fused, and in which order
// terms are added, only decides last bits. Callers rely on them, so all these forms stay.
//
// Limits are taken as offsets s and t from the start of their interval. The integral up to t is t M(t), with the mean
// M(t) = c0 + c1 t / 2 + c2 t^2 / 3 + c3 t^3 / 4, and between s and t it is t M(t) - s M(s).
#pragma once
#include "data_fitting/integration/uniform_intervals.h"

namespace integration {

// The rule for N coefficients. `Kind` is the class that is derived from it, and says what it does otherwise.
template <class Kind, class T, int N> class Polynomials : public Intervals<T> {
  const Kind& kind() const { return static_cast<const Kind&>(*this); }

  T add_non_uniform_run(T sum, i64 begin, i64 end, Run run) const {
    const auto add = [&]<class V>(V sum, i64 k) {
      return kind().add_start(sum, k, load<V>(grid_.x + k + 1) - load<V>(grid_.x + k));
    };
    if (run == Run::left_of_pair) return add_down(sum, begin, end, add);
    if (!is_between(run) || !Kind::adds_in_lanes) return add_up(sum, begin, end, add);
    return add_long_run<typename Kind::ManyLanes>(sum, begin, end, add);
  }

 protected:
  using Base = Intervals<T>;
  using Base::c_, Base::grid_;

  const UniformIntervals<T, N> uniform_{grid_.h};

  template <class V> V coefficient(i64 k, int i) const { return integration::coefficient<V, N>(c_, k, i); }

  // M(t) of interval k, by Horner's scheme.
  template <class V> V mean_to(i64 k, V t) const {
    constexpr T scale[] = {1, T(0.5), third<T>, T(0.25)};
    V p = coefficient<V>(k, N - 1) * scale[N - 1];
    for (int i = N - 2; i > 0; --i) p = fma(p, t, coefficient<V>(k, i) * scale[i]);
    return fma(p, t, coefficient<V>(k, 0));
  }

 public:
  using Base::Base;

  // How long runs on a non-uniform grid are added.
  static constexpr bool adds_in_lanes = true;
  using ManyLanes = Four<T>;

  // Adds the integral over the first t of interval k, or of one in each lane.
  template <class V> V add_start(V sum, i64 k, V t) const { return sum + t * mean_to(k, t); }

  T within(i64 k, T from, T to) const {
    const T s = from - grid_.at(k), t = to - grid_.at(k);
    return fma(t, mean_to(k, t), -(s * mean_to(k, s)));
  }
  T first(i64 k, T from, Run) const {
    const T s = from - this->breakpoint(k), t = this->width(k);
    return fma(t, mean_to(k, t), -(s * mean_to(k, s)));
  }
  T add_whole(T sum, i64 begin, i64 end, Run run) const {
    if (!grid_.uniform) return add_non_uniform_run(sum, begin, end, run);
    if (!uniform_.has_weights) return accumulate_whole(sum, begin, end);
    return uniform_.add_run(sum, c_, begin, end, run, this->s_.spans_known);
  }
  T add_last(T sum, i64 k, T to) const {
    const T t = to - grid_.at(k);
    return fma(t, mean_to(k, t), sum);
  }

  T start_to(i64 k, T to) const {
    const T t = to - grid_.at(k);
    return t * mean_to(k, t);
  }
  T subtract_rest(T sum, T beyond, i64 k, T from) const {
    const T s = from - this->breakpoint(k), t = this->width(k);
    const T piece_and_beyond = fma(t, mean_to(k, t), beyond), mean_before = mean_to(k, s);
    if (grid_.uniform && !is_double<T>) return fma(s, mean_before, sum - piece_and_beyond);
    return fma(s, mean_before, sum) - piece_and_beyond;
  }

  T accumulate_outside(T sum, i64 k, T from, T to, bool left) const {
    if (!left) return accumulate_within(sum, k, from, to);
    const T s = from - this->breakpoint(k), t = to - this->breakpoint(k);
    return fma(t, mean_to(k, t), fma(-s, mean_to(k, s), sum));
  }
  T accumulate_within(T sum, i64 k, T from, T to) const {
    const T s = from - this->breakpoint(k), t = to - this->breakpoint(k);
    return fma(-s, mean_to(k, s), fma(t, mean_to(k, t), sum));
  }
  T accumulate_first(T sum, i64 k, T from) const {
    const T s = from - this->breakpoint(k), t = this->width(k);
    return fma(-s, mean_to(k, s), fma(t, mean_to(k, t), sum));
  }
  T accumulate_whole(T sum, i64 begin, i64 end) const {
    if (!grid_.uniform) return add_non_uniform_run(sum, begin, end, Run::between);
    const auto add = [&]<class V>(V sum, i64 k) { return kind().add_start(sum, k, V{} + grid_.h); };
    return add_in_lanes<typename Kind::ManyLanes>(sum, begin, end, add);
  }
  T accumulate_last(T sum, i64 k, T to) const { return kind().add_start(sum, k, to - this->breakpoint(k)); }
};

template <class T> struct Lines : Polynomials<Lines<T>, T, ZQ_ORDER_LINEAR> {
  using Polynomials<Lines, T, ZQ_ORDER_LINEAR>::Polynomials;
};

// Between s and t these take the mean over that stretch times its length.
template <class T> class Quadratics : public Polynomials<Quadratics<T>, T, ZQ_ORDER_QUADRATIC> {
  using Base = Polynomials<Quadratics, T, ZQ_ORDER_QUADRATIC>;
  using Base::c_, Base::grid_;

  const T* coefficients(i64 k) const { return c_ + k * ZQ_ORDER_QUADRATIC; }
  T mean(i64 k, T s, T t) const { return quadratic_mean(coefficients(k), s, t); }

 public:
  using Base::Base;
  static constexpr bool adds_in_lanes = is_double<T>;

  template <class V> V add_start(V sum, i64 k, V t) const {
    if constexpr (is_double<T>) {
      return Base::add_start(sum, k, t);
    } else {
      // sum + t ((c0 + c1 t / 2) + t^2 c2 / 3), the last two steps in double precision
      const V c0 = this->template coefficient<V>(k, 0), c1 = this->template coefficient<V>(k, 1);
      const V third_c2 = this->template coefficient<V>(k, 2) * third<T>;
      const V line = fma(c1 * T(0.5), t, c0);
      return narrow(fma(widen(t), fma(widen(t * t), widen(third_c2), widen(line)), widen(sum)));
    }
  }

  T within(i64 k, T from, T to) const { return mean(k, from - grid_.at(k), to - grid_.at(k)) * (to - from); }
  T first(i64 k, T from, Run) const {
    const T s = from - this->breakpoint(k), t = this->width(k);
    return mean(k, s, t) * (grid_.uniform ? t - s : grid_.x[k + 1] - from);
  }
  T add_last(T sum, i64 k, T to) const {
    if (!grid_.uniform) return Base::add_last(sum, k, to);
    // sum + t ((t / 3 c2 + c1 / 2) t + c0)
    const T* const c = coefficients(k);
    const T t = to - grid_.at(k);
    return fma(fma(fma(t * third<T>, c[2], c[1] * T(0.5)), t, c[0]), t, sum);
  }
  T subtract_rest(T sum, T beyond, i64 k, T from) const {
    const T s = from - this->breakpoint(k), t = this->width(k);
    return fma(mean(k, s, t), grid_.uniform ? s - t : from - grid_.x[k + 1], sum - beyond);
  }

  T accumulate_outside(T sum, i64 k, T from, T to, bool) const { return accumulate_within(sum, k, from, to); }
  T accumulate_within(T sum, i64 k, T from, T to) const {
    return fma(mean(k, from - this->breakpoint(k), to - this->breakpoint(k)), to - from, sum);
  }
  T accumulate_first(T sum, i64 k, T from) const {
    const T s = from - this->breakpoint(k), t = this->rounded_width(k);
    return fma(mean(k, s, t), this->breakpoint(k + 1) - from, sum);
  }
};

// On a non-uniform grid these can round both products of the first interval.
template <class T> class Cubics : public Polynomials<Cubics<T>, T, ZQ_ORDER_CUBIC> {
  using Base = Polynomials<Cubics, T, ZQ_ORDER_CUBIC>;
  using Base::c_, Base::grid_, Base::s_;

 public:
  using Base::Base;
  using ManyLanes = Register<T>;

  T first(i64 k, T from, Run run) const {
    // That is so if there are few breakpoints, or a span beside them.
    constexpr i64 few_breakpoints = 32;
    const bool rounds_both = s_.spans_known ? !is_between(run) : grid_.nx <= few_breakpoints;
    if (grid_.uniform || !rounds_both) return Base::first(k, from, run);
    const T s = from - grid_.x[k], t = grid_.width(k);
    return t * this->mean_to(k, t) - s * this->mean_to(k, s);
  }
  T start_to(i64 k, T to) const {
    if (is_double<T> || !grid_.uniform) return Base::start_to(k, to);
    // t M(t), with the innermost step not fused
    const T* const c = c_ + k * ZQ_ORDER_CUBIC;
    const T t = to - grid_.at(k);
    return t * fma(fma(c[2] * third<T> + c[3] * T(0.25) * t, t, c[1] * T(0.5)), t, c[0]);
  }
  T accumulate_first(T sum, i64 k, T from) const {
    if (grid_.uniform) return Base::accumulate_first(sum, k, from);
    const T s = from - grid_.x[k], t = grid_.width(k);
    return (sum + t * this->mean_to(k, t)) - s * this->mean_to(k, s);
  }
};

}  // namespace integration
