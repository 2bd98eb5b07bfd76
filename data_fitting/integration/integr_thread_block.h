// What stays the same through one integration: the call's arguments and what follows from them.
#pragma once
#include "data_fitting/integration/kernels.h"
#include "data_fitting/search/method.h"

inline constexpr i64 BLOCK = 128;  // how many pairs are searched and integrated together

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
  i64 search_method;  // or a negative status
  T step;             // of evenly spaced limits
  T search_param = 0;

  Limits(const IntegrArguments<T>& a, const T* limit, i64 hint, const T* data_hint)
      : limit(limit),
        hint(hint),
        data_hint(data_hint),
        search_method(choose_search(*a.task, hint, data_hint, a.search_cb)),
        step(hint & ZQ_SITES_UNIFORM ? even_step(limit, a.nlim) : T(0)) {}

  bool has_peak() const { return data_hint && data_hint[1] == 1; }
};

// Whole intervals between the two peaks, whose integrals are known for each function.
template <class T> struct KnownSpans {
  i64 on = 0, cell[4] = {};
  AprioriSpanTable<T> integrals = nullptr;
};

template <class T> struct IntegrThreadBlock : IntegrArguments<T> {
  i64 kind;
  Limits<T> left, right;
  Grid<T> grid;
  bool by_function;  // the integrals of one function lie together, else those of one pair
  KnownSpans<T> spans;

  IntegrThreadBlock(const IntegrArguments<T>& a, i64 kind)
      : IntegrArguments<T>(a),
        kind(kind),
        left(a, a.llim, a.llim_hint, a.ldata_hint),
        right(a, a.rlim, a.rlim_hint, a.rdata_hint),
        grid(*a.task),
        by_function(a.r_hint == 0x10 || a.r_hint == 0x80) {
    for (Limits<T>* side : {&left, &right}) {
      if (side->search_method >= 0) {
        side->search_param = search_parameter(*a.task, grid, side->search_method, side->data_hint);
      }
    }
  }

  // How many results of a block wait to be brought into the caller's layout. Callbacks have a row of their own.
  i64 staged() const {
    if (this->any_callback()) return (BLOCK + 1) * this->task->ny;
    return by_function ? 0 : BLOCK * this->task->ny;
  }

  // The integrals of one function over n pairs.
  i32 integrate(i64 n, const T* llim, const i64* lcell, const T* rlim, const i64* rcell, i64 function, T* r) const {
    const SplineTask<T>& t = *this->task;
    const bool steps = kind >= ZQ_KIND_STEP_LEFT;
    return IntegrationKernels<T>::plain[kind](
        t.nx, t.x, t.x_hint, t.coeff, n, llim, lcell, rlim, rcell, t.ic, t.ic_type, steps ? t.y : nullptr, t.ny,
        function, steps ? t.y_hint : 0, t.order, left.hint, right.hint, left.data_hint, right.data_hint, r, nullptr,
        this->le_params, nullptr, this->re_params, nullptr, this->i_params, spans.on, spans.cell[0], spans.cell[1],
        spans.cell[2], spans.cell[3], spans.integrals, grid.h);
  }

  // Those of all functions, pair after pair. The first row of `work` is for the callbacks.
  i32 integrate_with_callbacks(i64 n, const T* llim, const i64* lcell, const T* rlim, const i64* rcell, T* work) const {
    const SplineTask<T>& t = *this->task;
    const bool steps = kind >= ZQ_KIND_STEP_LEFT;
    return IntegrationKernels<T>::with_callbacks[kind](
        t.nx, t.x, t.x_hint, t.coeff, n, llim, lcell, rlim, rcell, t.ic, t.ic_type, steps ? t.y : nullptr, t.ny,
        steps ? t.y_hint : 0, t.order, left.data_hint, right.data_hint, work, this->le_cb, this->le_params, this->re_cb,
        this->re_params, this->i_cb, this->i_params, i32(t.int64_flag), grid.h);
  }
};
