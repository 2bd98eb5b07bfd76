// How each search method finds the cell of one site s: 0 left of the breakpoints, nx right of them, and between them
// the number of breakpoints that are not above s, but nx - 1 at the last one.
//
// A rule is a function object. It also tells from how many sites on the caller's threads pay.
#pragma once
#include "data_fitting/search/buckets.h"
#include "vector_math/lanes.h"

// How many of a register's breakpoints don't lie beyond s.
template <class T> i64 passed(const T* x, T s) { return __builtin_popcount(bits(Lanes<T>::load(x) <= s)); }

// The first breakpoint beyond s, between one that isn't beyond it and one that is.
template <class T> i64 bisect(const T* x, i64 lo, i64 hi, T s) {
  while (hi - lo > 1) {
    const i64 middle = lo + (hi - lo) / 2;
    (x[middle] > s ? hi : lo) = middle;
  }
  return hi;
}

// The cell of s, which lies above `cell`. The steps grow, so that near cells are found at once and far ones soon.
template <class T> i64 cell_above(const T* x, i64 nx, i64 cell, T s) {
  i64 step = 1;
  while (cell + step < nx && !(x[cell + step] > s)) cell += step, step *= 2;
  return bisect(x, cell, std::min(cell + step, nx), s);
}

// The cell of s, found outward from a guess. A site that is no number keeps the guess.
template <class T> i64 cell_near(const T* x, i64 nx, i64 guess, T s) {
  if (guess < nx && s >= x[guess]) return cell_above(x, nx, guess, s);
  i64 cell = guess, step = 1;
  while (cell - step >= 0 && x[cell - step] > s) cell -= step, step *= 2;
  return bisect(x, std::max<i64>(cell - step, -1), cell, s);
}

// The cells per unit of length, for nx breakpoints between two ends.
template <class T> T cell_density(T first, T last, i64 nx) { return T(double(nx - 1) / double(last - first)); }

// The cell of a site that isn't left of the first breakpoint, by the mean density alone. It lies in 1 .. nx.
template <class T> class EvenCells {
  T first_, density_;
  i64 nx_;

 public:
  // Ends that descend have a negative density, which would lead below cell 0.
  EvenCells(T first, T density, i64 nx) : first_(first), density_(std::max(density, T(0))), nx_(nx) {}

  i64 operator()(T s) const {
    const T intervals = (s - first_) * density_;
    return intervals < T(0x1p62) ? std::min(i64(intervals) + 1, nx_) : nx_;  // what is larger, or NaN, fits no integer
  }
};

// On a uniform grid the arithmetic decides, also when it rounds a site over a breakpoint.
template <class T> struct UniformRule {
  T first, last;
  i64 nx;
  EvenCells<T> even_cell;

  UniformRule(T first, T last, T density, i64 nx) : first(first), last(last), nx(nx), even_cell(first, density, nx) {}

  i64 operator()(T s, i64 /* guess */ = 0) const {
    if (s == last) return nx - 1;
    return first <= s ? even_cell(s) : 0;
  }
  static bool threads_pay(i64 nsite, i64) { return nsite > (Prec<T>::is_double ? 5000 : 8192); }
};

template <class T> struct QuasiUniformRule {
  const T* x;
  i64 nx;
  EvenCells<T> even_cell;

  QuasiUniformRule(const T* x, i64 nx, T density) : x(x), nx(nx), even_cell(x[0], density, nx) {}

  i64 operator()(T s) const {
    if (!(x[0] <= s)) return 0;
    if (s == x[nx - 1]) return nx - 1;
    const i64 guess = even_cell(s);
    constexpr i64 lanes = Lanes<T>::count;
    if (nx >= lanes) {  // as a rule the cell is one of a few around the guess
      const i64 lo = std::clamp<i64>(guess - lanes / 2, 0, nx - lanes), n = passed(x + lo, s);
      if (0 < n && n < lanes) return lo + n;
    }
    return cell_near(x, nx, guess, s);
  }
  bool threads_pay(i64 nsite, i64 threads) const {
    return nsite > 300 || (nsite > 150 && (nx >= 600 || (threads >= 4 && nx >= 40)));
  }
};

// Goes up from the cell of the site before. Sites that don't ascend get no smaller cells.
template <class T> struct SortedRule {
  const T* x;
  i64 nx;
  i64 cell;

  i64 operator()(T s) {
    if (cell < nx && x[cell] > s) return cell;
    if (s == x[nx - 1]) return nx - 1;
    if (cell < nx) cell = cell_above(x, nx, cell, s);
    return cell;
  }
  static bool threads_pay(i64 nsite, i64) { return nsite > 3000; }
};

// Goes out from the cell round which the caller expects the sites.
template <class T> struct PeakRule {
  const T* x;
  i64 nx;
  i64 peak;

  // As a float, nx may have been rounded up.
  PeakRule(const T* x, i64 nx, T apriori_cell) : x(x), nx(nx), peak(std::min(i64(apriori_cell), nx)) {}

  i64 operator()(T s) const { return s == x[nx - 1] ? nx - 1 : cell_near(x, nx, peak, s); }
  bool threads_pay(i64 nsite, i64) const { return nsite > 1200 || nx > 1200; }
};

// Narrows the breakpoints of the site's bucket, or all of them when the task has no table, down to the cell. It does so
// without branches that depend on the site, which the processor could only guess.
template <class T> struct HybridRule {
  static constexpr i64 few_breakpoints = Prec<T>::is_double ? 16 : 32;
  static constexpr i64 window = 32;

  const T* x;
  i64 nx;
  T first, last;
  SearchBucketTable table;
  i64 count;
  T scale;
  SearchBucket all;
  i64 nan_cell;

  HybridRule(const T* x, i64 nx, SearchBucketTable table, i64 count, T scale)
      : x(x), nx(nx), first(x[0]), last(x[nx - 1]), table(table), count(count), scale(scale), all{0, nx - 1} {
    i64 lo = bracket(0).lo, hi = bracket(0).hi;
    while (hi - lo > 40) lo += (hi - lo) / 2;
    nan_cell = hi - lo > 1 ? lo : hi;
    if (nx < window) this->table = nullptr;
  }

  const SearchBucket& bracket(i64 bucket) const { return table ? table[bucket] : all; }

  i64 operator()(T s) const {
    if (!(first <= s && s < last)) return outside(s);
    const SearchBucket& ends = bracket(bucket_of(s, first, scale, count));
    i64 lo = ends.lo;
    auto skip = [&](i64 n) { lo += x[lo + n] <= s ? n : 0; };
    for (i64 n = ends.hi - lo; n > (nx < window ? 1 : window); n -= n / 2) skip(n / 2);
    if (nx < window) return lo + 1;

    constexpr i64 lanes = Lanes<T>::count;
    lo = std::min(lo, nx - window);
    for (i64 n = window / 2; n >= 2 * lanes; n /= 2) skip(n);
    return lo + passed(x + lo, s) + passed(x + lo + lanes, s);
  }
  i64 outside(T s) const { return s < first ? 0 : s > last ? nx : s == last ? nx - 1 : nan_cell; }

  bool threads_pay(i64 nsite, i64 threads) const {
    if (nx <= few_breakpoints) return false;
    return nsite > (Prec<T>::is_double ? 2000 : 1000) || (nsite > 600 && threads <= 4) || (nsite > 300 && threads == 2);
  }
};

// Corrects a caller's guess. A guess stands for both ends of its cell.
template <class T> struct GuessRule {
  const T* x;
  i64 nx;

  i64 operator()(T s, i64 guess) const {
    guess = std::clamp<i64>(guess, 0, nx);
    if (guess < nx && s == x[guess]) return guess;
    return s == x[nx - 1] ? nx - 1 : cell_near(x, nx, guess, s);
  }
};
