// The data-fitting task, its codes, and the routines that a caller may hand in.
//
// A task has nx ascending breakpoints x and the values of ny functions at them. The breakpoints cut the line into
// cells: 0 left of x[0], i + 1 from x[i] up to x[i + 1], and nx right of x[nx - 1], which itself lies in cell nx - 1.
// Interval i is cell i + 1. There a spline is a polynomial in (site - x[i]), stored from the constant term up.
#pragma once
#include <concepts>
#include <cstdint>

// Calls M(P, T, ...) for each precision T, whose routines have the letter P in their names.
#define ZQ_PRECISIONS(M, ...) M(s, float __VA_OPT__(, ) __VA_ARGS__) M(d, double __VA_OPT__(, ) __VA_ARGS__)

// What every routine returns, unless it passes on the status of a callback.
enum ZqStatus : std::int32_t {
  ZQ_OK = 0,
  ZQ_SEARCH_FINAL = 1000,  // only from a search callback: every cell that it wrote is final
  ZQ_ERR_NULL_TASK = -1000,
  ZQ_ERR_NO_MEMORY = -1001,
  ZQ_ERR_METHOD = -1002,          // the construction has no such method, or no such type
  ZQ_ERR_NX = -1004,              // too few breakpoints, or too many
  ZQ_ERR_X = -1005,               // no breakpoints
  ZQ_ERR_XHINT = -1006,           // no such x hint
  ZQ_ERR_NY = -1007,              // too few functions, or too many
  ZQ_ERR_Y = -1008,               // a function has no values
  ZQ_ERR_YHINT = -1009,           // no such layout of values, or none that allows the call
  ZQ_ERR_ORDER = -1010,           // a negative order, or not the one that the construction builds
  ZQ_ERR_TYPE = -1011,            // no such spline type, or none of that order
  ZQ_ERR_IC_TYPE = -1012,         // no such internal condition for this spline
  ZQ_ERR_IC = -1013,              // its values are missing, or its knots out of place
  ZQ_ERR_BC_TYPE = -1014,         // no such boundary condition for this spline
  ZQ_ERR_BC = -1015,              // its values are missing
  ZQ_ERR_COEFF = -1016,           // a function has no array of coefficients
  ZQ_ERR_COEFF_HINT = -1017,      // no such layout of coefficients
  ZQ_ERR_PERIODIC = -1018,        // a periodic function ends with another value than it starts with
  ZQ_ERR_ATTRIBUTE = -1019,       // the routine has no such attribute
  ZQ_ERR_INDEX = -1020,           // no such function
  ZQ_ERR_LOOKUP_SITE = -1022,     // a look-up at a site that is no breakpoint,
  ZQ_ERR_LOOKUP_NDORDER = -1024,  // of several derivative orders,
  ZQ_ERR_LOOKUP_VALUE = -1025,    // or of a derivative in place of the value
  ZQ_ERR_DATA_HINT = -1026,       // neither 0 nor 1 for the peak search, or a peak outside 0 .. nx
  ZQ_ERR_RESULT_HINT = -1028,     // no such layout of interpolated values
  ZQ_ERR_INTEGRAL_HINT = -1034,   // no such layout of integrals
  ZQ_ERR_FLAG_VALUE = -1036,      // the flag is neither 0 nor 1
  ZQ_ERR_NULL_OUTPUT = -1037,     // a query has nowhere to answer
  ZQ_ERR_SOLVER = -1500,          // the core library couldn't solve a tridiagonal system
};

// The fields of a task, for its editors and queries: five pointers, then the integers.
enum ZqAttribute : std::int64_t {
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

// Fits every hint, and every argument named `method`.
inline constexpr std::int64_t ZQ_NO_HINT = 0;
inline constexpr std::int64_t ZQ_METHOD_DEFAULT = 0;

// x hints: how the breakpoints are spaced.
inline constexpr std::int64_t ZQ_X_NON_UNIFORM = 1;    // anyhow, as without hint
inline constexpr std::int64_t ZQ_X_QUASI_UNIFORM = 2;  // nearly evenly
inline constexpr std::int64_t ZQ_X_UNIFORM = 4;        // evenly: x holds only the two ends

// y hints and coefficient hints: where function j has its element i, of n. For coefficients, columns mean rows.
inline constexpr std::int64_t ZQ_LAYOUT_ROWS = 0x10;      // at j * n + i, as without hint
inline constexpr std::int64_t ZQ_LAYOUT_COLUMNS = 0x20;   // at i * ny + j
inline constexpr std::int64_t ZQ_LAYOUT_SEPARATE = 0x80;  // at i in an array of its own, which EditIdxPtr sets

// Spline orders: the number of coefficients of an interval. From 5 on they are the caller's to compute.
inline constexpr std::int64_t ZQ_ORDER_CONSTANT = 0;  // steps and look-ups, which read the values themselves
inline constexpr std::int64_t ZQ_ORDER_LINEAR = 2;
inline constexpr std::int64_t ZQ_ORDER_QUADRATIC = 3;
inline constexpr std::int64_t ZQ_ORDER_CUBIC = 4;

// Spline types. Which cubic is built depends on the construction that is called, not on the type. On a uniform grid,
// steps can give a breakpoint its neighbour's value: list the breakpoints, as i / 10.0 and not i * 0.1.
inline constexpr std::int64_t ZQ_TYPE_STANDARD = 0;    // of any order from 2 on
inline constexpr std::int64_t ZQ_TYPE_SUBBOTIN = 1;    // a quadratic whose nx pieces meet at knots between breakpoints
inline constexpr std::int64_t ZQ_TYPE_CUBIC = 2;       // standard but for the bc of periodic cubics; so are 4, 5 and 9
inline constexpr std::int64_t ZQ_TYPE_HERMITE = 3;     // a cubic from given first derivatives
inline constexpr std::int64_t ZQ_TYPE_LOOKUP = 6;      // of order 0: y[i] at x[i], and nothing between
inline constexpr std::int64_t ZQ_TYPE_STEP_RIGHT = 7;  // of order 0, right-continuous: y[i] from x[i] on
inline constexpr std::int64_t ZQ_TYPE_STEP_LEFT = 8;   // of order 0, left-continuous: y[i] up to x[i]

// Boundary conditions, the same for all functions. Derivatives come in pairs, the left end's in bc[0] and the right
// end's in bc[1]. Periodic cubics from given derivatives find that at the ends in bc[0]. Other periodic cubics read no
// bc, but refuse a null one unless their type is ZQ_TYPE_CUBIC.
inline constexpr std::int64_t ZQ_BC_NONE = 0;
inline constexpr std::int64_t ZQ_BC_NOT_A_KNOT = 1;
inline constexpr std::int64_t ZQ_BC_FREE_END = 2;  // the second derivative is 0 at both ends
inline constexpr std::int64_t ZQ_BC_1ST_LEFT = 4;
inline constexpr std::int64_t ZQ_BC_1ST_RIGHT = 8;
inline constexpr std::int64_t ZQ_BC_2ND_LEFT = 16;
inline constexpr std::int64_t ZQ_BC_2ND_RIGHT = 32;
inline constexpr std::int64_t ZQ_BC_1ST_1ST = ZQ_BC_1ST_LEFT | ZQ_BC_1ST_RIGHT;
inline constexpr std::int64_t ZQ_BC_1ST_2ND = ZQ_BC_1ST_LEFT | ZQ_BC_2ND_RIGHT;
inline constexpr std::int64_t ZQ_BC_2ND_1ST = ZQ_BC_2ND_LEFT | ZQ_BC_1ST_RIGHT;
inline constexpr std::int64_t ZQ_BC_2ND_2ND = ZQ_BC_2ND_LEFT | ZQ_BC_2ND_RIGHT;
inline constexpr std::int64_t ZQ_BC_PERIODIC = 64;    // a function must end with exactly the value it starts with
inline constexpr std::int64_t ZQ_BC_QUADRATIC = 128;  // bc[0] is the value in the middle of the first interval

// Internal conditions. For knots in the middle of the intervals, set ZQ_ATTR_IC_TYPE to ZQ_IC_KNOTS and leave ic null;
// EditPPSpline1D refuses that pair. On a uniform grid, leave it null or take uniform knots: listed ones are refused
// where rounding moves the last breakpoint.
inline constexpr std::int64_t ZQ_IC_NONE = 0;
inline constexpr std::int64_t ZQ_IC_1ST = 1;    // ic has the nx - 2 first derivatives at the inner breakpoints,
inline constexpr std::int64_t ZQ_IC_2ND = 2;    // or the second ones; a construction takes them for what it needs
inline constexpr std::int64_t ZQ_IC_KNOTS = 8;  // ic has x[0], a knot in each interval, and x[nx - 1]
inline constexpr std::int64_t ZQ_IC_UNIFORM_KNOTS = ZQ_IC_KNOTS | 4;  // the knots of the end intervals; evenly spaced

// Hints of sites and of limits. Evenly spaced floats are floats too, and the coarser the farther they lie from 0:
// resample a long signal in portions that begin at 0.
inline constexpr std::int64_t ZQ_SITES_UNIFORM = 4;    // evenly spaced: the array holds only the first and the last one
inline constexpr std::int64_t ZQ_SITES_SORTED = 0x40;  // ascending

// A data hint is null, or an array of five numbers. It tells of sites that crowd round one cell.
inline constexpr std::int64_t ZQ_DATA_HINT_SIZE = 5;
inline constexpr std::int64_t ZQ_DATA_HINT_HAS_PEAK = 1;  // this element is 1 if they do, else 0
inline constexpr std::int64_t ZQ_DATA_HINT_PEAK = 4;      // and this one is that cell, the a-priori cell

// Types of interpolation. Each computes the results.
inline constexpr std::int64_t ZQ_INTERP_VALUES = 1;
inline constexpr std::int64_t ZQ_INTERP_RETURN_CELLS = 2;  // a bit: it also returns the sites' cells
inline constexpr std::int64_t ZQ_INTERP_GIVEN_CELLS = 4;   // alone: it takes the caller's cells in place of a search

// Layouts of interpolated results, by their indices from the slowest to the fastest. The first one is the quickest; no
// hint and ZQ_LAYOUT_SEPARATE mean it too.
inline constexpr std::int64_t ZQ_RESULTS_FUNCTION_SITE_ORDER = 0x10;
inline constexpr std::int64_t ZQ_RESULTS_FUNCTION_ORDER_SITE = 0x20;
inline constexpr std::int64_t ZQ_RESULTS_SITE_FUNCTION_ORDER = 0x100;
inline constexpr std::int64_t ZQ_RESULTS_SITE_ORDER_FUNCTION = 0x200;

// Layouts of integrals, likewise. ZQ_LAYOUT_SEPARATE means the first one too, and no hint the second.
inline constexpr std::int64_t ZQ_INTEGRALS_FUNCTION_PAIR = 0x10;
inline constexpr std::int64_t ZQ_INTEGRALS_PAIR_FUNCTION = 0x20;

// The table of the hybrid search cuts the range of the breakpoints into equal buckets. The sites of a bucket lie from
// x[lo] up to x[hi].
struct SearchBucket {
  std::int64_t lo, hi;
};
using SearchBucketTable = SearchBucket*;

// The start of a task, the same for both precisions.
struct SplineTaskHead {
  std::uint32_t int64_flag;  // non-zero: cells, derivative flags and queried integers have 64 bits, else 32
  unsigned char marker;      // 4
  std::uint32_t precision;   // 0: SplineTask<float>, 1: SplineTask<double>
  std::uint32_t kind;        // 1; but for EditPPSpline1D, editors and queries do nothing with another kind

  bool wide() const { return int64_flag != 0; }
};

// One data-fitting problem. The task owns the arrays `y`, `coeff` and `bucket_table`; all else is the caller's.
template <class T> struct SplineTask : SplineTaskHead {
  std::int64_t nx;
  const T* x;
  std::int64_t x_hint;
  std::int64_t ny;
  T** y;  // each function's values; in columns, one pointer to all values
  std::int64_t y_hint;
  std::int64_t order;
  std::int64_t type;
  std::int64_t ic_type;
  const T* ic;
  std::int64_t bc_type;
  const T* bc;
  T** coeff;  // each function's coefficients, interval after interval
  std::int64_t coeff_hint;
  std::uint32_t flag;  // 0 or 1, for the caller's own use
  std::int64_t bucket_count;
  SearchBucketTable bucket_table;  // or null
  T bucket_scale;                  // buckets per unit of length
};
static_assert(sizeof(SplineTask<float>) == 160 && sizeof(SplineTask<double>) == 160);

// The address of the caller's pointer to a task of either precision. It is passed like any other address.
struct SplineTaskHandle {
  void* address;
  template <std::derived_from<SplineTaskHead> Task> SplineTaskHandle(Task** task) : address(task) {}
};

// Callbacks get the `params` that came with them, and may be called on several threads at once. A negative status ends
// the call that they serve, and is returned by it. They must return: no exception and no longjmp may leave them.

// The caller's own search. For each of *n sites it writes a cell, and whether that is final or a guess for the library
// to correct; or it writes only cells and returns ZQ_SEARCH_FINAL. A guess also stands for the listed breakpoint that
// ends its cell: slopes and jumps there are the left ones. `aux` is null, except in an integration: there it points to
// a std::int32_t, which is 0 for the left limits and 1 for the right ones.
template <class T>
using ZqSearchCallback = std::int32_t(std::int64_t* n, const T* site, std::int64_t* cell, std::int32_t* final,
                                      void* params, void* aux);

// The caller's own evaluation of all functions at *n sites, each in or nearest to its `interval`. With steps, look-ups
// and Subbotin's quadratics that can be nx - 1: there is no x[interval + 1]. With m derivative orders asked for, the
// k-th one goes to r[(function * *n + site) * m + k].
template <class T>
using ZqEvalCallback = std::int32_t(std::int64_t* n, std::int64_t* interval, const T* site, T* r, void* params,
                                    void* reserved);

// The caller's own integrals from *a up to *b, into r[function]. *n is always 1. A limit that was cut off at the first
// or the last breakpoint comes with cell 0 or nx.
template <class T>
using ZqIntegrCallback = std::int32_t(std::int64_t* n, const std::int64_t* a_cell, const T* a,
                                      const std::int64_t* b_cell, const T* b, T* r, void* params, void* reserved);
