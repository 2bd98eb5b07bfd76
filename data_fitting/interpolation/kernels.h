// The search and evaluation kernels by method and spline kind, for each precision and width of cells.
#pragma once
#include "qor/zq_kernels.h"

// Builds constant tables of function pointers, so a kernel is picked by indexing with the search
// method or the spline kind. The template itself stays undefined, so a pair of types without a
// specialization fails to compile.
template <class T, class Cell> struct Kernels;

// The comma ends each name, so that the list macros expand to whole initializers.
#define ZQ_SEARCH_32(P, T, METHOD) qor_zq_kernel_##P##ZQ##METHOD##Search1D32,
#define ZQ_SEARCH_64(P, T, METHOD) qor_zq_kernel_##P##ZQ##METHOD##Search1D64,
#define ZQ_PLAIN_32(P, T, KIND) qor_zq_kernel_##P##_##KIND##SplineEval32,
#define ZQ_PLAIN_64(P, T, KIND) qor_zq_kernel_##P##_##KIND##SplineEval64,
#define ZQ_CALLBACK_32(P, T, KIND) qor_zq_kernel_##P##_##KIND##SplineEval32CB,
#define ZQ_CALLBACK_64(P, T, KIND) qor_zq_kernel_##P##_##KIND##SplineEval64CB,
// WIDTH picks the cell type and the name macros alike: 32 gives i32 and ZQ_SEARCH_32. Entries
// follow the order of the lists, which must match the numbers used as index.
#define ZQ_KERNELS(P, T, WIDTH)                                                                               \
  template <> struct Kernels<T, i##WIDTH> {                                                                   \
    static constexpr ZqSearchKernel<T, i##WIDTH>* search[] = {ZQ_SEARCH_METHODS(ZQ_SEARCH_##WIDTH, P, T)};    \
    static constexpr ZqEvalKernel<T, i##WIDTH>* plain[] = {ZQ_EVAL_KINDS(ZQ_PLAIN_##WIDTH, P, T)};            \
    static constexpr ZqEvalKernel<T, i##WIDTH>* callback_form[] = {ZQ_EVAL_KINDS(ZQ_CALLBACK_##WIDTH, P, T)}; \
  };
ZQ_PRECISIONS(ZQ_KERNELS, 32)
ZQ_PRECISIONS(ZQ_KERNELS, 64)
#undef ZQ_KERNELS
#undef ZQ_SEARCH_32
#undef ZQ_SEARCH_64
#undef ZQ_PLAIN_32
#undef ZQ_PLAIN_64
#undef ZQ_CALLBACK_32
#undef ZQ_CALLBACK_64
