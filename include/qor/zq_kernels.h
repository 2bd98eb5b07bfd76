// The kernels behind the entries of zq_entries.h: searches, evaluators and integrators for one block of sites, and the
// tridiagonal solvers. They get a task's fields one by one, trust them, and run on the calling thread.
#pragma once
#include "qor/zq_types.h"

// The search methods and spline kinds. Each macro calls M(P, T, NAME) in the order of the enumeration before it, with
// the word that stands for it in the kernels' names.
enum SearchMethod : std::int64_t {
  ZQ_SEARCH_UNIFORM,        // by arithmetic
  ZQ_SEARCH_QUASI_UNIFORM,  // outward from the cell that arithmetic guesses
  ZQ_SEARCH_SORTED,         // upward from the cell of the site before
  ZQ_SEARCH_PEAK,           // outward from the a-priori cell
  ZQ_SEARCH_HYBRID,         // by bisection within a bucket
  ZQ_SEARCH_USER_DEF,       // outward from the guess of a callback
  ZQ_SEARCH_UNI_USER_DEF,   // by a callback, and by arithmetic where that only guesses
  ZQ_SEARCH_NONE,           // the caller gives the cells; there is no such kernel
};
#define ZQ_SEARCH_METHODS(M, P, T) \
  M(P, T, Uniform)                 \
  M(P, T, QuasiUniform) M(P, T, Sorted) M(P, T, Peak) M(P, T, Hybrid) M(P, T, UserDef) M(P, T, UniUserDef)

enum SplineKind : std::int64_t {
  ZQ_KIND_LINEAR,
  ZQ_KIND_QUADRATIC,
  ZQ_KIND_CUBIC,
  ZQ_KIND_SUBBOTIN,
  ZQ_KIND_ARBITRARY,  // of order 5 and more
  ZQ_KIND_STEP_LEFT,
  ZQ_KIND_STEP_RIGHT,
  ZQ_KIND_LOOKUP,  // has no integrator
};
#define ZQ_EVAL_KINDS(M, P, T) \
  M(P, T, Linear)              \
  M(P, T, Quadratic)           \
  M(P, T, Cubic) M(P, T, QuadSubb) M(P, T, Arbitr) M(P, T, StepLeft) M(P, T, StepRight) M(P, T, LookUp)
#define ZQ_INTEGRATE_KINDS(M, P, T) \
  M(P, T, Linear) M(P, T, Quad) M(P, T, Cub) M(P, T, Subb) M(P, T, Arb) M(P, T, PwL) M(P, T, PwR)

// The bits of `int_flags`. A search's generic form writes 32-bit cells if the second alone is set.
inline constexpr std::int64_t ZQ_FLAG_INT64 = 1;          // the task's integers have 64 bits
inline constexpr std::int64_t ZQ_FLAG_CALLERS_CELLS = 2;  // the cells are the caller's own

// The integrals of one function over whole intervals between two a-priori cells: from the start of cell b to the start
// of cell c, and from that of a to that of d. The table has them for each function.
template <class T> struct AprioriSpan { T inner, outer; };
template <class T> using AprioriSpanTable = const AprioriSpan<T>*;

// Each family's arguments stand in one list, which calls A(type, name) for all but the last and Z(type, name) for that.
// Those without a remark are the fields of the task, or the arguments of the entry, of the same name.
// clang-format off

// Writes the cells of a block of sites. ZQ_OK, or ZQ_ERR_NX if cell nx doesn't fit a Cell. A user-defined search
// returns the status of its callback, or ZQ_ERR_NO_MEMORY for more than 1024 32-bit cells.
#define ZQ_SEARCH_ARGUMENTS(A, Z, T, Cell, Start)                                                                      \
  A(std::int64_t, nx) A(const T*, x) A(std::int64_t, nsite) A(const T*, site)                                          \
  A(Start*, start_cell)                       /* where the sorted search goes on, and where it stopped */              \
  A(const T*, data_hint) A(std::int64_t, bucket_count) A(SearchBucketTable, bucket_table) A(Cell*, cell)               \
  A(std::int64_t, int_flags)                  /* read by the generic form alone */                                     \
  A(ZqSearchCallback<T>*, search_cb) A(void*, search_params)                                                           \
  A(void*, aux) A(std::int32_t*, final)       /* for the callback, with room for nsite flags */                        \
  Z(T, parameter)                             /* intervals per unit of length, the a-priori cell, or the bucket scale */

// Evaluates function `fn` at a block of sites, or in the callback form all functions. That form gets in `cell` the
// number of each site's piece, and in `x` the breakpoint that the piece is written around; but look-ups get cells and
// breakpoints in both forms. Derivatives that a kind hasn't are left as they are, and a polynomial's highest one comes
// from its coefficients even where the site is NaN.
// ZQ_OK, ZQ_ERR_NO_MEMORY, the ZQ_ERR_LOOKUP_ statuses, or the status of the callback.
#define ZQ_EVAL_ARGUMENTS(A, Z, T, Cell)                                                                               \
  A(std::int64_t, nx) A(const T*, x) A(std::int64_t, x_hint) A(const T*, ic) A(std::int64_t, ic_type)                  \
  A(std::int64_t, search_method)              /* the SearchMethod that found the cells */                              \
  A(std::int64_t, fn_stride)                  /* in the callback form, the rows from one function to the next */       \
  A(std::int64_t, piece_len)                  /* not read */                                                           \
  A(std::int64_t, n) A(const T*, site) A(T* const*, y) A(std::int64_t, ny) A(std::int64_t, fn)                         \
  A(std::int64_t, y_hint) A(std::int64_t, order)                                                                       \
  A(T* const*, coeff) A(const Cell*, cell) A(std::int64_t, int_flags)                                                  \
  A(const std::int64_t*, row)                 /* each site's row in the callback form; null: one after another */      \
  A(T*, r)                                    /* rows of nder results */                                               \
  A(std::int64_t, reserved) A(std::int64_t, ndorder) A(const void*, dorder)                                            \
  A(std::int64_t, nder)                       /* how many orders are asked for */                                      \
  A(const std::int64_t*, der4)                /* the flags of the first four */                                        \
  A(ZqEvalCallback<T>*, cb) A(void*, cb_params) /* in the callback form; null: the spline is evaluated */              \
  Z(T, h)                                     /* the step of a uniform grid */

// Both forms of integrator begin with a block of n pairs of limits and their cells.
#define ZQ_PAIRS_ARGUMENTS(A, T)                                                                                       \
  A(std::int64_t, nx) A(const T*, x) A(std::int64_t, x_hint) A(T* const*, coeff)                                       \
  A(std::int64_t, n) A(const T*, llim) A(const std::int64_t*, lcell) A(const T*, rlim) A(const std::int64_t*, rcell)   \
  A(const T*, ic) A(std::int64_t, ic_type) A(T* const*, y) A(std::int64_t, ny)
#define ZQ_INTEGR_CALLBACK_ARGUMENTS(A, T)                                                                             \
  A(ZqIntegrCallback<T>*, le_cb) A(void*, le_params) A(ZqIntegrCallback<T>*, re_cb) A(void*, re_params)                \
  A(ZqIntegrCallback<T>*, i_cb) A(void*, i_params)

// Integrates function `fn`, and reads neither the limits' hints nor the callbacks. ZQ_OK or ZQ_ERR_NO_MEMORY.
#define ZQ_INTEGRATOR_ARGUMENTS(A, Z, T)                                                                               \
  ZQ_PAIRS_ARGUMENTS(A, T) A(std::int64_t, fn) A(std::int64_t, y_hint) A(std::int64_t, order)                          \
  A(std::int64_t, llim_hint) A(std::int64_t, rlim_hint) A(const T*, ldata_hint) A(const T*, rdata_hint)                \
  A(T*, r)                                    /* n integrals */                                                        \
  ZQ_INTEGR_CALLBACK_ARGUMENTS(A, T)                                                                                   \
  A(std::int64_t, span_on)                    /* non-zero: the next five hold */                                       \
  A(std::int64_t, span_cell_a) A(std::int64_t, span_cell_b) A(std::int64_t, span_cell_c)                               \
  A(std::int64_t, span_cell_d) A(AprioriSpanTable<T>, span_table)                                                      \
  Z(T, h)                                     /* the step of a uniform grid */

// Integrates all functions, with the callbacks that aren't null. ZQ_ERR_NO_MEMORY, or the status of the last callback.
#define ZQ_INTEGRATOR_CB_ARGUMENTS(A, Z, T)                                                                            \
  ZQ_PAIRS_ARGUMENTS(A, T) A(std::int64_t, y_hint) A(std::int64_t, order) A(const T*, ldata_hint)                      \
  A(const T*, rdata_hint)                                                                                              \
  A(T*, work)                                 /* rows of ny integrals: one for the callbacks, one for each pair */     \
  ZQ_INTEGR_CALLBACK_ARGUMENTS(A, T) A(std::int64_t, int64_flag)                                                       \
  Z(T, h)                                     /* the step of a uniform grid */

// clang-format on

// Such a list as the parameters of a function.
#define ZQ_PARAMETERS(LIST, ...) LIST(ZQ_PARAMETER, ZQ_LAST_PARAMETER, __VA_ARGS__)
#define ZQ_PARAMETER(type, name) type name,
#define ZQ_LAST_PARAMETER(type, name) type name

template <class T, class Cell, class Start = Cell>
using ZqSearchKernel = std::int32_t(ZQ_PARAMETERS(ZQ_SEARCH_ARGUMENTS, T, Cell, Start));
template <class T, class Cell> using ZqEvalKernel = std::int32_t(ZQ_PARAMETERS(ZQ_EVAL_ARGUMENTS, T, Cell));
template <class T> using ZqIntegrator = std::int32_t(ZQ_PARAMETERS(ZQ_INTEGRATOR_ARGUMENTS, T));
template <class T> using ZqIntegratorCB = std::int32_t(ZQ_PARAMETERS(ZQ_INTEGRATOR_CB_ARGUMENTS, T));

#pragma GCC visibility push(default)
extern "C" {

// Such as qor_zq_kernel_dZQHybridSearch1D32. The form without a width is the generic one.
#define ZQ_DECLARE(P, T, METHOD)                                                 \
  ZqSearchKernel<T, void, std::int64_t> qor_zq_kernel_##P##ZQ##METHOD##Search1D; \
  ZqSearchKernel<T, std::int32_t> qor_zq_kernel_##P##ZQ##METHOD##Search1D32;     \
  ZqSearchKernel<T, std::int64_t> qor_zq_kernel_##P##ZQ##METHOD##Search1D64,     \
      qor_zq_kernel_##P##ZQ##METHOD##Search1D64Pack;
ZQ_SEARCH_METHODS(ZQ_DECLARE, s, float)
ZQ_SEARCH_METHODS(ZQ_DECLARE, d, double)
#undef ZQ_DECLARE

// Such as qor_zq_kernel_d_CubicSplineEval32. CB marks the callback form.
#define ZQ_DECLARE(P, T, KIND)                                                                                        \
  ZqEvalKernel<T, std::int32_t> qor_zq_kernel_##P##_##KIND##SplineEval32, qor_zq_kernel_##P##_##KIND##SplineEval32CB; \
  ZqEvalKernel<T, std::int64_t> qor_zq_kernel_##P##_##KIND##SplineEval64, qor_zq_kernel_##P##_##KIND##SplineEval64CB;
ZQ_EVAL_KINDS(ZQ_DECLARE, s, float)
ZQ_EVAL_KINDS(ZQ_DECLARE, d, double)
#undef ZQ_DECLARE

// Such as qor_zq_kernel_d_IntegrateCubSpline.
#define ZQ_DECLARE(P, T, KIND)                                 \
  ZqIntegrator<T> qor_zq_kernel_##P##_Integrate##KIND##Spline; \
  ZqIntegratorCB<T> qor_zq_kernel_##P##_Integrate##KIND##SplineCB;
ZQ_INTEGRATE_KINDS(ZQ_DECLARE, s, float)
ZQ_INTEGRATE_KINDS(ZQ_DECLARE, d, double)
#undef ZQ_DECLARE

// The core library's solvers for a tridiagonal matrix of n rows, without pivoting. dl, d and du are its lower, main and
// upper diagonals. dttrfb replaces them by their factors, dttrsb solves with those (`trans` is "N"), and dtsvb does
// both. The solutions replace the nrhs columns of b, which lie ldb apart. *info is 0 on success.
#define ZQ_DECLARE(P, T)                                                                                           \
  void P##dttrfb_4zql(const std::int32_t* n, T* dl, T* d, T* du, std::int32_t* info);                              \
  void P##dttrsb_4zql(const char* trans, const std::int32_t* n, const std::int32_t* nrhs, const T* dl, const T* d, \
                      const T* du, T* b, const std::int32_t* ldb, std::int32_t* info);                             \
  void P##dtsvb_4zql(const std::int32_t* n, const std::int32_t* nrhs, T* dl, T* d, T* du, T* b,                    \
                     const std::int32_t* ldb, std::int32_t* info);
ZQ_PRECISIONS(ZQ_DECLARE)
#undef ZQ_DECLARE
}
#pragma GCC visibility pop
