// Splines in one dimension: create a task, describe its spline, construct it, then search, interpolate or integrate.
//
// A routine with `s` in its name works on floats, its twin with `d` on doubles. Each returns ZQ_OK or one of the
// statuses named with it. A task keeps pointers to the caller's arrays and copies none. Searches, interpolations and
// integrations only read it, so several may run at once. They and the constructions take it for granted that there is a
// task. `services` lends them threads; with null they use the caller's alone.
//
// A cubic's coefficients go like y / h^3. If values are near 1, floats hold them for steps from 1e-12 to 1e13: else
// scale x.
#pragma once
#include "qor/threading.h"
#include "qor/zq_types.h"

// Computes the coefficients of all functions of a task. `reserved` isn't read, and `method` is ZQ_METHOD_DEFAULT.
// It notices if the breakpoints were written over in place, and keeps searches right.
// Refusals: ZQ_ERR_METHOD, _NX, _YHINT, _BC_TYPE, _BC, _Y, _COEFF, _ORDER, _IC_TYPE, _IC, _NY and _PERIODIC.
// Failures: ZQ_ERR_NO_MEMORY and _SOLVER.
template <class T>
using ConstructionEntry = std::int32_t(SplineTask<T>* task, std::int64_t reserved, std::int64_t method,
                                       const ThreaderServices* services);

#pragma GCC visibility push(default)
extern "C" {

// Creates a task of nx >= 2 breakpoints and ny functions; one that is only searched needs none, and a null y. With
// `int64_flag` its cells, derivative flags and queried integers are std::int64_t, without it std::int32_t.
// x must ascend, which nobody checks: reverse a table that falls, such as a thermistor's, or its results are wrong.
// ZQ_ERR_NX, _X, _XHINT, _NY, _Y, _YHINT; and _NO_MEMORY, after which *task is null or must be deleted.
std::int32_t qor_zq_kernel_sNewTask1D(SplineTask<float>** task, std::int64_t nx, const float* x, std::int64_t x_hint,
                                      std::int64_t ny, const float* y, std::int64_t y_hint, std::int32_t int64_flag);
std::int32_t qor_zq_kernel_dNewTask1D(SplineTask<double>** task, std::int64_t nx, const double* x, std::int64_t x_hint,
                                      std::int64_t ny, const double* y, std::int64_t y_hint, std::int32_t int64_flag);

// Frees a task and sets the caller's pointer to null: qor_zq_kernel_DeleteTask(&task). ZQ_ERR_NULL_TASK.
std::int32_t qor_zq_kernel_DeleteTask(SplineTaskHandle task);

// Describes the spline: its ZQ_ORDER_, ZQ_TYPE_, ZQ_BC_ and ZQ_IC_ codes, the values that the conditions need, and room
// for the coefficients, which mustn't overlap the task's other arrays. Each function has (nx - 1) * order of them, or
// nx * order in a Subbotin quadratic. A null `coeff` keeps the task's. But give it again after a change of order, type,
// nx or ny: else it stays laid out as before, and several functions write over each other's. An error can leave the
// task half changed: describe the spline again. ZQ_ERR_NULL_TASK, _ORDER, _TYPE, _BC, _IC, _IC_TYPE, _NY, _NO_MEMORY.
std::int32_t qor_zq_kernel_sEditPPSpline1D(SplineTask<float>* task, std::int64_t order, std::int64_t type,
                                           std::int64_t bc_type, const float* bc, std::int64_t ic_type, const float* ic,
                                           float* coeff, std::int64_t coeff_hint);
std::int32_t qor_zq_kernel_dEditPPSpline1D(SplineTask<double>* task, std::int64_t order, std::int64_t type,
                                           std::int64_t bc_type, const double* bc, std::int64_t ic_type,
                                           const double* ic, double* coeff, std::int64_t coeff_hint);

// Sets an array, from ZQ_ATTR_X to ZQ_ATTR_COEFF. Values and coefficients are laid out by the counts and hints that the
// task has now, so set them again after a new nx or ny, and coefficients after a new order or type, too: else several
// functions get each other's values. Set x again, even to the same array, after new breakpoints were written over the
// old ones and no construction follows: before searches, steps, look-ups, and coefficients of your own.
// ZQ_ERR_NULL_TASK, _ATTRIBUTE, _NY, _NO_MEMORY; for a null pointer _X, _Y, _IC, _BC or _COEFF.
std::int32_t qor_zq_kernel_sEditPtr(SplineTask<float>* task, std::int64_t attribute, float* pointer);
std::int32_t qor_zq_kernel_dEditPtr(SplineTask<double>* task, std::int64_t attribute, double* pointer);

// Sets ZQ_ATTR_Y or ZQ_ATTR_COEFF of function `index` alone, once the task has that of the first one.
// ZQ_ERR_NULL_TASK, _ATTRIBUTE, _INDEX, _Y, _COEFF; _YHINT for values in columns.
std::int32_t qor_zq_kernel_sEditIdxPtr(SplineTask<float>* task, std::int64_t attribute, std::int64_t index,
                                       float* pointer);
std::int32_t qor_zq_kernel_dEditIdxPtr(SplineTask<double>* task, std::int64_t attribute, std::int64_t index,
                                       double* pointer);

// Sets an integer, from ZQ_ATTR_NX to ZQ_ATTR_FLAG. The types of steps and look-ups are set by EditPPSpline1D alone.
// After a change of x or nx, uneven breakpoints are searched slowly until you set the x hint to ZQ_X_NON_UNIFORM.
// ZQ_ERR_NULL_TASK, _ATTRIBUTE, _NO_MEMORY; for a bad value _NX, _XHINT, _NY, _YHINT, _ORDER, _TYPE, _IC_TYPE,
// _BC_TYPE, _COEFF_HINT or _FLAG_VALUE.
std::int32_t qor_zq_kernel_iEditVal(SplineTaskHead* task, std::int64_t attribute, std::int64_t value);

// These read what the three editors above set. An array that was never set is null, and an integer is a std::int32_t
// or a std::int64_t by the task's flag. ZQ_ERR_NULL_TASK, _NULL_OUTPUT, _ATTRIBUTE; with an index also _INDEX and
// _YHINT.
std::int32_t qor_zq_kernel_sQueryPtr(const SplineTask<float>* task, std::int64_t attribute, float** out);
std::int32_t qor_zq_kernel_dQueryPtr(const SplineTask<double>* task, std::int64_t attribute, double** out);
std::int32_t qor_zq_kernel_sQueryIdxPtr(const SplineTask<float>* task, std::int64_t attribute, std::int64_t index,
                                        float** out);
std::int32_t qor_zq_kernel_dQueryIdxPtr(const SplineTask<double>* task, std::int64_t attribute, std::int64_t index,
                                        double** out);
std::int32_t qor_zq_kernel_iQueryVal(const SplineTaskHead* task, std::int64_t attribute, void* out);

// Straight lines between the values. Two equal breakpoints make a jump.
ConstructionEntry<float> qor_zq_kernel_sZQLinearSpline1D;
ConstructionEntry<double> qor_zq_kernel_dZQLinearSpline1D;

// Quadratics with a continuous slope: of the standard type with ZQ_BC_QUADRATIC, or of Subbotin's type with knots, and
// with free ends or derivatives at the ends. Their breakpoints must differ, as a cubic's must.
ConstructionEntry<float> qor_zq_kernel_sZQQuadraticSpline1D;
ConstructionEntry<double> qor_zq_kernel_dZQQuadraticSpline1D;

// The cubics take not-a-knot, free or periodic ends, or a pair of derivatives. Their breakpoints must differ: a single
// one that is repeated can turn all coefficients into NaN. At a not-a-knot end, the first two kinds have the same third
// derivative in the outermost two intervals; of the others, the outermost cubic, continued, meets the next value.
//
// This one has a continuous second derivative; nx >= 2, or 3 for not-a-knot.
ConstructionEntry<float> qor_zq_kernel_sZQNaturalCubicSpline1D;
ConstructionEntry<double> qor_zq_kernel_dZQNaturalCubicSpline1D;

// From the second derivatives in ic, the same for all functions; nx >= 3. At periodic ends it is bc[0]. Where they
// don't fit a function, its slope jumps.
ConstructionEntry<float> qor_zq_kernel_sZQDefaultCubicSpline1D;
ConstructionEntry<double> qor_zq_kernel_dZQDefaultCubicSpline1D;

// From the first derivatives in ic, likewise.
ConstructionEntry<float> qor_zq_kernel_sZQHermiteCubicSpline1D;
ConstructionEntry<double> qor_zq_kernel_dZQHermiteCubicSpline1D;

// With the slope of the parabola through each breakpoint and its neighbours; nx >= 4.
ConstructionEntry<float> qor_zq_kernel_sZQBesselCubicSpline1D;
ConstructionEntry<double> qor_zq_kernel_dZQBesselCubicSpline1D;

// With those slopes limited by Hyman's filter, which keeps the inner intervals monotone, and with free ends all of
// them; nx >= 4. A periodic spline may overshoot where it closes, as monthly rain does in December.
ConstructionEntry<float> qor_zq_kernel_sZQHymanCubicSpline1D;
ConstructionEntry<double> qor_zq_kernel_dZQHymanCubicSpline1D;

// With Akima's slopes; nx >= 5. It also takes ZQ_BC_NONE. Where straight stretches meet, the slope is the mean of
// theirs if x and y lie within some 400 steps of 0, or 20,000 for doubles: else subtract the offset first. Beside such
// a corner the curve leaves the line by 7 % of the interval's width times the change of slope, and by up to twice that
// if the line wobbles. So where a log has few readings at rest and many in an event, add a breakpoint just before the
// event and one just after it. A periodic spline depends on where the cycle is cut, unless you repeat two breakpoints
// of it at each end, and take ZQ_BC_NONE.
ConstructionEntry<float> qor_zq_kernel_sZQAkimaCubicSpline1D;
ConstructionEntry<double> qor_zq_kernel_dZQAkimaCubicSpline1D;

// Finds the cells of nsite sites.
//   method                 isn't read
//   site_hint, data_hint   ZQ_SITES_UNIFORM, ZQ_SITES_SORTED or ZQ_NO_HINT; a data hint, or null
//   cell                   room for the cells, std::int32_t or std::int64_t by the task's flag
//   search_cb              the caller's own search, or null
// On a uniform grid a site within rounding of an inner breakpoint may get the cell on its other side.
// The cell of a site that is no number means nothing.
// ZQ_ERR_DATA_HINT, _NX if cells are std::int32_t and nx is beyond their range, or the status of the callback.
std::int32_t qor_zq_kernel_sZQSearch1D(const SplineTask<float>* task, std::int64_t method, std::int64_t nsite,
                                       const float* site, std::int64_t site_hint, const float* data_hint, void* cell,
                                       ZqSearchCallback<float>* search_cb, void* search_params,
                                       const ThreaderServices* services);
std::int32_t qor_zq_kernel_dZQSearch1D(const SplineTask<double>* task, std::int64_t method, std::int64_t nsite,
                                       const double* site, std::int64_t site_hint, const double* data_hint, void* cell,
                                       ZqSearchCallback<double>* search_cb, void* search_params,
                                       const ThreaderServices* services);

// Evaluates all functions and their derivatives at nsite sites. Beyond the breakpoints the outermost pieces go on.
// Where a site is NaN, so are its results, but for derivatives that are 0 everywhere, such as those of steps. The
// results mustn't overlap the sites.
//   type                 a ZQ_INTERP_ code
//   ndorder, dorder      that many flags, std::int32_t or std::int64_t by the task's flag: 1 at k asks for derivative
//                        k, where 0 is the value itself; without any the value is computed
//   r, r_hint            room for a result for each function, site and order asked for; a ZQ_RESULTS_ code
//   cell                 the cells, if `type` says that they are returned or given
//   le_cb, re_cb, i_cb   the caller's own evaluation left of, right of and within the breakpoints; each may be null
// The other arguments are those of the search. ZQ_ERR_TYPE, _DATA_HINT, _Y, _COEFF, _NX, _RESULT_HINT, _NO_MEMORY,
// _LOOKUP_SITE, _LOOKUP_NDORDER, _LOOKUP_VALUE, or the status of a callback.
std::int32_t qor_zq_kernel_sZQInterpolate1D(const SplineTask<float>* task, std::int64_t type, std::int64_t method,
                                            std::int64_t nsite, const float* site, std::int64_t site_hint,
                                            std::int64_t ndorder, const void* dorder, const float* data_hint, float* r,
                                            std::int64_t r_hint, void* cell, ZqEvalCallback<float>* le_cb,
                                            void* le_params, ZqEvalCallback<float>* re_cb, void* re_params,
                                            ZqEvalCallback<float>* i_cb, void* i_params,
                                            ZqSearchCallback<float>* search_cb, void* search_params,
                                            const ThreaderServices* services);
std::int32_t qor_zq_kernel_dZQInterpolate1D(const SplineTask<double>* task, std::int64_t type, std::int64_t method,
                                            std::int64_t nsite, const double* site, std::int64_t site_hint,
                                            std::int64_t ndorder, const void* dorder, const double* data_hint,
                                            double* r, std::int64_t r_hint, void* cell, ZqEvalCallback<double>* le_cb,
                                            void* le_params, ZqEvalCallback<double>* re_cb, void* re_params,
                                            ZqEvalCallback<double>* i_cb, void* i_params,
                                            ZqSearchCallback<double>* search_cb, void* search_params,
                                            const ThreaderServices* services);

// Integrates all functions from llim[i] to rlim[i], for nlim pairs of limits in either order. Each side has its own
// hints, as sites have in the search. The integrals mustn't overlap the limits. Each is summed afresh: take a
// cumulative one as integrals between neighbours, added up as doubles, and list breakpoints that are floats: else a
// million can be off by 1 %.
//   r, r_hint            room for an integral for each function and pair; a ZQ_INTEGRALS_ code
//   le_cb, re_cb, i_cb   the caller's own integrals of what lies left of, right of and within the breakpoints; each may
//                        be null
// ZQ_ERR_TYPE (also for look-ups), _DATA_HINT, _INTEGRAL_HINT, _Y, _COEFF, _NO_MEMORY, or the status of a callback.
std::int32_t qor_zq_kernel_sZQIntegrate1D(const SplineTask<float>* task, std::int64_t method, std::int64_t nlim,
                                          const float* llim, std::int64_t llim_hint, const float* rlim,
                                          std::int64_t rlim_hint, const float* ldata_hint, const float* rdata_hint,
                                          float* r, std::int64_t r_hint, ZqIntegrCallback<float>* le_cb,
                                          void* le_params, ZqIntegrCallback<float>* re_cb, void* re_params,
                                          ZqIntegrCallback<float>* i_cb, void* i_params,
                                          ZqSearchCallback<float>* search_cb, void* search_params,
                                          const ThreaderServices* services);
std::int32_t qor_zq_kernel_dZQIntegrate1D(const SplineTask<double>* task, std::int64_t method, std::int64_t nlim,
                                          const double* llim, std::int64_t llim_hint, const double* rlim,
                                          std::int64_t rlim_hint, const double* ldata_hint, const double* rdata_hint,
                                          double* r, std::int64_t r_hint, ZqIntegrCallback<double>* le_cb,
                                          void* le_params, ZqIntegrCallback<double>* re_cb, void* re_params,
                                          ZqIntegrCallback<double>* i_cb, void* i_params,
                                          ZqSearchCallback<double>* search_cb, void* search_params,
                                          const ThreaderServices* services);
}
#pragma GCC visibility pop
