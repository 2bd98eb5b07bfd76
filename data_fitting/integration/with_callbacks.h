// Integrators with callbacks: the integrals of all functions over a block of pairs. What lies left of, right of and
// within the breakpoints are three parts of a pair, and each goes to its callback, or without one to the spline.
#pragma once
#include "data_fitting/integration/pieces.h"

namespace integration {

// One part of a pair, as its callback gets it.
template <class T> struct Part {
  ZqIntegrCallback<T>* cb;
  void* params;
  i64 from_cell;
  T from;
  i64 to_cell;
  T to;
};

template <class T, PiecesOf<T> Pieces> class PartByPart {
  const CallbackBlock<T>& b_;
  const Spline<T> spline_{b_, false};
  Pieces pieces_{spline_};
  // The parts meet at the first and at the last breakpoint. A callback is told the latter as the caller gave it; alone,
  // the spline has its own rounding of it on a uniform grid.
  const T first_ = b_.x[0];
  const T last_ = b_.i_cb || b_.re_cb ? spline_.grid.last() : pieces_.breakpoint(b_.nx - 1);
  T* const callback_results_ = b_.work;
  i32 status_ = ZQ_OK;  // of the last callback

  // Adds the callback's integrals to a row, or add(sum) for each function. False after an error.
  template <class Add> bool add_part(T* row, Part<T> part, const Add& add) {
    if (part.cb) {
      i64 n = 1;
      status_ =
          part.cb(&n, &part.from_cell, &part.from, &part.to_cell, &part.to, callback_results_, part.params, nullptr);
      if (status_ < 0) return false;
      for (i64 j = 0; j < b_.ny; ++j) row[j] += callback_results_[j];
      return true;
    }
    for (i64 j = 0; j < b_.ny; ++j) {
      pieces_.select(j);
      row[j] = add(row[j]);
    }
    return true;
  }

  T add_inner(T sum, Limit<T> from, Limit<T> to) const {
    if (in_one_piece(from, to)) return pieces_.accumulate_within(sum, to.piece, from.at, to.at);
    sum = pieces_.accumulate_first(sum, from.piece, from.at);
    return pieces_.accumulate_last(pieces_.accumulate_whole(sum, from.piece + 1, to.piece), to.piece, to.at);
  }

  // Adds the left, the right and the inner part of a pair whose limits ascend. With the breakpoints 0, 1, 2 and 3, the
  // parts of a pair from -1 to 5 are
  //   left    from -1 in cell 0 to 0 in cell 0
  //   right   from  3 in cell 4 to 5 in cell 4
  //   inner   from  0 in cell 0 to 3 in cell 4
  bool add_pair(T* row, T from, i64 from_cell, T to, i64 to_cell) {
    const i64 nx = b_.nx;
    if (from_cell <= 0) {
      const T end = std::min(to, first_);
      const Part<T> part = {b_.le_cb, b_.le_params, 0, from, 0, end};
      const auto by_spline = [&](T sum) { return pieces_.accumulate_outside(sum, 0, from, end, true); };
      if (!add_part(row, part, by_spline)) return false;
    }
    if (to_cell >= nx) {
      const T start = std::max(from, last_);
      const Part<T> part = {b_.re_cb, b_.re_params, nx, start, nx, to};
      const i64 k = pieces_.right_piece();
      const auto by_spline = [&](T sum) { return pieces_.accumulate_outside(sum, k, start, to, false); };
      if (!add_part(row, part, by_spline)) return false;
    }
    if (from_cell >= nx || to_cell <= 0) return true;

    // The inner part has the limits cut off at the breakpoints. All but the last one are computed on a uniform grid,
    // for the callback and for the spline with a rounding of their own.
    Limit<T> inner_from = {from, pieces_.inner_piece(pieces_.piece(from_cell, from))};
    Limit<T> inner_to = {to, pieces_.inner_piece(pieces_.piece(to_cell, to))};
    const i64 below = pieces_.start(inner_from.piece), above = pieces_.end(inner_to.piece);
    const bool ends_last = above == nx - 1;
    const Part<T> part = {b_.i_cb,   b_.i_params,
                          from_cell, std::max(from, pieces_.callback_limit(below)),
                          to_cell,   std::min(to, ends_last ? last_ : pieces_.callback_limit(above))};
    inner_from.at = std::max(from, pieces_.breakpoint(below));
    inner_to.at = std::min(to, ends_last ? last_ : pieces_.breakpoint(above));
    return add_part(row, part, [&](T sum) {
      return Pieces::sums_inner_part_apart ? sum + add_inner(0, inner_from, inner_to)
                                           : add_inner(sum, inner_from, inner_to);
    });
  }

 public:
  explicit PartByPart(const CallbackBlock<T>& b) : b_(b) {}

  i32 run() {
    if (!pieces_.has_memory()) return ZQ_ERR_NO_MEMORY;
    const i64 ny = std::max<i64>(b_.ny, 0);
    std::fill_n(callback_results_, ny, T(0));
    for (i64 i = 0; i < b_.n; ++i) {
      T* const row = b_.work + (i + 1) * ny;
      std::fill_n(row, ny, T(0));
      const bool ascends = b_.llim[i] <= b_.rlim[i];
      T from = b_.llim[i], to = b_.rlim[i];
      i64 from_cell = b_.lcell[i], to_cell = b_.rcell[i];
      if (!ascends) {
        std::swap(from, to);
        std::swap(from_cell, to_cell);
      }
      if (!add_pair(row, from, from_cell, to, to_cell)) return status_;
      // A limit that is no number may have a cell that leaves the pair without any part, so the sign is a NaN.
      const T sign = ascends ? T(1) : b_.llim[i] > b_.rlim[i] ? T(-1) : b_.llim[i] + b_.rlim[i];
      for (i64 j = 0; j < ny; ++j) row[j] *= sign;
    }
    return status_;
  }
};

}  // namespace integration
