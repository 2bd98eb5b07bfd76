// The search of one block of sites by each method, for interpolation and integration.
#include "data_fitting/search/find_cells.h"
#include "data_fitting/search/user_search.h"
#include "qor/zq_kernels.h"

// Every kernel has the parameters of all methods.
#pragma GCC diagnostic ignored "-Wunused-parameter"

namespace {

template <class T, class Cell, class Start> i32 Uniform(ZQ_PARAMETERS(ZQ_SEARCH_ARGUMENTS, T, Cell, Start)) {
  const UniformRule<T> rule{x[0], x[1], parameter, nx};
  find_cells(rule, site, nsite, cell);
  return ZQ_OK;
}

template <class T, class Cell, class Start> i32 QuasiUniform(ZQ_PARAMETERS(ZQ_SEARCH_ARGUMENTS, T, Cell, Start)) {
  const QuasiUniformRule<T> rule{x, nx, parameter};
  find_cells(rule, site, nsite, cell);
  return ZQ_OK;
}

template <class T, class Cell, class Start> i32 Sorted(ZQ_PARAMETERS(ZQ_SEARCH_ARGUMENTS, T, Cell, Start)) {
  SortedRule<T> rule{x, nx, *start_cell};
  find_cells(rule, site, nsite, cell);
  *start_cell = Start(rule.cell);
  return ZQ_OK;
}

template <class T, class Cell, class Start> i32 Peak(ZQ_PARAMETERS(ZQ_SEARCH_ARGUMENTS, T, Cell, Start)) {
  const PeakRule<T> rule{x, nx, parameter};
  find_cells(rule, site, nsite, cell);
  return ZQ_OK;
}

template <class T, class Cell, class Start> i32 Hybrid(ZQ_PARAMETERS(ZQ_SEARCH_ARGUMENTS, T, Cell, Start)) {
  const HybridRule<T> rule(x, nx, bucket_table, bucket_count, parameter);
  find_cells(rule, site, nsite, cell);
  return ZQ_OK;
}

// Narrow cells come by way of a buffer, since the caller's search writes wide ones.
template <class T, class Rule>
i32 find_user_cells(const UserSearch<T>& search, const Rule& rule, const T* site, i64 n, i32* final, i64* cell) {
  return search.find_cells(rule, site, n, cell, final, cell);
}
template <class T, class Rule>
i32 find_user_cells(const UserSearch<T>& search, const Rule& rule, const T* site, i64 n, i32* final, i32* cell) {
  i64 wide[1024];
  return n > 1024 ? i32(ZQ_ERR_NO_MEMORY) : search.find_cells(rule, site, n, wide, final, cell);
}

template <class T, class Cell, class Start> i32 UserDef(ZQ_PARAMETERS(ZQ_SEARCH_ARGUMENTS, T, Cell, Start)) {
  return find_user_cells({search_cb, search_params, aux}, GuessRule<T>{x, nx}, site, nsite, final, cell);
}

template <class T, class Cell, class Start> i32 UniUserDef(ZQ_PARAMETERS(ZQ_SEARCH_ARGUMENTS, T, Cell, Start)) {
  const UniformRule<T> rule{x[0], x[1], parameter, nx};
  return find_user_cells({search_cb, search_params, aux}, rule, site, nsite, final, cell);
}

}  // namespace

#define ZQ_ARGUMENTS(CELL)                                                                                          \
  nx, x, nsite, site, start_cell, data_hint, bucket_count, bucket_table, CELL, int_flags, search_cb, search_params, \
      aux, final, parameter
#define ZQ_DEFINE(P, T, METHOD)                                                                                     \
  [[gnu::flatten]] i32 qor_zq_kernel_##P##ZQ##METHOD##Search1D32(ZQ_PARAMETERS(ZQ_SEARCH_ARGUMENTS, T, i32, i32)) { \
    if (!cells_fit_i32(nx)) return ZQ_ERR_NX;                                                                       \
    return METHOD<T>(ZQ_ARGUMENTS(cell));                                                                           \
  }                                                                                                                 \
  [[gnu::flatten]] i32 qor_zq_kernel_##P##ZQ##METHOD##Search1D64(ZQ_PARAMETERS(ZQ_SEARCH_ARGUMENTS, T, i64, i64)) { \
    return METHOD<T>(ZQ_ARGUMENTS(cell));                                                                           \
  }                                                                                                                 \
  [[gnu::flatten]] i32 qor_zq_kernel_##P##ZQ##METHOD##Search1D64Pack(                                               \
      ZQ_PARAMETERS(ZQ_SEARCH_ARGUMENTS, T, i64, i64)) {                                                            \
    return METHOD<T>(ZQ_ARGUMENTS(cell));                                                                           \
  }                                                                                                                 \
  [[gnu::flatten]] i32 qor_zq_kernel_##P##ZQ##METHOD##Search1D(ZQ_PARAMETERS(ZQ_SEARCH_ARGUMENTS, T, void, i64)) {  \
    return (int_flags & 3) == 2                                                                                     \
               ? (cells_fit_i32(nx) ? METHOD<T>(ZQ_ARGUMENTS(static_cast<i32*>(cell))) : i32(ZQ_ERR_NX))            \
               : METHOD<T>(ZQ_ARGUMENTS(static_cast<i64*>(cell)));                                                  \
  }
ZQ_SEARCH_METHODS(ZQ_DEFINE, s, float)
ZQ_SEARCH_METHODS(ZQ_DEFINE, d, double)
