// What distributions of whole numbers share. Include it first.
#pragma once
#include <bit>

#include "random/distributions/frame.h"

// x without its fraction. One that no i32 can hold gives the least i32.
template <class T> i32 whole(T x) {
  const bool fits = std::abs(x) < T(0x1p31);
  const i32 result = i32(fits ? x : 0);
  return fits ? result : INT32_MIN;
}

// Draws uniform numbers on [a, b), at most so many at once, for transform(count, u, r) to make results of them.
template <class T, int most, class Transform>
int transform_uniform(StreamState* stream, int n, i32* r, T a, T b, const Transform& transform) {
  T u[most];
  int status = KIV_OK;
  for (int count; n > 0; n -= count, r += count) {
    count = std::min(n, most);
    status = uniform(stream, count, u, a, b);
    if (status < 0) return status;
    transform(count, u, r);
  }
  return status;
}

// The distribution function at 0, 1, ... from f, the probability of 0. next(f, k) is that of k from that of k - 1.
template <class Next> void accumulate(double f, int size, double* cdf, const Next& next) {
  double sum = 0;
  for (int k = 0; k < size; ++k) {
    cdf[k] = sum += f;
    f = next(f, k + 1);
  }
}

// Finds uniform numbers in a table of a distribution function: the least k with cdf[k] above u, or the table's size.
class Guide {
  static constexpr int most = 256;  // parts of the unit interval

  const double* cdf_;
  int size_, parts_, start_[most + 1];

  int search(int k, double u) const {
    while (k < size_ && cdf_[k] <= u) ++k;
    return k;
  }

 public:
  Guide(const double* cdf, int size, int numbers = most) : cdf_(cdf), size_(size), parts_(numbers < most ? 1 : most) {
    for (int part = 0, k = 0; part <= parts_; ++part) start_[part] = k = search(k, double(part) / parts_);
  }
  int find(double u) const { return search(start_[int(u * parts_)], u); }
};

// Beyond a table's end, the distribution function grows until rounding stops it. Taken in order, all numbers need one
// walk.
template <class Next>
void invert_beyond(int count, int* places, const double* u, i32* r, const double* cdf, int size, const Next& next) {
  std::sort(places, places + count, [u](int i, int j) { return u[i] < u[j]; });
  int k = size - 1;
  while (k > 0 && cdf[k - 1] == cdf[k]) --k;
  double sum = cdf[k], f = k > 0 ? sum - cdf[k - 1] : sum;
  for (int i = 0; i < count; ++i) {
    while (sum <= u[places[i]]) {
      f = next(f, k + 1);
      if (!(sum + f > sum)) break;
      sum += f;
      ++k;
    }
    r[places[i]] = k;
  }
}

// Makes each result of one uniform number: the least k whose distribution function is above it.
template <int most, class Next>
int invert(StreamState* stream, int n, i32* r, const double* cdf, int size, const Next& next) {
  const Guide guide(cdf, size, n);
  return transform_uniform<double, most>(stream, n, r, 0, 1, [&](int count, const double* u, i32* r) {
    int beyond[most], count_beyond = 0;
    for (int i = 0; i < count; ++i) {
      const int k = r[i] = guide.find(u[i]);
      beyond[count_beyond] = i;
      count_beyond += k == size;
    }
    if (count_beyond > 0) invert_beyond(count_beyond, beyond, u, r, cdf, size, next);
  });
}
