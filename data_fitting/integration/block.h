// What every integrator works on: a block of pairs of limits whose cells are known, and where their integrals go.
#pragma once
#include "data_fitting/zq_views.h"

namespace integration {

// The arguments that all integrators begin with, in order.
template <class T> struct PairsOfLimits {
  i64 nx;
  const T* x;
  i64 x_hint;
  T* const* coeff;
  i64 n;
  const T* llim;
  const i64* lcell;
  const T* rlim;
  const i64* rcell;
  const T* ic;
  i64 ic_type;
  T* const* y;
  i64 ny;
};

// The arguments of an integrator without callbacks, as in ZQ_INTEGRATOR_ARGUMENTS.
template <class T> struct Block : PairsOfLimits<T> {
  i64 fn, y_hint, order, llim_hint, rlim_hint;
  const T *ldata_hint, *rdata_hint;
  T* r;
  ZqIntegrCallback<T>* le_cb;
  void* le_params;
  ZqIntegrCallback<T>* re_cb;
  void* re_params;
  ZqIntegrCallback<T>* i_cb;
  void* i_params;
  i64 span_on, span_cell_a, span_cell_b, span_cell_c, span_cell_d;
  AprioriSpanTable<T> span_table;
  T h;
};

// The arguments of one with callbacks, as in ZQ_INTEGRATOR_CB_ARGUMENTS.
template <class T> struct CallbackBlock : PairsOfLimits<T> {
  i64 y_hint, order;
  const T *ldata_hint, *rdata_hint;
  T* work;
  ZqIntegrCallback<T>* le_cb;
  void* le_params;
  ZqIntegrCallback<T>* re_cb;
  void* re_params;
  ZqIntegrCallback<T>* i_cb;
  void* i_params;
  i64 int64_flag;
  T h;
};

// What an integrator gets to know of the spline. On a uniform grid that is the first breakpoint and the step.
template <class T> struct Spline {
  Grid<T> grid;
  T* const* coeff;
  const T* ic;
  i64 ic_type;
  T* const* y;
  i64 ny, y_hint, order;
  bool spans_known;  // the integrals of whole intervals that many pairs have in common

  template <class AnyBlock>
  Spline(const AnyBlock& b, bool spans_known)
      : grid(b.x, b.nx, 0),
        coeff(b.coeff),
        ic(b.ic),
        ic_type(b.ic_type),
        y(b.y),
        ny(b.ny),
        y_hint(b.y_hint),
        order(b.order),
        spans_known(spans_known) {
    grid.uniform = b.x_hint & ZQ_X_UNIFORM;
    grid.h = b.h;
  }
};

// A limit, and the piece of the spline that it lies in.
template <class T> struct Limit {
  T at;
  i64 piece;
};

// The pieces of ascending limits descend only if both limits lie on the breakpoint between them, or within rounding of
// it. Then the upper limit's piece serves both.
template <class T> bool in_one_piece(Limit<T> from, Limit<T> to) { return from.piece >= to.piece; }

// Why a row of whole pieces is added up. Each reason may have its own order of summation.
enum class Run {
  between,             // they lie between the two limits of a pair
  between_descending,  // the same, where the caller has the limits the other way round
  beside_span,         // between a limit and a span whose integral is known
  left_of_pair,        // in the span, but not in the pair
  right_of_pair,
};
inline bool is_between(Run run) { return run <= Run::between_descending; }

}  // namespace integration
