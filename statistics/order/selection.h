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
  const Series<const T> x_;
  const i64 n_, sample_step_, sample_size_;
  T *const sample_, *const near_;

  // A value that most likely is less, or greater, than that of a rank. Its place in a sample of m has a standard
  // deviation of at most sqrt(m) / 2, and the bound lies four of those off.
  T bound(i64 rank, int sign) const {
    const double expected = double(rank) / double(n_) * double(sample_size_);
    const i64 i = i64(expected + sign * (2 * std::sqrt(double(sample_size_)) + 1));
    return i >= 0 && i < sample_size_ ? sample_[i] : sign * std::numeric_limits<T>::infinity();
  }

  // How many of the first values in near_ a comparison holds for.
  template <class Is> i64 count_if(i64 count, const Is& is) const {
    i64 result = 0;
    for_elements<T>(count, [&](auto at) { result += std::popcount(bits(is(at.load(near_))) & ((1u << at.live) - 1)); });
    return result;
  }

  // How many of them are x. Zeros count only if all have the same sign.
  i64 count_equal(i64 count, T x) const {
    auto has_bits_of = [](T y) { return [=](auto v) { return Mask<T>(v) == Mask<T>(all(y)); }; };
    return x == 0 && count_if(count, has_bits_of(-x)) > 0 ? 0 : count_if(count, has_bits_of(x));
  }

 public:
  // Has room for n values, and a buffer to sort them.
  Selection(Series<const T> x, i64 n, T* room, T* buffer)
      : x_(x),
        n_(n),
        sample_step_(std::max<i64>(64, n / longest_whole_sort + 1)),
        sample_size_(n / sample_step_),
        sample_(buffer),
        near_(room) {
    RandomPlaces places;
    for (i64 i = 0; i < sample_size_; ++i) sample_[i] = x[sample_step_ * i + places.next(sample_step_)];
    if (sample_size_ > 0) sort_values(sample_, room, sample_size_);
  }

  // Finds the values of a rank and the next one, or of the last rank alone.
  Selected find(i64 rank, T& value, T& next) const {
    const T low = bound(rank, -1), high = bound(rank, 1);
    i64 below = 0, count = 0, j = 0;  // the values between the bounds go to near_
    const T* const dense = x_.dense();
    constexpr int lanes = Lanes<T>::count;
    for (; j + lanes <= n_; j += lanes) {
      const Register<T> v = dense ? Lanes<T>::load(dense + j) : Lanes<T>::gather([&](int i) { return x_[j + i]; });
      const unsigned is_below = bits(v < low), is_far = is_below | bits(v > high);
      store_bits(near_ + count, with_last<T>(BitLanes<T>(v), is_far));
      count += lanes - std::popcount(is_far);
      below += std::popcount(is_below);
    }
    for (; j < n_; ++j) {
      const T v = x_[j];
      near_[count] = v;
      count += !(v < low || v > high);
      below += v < low;
    }
    if (count_if(count, [](auto v) { return v != v; }) > 0) return Selected::nan;
    const i64 k = rank - below, k_next = std::min(rank + 1, n_ - 1) - below;
    if (k < 0 || k_next >= count) return Selected::nothing;

    // Of flags, each bound is 0 or 1, and equals half of the values. These need no order.
    const i64 lows = count_equal(count, low), highs = count_equal(count, high);
    if (k_next < lows || k >= count - highs) {
      value = next = k_next < lows ? low : high;
      return Selected::values;
    }
    value = by_precision<T>(__kivsQSortSelect, __kivdQSortSelect)(count, near_, k);
    next = *std::min_element(near_ + k_next, near_ + count);
    return Selected::values;
  }
};
