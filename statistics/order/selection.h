// Values of given ranks, found without sorting all: Floyd and Rivest's selection, with one sample.
#pragma once
#include <cmath>
#include <limits>

#include "statistics/order/variables.h"
#include "statistics/primitives/random_places.h"
#include "support/by_precision.h"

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

  // The values of a rank and the next one, or of the last rank alone. False if the sample misled or there are NaNs.
  bool find(i64 rank, T& value, T& next) const {
    const T low = bound(rank, -1), high = bound(rank, 1);
    i64 below = 0, count = 0;
    for (i64 j = 0; j < n_; ++j) {
      const T v = x_[j];
      const bool is_below = v < low;
      const bool is_above = v > high;
      near_[count] = v;
      count += !(is_below | is_above);
      below += is_below;
    }
    const i64 numbers = std::count_if(near_, near_ + count, [](T v) { return !std::isnan(v); });
    const i64 k = rank - below, k_next = std::min(rank + 1, n_ - 1) - below;
    if (numbers < count || k < 0 || k_next >= count) return false;
    value = by_precision<T>(__kivsQSortSelect, __kivdQSortSelect)(count, near_, k);
    next = *std::min_element(near_ + k_next, near_ + count);
    return true;
  }
};
