// Every routine that data fitting exports: 15 for tasks, 58 searches, 16 constructions, 6 solvers, 64 evaluators and
// 2 interpolations, 28 integrators and 2 integrations.
#pragma once
#include "data_fitting/zq_types.h"

// These call M(P, T, ...) for each member of a family: P is the letter of precision T in the names.
#define ZQ_PRECISIONS(M, ...) M(s, float, ##__VA_ARGS__) M(d, double, ##__VA_ARGS__)
// The methods stand in the order of SearchMethod, without SEARCH_NONE, for which the caller gives
// the cells and nothing has to search. Each name is pasted into four kernel names, so seven
// methods in two precisions make 56 kernels, and the two entries bring the searches to 58. A new
// method here adds eight declarations, each of which needs a definition if it is used.
#define ZQ_SEARCH_METHODS(M, P, T) \
  M(P, T, Uniform)                 \
  M(P, T, QuasiUniform) M(P, T, Sorted) M(P, T, Peak) M(P, T, Hybrid) M(P, T, UserDef) M(P, T, UniUserDef)
// The kinds follow the order of SplineKind, look-up included. Each one gives four evaluators, for
// 32-bit and 64-bit cells with and without callbacks, so eight kinds in two precisions make 64.
// Linear in float, for example, gives qor_zq_kernel_s_LinearSplineEval32 and its three siblings.
#define ZQ_EVAL_KINDS(M, P, T) \
  M(P, T, Linear)              \
  M(P, T, Quadratic)           \
  M(P, T, Cubic) M(P, T, QuadSubb) M(P, T, Arbitr) M(P, T, StepLeft) M(P, T, StepRight) M(P, T, LookUp)
// A list of its own, because look-ups have no integrator and the names are spelled differently:
// Quad here, Quadratic among the evaluators. Seven kinds, each plain and with callbacks, in two
// precisions make 28. These words become part of exported symbols, so respelling one breaks
// whoever links to it.
#define ZQ_INTEGRATE_KINDS(M, P, T) \
  M(P, T, Linear) M(P, T, Quad) M(P, T, Cub) M(P, T, Subb) M(P, T, Arb) M(P, T, PwL) M(P, T, PwR)

#pragma GCC visibility push(default)
extern "C" {

// Tasks: creation, deletion, editors and queries.
i32 qor_zq_kernel_DeleteTask(TaskHead** task);
// Has no precision letter, since the value is an integer for either kind of task; the precision
// field in the head selects the type. The value is passed as 64 bits whatever int64_flag says,
// unlike the answer of the query below.
i32 qor_zq_kernel_iEditVal(TaskHead* task, i64 attribute, i64 value);
// The output is untyped because its width depends on the task: 8 bytes if int64_flag is non-zero,
// otherwise 4. A caller with the wrong width would have neighbouring memory overwritten, or half
// of its variable left unset.
i32 qor_zq_kernel_iQueryVal(TaskHead* task, i64 attribute, void* out);
// C linkage allows no overloads, so the precision has to be part of the name, as in
// qor_zq_kernel_dEditPtr. None of these routines compares T with the precision stored in the task,
// so the letter must be the one that the task was created with. Arrays passed in stay the caller's
// and must live as long as the task uses them.
#define ZQ_DECLARE(P, T)                                                                                           \
  i32 qor_zq_kernel_##P##NewTask1D(SplineTask<T>** task, i64 nx, const T* x, i64 x_hint, i64 ny, T* y, i64 y_hint, \
                                   i32 int64_flag);                                                                \
  i32 qor_zq_kernel_##P##EditPtr(SplineTask<T>* task, i64 attribute, T* pointer);                                  \
  i32 qor_zq_kernel_##P##EditIdxPtr(SplineTask<T>* task, i64 attribute, i64 index, T* pointer);                    \
  i32 qor_zq_kernel_##P##EditPPSpline1D(SplineTask<T>* task, i64 order, i64 type, i64 bc_type, const T* bc,        \
                                        i64 ic_type, const T* ic, T* coeff, i64 coeff_hint);                       \
  i32 qor_zq_kernel_##P##QueryPtr(const SplineTask<T>* task, i64 attribute, const T** out);                        \
  i32 qor_zq_kernel_##P##QueryIdxPtr(const SplineTask<T>* task, i64 attribute, i64 index, const T** out);
// Expands to six declarations for float and six for double, which with the three above make the 15
// task routines. The macro is undefined right after, because each family below defines the same
// name with another body.
ZQ_PRECISIONS(ZQ_DECLARE)
#undef ZQ_DECLARE

// Cell searches: the entry, and one block by each method.
#define ZQ_DECLARE_KERNELS(P, T, METHOD)                              \
  SearchKernel<T, void, i64> qor_zq_kernel_##P##ZQ##METHOD##Search1D; \
  SearchKernel<T, i32> qor_zq_kernel_##P##ZQ##METHOD##Search1D32;     \
  SearchKernel<T, i64> qor_zq_kernel_##P##ZQ##METHOD##Search1D64, qor_zq_kernel_##P##ZQ##METHOD##Search1D64Pack;
#define ZQ_DECLARE(P, T)                                                                                            \
  i32 qor_zq_kernel_##P##ZQSearch1D(const SplineTask<T>* task, i64 method, i64 nsite, const T* site, i64 site_hint, \
                                    const T* data_hint, void* cell, ZqSearchCallback<T>* search_cb,                 \
                                    void* search_params, const ThreaderServices* services);                         \
  ZQ_SEARCH_METHODS(ZQ_DECLARE_KERNELS, P, T)
ZQ_PRECISIONS(ZQ_DECLARE)
#undef ZQ_DECLARE
#undef ZQ_DECLARE_KERNELS

// Constructions, and the core library's tridiagonal solvers behind them.
#define ZQ_DECLARE(P, T)                                                                                            \
  Construction<T> qor_zq_kernel_##P##ZQLinearSpline1D, qor_zq_kernel_##P##ZQQuadraticSpline1D,                      \
      qor_zq_kernel_##P##ZQDefaultCubicSpline1D, qor_zq_kernel_##P##ZQNaturalCubicSpline1D,                         \
      qor_zq_kernel_##P##ZQHermiteCubicSpline1D, qor_zq_kernel_##P##ZQBesselCubicSpline1D,                          \
      qor_zq_kernel_##P##ZQAkimaCubicSpline1D, qor_zq_kernel_##P##ZQHymanCubicSpline1D;                             \
  void P##dttrfb_4zql(const i32* n, T* dl, T* d, T* du, i32* info);                                                 \
  void P##dtsvb_4zql(const i32* n, const i32* nrhs, T* dl, T* d, T* du, T* b, const i32* ldb, i32* info);           \
  void P##dttrsb_4zql(const char* trans, const i32* n, const i32* nrhs, const T* dl, const T* d, const T* du, T* b, \
                      const i32* ldb, i32* info);
ZQ_PRECISIONS(ZQ_DECLARE)
#undef ZQ_DECLARE

// Evaluators and interpolation.
#define ZQ_DECLARE_KERNELS(P, T, KIND)                                                                     \
  EvalKernel<T, i32> qor_zq_kernel_##P##_##KIND##SplineEval32, qor_zq_kernel_##P##_##KIND##SplineEval32CB; \
  EvalKernel<T, i64> qor_zq_kernel_##P##_##KIND##SplineEval64, qor_zq_kernel_##P##_##KIND##SplineEval64CB;
#define ZQ_DECLARE(P, T)                                                                                               \
  i32 qor_zq_kernel_##P##ZQInterpolate1D(                                                                              \
      const SplineTask<T>* task, i64 type, i64 method, i64 nsite, const T* site, i64 site_hint, i64 ndorder,           \
      const void* dorder, const T* data_hint, T* r, i64 r_hint, void* cell, ZqEvalCallback<T>* le_cb, void* le_params, \
      ZqEvalCallback<T>* re_cb, void* re_params, ZqEvalCallback<T>* i_cb, void* i_params,                              \
      ZqSearchCallback<T>* search_cb, void* search_params, const ThreaderServices* services);                          \
  ZQ_EVAL_KINDS(ZQ_DECLARE_KERNELS, P, T)
ZQ_PRECISIONS(ZQ_DECLARE)
#undef ZQ_DECLARE
#undef ZQ_DECLARE_KERNELS

// Integrators and integration.
#define ZQ_DECLARE_KERNELS(P, T, KIND)                       \
  Integrator<T> qor_zq_kernel_##P##_Integrate##KIND##Spline; \
  IntegratorCB<T> qor_zq_kernel_##P##_Integrate##KIND##SplineCB;
#define ZQ_DECLARE(P, T)                                                                                           \
  i32 qor_zq_kernel_##P##ZQIntegrate1D(                                                                            \
      const SplineTask<T>* task, i64 method, i64 nlim, const T* llim, i64 llim_hint, const T* rlim, i64 rlim_hint, \
      const T* ldata_hint, const T* rdata_hint, T* r, i64 r_hint, ZqIntegrCallback<T>* le_cb, void* le_params,     \
      ZqIntegrCallback<T>* re_cb, void* re_params, ZqIntegrCallback<T>* i_cb, void* i_params,                      \
      ZqSearchCallback<T>* search_cb, void* search_params, const ThreaderServices* services);                      \
  ZQ_INTEGRATE_KINDS(ZQ_DECLARE_KERNELS, P, T)
ZQ_PRECISIONS(ZQ_DECLARE)
#undef ZQ_DECLARE
#undef ZQ_DECLARE_KERNELS
}
#pragma GCC visibility pop
