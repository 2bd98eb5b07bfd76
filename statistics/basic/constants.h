// Variables whose observations are all the same. Such a variable has that value for its mean, and central sums of 0.
// The rounded mean of a constant would leave it a variance of 1e-31, say, and with that any correlation.
#pragma once
#include <algorithm>
#include <cmath>
#include <limits>

#include "statistics/basic/state.h"
#include "statistics/registers.h"

template <class T> class Constants {
  static constexpr T none = std::numeric_limits<T>::quiet_NaN();
  static constexpr int lanes = Lanes<T>::count;

  T* const values_;  // each variable's value, or `none` if it isn't constant
  const i64 p_;
  bool any_ = false;

  static bool has_no_weight(const Observations<T>& x, i64 j) { return x.weights && x.weights[j] == 0; }

  // Does a row hold but one value, apart from observations without weight?
  static bool is_constant(const Observations<T>& x, const T* row, T value) {
    constexpr int block = 8 * lanes;
    i64 j = 0;
    for (; j + block <= x.n; j += block) {
      Mask<T> others{};
      for (i64 k = j; k < j + block; k += lanes) {
        const Mask<T> differs = Lanes<T>::load(row + k) != value;
        others |= x.weights ? differs & (Lanes<T>::load(x.weights + k) != 0) : differs;
      }
      if (bits(others)) return false;
    }
    while (j < x.n && (row[j] == value || has_no_weight(x, j))) ++j;
    return j == x.n;
  }

  // Drops those variables of a register that have another value too among some columns.
  template <bool whole> void check_columns(const Observations<T>& x, i64 first, i64 end, Elements<T, whole> at) const {
    const Register<T> values = at.load(values_);
    Mask<T> others = values != values;
    for (i64 j = first; j < end && bits(others) != (1u << lanes) - 1; ++j) {
      if (!has_no_weight(x, j)) others |= at.load(x.x + j * x.p) != values;
    }
    at.store(values_, select(others, all(none), values));
  }

 public:
  Constants(T* values, i64 p) : values_(values), p_(p) {}

  // Calls f(i, value) for each constant.
  template <class F> void for_each(const F& f) const {
    for (i64 i = 0; any_ && i < p_; ++i) {
      if (!std::isnan(values_[i])) f(i, values_[i]);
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
    auto value_of = [=](i64 i) {
      const T value = so_far(i, start[i * next_variable]);
      return nothing_counts || value == end[i * next_variable] ? value : none;
    };
    for (i64 i = 0; i < p_ && !any_; ++i) any_ = !std::isnan(value_of(i));
    for (i64 i = 0; any_ && i < p_; ++i) values_[i] = value_of(i);
  }

  // Drops those of a thread's share of the variables that have another value too.
  void check(const Observations<T>& x, i64 thread, i64 threads) const {
    if (!any_) return;
    const i64 registers = (p_ + lanes - 1) / lanes;
    const i64 first = registers * thread / threads * lanes;
    const i64 end = std::min(registers * (thread + 1) / threads * lanes, p_);
    for (i64 i = first; i < end && x.rows; ++i) {
      if (!std::isnan(values_[i]) && !is_constant(x, x.x + i * x.n, values_[i])) values_[i] = none;
    }
    for (i64 j = 0, next; j < x.n && !x.rows; j = next) {
      next = std::min(j + x.cached_columns(), x.n);
      i64 i = first;
      for (; i + lanes <= end; i += lanes) check_columns(x, j, next, Elements<T, true>{i, lanes});
      if (i < end) check_columns(x, j, next, Elements<T, false>{i, int(end - i)});
    }
  }

  // Corrects the state of all observations, whose means may be given. A given mean stays, and unless it is the value
  // but for the rounding of a sum, the variable is none of ours.
  template <class S, class M> void correct(State<S, M>& s, bool mean_is_given) {
    any_ = any_ && s.weight > 0;
    if (!any_) return;
    const double count = double(s.weight) / s.weight_2 * s.weight;
    for (i64 i = 0; i < p_; ++i) {
      const T value = values_[i];
      if (!std::isfinite(value) || (mean_is_given && !is_rounded(s.mean()[i], value, count))) {
        values_[i] = none;
        continue;
      }
      if (!mean_is_given) s.mean()[i] = value;
      for (int order = 2; order <= 4; ++order) s.central(order)[i] = 0;
      for (i64 j = 0; s.cross_product && j < p_; ++j) s.cross_product[std::max(i, j) * p_ + std::min(i, j)] = 0;
    }
  }

  // Is it the mean of `count` such values by a plain sum of doubles?
  static bool is_rounded(double mean, double value, double count) {
    const double error = 2 * std::numeric_limits<T>::epsilon() + count * std::numeric_limits<double>::epsilon();
    return std::abs(mean - value) <= error * std::abs(value);
  }
};
