// The exported integrators, whose names have the kinds' names in them.
#include "data_fitting/integration/any_order.h"
#include "data_fitting/integration/plain.h"
#include "data_fitting/integration/polynomials.h"
#include "data_fitting/integration/steps.h"
#include "data_fitting/integration/subbotin.h"
#include "data_fitting/integration/with_callbacks.h"
#include "qor/zq_kernels.h"

namespace {

template <class T> using Linear = integration::Polynomials<T, ZQ_ORDER_LINEAR>;
template <class T> using Quad = integration::Polynomials<T, ZQ_ORDER_QUADRATIC>;
template <class T> using Cub = integration::Polynomials<T, ZQ_ORDER_CUBIC>;
template <class T> using Subb = integration::SubbotinPieces<T>;
template <class T> using Arb = integration::AnyOrder<T>;
template <class T> using PwL = integration::Steps<T, integration::Continuous::from_left>;
template <class T> using PwR = integration::Steps<T, integration::Continuous::from_right>;

}  // namespace

#define ZQ_DEFINE(P, T, KIND)                                                                       \
  i32 qor_zq_kernel_##P##_Integrate##KIND##Spline(ZQ_PARAMETERS(ZQ_INTEGRATOR_ARGUMENTS, T)) {      \
    return integration::integrate<T, KIND<T>>({ZQ_NAMES(ZQ_INTEGRATOR_ARGUMENTS, T)});              \
  }                                                                                                 \
  i32 qor_zq_kernel_##P##_Integrate##KIND##SplineCB(ZQ_PARAMETERS(ZQ_INTEGRATOR_CB_ARGUMENTS, T)) { \
    const integration::CallbackBlock<T> block = {ZQ_NAMES(ZQ_INTEGRATOR_CB_ARGUMENTS, T)};          \
    return integration::PartByPart<T, KIND<T>>(block).run();                                        \
  }
ZQ_INTEGRATE_KINDS(ZQ_DEFINE, s, float)
ZQ_INTEGRATE_KINDS(ZQ_DEFINE, d, double)
