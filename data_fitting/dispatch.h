// The exported kernels in tables, by SearchMethod or SplineKind, for each precision T and type of cell.
#pragma once
#include <array>

#include "qor/zq_kernels.h"
#include "support/integers.h"

// Builds compile-time tables of kernel pointers, so that a caller picks a kernel by index instead
// of branching on method or kind. The primary templates hold only null; ZQ_TABLES specializes them
// for one precision, and ZQ_PRECISIONS repeats that for each one. The position of a kernel is its
// place in the list macro that fills the table, so those lists and the enumerators used as indices
// must keep the same order.
inline namespace fitting {

// A combination without a specialization stays a plain nullptr, which can't be indexed, so using
// it as a table fails to compile.
template <class T, class Cell> inline constexpr auto _Search1DDispatch = nullptr;
template <class T, class Cell> inline constexpr auto _Interpolate1DDispatch = nullptr;
template <class T, class Cell> inline constexpr auto _Interpolate1DDispatchCB = nullptr;
template <class T> inline constexpr auto _Integrate1DDispatch = nullptr;
template <class T> inline constexpr auto _Integrate1DDispatchCB = nullptr;

// Each expands to one name and its comma, ready for a braced list: P = s with KIND = Cubic gives
// qor_zq_kernel_s_CubicSplineEval32 in ZQ_EVAL_32.
#define ZQ_SEARCH_32(P, T, METHOD) qor_zq_kernel_##P##ZQ##METHOD##Search1D32,
#define ZQ_SEARCH_64(P, T, METHOD) qor_zq_kernel_##P##ZQ##METHOD##Search1D64,
#define ZQ_EVAL_32(P, T, KIND) qor_zq_kernel_##P##_##KIND##SplineEval32,
#define ZQ_EVAL_64(P, T, KIND) qor_zq_kernel_##P##_##KIND##SplineEval64,
#define ZQ_EVAL_32_CB(P, T, KIND) qor_zq_kernel_##P##_##KIND##SplineEval32CB,
#define ZQ_EVAL_64_CB(P, T, KIND) qor_zq_kernel_##P##_##KIND##SplineEval64CB,
#define ZQ_INTEGR(P, T, KIND) qor_zq_kernel_##P##_Integrate##KIND##Spline,
#define ZQ_INTEGR_CB(P, T, KIND) qor_zq_kernel_##P##_Integrate##KIND##SplineCB,

// std::array deduces its type and length from the list, so all kernels in one table must have the
// same signature.
#define ZQ_TABLES(P, T)                                                                                                \
  template <> inline constexpr auto _Search1DDispatch<T, i32> = std::array{ZQ_SEARCH_METHODS(ZQ_SEARCH_32, P, T)};     \
  template <> inline constexpr auto _Search1DDispatch<T, i64> = std::array{ZQ_SEARCH_METHODS(ZQ_SEARCH_64, P, T)};     \
  template <> inline constexpr auto _Interpolate1DDispatch<T, i32> = std::array{ZQ_EVAL_KINDS(ZQ_EVAL_32, P, T)};      \
  template <> inline constexpr auto _Interpolate1DDispatch<T, i64> = std::array{ZQ_EVAL_KINDS(ZQ_EVAL_64, P, T)};      \
  template <> inline constexpr auto _Interpolate1DDispatchCB<T, i32> = std::array{ZQ_EVAL_KINDS(ZQ_EVAL_32_CB, P, T)}; \
  template <> inline constexpr auto _Interpolate1DDispatchCB<T, i64> = std::array{ZQ_EVAL_KINDS(ZQ_EVAL_64_CB, P, T)}; \
  template <> inline constexpr auto _Integrate1DDispatch<T> = std::array{ZQ_INTEGRATE_KINDS(ZQ_INTEGR, P, T)};         \
  template <> inline constexpr auto _Integrate1DDispatchCB<T> = std::array{ZQ_INTEGRATE_KINDS(ZQ_INTEGR_CB, P, T)};
ZQ_PRECISIONS(ZQ_TABLES)

}  // namespace fitting
