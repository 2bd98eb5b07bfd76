// What every integrator works on: a block of pairs of limits whose cells are known, and where their integrals go.
#pragma once
#include "data_fitting/kernel_arguments.h"
#include "data_fitting/views.h"

namespace integration {

// The arguments of an integrator without callbacks, and of one with them. qor/zq_kernels.h lists and explains them.
template <class T> struct Block { ZQ_RECORD(ZQ_INTEGRATOR_ARGUMENTS, T) };
template <class T> struct CallbackBlock { ZQ_RECORD(ZQ_INTEGRATOR_CB_ARGUMENTS, T) };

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
      : grid(b.x, b.nx, b.x_hint, b.h),
        coeff(b.coeff),
        ic(b.ic),
        ic_type(b.ic_type),
        y(b.y),
        ny(b.ny),
        y_hint(b.y_hint),
        order(b.order),
        spans_known(spans_known) {}
};

// A limit, and the piece of the spline that it lies in.
template <class T> struct Limit {
  T at;
  i64 piece;
};

// The pieces of ascending limits descend only if both limits lie on the breakpoint between them, or within rounding of
// it. Then the upper limit's piece serves both.
template <class T> bool in_one_piece(Limit<T> from, Limit<T> to) { return from.piece >= to.piece; }

// Why a run of whole pieces is added up. Each reason may have its own order of summation.
enum class Run {
  between,             // they lie between the two limits of a pair
  between_descending,  // the same, where the caller has the limits the other way round
  beside_span,         // between a limit and a span whose integral is known
  left_of_pair,        // in the span, but not in the pair
  right_of_pair,
};
inline bool is_between(Run run) { return run == Run::between || run == Run::between_descending; }

}  // namespace integration
