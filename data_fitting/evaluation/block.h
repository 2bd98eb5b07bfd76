// What every evaluator works on: a block of sites whose cells are known, and where their results go.
#pragma once
#include "data_fitting/kernel_arguments.h"
#include "data_fitting/views.h"

namespace evaluation {

// One function's results, those of a site's asked derivative orders side by side.
template <class T> struct Rows {
  T* r;
  i64 nder;
  const i64* row;  // where each site's results go; null: one after another

  T* operator[](i64 i) const { return r + (row ? row[i] : i) * nder; }
};

// The arguments of an evaluator. qor/zq_kernels.h lists and explains them.
template <class T, class Cell> struct Block {
  ZQ_RECORD(ZQ_EVAL_ARGUMENTS, T, Cell)

  Grid<T> grid() const { return {x, nx, x_hint, h}; }

  i64 bounded_cell(i64 i) const { return std::clamp<i64>(cell[i], 0, nx); }

  Values<T> values(i64 function) const { return {y, y_hint, ny, function}; }

  Rows<T> rows(i64 function) const { return {r + function * fn_stride * nder, nder, row}; }

  // Is derivative `order` asked for? Orders from 4 on are only in the caller's own flags.
  bool asked(i64 order) const {
    if (order < 4) return der4[order];
    if (order >= ndorder) return false;
    return int_flags & ZQ_FLAG_INT64 ? static_cast<const i64*>(dorder)[order] : static_cast<const i32*>(dorder)[order];
  }
};

// The coefficients of the piece that serves a site, and the site's distance from the piece's origin: the breakpoint
// that it is written around.
template <class T> struct Piece {
  const T* c;
  T t;
};

}  // namespace evaluation
