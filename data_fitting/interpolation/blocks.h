// Interpolation block by block: up to 64 consecutive sites are searched, evaluated for every function, and their
// results brought into the caller's layout.
//
// Without callbacks the plain evaluators take whole blocks. With callbacks a block is split into the sites left of,
// within and right of the breakpoints, and each group goes with its callback to a callback evaluator.
#pragma once
#include "data_fitting/dispatch.h"
#include "data_fitting/evaluation/evaluators.h"
#include "data_fitting/interpolation/interp_thread_block.h"

inline namespace fitting {

// What one block after another is worked out in.
template <class T> struct InterpWorkArea {
  T site[sites_per_block];  // of evenly spaced sites
  i64 cell[sites_per_block];
  i32 final[sites_per_block];  // for the search callback
};

// A block's sites, group after group. Sorted sites lie so already, unless one is no number. Others are copied.
template <class T> struct GroupedSites {
  i64 begin[group_count + 1];  // where each group begins, and where the last one ends
  const T* site;
  const i64* row;  // the sites' places in the block; null: as they lie
  T copied_site[sites_per_block];
  i64 copied_row[sites_per_block];

  GroupedSites(const T* sites, i64 n, const Grid<T>& grid, bool sorted) : begin{0, 0, 0, n} {
    if (sorted) {
      site = sites;
      row = nullptr;
      const T first = grid.x[0], last = grid.last();
      begin[interior_group] = std::find_if_not(sites, sites + n, [=](T s) { return first > s; }) - sites;
      begin[right_group] =
          std::find_if_not(sites + begin[interior_group], sites + n, [=](T s) { return s <= last; }) - sites;
      // The first site that is no number falls to the right group, with all that follow it.
      if (!any_missing(sites + begin[right_group], n - begin[right_group])) return;
    }
    site = copied_site;
    row = copied_row;
    i64 k = 0;
    for (SiteGroup group : {left_group, interior_group, right_group}) {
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

template <class T, class Cell> class SiteBlocks {
  const InterpThreadBlock<T>& b_;
  InterpWorkArea<T>& work_;
  T* const staging_;     // room for a block's results, when the caller's layout isn't the evaluators'
  Cell start_cell_ = 0;  // where the sorted search stands

 public:
  SiteBlocks(const InterpThreadBlock<T>& block, InterpWorkArea<T>& work, T* staging)
      : b_(block), work_(work), staging_(staging) {}

  // Interpolates at sites first .. end - 1. Returns the first negative status, else the last one. Even without sites
  // there is a block, since the caller's search wants to be called and look-ups check the request.
  i32 run(i64 first, i64 end) {
    i32 status;
    do {
      const i64 n = std::min(end - first, sites_per_block);
      status = b_.in_groups ? in_groups(first, n) : plain(first, n);
      first += sites_per_block;
    } while (first < end && status >= 0);
    return status;
  }

 private:
  i32 plain(i64 first, i64 n) {
    const T* const site = sites(first, n);
    Cell* const cell = cells(first);
    i32 status = b_.type == ZQ_INTERP_GIVEN_CELLS ? ZQ_OK : search(n, site, cell);
    const bool marks_missing = needs_marks(n, site);
    for (i64 function = 0; function < b_.ny && status >= 0; ++function) {
      T* const r = b_.layout.native ? b_.r + (function * b_.nsite + first) * b_.nder : staging_;
      std::fill_n(r, n * b_.nder, T(0));
      status = evaluate(_Interpolate1DDispatch<T, Cell>[b_.kind], b_.grid.x, n, site, function, cell, nullptr, r, {});
      if (marks_missing) mark_missing(n, site, nullptr, r);
      if (status >= 0) copy_out(function, first, n, r);
    }
    return status;
  }

  i32 in_groups(i64 first, i64 n) {
    if (n <= 0) return ZQ_OK;
    T* const r = b_.layout.native ? b_.r + first * b_.nder : staging_;
    const i64 stride = fn_stride() * b_.nder;
    for (i64 function = 0; function < b_.ny; ++function) std::fill_n(r + function * stride, n * b_.nder, T(0));

    const GroupedSites<T> sites(this->sites(first, n), n, b_.grid, b_.search.method == ZQ_SEARCH_SORTED);
    Cell cell[sites_per_block];
    std::fill_n(cell, n, Cell(0));
    std::fill(cell + sites.begin[right_group], cell + n, Cell(b_.grid.nx));
    i32 status = ZQ_OK;
    for (SiteGroup group : {left_group, interior_group, right_group}) {
      if (group == interior_group) {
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
    const i64 begin = sites.begin[interior_group], end = sites.begin[right_group];
    Cell* const callers = static_cast<Cell*>(b_.cell) + first;
    if (b_.type == ZQ_INTERP_GIVEN_CELLS) {
      for (i64 k = begin; k < end; ++k) cell[k] = callers[sites.place(k)];
      return ZQ_OK;
    }
    const i32 status = begin < end ? search(end - begin, sites.site + begin, cell + begin) : ZQ_OK;
    if (b_.type & ZQ_INTERP_RETURN_CELLS && status >= 0) {
      for (i64 k = 0; k < sites.begin[group_count]; ++k) callers[sites.place(k)] = cell[k];
    }
    return status;
  }

  i32 evaluate_group(SiteGroup group, const GroupedSites<T>& sites, const Cell* cells, T* r) {
    const i64 begin = sites.begin[group], n = sites.begin[group + 1] - begin;
    const T* const site = sites.site + begin;
    const i64* const row = sites.row ? sites.row + begin : nullptr;
    const Cell* const cell = cells + begin;
    T* const results = row ? r : r + begin * b_.nder;
    ZqEvalKernel<T, Cell>* const kernel = _Interpolate1DDispatchCB<T, Cell>[b_.kind];
    // Look-ups take the breakpoints and the sites' cells, all others the sites' pieces and their origins.
    if (b_.kind == ZQ_KIND_LOOKUP) {
      return evaluate(kernel, b_.grid.x, n, site, 0, cell, row, results, b_.callback(group));
    }
    Cell piece[sites_per_block];
    T origin[sites_per_block];
    b_.find_pieces(group, n, site, cell, piece, origin);
    const GroupCallback<T> callback = b_.callback(group);
    const i32 status = evaluate(kernel, origin, n, site, 0, piece, row, results, callback);
    if (!callback.cb && needs_marks(n, site)) {
      for (i64 function = 0; function < b_.ny; ++function) {
        mark_missing(n, site, row, results + function * fn_stride() * b_.nder);
      }
    }
    return status;
  }

  // The evaluators take a polynomial's highest derivative from the coefficients alone, so it is a number even where the
  // site is none. Is it asked for at such a site?
  bool needs_marks(i64 n, const T* site) const { return b_.highest >= 0 && any_missing(site, n); }

  // Puts these sites themselves in place of one function's highest derivative.
  void mark_missing(i64 n, const T* site, const i64* row, T* r) const {
    evaluation::store_missing(site, n, r + b_.highest, b_.nder, row);
  }

  i32 evaluate(ZqEvalKernel<T, Cell>* kernel, const T* x, i64 n, const T* site, i64 function, const Cell* cell,
               const i64* row, T* r, GroupCallback<T> callback) const {
    const SplineTask<T>& task = *b_.task;
    const evaluation::Block<T, Cell> block = {.nx = b_.grid.nx,
                                              .x = x,
                                              .x_hint = task.x_hint,
                                              .ic = task.ic,
                                              .ic_type = task.ic_type,
                                              .search_method = b_.search.method,
                                              .fn_stride = fn_stride(),
                                              .piece_len = sites_per_block,
                                              .n = n,
                                              .site = site,
                                              .y = task.y,
                                              .ny = b_.ny,
                                              .fn = function,
                                              .y_hint = task.y_hint,
                                              .order = task.order,
                                              .coeff = task.coeff,
                                              .cell = cell,
                                              .int_flags = b_.int_flags,
                                              .row = row,
                                              .r = r,
                                              .ndorder = b_.ndorder,
                                              .dorder = b_.dorder,
                                              .nder = b_.nder,
                                              .der4 = b_.der4,
                                              .cb = callback.cb,
                                              .cb_params = callback.params,
                                              .h = b_.grid.h};
    return block.pass_to(kernel);
  }

  i32 search(i64 n, const T* site, Cell* cell) {
    return b_.search.find_cells(n, site, cell, &start_cell_, work_.final);
  }

  const T* sites(i64 first, i64 n) {
    if (!(b_.site_hint & ZQ_SITES_UNIFORM)) return b_.site + first;
    space_evenly(b_.site, b_.site_step, b_.nsite, first, n, work_.site);
    return work_.site;
  }

  // Cells that the caller doesn't see are always 64 bits wide.
  Cell* cells(i64 first) {
    if constexpr (std::is_same_v<Cell, i64>) {
      if (!b_.cells_exchanged()) return work_.cell;
    }
    return static_cast<Cell*>(b_.cell) + first;
  }

  // In rows of sites, from one function's results to the next one's.
  i64 fn_stride() const { return b_.layout.native ? b_.nsite : sites_per_block; }

  void copy_out(i64 function, i64 first, i64 n, const T* from) const {
    const ResultLayout& to = b_.layout;
    if (to.native) return;
    for (i64 i = first; i < first + n; ++i) {
      T* const r = b_.r + function * to.function + i * to.site;
      for (i64 order = 0; order < b_.nder; ++order) r[order * to.order] = *from++;
    }
  }
};

}  // namespace fitting
