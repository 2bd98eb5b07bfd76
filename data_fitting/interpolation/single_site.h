// One site of one linear, quadratic or cubic spline, without anything that larger calls need.
#pragma once
#include "data_fitting/evaluation/polynomials.h"
#include "data_fitting/interpolation/interp_thread_block.h"
#include "data_fitting/search/cell_rules.h"

inline namespace fitting {

template <class T> bool is_single_site(const InterpArguments<T>& a, i64 kind) {
  const bool simple_kind = kind == ZQ_KIND_LINEAR || kind == ZQ_KIND_QUADRATIC || kind == ZQ_KIND_CUBIC;
  return a.nsite == 1 && !(a.type & ZQ_INTERP_RETURN_CELLS) && !(a.site_hint & ZQ_SITES_UNIFORM) && simple_kind &&
         a.ndorder <= ZQ_ORDER_CUBIC && a.task->ny <= 1 && !a.search_cb;
}

// The interval of a site within the breakpoints.
template <class T> i64 single_interval(const InterpArguments<T>& a, i64 search_method, const Grid<T>& grid, T site) {
  const SplineTask<T>& task = *a.task;
  const T first = grid.x[0], last = grid.last();
  i64 cell;
  switch (search_method) {
    case ZQ_SEARCH_NONE:
      cell = task.wide() ? *static_cast<const i64*>(a.cell) : *static_cast<const i32*>(a.cell);
      break;
    case ZQ_SEARCH_UNIFORM:
      cell = UniformRule<T>(first, last, 1 / grid.h, grid.nx)(site);
      break;
    case ZQ_SEARCH_QUASI_UNIFORM:
      cell = QuasiUniformRule<T>(grid.x, grid.nx, cell_density(first, last, grid.nx))(site);
      break;
    default:
      cell = HybridRule<T>(task, 1)(site);
  }
  return std::clamp<i64>(cell - 1, 0, grid.nx - 2);
}

// The value and three derivatives of a polynomial. A cubic's derivatives round here as nowhere else.
template <class T> std::array<T, 4> single_derivatives(const T* c, i64 order, T t) {
  std::array<T, 4> d = {};
  if (order == ZQ_ORDER_LINEAR) {
    std::ranges::copy(evaluation::Linear::all(c, t), d.begin());
  } else if (order == ZQ_ORDER_QUADRATIC) {
    std::ranges::copy(evaluation::Quadratic::all(c, t), d.begin());
  } else {
    const T two_c2 = c[2] + c[2];
    d = {evaluation::Cubic::in_group(c, t)[0], std::fma(std::fma(c[3], 3 * t, two_c2), t, c[1]),
         std::fma(c[3], 6 * t, two_c2), 6 * c[3]};
  }
  return d;
}

template <class T> i32 interpolate_single(const InterpArguments<T>& a, i64 search_method) {
  const SplineTask<T>& task = *a.task;
  const Grid<T> grid(task);
  T site = a.site[0];
  const SiteGroup group = group_of(grid, site);
  i64 interval = group == left_group    ? 0
                 : group == right_group ? grid.nx - 2
                                        : single_interval(a, search_method, grid, site);
  if (const auto [cb, params] = a.callback(group); cb) {
    i64 n = 1;
    return cb(&n, &interval, &site, a.r, params, nullptr);
  }

  // Here only flags of exactly 1 count, and a negative number of them asks for nothing.
  bool asked[4] = {};
  for (i64 order = 0; order < a.ndorder; ++order) asked[order] = a.derivative_flag(order) == 1;
  if (a.ndorder >= 0 && !asked[1] && !asked[2] && !asked[3]) asked[0] = true;
  const T* const c = task.coeff[0] + interval * task.order;
  std::array<T, 4> derivatives = single_derivatives(c, task.order, site - grid.at(interval));
  if (std::isnan(site)) derivatives[task.order - 1] = site;  // this one comes from a coefficient alone
  T* r = a.r;
  for (int order = 0; order < 4; ++order) {
    if (asked[order]) *r++ = derivatives[order];
  }
  return ZQ_OK;
}

}  // namespace fitting
