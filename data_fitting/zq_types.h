// The data-fitting task, its codes, and the types of callbacks and kernels.
#pragma once
#include "support/qor_core.h"

// Status of every routine: 0, or one of these.
enum ZqStatus : i32 {
  ZQ_OK = 0,
  ZQ_SEARCH_FINAL = 1000,  // a search callback's word that every cell it wrote is final
  ZQ_ERR_NULL_TASK = -1000,
  ZQ_ERR_NO_MEMORY = -1001,
  ZQ_ERR_METHOD = -1002,
  ZQ_ERR_NX = -1004,
  ZQ_ERR_X = -1005,
  ZQ_ERR_XHINT = -1006,
  ZQ_ERR_NY = -1007,
  ZQ_ERR_Y = -1008,
  ZQ_ERR_YHINT = -1009,
  ZQ_ERR_ORDER = -1010,
  ZQ_ERR_TYPE = -1011,
  ZQ_ERR_IC_TYPE = -1012,
  ZQ_ERR_IC = -1013,
  ZQ_ERR_BC_TYPE = -1014,
  ZQ_ERR_BC = -1015,
  ZQ_ERR_COEFF = -1016,
  ZQ_ERR_COEFF_HINT = -1017,
  ZQ_ERR_PERIODIC = -1018,
  ZQ_ERR_ATTRIBUTE = -1019,
  ZQ_ERR_INDEX = -1020,
  ZQ_ERR_LOOKUP_SITE = -1022,
  ZQ_ERR_LOOKUP_NDORDER = -1024,
  ZQ_ERR_LOOKUP_VALUE = -1025,
  ZQ_ERR_DATA_HINT = -1026,
  ZQ_ERR_RESULT_HINT = -1028,
  ZQ_ERR_INTEGRAL_HINT = -1034,
  ZQ_ERR_FLAG_VALUE = -1036,
  ZQ_ERR_NULL_OUTPUT = -1037,
  ZQ_ERR_SOLVER = -1500,
};

// Attributes of a task, for its editors and queries.
enum ZqAttribute : i64 {
  ZQ_ATTR_X = 1,
  ZQ_ATTR_Y = 2,
  ZQ_ATTR_IC = 3,
  ZQ_ATTR_BC = 4,
  ZQ_ATTR_COEFF = 5,
  ZQ_ATTR_NX = 14,
  ZQ_ATTR_XHINT = 15,
  ZQ_ATTR_NY = 16,
  ZQ_ATTR_YHINT = 17,
  ZQ_ATTR_ORDER = 18,
  ZQ_ATTR_TYPE = 19,
  ZQ_ATTR_IC_TYPE = 20,
  ZQ_ATTR_BC_TYPE = 21,
  ZQ_ATTR_COEFF_HINT = 22,
  ZQ_ATTR_FLAG = 23,
};

// How the breakpoints are spaced; a uniform task holds only the two ends. Without hint, 0 or 1: anyhow.
inline constexpr i64 X_QUASI_UNIFORM = 2, X_UNIFORM = 4;
inline bool is_partition(i64 hint) { return hint == 0 || hint == 1 || hint == X_QUASI_UNIFORM || hint == X_UNIFORM; }

// How the functions' values or coefficients lie. Without hint, 0 or 16: function after function.
inline constexpr i64 Y_COLUMNS = 32;         // the values of one breakpoint lie together
inline constexpr i64 SEPARATE_ARRAYS = 128;  // one array for each function

inline bool is_layout(i64 hint) { return hint == 0 || hint == 16 || hint == Y_COLUMNS || hint == SEPARATE_ARRAYS; }

// Spline types: of order 3 the first two, of order 0 the last three.
inline constexpr i64 TYPE_STANDARD = 0, TYPE_SUBBOTIN = 1, TYPE_HERMITE = 3;
inline constexpr i64 TYPE_LOOKUP = 6, TYPE_STEP_RIGHT = 7, TYPE_STEP_LEFT = 8;

// Boundary conditions, left end then right end.
inline constexpr i64 BC_NOT_A_KNOT = 1, BC_FREE_END = 2, BC_PERIODIC = 64, BC_QUADRATIC = 128;
inline constexpr i64 BC_1ST_1ST = 4 + 8, BC_1ST_2ND = 4 + 32, BC_2ND_1ST = 16 + 8, BC_2ND_2ND = 16 + 32;

// Sites and limits given by their two ends (a bit), or sorted ascending (the whole hint).
inline constexpr i64 SITES_UNIFORM = 4, SITES_SORTED = 0x40;

// The search methods, in the order of every table of searches.
enum SearchMethod : i64 {
  SEARCH_UNIFORM,
  SEARCH_QUASI_UNIFORM,
  SEARCH_SORTED,
  SEARCH_PEAK,
  SEARCH_HYBRID,
  SEARCH_USER_DEF,
  SEARCH_UNI_USER_DEF,
  SEARCH_NONE,  // the caller gives the cells
};

// The spline kinds, in the order of every table of evaluators. Integrators have no look-up kind.
enum SplineKind : i64 {
  KIND_LINEAR,
  KIND_QUADRATIC,
  KIND_CUBIC,
  KIND_SUBBOTIN,
  KIND_ARBITRARY,
  KIND_STEP_LEFT,
  KIND_STEP_RIGHT,
  KIND_LOOKUP,
};

// The start of a task, the same for both precisions.
struct TaskHead {
  u32 int64_flag;  // non-zero: cells, derivative flags and queried integers are 64 bits wide
  unsigned char marker;
  u32 precision;  // 0: SplineTask<float>, 1: SplineTask<double>
  u32 kind;       // 1; editors and queries leave a record of any other kind alone

  bool wide() const { return int64_flag != 0; }
};

// One data-fitting problem. The task owns the arrays `y`, `coeff` and `bucket_table`; all else is the caller's.
template <class T> struct SplineTask : TaskHead {
  i64 nx;  // breakpoints, at least 2
  const T* x;
  i64 x_hint;
  i64 ny;  // functions
  T** y;   // each function's values; with Y_COLUMNS one pointer to all values
  i64 y_hint;
  i64 order;  // coefficients of an interval
  i64 type;
  i64 ic_type;
  const T* ic;  // internal conditions
  i64 bc_type;
  const T* bc;  // boundary values, left then right
  T** coeff;    // each function's coefficients, interval after interval
  i64 coeff_hint;
  u32 flag;
  i64 bucket_count;
  i64* bucket_table;  // of the hybrid search, or null
  T bucket_scale;
};
static_assert(sizeof(SplineTask<float>) == 160 && sizeof(SplineTask<double>) == 160);

// Calls f with the whole of a task whose precision isn't known.
template <class F> auto with_precision(TaskHead* task, F f) {
  return task->precision ? f(static_cast<SplineTask<double>*>(task)) : f(static_cast<SplineTask<float>*>(task));
}

// The caller's own cell search: one cell for each site, and whether it is final. `aux` comes from the driver.
template <class T> using ZqSearchCallback = i32(i64* n, const T* site, i64* cell, i32* final, void* params, void* aux);

// The caller's own evaluation of a group of sites: r[(function * n + site) * orders + order].
template <class T> using ZqEvalCallback = i32(i64* n, i64* interval, const T* site, T* r, void* params, void* reserved);

// The caller's own integral of every function from *a to *b; n is always 1.
template <class T>
using ZqIntegrCallback = i32(i64* n, const i64* a_cell, const T* a, const i64* b_cell, const T* b, T* r, void* params,
                             void* reserved);

// The types below are those of exported families. Each has its parameters as a macro too, to define members with.
// clang-format off

// One block's cell search. The cells are int32 or int64; in the generic form `cell_width` tells, by 2 or another value.
#define ZQ_SEARCH_PARAMS(T, Cell, Start) \
  i64 nx, const T* x, i64 nsite, const T* site, Start* start_cell, const T* data_hint, i64 bucket_count, \
  const i64* bucket_table, Cell* cell, i64 cell_width, ZqSearchCallback<T>* search_cb, void* search_params, \
  void* aux, i32* final, T parameter
template <class T, class Cell, class Start = Cell> using SearchKernel = i32(ZQ_SEARCH_PARAMS(T, Cell, Start));

// One block's values and derivatives: of function `fn`, or in the callback form of all functions.
#define ZQ_EVAL_PARAMS(T, Cell) \
  i64 nx, const T* x, i64 x_hint, const T* ic, i64 ic_type, i64 search_method, i64 fn_stride, i64 piece_len, i64 n, \
  const T* site, T* const* y, i64 ny, i64 fn, i64 y_hint, i64 order, T* const* coeff, const Cell* cell, \
  i64 int_flags, const i64* row, T* r, i64 reserved, i64 ndorder, const void* dorder, i64 nder, const i64* der4, \
  ZqEvalCallback<T>* cb, void* cb_params, T h
template <class T, class Cell> using EvalKernel = i32(ZQ_EVAL_PARAMS(T, Cell));

// One block's integrals of function `fn`. The spans are whole intervals whose integrals are known.
#define ZQ_INTEGRATE_PARAMS(T) \
  i64 nx, const T* x, i64 x_hint, T* const* coeff, i64 n, const T* llim, const i64* lcell, const T* rlim, \
  const i64* rcell, const T* ic, i64 ic_type, T* const* y, i64 ny, i64 fn, i64 y_hint, i64 order, i64 llim_hint, \
  i64 rlim_hint, const T* ldata_hint, const T* rdata_hint, T* r, ZqIntegrCallback<T>* le_cb, void* le_params, \
  ZqIntegrCallback<T>* re_cb, void* re_params, ZqIntegrCallback<T>* i_cb, void* i_params, i64 span_on, \
  i64 span_cell_a, i64 span_cell_b, i64 span_cell_c, i64 span_cell_d, const T* span_table, T h
template <class T> using Integrator = i32(ZQ_INTEGRATE_PARAMS(T));

// One block's integrals of all functions, parts of which callbacks may take. `work` has a row for them first.
#define ZQ_INTEGRATE_CB_PARAMS(T) \
  i64 nx, const T* x, i64 x_hint, T* const* coeff, i64 n, const T* llim, const i64* lcell, const T* rlim, \
  const i64* rcell, const T* ic, i64 ic_type, T* const* y, i64 ny, i64 y_hint, i64 order, const T* ldata_hint, \
  const T* rdata_hint, T* work, ZqIntegrCallback<T>* le_cb, void* le_params, ZqIntegrCallback<T>* re_cb, \
  void* re_params, ZqIntegrCallback<T>* i_cb, void* i_params, i64 int64_flag, T h
template <class T> using IntegratorCB = i32(ZQ_INTEGRATE_CB_PARAMS(T));
// clang-format on

// Computes a task's coefficients.
template <class T>
using Construction = i32(SplineTask<T>* task, i64 reserved, i64 method, const ThreaderServices* services);
