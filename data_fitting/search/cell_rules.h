// How each search method finds the cell of one site s: 0 left of the breakpoints, nx right of them, and between them
// the number of breakpoints that are not above s, but nx - 1 at the last one. Whatever the site and the breakpoints
// are, the cell lies in 0 .. nx and nothing beyond x is read.
//
// A rule is a function object. It also tells for how many sites the caller's threads pay.
#pragma once
#include "data_fitting/search/buckets.h"
#include "vector_math/lanes.h"

inline namespace fitting {

// With fewer sites the search entry doesn't even ask how many threads there are.
inline constexpr i64 many_sites = 32;

// How many of a register's breakpoints, from x on, are not above s.
template <class T> i64 count_not_above(const T* x, T s) { return std::popcount(bits(Lanes<T>::load(x) <= s)); }

// Is any of n sites no number? Whole registers are looked at first. Inlined, that would slow down calls for one site.
template <class T> [[gnu::noinline]] bool any_missing(const T* site, i64 n) {
  constexpr i64 lanes = Lanes<T>::count;
  Mask<T> missing{};
  i64 i = 0;
  for (; i + lanes <= n; i += lanes) missing |= Lanes<T>::load(site + i) != Lanes<T>::load(site + i);
  bool any = bits(missing);
  for (; i < n; ++i) any |= std::isnan(site[i]);
  return any;
}

// Bisection for the first breakpoint above s, between one that isn't above it and one that is.
template <class T> i64 bisect(const T* x, i64 lo, i64 hi, T s) {
  while (hi - lo > 1) {
    const i64 middle = lo + (hi - lo) / 2;
    (x[middle] > s ? hi : lo) = middle;
  }
  return hi;
}

// Exponential search for the cell of s, which lies above `cell`: near cells are found at once, and far ones soon.
template <class T> i64 cell_above(const T* x, i64 nx, i64 cell, T s) {
  i64 step = 1;
  for (; cell + step < nx && !(x[cell + step] > s); step *= 2) cell += step;
  return bisect(x, cell, std::min(cell + step, nx), s);
}

// The same in either direction from a guess. A site that is no number keeps the guess.
template <class T> i64 cell_near(const T* x, i64 nx, i64 guess, T s) {
  if (guess < nx && s >= x[guess]) return cell_above(x, nx, guess, s);
  i64 cell = guess, step = 1;
  for (; cell - step >= 0 && x[cell - step] > s; step *= 2) cell -= step;
  return bisect(x, std::max<i64>(cell - step, -1), cell, s);
}

// The intervals per unit of length, for nx breakpoints between two ends.
template <class T> T cell_density(T first, T last, i64 nx) { return T(double(nx - 1) / double(last - first)); }

// The cell of a site that isn't left of the first breakpoint, by the mean density alone. It lies in 1 .. max_cell.
template <class T> class CellByDensity {
  static constexpr T integer_limit = 0x1p62;  // below it a number converts to an i64, with room to add 1

  T first_, density_;
  i64 max_cell_;

 public:
  // Ends that descend have a negative density, which would lead below cell 0.
  CellByDensity(T first, T density, i64 max_cell)
      : first_(first), density_(std::max(density, T(0))), max_cell_(max_cell) {}

  i64 operator()(T s) const {
    const T intervals = (s - first_) * density_;
    return intervals < integer_limit ? std::min(i64(intervals) + 1, max_cell_) : max_cell_;
  }
};

// On a uniform grid the arithmetic decides, also when it rounds a site over a breakpoint, but not over the last one.
template <class T> class UniformRule {
  T first_, last_;
  i64 nx_;
  CellByDensity<T> by_density_;

 public:
  UniformRule(T first, T last, T density, i64 nx)
      : first_(first), last_(last), nx_(nx), by_density_(first, density, nx - 1) {}

  i64 operator()(T s, i64 /* guess */ = 0) const {
    if (s > last_) return nx_;
    return first_ <= s ? by_density_(s) : 0;
  }
  static bool threads_pay(i64 nsite, i64 /* threads */) { return nsite > (is_double<T> ? 5000 : 8192); }
};

// Takes that arithmetic as a guess, and corrects it.
template <class T> class QuasiUniformRule {
  const T* x_;
  i64 nx_;
  CellByDensity<T> by_density_;

 public:
  QuasiUniformRule(const T* x, i64 nx, T density) : x_(x), nx_(nx), by_density_(x[0], density, nx) {}

  i64 operator()(T s) const {
    if (!(x_[0] <= s)) return 0;
    if (s == x_[nx_ - 1]) return nx_ - 1;
    const i64 guess = by_density_(s);
    constexpr i64 lanes = Lanes<T>::count;
    if (nx_ >= lanes) {  // as a rule the cell is one of a few around the guess
      const i64 lo = std::clamp<i64>(guess - lanes / 2, 0, nx_ - lanes), n = count_not_above(x_ + lo, s);
      if (0 < n && n < lanes) return lo + n;
    }
    return cell_near(x_, nx_, guess, s);
  }
  bool threads_pay(i64 nsite, i64 threads) const {
    return nsite > 300 || (nsite > 150 && (nx_ >= 600 || (threads >= 4 && nx_ >= 40)));
  }
};

// Goes up from the cell of the site before. Sites that don't ascend get no smaller cells. One that is no number gets
// nx, and leaves the next one where it would have begun.
template <class T> struct SortedRule {
  const T* x;
  i64 nx;
  i64 cell;
  SearchBucketTable table;  // the hybrid search's, with its count and scale, which only find_distant_cells() reads
  i64 bucket_count;
  T bucket_scale;

  i64 operator()(T s) {
    if (cell < nx && x[cell] > s) return cell;
    if (s == x[nx - 1]) return nx - 1;
    if (std::isnan(s)) return nx;
    if (cell < nx) cell = cell_above(x, nx, cell, s);
    return cell;
  }
  static bool threads_pay(i64 nsite, i64 /* threads */) { return nsite > 3000; }
};

// Goes out from the cell round which the caller expects the sites.
template <class T> class PeakRule {
  const T* x_;
  i64 nx_, peak_;

 public:
  // As a float, nx may have been rounded up.
  PeakRule(const T* x, i64 nx, T apriori_cell) : x_(x), nx_(nx), peak_(std::min(i64(apriori_cell), nx)) {}

  i64 operator()(T s) const { return s == x_[nx_ - 1] ? nx_ - 1 : cell_near(x_, nx_, peak_, s); }
  bool threads_pay(i64 nsite, i64 /* threads */) const { return nsite > 1200 || nx_ > 1200; }
};

// Finds the cell in three steps, without branches that depend on the site, which the processor could only guess:
//   1. The site's bucket tells two breakpoints that it lies between. Without a table these are the first and the last.
//   2. Bisection brings them closer, until at most `window` intervals are left between them.
//   3. In the window that begins there, every site takes the same few steps.
// On a grid shorter than the window, bisection goes on to the end.
template <class T> class HybridRule {
 public:
  HybridRule(const T* x, i64 nx, SearchBucketTable table, i64 bucket_count, T bucket_scale)
      : x_(x),
        nx_(nx),
        first_(x[0]),
        last_(x[nx - 1]),
        table_(table),
        bucket_count_(bucket_count),
        bucket_scale_(bucket_scale),
        whole_grid_{0, nx - 1},
        first_bucket_(bucket(0)) {
    if (nx < window) table_ = nullptr;
  }
  // For a whole call. With many sites on a short grid, a site that is no number counts as above all breakpoints.
  HybridRule(const SplineTask<T>& task, i64 nsite)
      : HybridRule(task.x, task.nx, task.bucket_table, task.bucket_count, task.bucket_scale) {
    nan_is_above_all_ = nsite >= many_sites && nx_ <= short_grid;
  }

  i64 operator()(T s) const {
    if (!(first_ <= s && s < last_)) return outer_cell(s);
    const SearchBucket& ends = bucket(bucket_of(s, first_, bucket_scale_, bucket_count_));
    if (nx_ < window) return bisect_bucket(ends, 1, s) + 1;
    const i64 lo = bisect_bucket(ends, window, s);
    return cell_in_window(std::min(lo, nx_ - window), s);
  }

  bool threads_pay(i64 nsite, i64 threads) const {
    if (nx_ <= short_grid) return false;
    return nsite > (is_double<T> ? 2000 : 1000) || (nsite > 600 && threads <= 4) || (nsite > 300 && threads == 2);
  }

 private:
  static constexpr i64 short_grid = 4 * Lanes<T>::count;  // its breakpoints fill four registers
  static constexpr i64 window = search_window;

  // Goes `step` breakpoints up from lo, unless that leads above the site.
  i64 try_step(i64 lo, i64 step, T s) const { return lo + (x_[lo + step] <= s ? step : 0); }

  // Where the last `max_length` intervals begin, or fewer. Throughout, x[lo] <= s < x[lo + n].
  i64 bisect_bucket(const SearchBucket& ends, i64 max_length, T s) const {
    i64 lo = ends.lo;
    for (i64 n = ends.hi - lo; n > max_length; n -= n / 2) lo = try_step(lo, n / 2, s);
    return lo;
  }

  // Steps up until two registers hold the breakpoints that are left.
  i64 cell_in_window(i64 lo, T s) const {
    constexpr i64 lanes = Lanes<T>::count;
    for (i64 step = window / 2; step >= 2 * lanes; step /= 2) lo = try_step(lo, step, s);
    return lo + count_not_above(x_ + lo, s) + count_not_above(x_ + lo + lanes, s);
  }

  // As a rule a site that is no number counts as lying in the first bucket. It is bisected into the upper half until at
  // most `scan_length` intervals are left, and lies above none of their breakpoints, unless only one interval is left.
  i64 nan_cell() const {
    if (nan_is_above_all_) return nx_;
    constexpr i64 scan_length = 40;
    auto [lo, hi] = first_bucket_;
    while (hi - lo > scan_length) lo += (hi - lo) / 2;
    return hi - lo > 1 ? lo : hi;
  }

  const SearchBucket& bucket(i64 k) const { return table_ ? table_[k] : whole_grid_; }
  i64 outer_cell(T s) const {
    if (s < first_) return 0;
    if (s > last_) return nx_;
    return s == last_ ? nx_ - 1 : nan_cell();
  }

  const T* x_;
  i64 nx_;
  T first_, last_;
  SearchBucketTable table_;
  i64 bucket_count_;
  T bucket_scale_;
  SearchBucket whole_grid_, first_bucket_;
  bool nan_is_above_all_ = false;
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

}  // namespace fitting
