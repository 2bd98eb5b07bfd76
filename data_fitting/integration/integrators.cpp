// The exported integrators, whose names have the kinds' names in them.
#include "data_fitting/integration/any_order.h"
#include "data_fitting/integration/long_runs.h"
#include "data_fitting/integration/plain.h"
#include "data_fitting/integration/polynomials.h"
#include "data_fitting/integration/steps.h"
#include "data_fitting/integration/subbotin.h"
#include "data_fitting/integration/with_callbacks.h"
#include "qor/zq_kernels.h"

namespace {

// Makes two integrators of each kind of spline, one for plain blocks and one for blocks with
// callbacks. An exported function packs its arguments into a block, integrate chooses the form of
// the pieces, and the overload of integrate_by that fits the block's type does the work. The block
// lives only as long as the call.
template <class T> using Linear = integration::Lines<T>;
template <class T> using Quad = integration::Quadratics<T>;
template <class T> using Cub = integration::Cubics<T>;
template <class T> using Subb = integration::SubbotinPieces<T>;
template <class T> using Arb = integration::AnyOrder<T>;
template <class T> using PwL = integration::Steps<T, integration::Continuous::from_left>;
template <class T> using PwR = integration::Steps<T, integration::Continuous::from_right>;

template <class Pieces, class T> i32 integrate_by(const integration::Block<T>& block) {
  return integration::integrate<T, Pieces>(block);
}
template <class Pieces, class T> i32 integrate_by(const integration::CallbackBlock<T>& block) {
  return integration::PartByPart<T, Pieces>(block).run();
}

// Short grids are spared the question whether a run is long.
template <class Pieces> i32 integrate(const auto& block) {
  // With a piece for each interval, 4096 breakpoints give runs of at most 4095 pieces, which
  // InParts would pass on uncut. Doubles must not get here, as InParts returns its sums as float.
  if constexpr (!is_double<decltype(block.h)>) {
    if (block.nx > integration::longest_float_run) return integrate_by<integration::InParts<Pieces>>(block);
  }
  return integrate_by<Pieces>(block);
}

}  // namespace

// KIND is both pasted into the function's name and used as a template, so each kind in the list
// needs an alias of just that name above.
#define ZQ_DEFINE(P, T, KIND)                                                                          \
  i32 qor_zq_kernel_##P##_Integrate##KIND##Spline(ZQ_PARAMETERS(ZQ_INTEGRATOR_ARGUMENTS, T)) {         \
    return integrate<KIND<T>>(integration::Block<T>{ZQ_NAMES(ZQ_INTEGRATOR_ARGUMENTS, T)});            \
  }                                                                                                    \
  i32 qor_zq_kernel_##P##_Integrate##KIND##SplineCB(ZQ_PARAMETERS(ZQ_INTEGRATOR_CB_ARGUMENTS, T)) {    \
    return integrate<KIND<T>>(integration::CallbackBlock<T>{ZQ_NAMES(ZQ_INTEGRATOR_CB_ARGUMENTS, T)}); \
  }
ZQ_INTEGRATE_KINDS(ZQ_DEFINE, s, float)
ZQ_INTEGRATE_KINDS(ZQ_DEFINE, d, double)
