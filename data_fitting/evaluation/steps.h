// Splines without polynomials: every site takes the function's value at one breakpoint.
#pragma once
#include <limits>

#include "data_fitting/evaluation/block.h"
#include "data_fitting/search/cell_rules.h"

namespace evaluation {

// The step kinds tell which breakpoint serves site i: `plain` from its cell, and `grouped`, in the callback form, from
// its piece.
struct StepLeft {
  template <class T, class Cell> static i64 plain(const Block<T, Cell>& b, const Grid<T>& grid, i64 i) {
    const i64 cell = b.bounded_cell(i);
    if (cell == 0) return 0;
    return cell == b.nx || b.site[i] == grid.at(cell - 1) ? cell - 1 : cell;
  }
  template <class T, class Cell> static i64 grouped(const Block<T, Cell>& b, i64 i) {
    const i64 piece = b.cell[i];
    return piece < b.nx - 1 && !(b.site[i] <= b.x[i]) ? piece + 1 : piece;
  }
};

struct StepRight {
  // The breakpoint that serves a site in `cell`: as a rule the one where the cell begins. But a caller's guess and the
  // uniform search can leave a site on a breakpoint in the cell before it, and that search also one within rounding
  // beyond it. Any other cell is taken at its word. For the breakpoints 10, 11 and 13:
  //   site         9   10.5   11   11   12   13   14
  //   cell         0      1    2    1    1    2    3
  //   breakpoint   0      0    1    1    0    2    2
  template <class T> static i64 breakpoint(const Grid<T>& grid, i64 cell, T site) {
    const T last = grid.last();
    if (cell <= 0 || cell >= grid.nx) return cell > 0 || site == last ? grid.nx - 1 : 0;
    const T cell_end = grid.uniform ? std::min(grid.at(cell), last) : grid.x[cell];
    if (!(site >= cell_end)) [[likely]] {
      return cell - 1;
    }
    if (site == last) return grid.nx - 1;
    if (cell == grid.nx - 1) return cell - 1;  // whose computed end can lie before the last breakpoint
    const bool falls_short =
        site == cell_end || (grid.uniform && UniformRule<T>(grid.x[0], last, 1 / grid.h, grid.nx)(site) == cell);
    return falls_short ? cell : cell - 1;
  }

  template <class T, class Cell> static i64 plain(const Block<T, Cell>& b, const Grid<T>& grid, i64 i) {
    return breakpoint(grid, b.cell[i], b.site[i]);
  }
  template <class T, class Cell> static i64 grouped(const Block<T, Cell>& b, i64 i) { return b.cell[i]; }
};

// Accepts only sites that are breakpoints, on a uniform grid within a tolerance.
struct LookUp {
  // The breakpoint that site i is, or -1.
  template <class T, class Cell> static i64 find(const Block<T, Cell>& b, const Grid<T>& grid, i64 i) {
    const i64 cell = b.bounded_cell(i);
    const T site = b.site[i];
    // A caller's guess stands for both ends of its cell.
    if (cell == 0) return b.search_method == ZQ_SEARCH_USER_DEF && site == grid.x[0] ? 0 : -1;
    if (site == grid.last()) return b.nx - 1;
    const T to_start = distance(grid, cell - 1, site);
    if (to_start == 0) return cell - 1;
    const T to_end = cell < b.nx ? distance(grid, cell, site) : T(INFINITY);
    if (to_end == 0) return cell;
    if (!grid.uniform) return -1;
    const T tolerance = tolerance_on(grid);
    return to_start <= tolerance || to_end < tolerance ? nearest(grid, cell - 1, site) : -1;
  }

 private:
  // Far from 0 a caller's breakpoints and ours differ by more than the usual tolerance: by up to 3 epsilon, relative to
  // the larger end.
  template <class T> static T tolerance_on(const Grid<T>& grid) {
    const T larger_end = std::max(std::abs(grid.x[0]), std::abs(grid.last()));
    return std::max(uniform_tolerance<T>, 4 * std::numeric_limits<T>::epsilon() * larger_end);
  }

  template <class T> static T distance(const Grid<T>& grid, i64 k, T site) { return std::abs(site - grid.at(k)); }

  // On a fine grid the tolerance takes in many breakpoints. This goes from breakpoint k to the nearest one.
  template <class T> static i64 nearest(const Grid<T>& grid, i64 k, T site) {
    while (k + 1 < grid.nx && distance(grid, k + 1, site) < distance(grid, k, site)) ++k;
    while (k > 0 && distance(grid, k - 1, site) < distance(grid, k, site)) --k;
    return k;
  }
};

}  // namespace evaluation
