// Values of given ranks, found without sorting all: Floyd and Rivest's selection, with one sample.
#pragma once
#include <cmath>
#include <limits>

#include "statistics/order/variables.h"
#include "statistics/primitives/random_places.h"
#include "statistics/primitives/split.h"
#include "statistics/registers.h"
#include "support/by_precision.h"

// How a selection ended: the values were found, or there is a NaN, or the sample misled.
enum class Selected { values, nan, nothing };

// One variable's values and a sorted sample of them, which tells about where any rank lies. The median of 30,000 values
// most likely lies between items 189 and 278 of a sample of 468. So do some 5,700 values, and it is sought among
// these.
template <class T> class Selection {
  const Series<const T> x_;
  const i64 n_;
  const bool may_be_any_zero_;
  const i64 sample_step_, sample_size_;
  T *const sample_, *const near_;

  i64 first_ = 0, end_ = 0;  // the ranks of the values in near_

  // Ranks that have the same value.
  struct Run {
    T value;
    i64 first, end;

    bool has(i64 rank) const { return first <= rank && rank < end; }
  } run_ = {};  // the last one found

  // A value that most likely is less, or greater, than that of a rank. Its place in a sample of m has a standard
  // deviation of at most sqrt(m) / 2, and the bound lies four of those off.
  T bound(i64 rank, int sign) const {
    const double expected = double(rank) / double(n_) * double(sample_size_);
    const i64 i = i64(expected + sign * (2 * std::sqrt(double(sample_size_)) + 1));
    return i >= 0 && i < sample_size_ ? sample_[i] : sign * std::numeric_limits<T>::infinity();
  }

  static Register<T> load(const T* x, i64 j) { return Lanes<T>::load(x + j); }
  static Register<T> load(Series<const T> x, i64 j) {
    return Lanes<T>::gather([=](int lane) { return x[j + lane]; });
  }

  // Copies the values that aren't beyond two bounds to near_, in their order. Returns whether there is no NaN.
  template <class Array> bool gather(Array x, T low, T high) {
    constexpr int lanes = Lanes<T>::count;
    i64 below = 0, count = 0, j = 0;
    unsigned are_nan = 0;
    // if (v < low) ++below; else if (!(v > high)) near_[count++] = v;
    for (; j + lanes <= n_; j += lanes) {
      const Register<T> v = load(x, j);
      const unsigned are_below = bits(v < low), are_beyond = are_below | bits(v > high);
      store_bits(near_ + count, with_last<T>(BitLanes<T>(v), are_beyond));
      count += lanes - std::popcount(are_beyond);
      below += std::popcount(are_below);
      are_nan |= bits(v != v);
    }
    for (; j < n_; ++j) {
      const T v = x[j];
      near_[count] = v;
      count += !(v < low || v > high);
      below += v < low;
      are_nan |= v != v;
    }
    first_ = below;
    end_ = below + count;
    return are_nan == 0;
  }

  // How many of the values in near_ a comparison holds for.
  template <class Is> i64 count_if(const Is& is) const {
    i64 result = 0;
    for_elements<T>(end_ - first_,
                    [&](auto at) { result += std::popcount(bits(is(at.load(near_))) & ((1u << at.live) - 1)); });
    return result;
  }
  i64 count_same(T value) const {
    return count_if([=](auto v) { return Mask<T>(v) == Mask<T>(all(value)); });
  }

  // Whether the value is a zero whose sign the selection tells, as there are zeros of both signs.
  bool picks_sign(T value) const {
    return value == 0 && may_be_any_zero_ && count_same(-T(0)) > 0 && count_same(T(0)) > 0;
  }

  // The run of a rank whose value is a zero. -0 comes before 0: of {-1, -0, 0, 0, 2}, rank 1 has a -0, and the ranks 2
  // and 3 have a 0.
  Run run_of_zeros(i64 rank) const {
    const i64 positive = first_ + count_if([](auto v) { return Mask<T>(v) < 0; });
    if (rank < positive) return {-T(0), positive - count_same(-T(0)), positive};
    return {T(0), positive, positive + count_same(T(0))};
  }

 public:
  // Takes room for n values, and a buffer to sort them. If there are zeros of both signs, the sorted order tells which
  // one is found, or with may_be_any_zero, the order in which they come.
  Selection(Series<const T> x, i64 n, bool may_be_any_zero, T* room, T* buffer)
      : x_(x),
        n_(n),
        may_be_any_zero_(may_be_any_zero),
        sample_step_(std::max<i64>(may_be_any_zero ? 64 : 16, n / longest_whole_sort + 1)),
        sample_size_(n / sample_step_),
        sample_(buffer),
        near_(room) {
    RandomPlaces places;
    for (i64 i = 0; i < sample_size_; ++i) sample_[i] = x[sample_step_ * i + places.next(sample_step_)];
    if (sample_size_ > 0) sort_values(sample_, room, sample_size_);
  }

  // Finds the values of a rank and the next one, or of the last rank alone.
  Selected find(i64 rank, T& value, T& next) {
    const i64 next_rank = std::min(rank + 1, n_ - 1);
    if (run_.has(rank) && run_.has(next_rank)) {
      value = next = run_.value;
      return Selected::values;
    }
    const T low = bound(rank, -1), high = bound(rank, 1);
    const bool are_numbers = x_.dense() ? gather(x_.dense(), low, high) : gather(x_, low, high);
    if (!are_numbers) return Selected::nan;
    if (rank < first_ || next_rank >= end_) return Selected::nothing;

    // Flags need no selection: of {0, 1, 0, 0, 1}, the ranks 0 to 2 have the lower bound, and 3 and 4 the upper one.
    const Run lows{low, first_, first_ + count_if([=](auto v) { return v <= low; })};
    const Run highs{high, first_ + count_if([=](auto v) { return v < high; }), end_};
    const Run run = lows.has(rank) ? lows : highs, next_run = lows.has(next_rank) ? lows : highs;
    if (run.has(rank) && next_run.has(next_rank) && !picks_sign(run.value)) {
      run_ = run;
      next = next_run.value;
    } else {
      const T found = by_precision<T>(__kivsQSortSelect, __kivdQSortSelect)(end_ - first_, near_, rank - first_);
      run_ = {found, rank, rank + 1};
      next = *std::min_element(near_ + (next_rank - first_), near_ + (end_ - first_));
    }
    if (run_.value == 0 && !may_be_any_zero_) run_ = run_of_zeros(rank);
    value = run_.value;
    return Selected::values;
  }
};
