// What distributions of whole numbers share.
#pragma once
#include <bit>
#include <limits>

#include "random/distributions/frame.h"

// The largest number of type T that fits a result. It stands for all above it.
template <class T> constexpr T largest_result = sizeof(T) == 4 ? 0x1.fffffep30 : INT32_MAX;

// How many uniform numbers are drawn at once. Only the callback of an abstract stream can tell.
constexpr int uniform_batch = 1024, inversion_batch = 2048;

// Draws uniform numbers on [a, b), a batch at a time, and hands them to take(count, u).
template <class T, int batch = uniform_batch, class Take>
int draw_uniform(StreamState* stream, int n, const Take& take, std::type_identity_t<T> a = 0,
                 std::type_identity_t<T> b = 1) {
  T u[batch];
  int status = KIV_OK;
  for (int count; n > 0; n -= count) {
    count = std::min(n, batch);
    status = uniform(stream, count, u, a, b);
    if (status < 0) return status;
    take(count, u);
  }
  return status;
}

// The distribution function at 0, 1, ... from f, the probability of 0. next(f, k) is that of k from that of k - 1.
template <class Next> void accumulate(double f, int size, double* cdf, const Next& next) {
  double sum = 0;
  for (int k = 0; k < size; ++k) {
    sum += f;
    cdf[k] = sum;
    f = next(f, k + 1);
  }
}

// Chen and Asau's guide table. It finds uniform numbers in a table of a distribution function: the least k with cdf[k]
// above u, or the table's size. For each of some equal parts of the unit interval it knows where to start.
class GuideTable {
  static constexpr int max_parts = 256;

  const double* cdf_;
  int size_, parts_, start_[max_parts];

  // Up to 4 searches take less time than to make a guide. For more, 4 parts for each search pay.
  static int parts_for(double searches) {
    constexpr int few_searches = 4, parts_per_search = 4;
    if (!(searches > few_searches)) return 1;
    return int(std::bit_ceil(unsigned(std::min<double>(searches * parts_per_search, max_parts))));
  }

 public:
  // Products with the number of parts are exact, since it is a power of two.
  GuideTable(const double* cdf, int size, double searches) : cdf_(cdf), size_(size), parts_(parts_for(searches)) {
    int part = 0;
    for (int k = 0; k < size && part < parts_; ++k) {
      const int end = int(std::ceil(std::min(1., cdf[k]) * parts_));  // how many parts begin below cdf[k]
      for (; part < end; ++part) start_[part] = k;
    }
    for (; part < parts_; ++part) start_[part] = size;
  }

  // A stream that a caller feeds may give numbers outside the unit interval.
  int find(double u) const {
    int k = start_[int(std::min(std::max(0., u * parts_), parts_ - 1.))];
    while (k < size_ && cdf_[k] <= u) ++k;
    return k;
  }
};

// Beyond a table's end, the distribution function grows until rounding stops it. Taken in order, all numbers need one
// walk. Binomial and Poisson laws end it within 40 steps, and the hypergeometric one at once. The negative binomial law
// can take some 30 / p, and therefore comes here only with p from 2^-20 on.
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

// Inversion: each result is the least k whose distribution function is above one uniform number.
template <int batch, class Next>
int invert(StreamState* stream, int n, i32* r, const double* cdf, int size, const Next& next) {
  const GuideTable guide(cdf, size, n);
  return draw_uniform<double, batch>(stream, n, [&](int count, const double* u) {
    int beyond[batch], count_beyond = 0;
    for (int i = 0; i < count; ++i) {
      const int k = guide.find(u[i]);
      r[i] = k;
      beyond[count_beyond] = i;
      count_beyond += k == size;
    }
    if (count_beyond > 0) invert_beyond(count_beyond, beyond, u, r, cdf, size, next);
    r += count;
  });
}
