// Interpolation piece by piece: up to 64 consecutive sites are searched, evaluated for every function, and their
// results brought into the caller's layout.
//
// Without callbacks the plain evaluators take whole pieces. With callbacks a piece is split into the sites left of,
// within and right of the breakpoints, and each group goes with its callback to a callback evaluator.
#pragma once
#include "data_fitting/interpolation/interp_thread_block.h"
#include "data_fitting/interpolation/kernels.h"

// What one piece after another is worked out in.
template <class T> struct PieceBuffers {
  T site[PIECE];  // of evenly spaced sites
  i64 cell[PIECE];
  i32 final[PIECE];  // for the search callback
};

// A piece's sites, group after group. Sorted sites lie so already, others are copied.
template <class T> struct GroupedSites {
  i64 begin[4];  // where each group begins, and where the last one ends
  const T* site;
  const i64* row;  // the sites' places in the piece; null: as they lie
  T copied_site[PIECE];
  i64 copied_row[PIECE];

  GroupedSites(const T* sites, i64 n, const Grid<T>& grid, bool sorted) : begin{0, 0, 0, n} {
    if (sorted) {
      site = sites;
      row = nullptr;
      const T first = grid.x[0], last = grid.last();
      begin[INTERIOR] = std::find_if_not(sites, sites + n, [=](T s) { return first > s; }) - sites;
      begin[RIGHT] = std::find_if_not(sites + begin[INTERIOR], sites + n, [=](T s) { return s <= last; }) - sites;
      return;
    }
    site = copied_site;
    row = copied_row;
    i64 k = 0;
    for (SiteGroup group : {LEFT, INTERIOR, RIGHT}) {
      begin[group] = k;
      for (i64 i = 0; i < n; ++i) {
        if (group_of(grid, sites[i]) != group) continue;
        copied_site[k] = sites[i];
        copied_row[k++] = i;
      }
    }
  }

  i64 place(i64 k) const { return row ? row[k] : k; }
};

template <class T, class Cell> class Pieces {
  const InterpThreadBlock<T>& b_;
  PieceBuffers<T>& buffers_;
  T* const staging_;     // room for a piece's results, when the caller's layout isn't the evaluators'
  Cell start_cell_ = 0;  // where the sorted search stands

 public:
  Pieces(const InterpThreadBlock<T>& block, PieceBuffers<T>& buffers, T* staging)
      : b_(block), buffers_(buffers), staging_(staging) {}

  // Interpolates at sites first .. end - 1. Returns the first negative status, else the last one. Even without sites
  // there is a piece, since the caller's search wants to be called and look-ups check the request.
  [[gnu::flatten]] i32 run(i64 first, i64 end) {
    i32 status;
    do {
      const i64 n = std::min(end - first, PIECE);
      status = b_.in_groups ? in_groups(first, n) : plain(first, n);
      first += PIECE;
    } while (first < end && status >= 0);
    return status;
  }

 private:
  i32 plain(i64 first, i64 n) {
    const T* const site = sites(first, n);
    Cell* const cell = cells(first);
    i32 status = b_.type == ZQ_INTERP_GIVEN_CELLS ? ZQ_OK : search(n, site, cell);
    for (i64 function = 0; function < b_.ny && status >= 0; ++function) {
      T* const r = b_.layout.native ? b_.r + (function * b_.nsite + first) * b_.nder : staging_;
      std::fill_n(r, n * b_.nder, T(0));
      status = evaluate(Kernels<T, Cell>::plain, b_.grid.x, n, site, function, cell, nullptr, r, {});
      if (status >= 0) copy_out(function, first, n, r);
    }
    return status;
  }

  i32 in_groups(i64 first, i64 n) {
    if (n <= 0) return ZQ_OK;
    T* const r = b_.layout.native ? b_.r + first * b_.nder : staging_;
    const i64 stride = fn_stride() * b_.nder;
    for (i64 function = 0; function < b_.ny; ++function) std::fill_n(r + function * stride, n * b_.nder, T(0));

    const GroupedSites<T> sites(this->sites(first, n), n, b_.grid, b_.search_method == ZQ_SEARCH_SORTED);
    Cell cell[PIECE];  // then the numbers of the sites' pieces
    std::fill_n(cell, n, Cell(0));
    std::fill(cell + sites.begin[RIGHT], cell + n, Cell(b_.grid.nx));
    i32 status = ZQ_OK;
    for (SiteGroup group : {LEFT, INTERIOR, RIGHT}) {
      if (group == INTERIOR) {
        const i32 found = find_interior(first, sites, cell);
        if (found < 0) return found;
      }
      if (sites.begin[group] == sites.begin[group + 1]) continue;
      status = evaluate_group(group, sites, cell, r);
      if (status < 0) return status;
    }
    for (i64 function = 0; function < b_.ny; ++function) copy_out(function, first, n, r + function * stride);
    return status;
  }

  // Searches the sites within the breakpoints, and returns the cells of all if the caller wants them.
  i32 find_interior(i64 first, const GroupedSites<T>& sites, Cell* cell) {
    const i64 begin = sites.begin[INTERIOR], end = sites.begin[RIGHT];
    Cell* const callers = static_cast<Cell*>(b_.cell) + first;
    if (b_.type == ZQ_INTERP_GIVEN_CELLS) {
      for (i64 k = begin; k < end; ++k) cell[k] = callers[sites.place(k)];
      return ZQ_OK;
    }
    const i32 status = begin < end ? search(end - begin, sites.site + begin, cell + begin) : ZQ_OK;
    if (b_.type & ZQ_INTERP_RETURN_CELLS && status >= 0) {
      for (i64 k = 0; k < sites.begin[RIGHT + 1]; ++k) callers[sites.place(k)] = cell[k];
    }
    return status;
  }

  i32 evaluate_group(SiteGroup group, const GroupedSites<T>& sites, Cell* cell, T* r) {
    const i64 begin = sites.begin[group], end = sites.begin[group + 1];
    const T* x = b_.grid.x;
    T origin[PIECE];
    if (b_.kind != ZQ_KIND_LOOKUP) {  // its evaluators take breakpoints and cells
      b_.find_pieces(group, end - begin, sites.site + begin, cell + begin, origin);
      x = origin;
    }
    const i64* const row = sites.row ? sites.row + begin : nullptr;
    return evaluate(Kernels<T, Cell>::callback_form, x, end - begin, sites.site + begin, 0, cell + begin, row,
                    row ? r : r + begin * b_.nder, b_.callback(group));
  }

  i32 evaluate(ZqEvalKernel<T, Cell>* const* kernels, const T* x, i64 n, const T* site, i64 function, const Cell* cell,
               const i64* row, T* r, GroupCallback<T> callback) const {
    const SplineTask<T>& task = *b_.task;
    return kernels[b_.kind](b_.grid.nx, x, task.x_hint, task.ic, task.ic_type, b_.search_method, fn_stride(), PIECE, n,
                            site, task.y, b_.ny, function, task.y_hint, task.order, task.coeff, cell, b_.int_flags, row,
                            r, 0, b_.ndorder, b_.dorder, b_.nder, b_.der4, callback.cb, callback.params, b_.grid.h);
  }

  i32 search(i64 n, const T* site, Cell* cell) {
    const SplineTask<T>& task = *b_.task;
    if (b_.search_cb) std::fill_n(cell, n, Cell(0));  // it may leave some out
    return Kernels<T, Cell>::search[b_.search_method](
        b_.grid.nx, b_.grid.x, n, site, &start_cell_, b_.data_hint, task.bucket_count, task.bucket_table, cell,
        b_.int_flags, b_.search_cb, b_.search_params, nullptr, buffers_.final, b_.search_param);
  }

  const T* sites(i64 first, i64 n) {
    if (!(b_.site_hint & ZQ_SITES_UNIFORM)) return b_.site + first;
    for (i64 i = 0; i < n; ++i) buffers_.site[i] = std::fma(T(first) + T(i), b_.site_step, b_.site[0]);
    return buffers_.site;
  }

  // Cells that the caller doesn't see are always 64 bits wide.
  Cell* cells(i64 first) {
    if constexpr (std::is_same_v<Cell, i64>) {
      if (!b_.cells_exchanged()) return buffers_.cell;
    }
    return static_cast<Cell*>(b_.cell) + first;
  }

  // In rows of sites, from one function's results to the next one's.
  i64 fn_stride() const { return b_.layout.native ? b_.nsite : PIECE; }

  void copy_out(i64 function, i64 first, i64 n, const T* from) const {
    const ResultLayout& to = b_.layout;
    if (to.native) return;
    for (i64 i = first; i < first + n; ++i) {
      for (i64 order = 0; order < b_.nder; ++order)
        b_.r[function * to.function + i * to.site + order * to.order] = *from++;
    }
  }
};
