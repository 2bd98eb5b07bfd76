// What stays the same through one integration: the call's arguments and what follows from them.
#pragma once
#include "data_fitting/integration/block.h"
#include "data_fitting/search/block_search.h"

inline namespace fitting {

inline constexpr i64 pairs_per_block = 128;  // how many pairs are searched and integrated together

// The arguments of an integration, in order.
template <class T> struct IntegrArguments {
  const SplineTask<T>* task;
  i64 method, nlim;
  const T* llim;
  i64 llim_hint;
  const T* rlim;
  i64 rlim_hint;
  const T *ldata_hint, *rdata_hint;
  T* r;
  i64 r_hint;
  ZqIntegrCallback<T>* le_cb;
  void* le_params;
  ZqIntegrCallback<T>* re_cb;
  void* re_params;
  ZqIntegrCallback<T>* i_cb;
  void* i_params;
  ZqSearchCallback<T>* search_cb;
  void* search_params;
  const ThreaderServices* services;

  bool any_callback() const { return le_cb || re_cb || i_cb; }
  bool all_callbacks() const { return le_cb && re_cb && i_cb; }
};

// The left limits of all pairs, or the right ones.
template <class T> struct Limits {
  const T* limit;
  i64 hint;
  const T* data_hint;
  T step;  // of evenly spaced limits
  BlockSearch<T> search;

  Limits(const IntegrArguments<T>& a, const Grid<T>& grid, const T* limit, i64 hint, const T* data_hint)
      : limit(limit),
        hint(hint),
        data_hint(data_hint),
        step(hint & ZQ_SITES_UNIFORM ? uniform_step(limit, a.nlim) : T(0)),
        search(*a.task, grid, choose_search(*a.task, hint, data_hint, a.search_cb), data_hint, a.search_cb,
               a.search_params) {}
};

// Whole intervals between the two peaks, whose integrals are known for each function unless the table is null.
template <class T> struct KnownSpans {
  i64 cell[4] = {};
  AprioriSpanTable<T> table = nullptr;
};

// Up to a block of pairs, with the cells of their limits.
template <class T> struct LocatedPairs {
  i64 n;
  const T* llim;
  const i64* lcell;
  const T* rlim;
  const i64* rcell;
};

template <class T> struct IntegrThreadBlock : IntegrArguments<T> {
  i64 kind;
  Grid<T> grid;
  Limits<T> left, right;
  bool by_function;  // the integrals of one function lie together, else those of one pair
  KnownSpans<T> spans;

  IntegrThreadBlock(const IntegrArguments<T>& a, i64 kind)
      : IntegrArguments<T>(a),
        kind(kind),
        grid(*a.task),
        left(a, grid, a.llim, a.llim_hint, a.ldata_hint),
        right(a, grid, a.rlim, a.rlim_hint, a.rdata_hint),
        by_function(a.r_hint == ZQ_INTEGRALS_FUNCTION_PAIR || a.r_hint == ZQ_LAYOUT_SEPARATE) {}

  // How many results of a block wait to be brought into the caller's layout: those of one function, or beside callbacks
  // those of all, with a row for the callbacks.
  i64 staged() const {
    if (this->any_callback()) return (std::clamp<i64>(this->nlim, 0, pairs_per_block) + 1) * this->task->ny;
    return by_function ? 0 : pairs_per_block;
  }

  // The integrals of one function.
  i32 integrate(const LocatedPairs<T>& pairs, i64 function, T* r) const {
    auto block = common_arguments<integration::Block<T>>(pairs);
    block.fn = function;
    block.r = r;
    block.span_on = spans.table != nullptr;
    block.span_cell_a = spans.cell[0];
    block.span_cell_b = spans.cell[1];
    block.span_cell_c = spans.cell[2];
    block.span_cell_d = spans.cell[3];
    block.span_table = spans.table;
    return block.pass_to(_Integrate1DDispatch<T>[kind]);
  }

  // Those of all functions, pair after pair. The first row of `work` is for the callbacks.
  i32 integrate_with_callbacks(const LocatedPairs<T>& pairs, T* work) const {
    auto block = common_arguments<integration::CallbackBlock<T>>(pairs);
    block.work = work;
    return block.pass_to(_Integrate1DDispatchCB<T>[kind]);
  }

 private:
  // What both forms of integrator get. The limits' hints stay zero, as no integrator reads them.
  template <class Block> Block common_arguments(const LocatedPairs<T>& pairs) const {
    const SplineTask<T>& task = *this->task;
    return {.nx = task.nx,
            .x = task.x,
            .x_hint = task.x_hint,
            .coeff = task.coeff,
            .n = pairs.n,
            .llim = pairs.llim,
            .lcell = pairs.lcell,
            .rlim = pairs.rlim,
            .rcell = pairs.rcell,
            .ic = task.ic,
            .ic_type = task.ic_type,
            .y = task.y,
            .ny = task.ny,
            .y_hint = task.y_hint,
            .order = task.order,
            .le_cb = this->le_cb,
            .le_params = this->le_params,
            .re_cb = this->re_cb,
            .re_params = this->re_params,
            .i_cb = this->i_cb,
            .i_params = this->i_params,
            .h = grid.h};
  }
};

}  // namespace fitting
