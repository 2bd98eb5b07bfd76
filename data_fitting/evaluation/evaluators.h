// The two forms of every evaluator. A plain one evaluates one function at a block of sites. A callback one takes a
// group of sites that lie all left of, within or right of the breakpoints, and all functions: the group's callback
// evaluates them, or the evaluator itself when there is none.
//
// The way of the site 2.5 to its value, on a spline that is x^3 and has the breakpoints 0, 1, 2, 3 and 4:
//   interpolation/blocks.h   finds it in cell 3, and calls the evaluator
//   piece_finder()           gives piece 2, which is 8 + 12 t + 6 t^2 + t^3, and t = 2.5 - 2
//   evaluate_polynomials()   stores 15.625
// A call for a single site, as in the README, takes a shorter way through interpolation/single_site.h.
#pragma once
#include "data_fitting/evaluation/polynomials.h"
#include "data_fitting/evaluation/steps.h"

namespace evaluation {

// For more sites, or more results of a callback, an evaluator must allocate memory.
inline constexpr i64 sites_on_stack = 2048, results_on_stack = 1024;

template <class Kind> constexpr bool is_lookup = std::is_same_v<Kind, LookUp>;
template <class Kind> constexpr bool is_step = std::is_same_v<Kind, StepLeft> || std::is_same_v<Kind, StepRight>;

// A function that gives the piece of site i. The callback form gets the number of each site's piece, and its origin;
// the plain one gets the site's cell.
template <class Kind, bool callback_form, class T, class Cell>
auto piece_finder(const Block<T, Cell>& b, i64 function) {
  const i64 order = Kind::order ? Kind::order : b.order;
  const T* const c = b.coeff[function];
  if constexpr (callback_form) {
    return [c, order, piece = b.cell, site = b.site, origin = b.x](i64 i) {
      return Piece<T>{c + piece[i] * order, site[i] - origin[i]};
    };
  } else {
    return [c, order, cell = b.cell, site = b.site, grid = b.grid(), knot = b.ic](i64 i) {
      i64 piece = std::clamp<i64>(i64(cell[i]) - 1, 0, grid.nx - 2);
      if constexpr (std::is_same_v<Kind, QuadSubb>) piece += site[i] >= knot[piece + 1];
      return Piece<T>{c + piece * order, site[i] - grid.at(piece)};
    };
  }
}

// Evaluates one function of a polynomial kind.
template <class Kind, bool callback_form, class T, class Cell>
i32 evaluate_pieces(const Block<T, Cell>& b, i64 function) {
  const auto find = piece_finder<Kind, callback_form>(b, function);
  if constexpr (Kind::order) {
    return evaluate_polynomials<Kind, callback_form>(b, b.rows(function), find);
  } else {
    return evaluate_any_order<callback_form>(b, b.rows(function), find);
  }
}

// Stores the function's value at breakpoint find(i) for every site i.
template <class T, class Cell, class Find> i32 store_values(const Block<T, Cell>& b, i64 function, const Find& find) {
  const Values<T> values = b.values(function);
  const Rows<T> rows = b.rows(function);
  for (i64 i = 0; i < b.n; ++i) *rows[i] = values[find(i)];
  return ZQ_OK;
}

// Stores each site that is no number in its own row, where a result that doesn't depend on the site would hide it: a
// step's value, or a polynomial's highest derivative. It takes the members of a Rows one by one, as a whole Rows makes
// calls for one site up to a tenth slower.
template <class T> [[gnu::noinline]] void store_missing(const T* site, i64 n, T* r, i64 nder, const i64* row) {
  if (!any_missing(site, n)) return;
  for (i64 i = 0; i < n; ++i) {
    if (std::isnan(site[i])) *Rows<T>{r, nder, row}[i] = site[i];
  }
}

template <class Kind, bool callback_form, class T, class Cell> i32 evaluate(const Block<T, Cell>& b, i64 function) {
  if constexpr (is_step<Kind>) {
    if (!b.der4[0]) return ZQ_OK;
    if constexpr (callback_form) {
      store_values(b, function, [&](i64 i) { return Kind::grouped(b, i); });
    } else {
      store_values(b, function, [&, grid = b.grid()](i64 i) { return Kind::plain(b, grid, i); });
    }
    const Rows<T> rows = b.rows(function);
    store_missing(b.site, b.n, rows.r, rows.nder, rows.row);
    return ZQ_OK;
  } else {
    return evaluate_pieces<Kind, callback_form>(b, function);
  }
}

// Has the group's callback evaluate all functions, and puts its results in their places whatever its status.
template <class T, class Cell> i32 call_back(const Block<T, Cell>& b) {
  Buffer<T, results_on_stack> r(b.ny * b.n * b.nder);
  Buffer<i64, sites_on_stack> interval(b.n);
  if (!r.data() || !interval.data()) return ZQ_ERR_NO_MEMORY;
  i64 n = b.n;
  std::copy_n(b.cell, n, interval.data());
  const i32 status = b.cb(&n, interval.data(), b.site, r.data(), b.cb_params, nullptr);
  const T* from = r.data();
  for (i64 function = 0; function < b.ny; ++function) {
    const Rows<T> rows = b.rows(function);
    for (i64 i = 0; i < b.n; ++i, from += b.nder) std::copy_n(from, b.nder, rows[i]);
  }
  return status;
}

// Calls evaluate(function) for the one function of the plain form, or for all unless a callback evaluates them.
template <bool callback_form, class T, class Cell, class Evaluate>
i32 for_functions(const Block<T, Cell>& b, const Evaluate& evaluate) {
  if constexpr (callback_form) {
    if (b.cb) return call_back(b);
    i32 status = ZQ_OK;
    for (i64 function = 0; function < b.ny && !status; ++function) status = evaluate(function);
    return status;
  } else {
    return evaluate(b.fn);
  }
}

// Every site must be a breakpoint, also where a callback evaluates it.
template <bool callback_form, class T, class Cell> i32 look_up(const Block<T, Cell>& b) {
  Buffer<i64, sites_on_stack> buffer(b.n);
  i64* const breakpoint = buffer.data();
  if (!breakpoint) return ZQ_ERR_NO_MEMORY;
  const Grid<T> grid = b.grid();
  for (i64 i = 0; i < b.n; ++i) {
    breakpoint[i] = LookUp::find(b, grid, i);
    if (breakpoint[i] < 0) return ZQ_ERR_LOOKUP_SITE;
  }
  return for_functions<callback_form>(b, [&](i64 function) -> i32 {
    if (b.nder != 1) return ZQ_ERR_LOOKUP_NDORDER;
    if (!b.der4[0]) return ZQ_ERR_LOOKUP_VALUE;
    return store_values(b, function, [=](i64 i) { return breakpoint[i]; });
  });
}

template <class Kind, bool callback_form, class T, class Cell> i32 run(Block<T, Cell> b) {
  if constexpr (!callback_form) {
    b.fn_stride = 0;                                        // `r` is the function's own
    if (is_step<Kind> || is_lookup<Kind>) b.row = nullptr;  // their rows always follow one another
  }
  if constexpr (is_lookup<Kind>) {
    return look_up<callback_form>(b);
  } else {
    return for_functions<callback_form>(b, [&](i64 function) { return evaluate<Kind, callback_form>(b, function); });
  }
}

}  // namespace evaluation
