// Variables whose observations are all the same. Such a variable has that value for its mean, and central sums of 0.
// The rounded mean of a constant would leave it a variance of 1e-31, say, and with that any correlation.
#pragma once
#include <algorithm>
#include <cmath>
#include <limits>

#include "statistics/basic/state.h"
#include "statistics/ranges.h"
#include "statistics/registers.h"

template <class T> class Constants {
  static constexpr T none = std::numeric_limits<T>::quiet_NaN();
  static constexpr int lanes = Lanes<T>::count;

  T* const values_;  // each variable's value, or `none` if it isn't constant
  const i64 p_;
  bool any_ = false;

  static bool has_no_weight(const Observations<T>& x, i64 j) { return x.weights && x.weights[j] == 0; }

  // Does a variable hold but one value, apart from observations without weight?
  static bool is_constant(const Observations<T>& x, i64 i, T value) {
    i64 j = 0;
    for (; j + lanes <= x.n; j += lanes) {
      const Elements<T, true> at{j, lanes};
      const Mask<T> others = x.load(i, at) != value;
      if (bits(x.weights ? others & (at.load(x.weights) != 0) : others)) return false;
    }
    while (j < x.n && (x(i, j) == value || has_no_weight(x, j))) ++j;
    return j == x.n;
  }

  // Which of a register of variables, side by side in columns, hold another value in some observation?
  template <bool weighted, bool whole>
  static Mask<T> find_others(const Observations<T>& x, i64 first, i64 end, Elements<T, whole> at, Register<T> values) {
    Mask<T> others{};
    for (i64 j = first; j < end; ++j) {
      Mask<T> differ = at.load(x.x + j * x.p) != values;
      if constexpr (weighted) differ &= all(x.weights[j]) != 0;
      others |= differ;
    }
    return others;
  }

  // Takes columns by blocks that stay in the cache, and a register of variables at a time. To read each variable
  // through all memory takes five times as long where half of 500 variables are constant.
  void check_columns(const Observations<T>& x, i64 thread, i64 threads) const {
    const i64 registers = (p_ + lanes - 1) / lanes;
    const i64 begin = registers * thread / threads * lanes, end = registers * (thread + 1) / threads * lanes;
    for (i64 first = 0, next; first < x.n; first = next) {
      next = std::min(first + x.cached_columns(), x.n);
      for_elements<T>(p_, [&](auto at) {
        if (at.i < begin || at.i >= end) return;
        const Register<T> values = at.load(values_);
        const unsigned candidates = bits(values == values) & ((1u << at.live) - 1);  // `none` is a NaN
        if (!candidates) return;
        const Mask<T> others =
            x.weights ? find_others<true>(x, first, next, at, values) : find_others<false>(x, first, next, at, values);
        if (bits(others) & candidates) at.store(values_, others ? all(none) : values);
      });
    }
  }

 public:
  Constants(T* values, i64 p) : values_(values), p_(p) {}

  // Calls f(i, value) for each constant.
  template <class F> void for_each(const F& f) const {
    for (i64 i = 0; any_ && i < p_; ++i) {
      if (std::isfinite(values_[i])) f(i, values_[i]);
    }
  }

  // Begins with the only value that each variable can have. so_far(i, first) is that of the earlier observations, or if
  // there are none, the first of these. No tolerance is allowed, for steady floats that come one at a time would lose
  // their spread.
  template <class SoFar> void begin(const Observations<T>& x, const SoFar& so_far) {
    i64 first = 0, last = x.n - 1;
    while (first < last && has_no_weight(x, first)) ++first;
    while (first < last && has_no_weight(x, last)) --last;
    const i64 next_variable = x.rows ? x.n : 1, next_observation = x.rows ? 1 : p_;
    const T *const start = x.x + first * next_observation, *const end = x.x + last * next_observation;
    const bool nothing_counts = has_no_weight(x, first);
    for (i64 i = 0; i < p_; ++i) {
      const T value = so_far(i, start[i * next_variable]);
      const bool stays = nothing_counts || value == end[i * next_variable];
      values_[i] = stays ? value : none;
      any_ |= stays;
    }
  }

  // Most others show by their mean that they aren't constant. s is the state of all observations, the last n of which
  // have come now. A given mean may be a plain sum of doubles over their number.
  template <class S, class M> bool may_have(const State<S, M>& s, i64 n, bool mean_is_given) {
    any_ = any_ && s.weight > 0;
    if (!any_) return false;
    constexpr double epsilon = std::numeric_limits<T>::epsilon(),
                     double_epsilon = std::numeric_limits<double>::epsilon();
    const double count = double(s.weight) / s.weight_2 * s.weight;
    const double error =
        mean_is_given ? 2 * epsilon + count * double_epsilon : 4 * epsilon * std::min(n, longest_sum<T>);
    any_ = false;
    for (i64 i = 0; i < p_; ++i) {
      const double value = values_[i];
      if (std::isfinite(value) && std::abs(s.mean()[i] - value) <= error * std::abs(value)) {
        any_ = true;
      } else {
        values_[i] = none;
      }
    }
    return any_;
  }

  // Drops those of a thread's share of the variables that have another value too.
  void check(const Observations<T>& x, i64 thread, i64 threads) const {
    if (any_ && !x.rows && p_ >= 8) return check_columns(x, thread, threads);  // fewer are faster one by one
    for (i64 i = thread; any_ && i < p_; i += threads) {
      if (!std::isnan(values_[i]) && !is_constant(x, i, values_[i])) values_[i] = none;
    }
  }

  // Corrects the state of all observations. A mean that is given stays.
  template <class S, class M> void correct(State<S, M>& s, bool mean_is_given) const {
    for_each([&](i64 i, T value) {
      if (!mean_is_given) s.mean()[i] = value;
      for (int order = 2; order <= 4; ++order) s.central(order)[i] = 0;
      for (i64 j = 0; s.cross_product && j < p_; ++j) s.cross_product[std::max(i, j) * p_ + std::min(i, j)] = 0;
    });
  }
};
