// What stays the same through one interpolation: the call's arguments and what follows from them.
#pragma once
#include "data_fitting/evaluation/steps.h"
#include "data_fitting/search/block_search.h"

inline namespace fitting {

inline constexpr i64 sites_per_block = 64;  // how many sites are searched and evaluated together

// Where sites lie: left of the first breakpoint, right of the last one, or between. Each group has its own callback.
enum SiteGroup { left_group, interior_group, right_group, group_count };

template <class T> struct GroupCallback {
  ZqEvalCallback<T>* cb;
  void* params;
};

// The arguments of an interpolation, in order.
template <class T> struct InterpArguments {
  const SplineTask<T>* task;
  i64 type, method, nsite;
  const T* site;
  i64 site_hint, ndorder;
  const void* dorder;
  const T* data_hint;
  T* r;
  i64 r_hint;
  void* cell;
  ZqEvalCallback<T>* le_cb;
  void* le_params;
  ZqEvalCallback<T>* re_cb;
  void* re_params;
  ZqEvalCallback<T>* i_cb;
  void* i_params;
  ZqSearchCallback<T>* search_cb;
  void* search_params;
  const ThreaderServices* services;

  bool any_callback() const { return le_cb || re_cb || i_cb; }
  bool all_callbacks() const { return le_cb && re_cb && i_cb; }
  GroupCallback<T> callback(SiteGroup group) const {
    if (group == interior_group) return {i_cb, i_params};
    return group == left_group ? GroupCallback<T>{le_cb, le_params} : GroupCallback<T>{re_cb, re_params};
  }
  bool cells_exchanged() const { return type & ZQ_INTERP_RETURN_CELLS || type == ZQ_INTERP_GIVEN_CELLS; }

  // The caller's flag for a derivative order.
  i64 derivative_flag(i64 order) const {
    return task->wide() ? static_cast<const i64*>(dorder)[order] : static_cast<const i32*>(dorder)[order];
  }
};

// How far apart results lie, in one of the four layouts.
struct ResultLayout {
  i64 function, site, order;
  bool native = false;  // as the evaluators write them

  // False when there is no such layout.
  bool set(i64 r_hint, i64 functions, i64 sites, i64 orders) {
    switch (r_hint) {
      case ZQ_NO_HINT:
      case ZQ_RESULTS_FUNCTION_SITE_ORDER:
      case ZQ_LAYOUT_SEPARATE:
        *this = {.function = sites * orders, .site = orders, .order = 1, .native = true};
        return true;
      case ZQ_RESULTS_FUNCTION_ORDER_SITE:
        *this = {.function = orders * sites, .site = 1, .order = sites};
        return true;
      case ZQ_RESULTS_SITE_FUNCTION_ORDER:
        *this = {.function = orders, .site = functions * orders, .order = 1};
        return true;
      case ZQ_RESULTS_SITE_ORDER_FUNCTION:
        *this = {.function = 1, .site = orders * functions, .order = functions};
        return true;
      default:
        return false;
    }
  }
};

template <class T> SiteGroup group_of(const Grid<T>& grid, T site) {
  return grid.x[0] > site ? left_group : site > grid.last() ? right_group : interior_group;
}

template <class T> struct InterpThreadBlock : InterpArguments<T> {
  i64 kind;
  Grid<T> grid;
  BlockSearch<T> search;
  Knots<T> knots;
  i64 ny;
  i64 nder = 0;      // derivative orders asked for
  i64 der4[4] = {};  // the first four of them
  i64 highest = -1;  // the place of a polynomial's highest derivative among them; -1: nobody asks for it
  i64 int_flags;
  T site_step;
  ResultLayout layout;
  bool in_groups;  // for the callback evaluators, else whole for the plain ones

  InterpThreadBlock(const InterpArguments<T>& arguments, i64 kind, i64 search_method)
      : InterpArguments<T>(arguments),
        kind(kind),
        grid(*arguments.task),
        search(*arguments.task, grid, search_method, arguments.data_hint, arguments.search_cb, arguments.search_params),
        knots(grid, kind == ZQ_KIND_SUBBOTIN ? arguments.task->ic : nullptr, arguments.task->ic_type),
        ny(function_count(*arguments.task)) {
    for (i64 order = 0; order < this->ndorder; ++order) {
      const bool asked = this->derivative_flag(order);
      if (asked && order == this->task->order - 1) highest = nder;
      nder += asked;
      if (order < 4) der4[order] = asked;
    }
    if (nder == 0) {  // then the value is meant
      der4[0] = true;
      nder = 1;
    }
    int_flags = (this->task->wide() ? ZQ_FLAG_INT64 : 0) | (this->cells_exchanged() ? ZQ_FLAG_CALLERS_CELLS : 0);
    site_step = this->site_hint & ZQ_SITES_UNIFORM ? uniform_step(this->site, this->nsite) : T(0);
    // The plain evaluators of Subbotin quadratics read every knot from the caller's array.
    in_groups = this->any_callback() || (kind == ZQ_KIND_SUBBOTIN && (!knots.ic || knots.uniform));
  }

  // How many results of a block wait to be brought into the caller's layout: one function's, or in groups all.
  i64 staged() const { return layout.native ? 0 : nder * (in_groups ? ny : 1) * sites_per_block; }

  // Gives each site of a group its piece, and that piece's origin: the breakpoint of the same number. For the
  // breakpoints 10, 11 and 13, and knots at 10.5 and 12:
  //   site                     9   10.2   10.7   11.5   12.5   14
  //   cell                     0      1      1      2      2    3
  //   piece                    0      0      0      1      1    1
  //   Subbotin's piece         0      0      1      1      2    2
  //   piece of step function   0      0      0      1      1    2
  template <class Cell>
  void find_pieces(SiteGroup group, i64 n, const T* site, const Cell* cell, Cell* piece, T* origin) const {
    const Grid<T> grid = this->grid;  // a copy, which the stores can't change
    const i64 nx = grid.nx;
    const auto find = [&](const auto piece_of) {
      for (i64 i = 0; i < n; ++i) {
        const i64 number = piece_of(cell[i], site[i]);
        piece[i] = Cell(number);
        origin[i] = grid.at(number);
      }
    };
    switch (kind) {
      case ZQ_KIND_SUBBOTIN:
        find([&](i64 cell, T site) {
          cell = std::clamp<i64>(cell, 1, nx - 1);
          return site >= knots.at(cell) ? cell : cell - 1;
        });
        break;
      case ZQ_KIND_STEP_RIGHT:
        find([&](i64 cell, T site) { return evaluation::StepRight::breakpoint(grid, cell, site); });
        break;
      default:
        find([last = kind == ZQ_KIND_STEP_LEFT ? nx - 1 : nx - 2](i64 cell, T) {
          return std::clamp<i64>(cell - 1, 0, last);
        });
    }
    // Right of a uniform grid, origins are counted back from its end.
    if (!grid.uniform || group != right_group) return;
    for (i64 i = 0; i < n; ++i) origin[i] = piece[i] == nx - 1 ? grid.last() : grid.last() - grid.h;
  }
};

}  // namespace fitting
