// Splines without polynomials: every site takes the function's value at one breakpoint.
#pragma once
#include "data_fitting/evaluation/block.h"

namespace evaluation {

// The step kinds tell which breakpoint serves site i: `plain` from its cell, `grouped` from its interval.
struct StepLeft {
  template <class T, class Cell> static i64 plain(const Block<T, Cell>& b, const Grid<T>& grid, i64 i) {
    const i64 cell = b.bounded_cell(i);
    if (cell == 0) return 0;
    return cell == b.nx || b.site[i] == grid.at(cell - 1) ? cell - 1 : cell;
  }
  template <class T, class Cell> static i64 grouped(const Block<T, Cell>& b, i64 i) {
    const i64 interval = b.cell[i];
    return interval < b.nx - 1 && !(b.site[i] <= b.x[i]) ? interval + 1 : interval;
  }
};

struct StepRight {
  template <class T, class Cell> static i64 plain(const Block<T, Cell>& b, const Grid<T>& grid, i64 i) {
    return b.site[i] == grid.last() ? b.nx - 1 : std::max<i64>(b.bounded_cell(i) - 1, 0);
  }
  template <class T, class Cell> static i64 grouped(const Block<T, Cell>& b, i64 i) { return b.cell[i]; }
};

// Accepts only sites that are breakpoints, on a uniform grid within a tolerance.
struct LookUp {
  // The breakpoint that site i is, or -1.
  template <class T, class Cell> static i64 find(const Block<T, Cell>& b, const Grid<T>& grid, i64 i) {
    const i64 cell = b.bounded_cell(i);
    const T site = b.site[i];
    if (cell == 0) return -1;
    if (site == grid.last()) return b.nx - 1;
    const T tolerance = grid.uniform ? Prec<T>::lookup_tolerance : T(0);
    const auto distance = [&](i64 k) { return std::abs(site - grid.at(k)); };
    if (distance(cell - 1) <= tolerance) return cell - 1;
    return cell < b.nx && (distance(cell) < tolerance || distance(cell) == 0) ? cell : -1;
  }
};

}  // namespace evaluation
