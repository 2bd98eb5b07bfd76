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

// One variable's values and a sorted sample of them, which tells about where any rank lies.
template <class T> class Selection {
  const T* const x_;
  const i64 n_;
  const bool may_be_any_zero_;
  const i64 sample_step_, sample_size_;
  T *const sample_, *const near_;

  // Ranks whose values are equal. Of zeros, those before `positive` have a minus sign.
  struct Run {
    T value;
    i64 first, end, positive = 0;

    T at(i64 rank) const { return rank < positive ? -value : value; }
  } run_ = {};  // the last one found

  // A value that most likely is less, or greater, than that of a rank. Its place in a sample of m has a standard
  // deviation of at most sqrt(m) / 2, and the bound lies four of those off.
  T bound(i64 rank, int sign) const {
    const double expected = double(rank) / double(n_) * double(sample_size_);
    const i64 i = i64(expected + sign * (2 * std::sqrt(double(sample_size_)) + 1));
    return i >= 0 && i < sample_size_ ? sample_[i] : sign * std::numeric_limits<T>::infinity();
  }

  // Copies the values that aren't beyond two bounds to near_, in their order, and NaNs too. Returns how many are below,
  // and how many are near.
  std::pair<i64, i64> gather(T low, T high) const {
    constexpr int lanes = Lanes<T>::count;
    i64 below = 0, count = 0, j = 0;
    for (; j + lanes <= n_; j += lanes) {
      const Register<T> v = Lanes<T>::load(x_ + j);
      const unsigned are_below = bits(v < low), are_beyond = are_below | bits(v > high);
      store_bits(near_ + count, with_last<T>(BitLanes<T>(v), are_beyond));
      count += lanes - std::popcount(are_beyond);
      below += std::popcount(are_below);
    }
    for (; j < n_; ++j) {
      const T v = x_[j];
      near_[count] = v;
      count += !(v < low || v > high);
      below += v < low;
    }
    return {below, count};
  }

  // How many of the first values in near_ a comparison holds for.
  template <class Is> i64 count_if(i64 count, const Is& is) const {
    i64 result = 0;
    for_elements<T>(count, [&](auto at) { result += std::popcount(bits(is(at.load(near_))) & ((1u << at.live) - 1)); });
    return result;
  }
  i64 count_same_bits(i64 count, T x) const {
    return count_if(count, [=](auto v) { return Mask<T>(v) == Mask<T>(all(x)); });
  }

  // How many of them equal x; but none if that is a zero, and there are zeros of the other sign.
  i64 count_equal(i64 count, T x) const {
    return x == 0 && count_same_bits(count, -x) > 0 ? 0 : count_same_bits(count, x);
  }

  // All zeros: if one is in near_, so are the others.
  Run zeros(i64 count) const {
    const i64 first = count_if(count, [](auto v) { return v < 0; });
    const i64 end = first + count_if(count, [](auto v) { return v == 0; });
    return {T(0), first, end, first + count_same_bits(count, -T(0))};
  }

  // Remembers a run of places in near_. The first of these has the rank `below`.
  void keep(const Run& run, i64 below) { run_ = {run.value, below + run.first, below + run.end, below + run.positive}; }

 public:
  // Has room for n values, and a buffer to sort them. If there are zeros of both signs, the sorted order tells which
  // one is found, or with may_be_any_zero, the order in which they come.
  Selection(const T* x, i64 n, bool may_be_any_zero, T* room, T* buffer)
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
    if (rank >= run_.first && next_rank < run_.end) {
      value = next = run_.at(rank);
      return Selected::values;
    }
    const T low = bound(rank, -1), high = bound(rank, 1);
    const auto [below, count] = gather(low, high);
    if (count_if(count, [](auto v) { return v != v; }) > 0) return Selected::nan;
    const i64 k = rank - below, k_next = next_rank - below;
    if (k < 0 || k_next >= count) return Selected::nothing;

    // Of flags, each bound is 0 or 1, and so is every value near it. Such ranks need no selection.
    const Run lows{low, 0, count_equal(count, low)}, highs{high, count - count_equal(count, high), count};
    const bool is_low = k < lows.end, is_high = k >= highs.first;
    if ((is_low || is_high) && (k_next < lows.end || k_next >= highs.first)) {
      keep(is_low ? lows : highs, below);
      value = run_.value;
      next = k_next < lows.end ? low : high;
      return Selected::values;
    }
    value = by_precision<T>(__kivsQSortSelect, __kivdQSortSelect)(count, near_, k);
    if (value == 0 && !may_be_any_zero_) {
      keep(zeros(count), below);
      value = run_.at(rank);
    }
    next = *std::min_element(near_ + k_next, near_ + count);
    return Selected::values;
  }
};
