// The exported integrators, whose names have the kinds' names in them.
#include "data_fitting/integration/any_order.h"
#include "data_fitting/integration/plain.h"
#include "data_fitting/integration/polynomials.h"
#include "data_fitting/integration/steps.h"
#include "data_fitting/integration/subbotin.h"
#include "data_fitting/integration/with_callbacks.h"
#include "qor/zq_kernels.h"

namespace {

template <class T> using Linear = integration::Polynomials<T, 2>;
template <class T> using Quad = integration::Polynomials<T, 3>;
template <class T> using Cub = integration::Polynomials<T, 4>;
template <class T> using Subb = integration::SubbotinPieces<T>;
template <class T> using Arb = integration::AnyOrder<T>;
template <class T> using PwL = integration::Steps<T, true>;
template <class T> using PwR = integration::Steps<T, false>;

}  // namespace

#define ZQ_DEFINE(P, T, KIND)                                                                                         \
  [[gnu::flatten]] i32 qor_zq_kernel_##P##_Integrate##KIND##Spline(ZQ_PARAMETERS(ZQ_INTEGRATOR_ARGUMENTS, T)) {       \
    return integration::integrate<KIND<T>, T>(                                                                        \
        {nx,         x,           x_hint,      coeff,       n,           llim,       lcell,     rlim,      rcell,     \
         ic,         ic_type,     y,           ny,          fn,          y_hint,     order,     llim_hint, rlim_hint, \
         ldata_hint, rdata_hint,  r,           le_cb,       le_params,   re_cb,      re_params, i_cb,      i_params,  \
         span_on,    span_cell_a, span_cell_b, span_cell_c, span_cell_d, span_table, h});                             \
  }                                                                                                                   \
  [[gnu::flatten]] i32 qor_zq_kernel_##P##_Integrate##KIND##SplineCB(ZQ_PARAMETERS(ZQ_INTEGRATOR_CB_ARGUMENTS, T)) {  \
    const integration::CallbackBlock<T> block = {nx,         x,         x_hint, coeff,      n,          llim,         \
                                                 lcell,      rlim,      rcell,  ic,         ic_type,    y,            \
                                                 ny,         y_hint,    order,  ldata_hint, rdata_hint, work,         \
                                                 le_cb,      le_params, re_cb,  re_params,  i_cb,       i_params,     \
                                                 int64_flag, h};                                                      \
    return integration::PartByPart<KIND<T>, T>(block).run();                                                          \
  }
ZQ_INTEGRATE_KINDS(ZQ_DEFINE, s, float)
ZQ_INTEGRATE_KINDS(ZQ_DEFINE, d, double)
