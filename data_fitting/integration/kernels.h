// The search kernels and integrators by method and spline kind, for each precision.
#pragma once
#include "qor/zq_kernels.h"

// Tables of function pointers for each precision, filled from the lists of methods and kinds.
// Another type fails to compile, as only the specializations are defined.
template <class T> struct IntegrationKernels;

#define ZQ_SEARCH(P, T, METHOD) qor_zq_kernel_##P##ZQ##METHOD##Search1D,
#define ZQ_PLAIN(P, T, KIND) qor_zq_kernel_##P##_Integrate##KIND##Spline,
#define ZQ_WITH_CALLBACKS(P, T, KIND) qor_zq_kernel_##P##_Integrate##KIND##SplineCB,
// One list fills both plain and with_callbacks, so an index means the same kind in either.
#define ZQ_KERNELS(P, T)                                                                                  \
  template <> struct IntegrationKernels<T> {                                                              \
    static constexpr ZqSearchKernel<T, void, i64>* search[] = {ZQ_SEARCH_METHODS(ZQ_SEARCH, P, T)};       \
    static constexpr ZqIntegrator<T>* plain[] = {ZQ_INTEGRATE_KINDS(ZQ_PLAIN, P, T)};                     \
    static constexpr ZqIntegratorCB<T>* with_callbacks[] = {ZQ_INTEGRATE_KINDS(ZQ_WITH_CALLBACKS, P, T)}; \
  };
// The helper macros are expanded only here, so they must stay defined until this line.
ZQ_PRECISIONS(ZQ_KERNELS)
#undef ZQ_KERNELS
#undef ZQ_SEARCH
#undef ZQ_PLAIN
#undef ZQ_WITH_CALLBACKS
