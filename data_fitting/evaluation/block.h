// What every evaluator works on: a block of sites whose cells are known, and where their results go.
#pragma once
#include "data_fitting/zq_views.h"

namespace evaluation {

// One function's results, those of a site's asked derivative orders side by side.
template <class T> struct Rows {
  T* r;
  i64 nder;
  const i64* row;  // where each site's results go; null: one after another

  T* operator[](i64 i) const { return r + (row ? row[i] : i) * nder; }
};

// The arguments of one call, named and ordered as in ZQ_EVAL_ARGUMENTS. A plain evaluator gets the task's breakpoints
// and the sites' cells. A callback evaluator gets for each site the number of its piece as `cell`, and as `x` the
// breakpoint that the piece is written around.
template <class T, class Cell> struct Block {
  i64 nx;
  const T* x;
  i64 x_hint;
  const T* ic;
  i64 ic_type, search_method, fn_stride, piece_len, n;
  const T* site;
  T* const* y;
  i64 ny, fn, y_hint, order;
  T* const* coeff;
  const Cell* cell;
  i64 int_flags;
  const i64* row;
  T* r;
  i64 reserved, ndorder;
  const void* dorder;
  i64 nder;
  const i64* der4;
  ZqEvalCallback<T>* cb;
  void* cb_params;
  T h;

  Grid<T> grid() const {
    Grid<T> grid(x, nx, x_hint);
    grid.h = h;
    return grid;
  }

  i64 bounded_cell(i64 i) const { return std::clamp<i64>(cell[i], 0, nx); }

  Values<T> values(i64 function) const { return {y, y_hint, ny, function}; }

  Rows<T> rows(i64 function) const { return {r + function * fn_stride * nder, nder, row}; }

  // Is derivative `order` asked for? Orders from 4 on are only in the caller's own flags.
  bool asked(i64 order) const {
    if (order < 4) return der4[order];
    if (order >= ndorder) return false;
    return int_flags & 1 ? static_cast<const i64*>(dorder)[order] : static_cast<const i32*>(dorder)[order];
  }
};

// The coefficients that serve a site, and the site's distance from the breakpoint that they are written around.
template <class T> struct Piece {
  const T* c;
  T t;
};

}  // namespace evaluation
