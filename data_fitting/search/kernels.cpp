// The search of one block of sites by each method, for interpolation and integration.
#include "data_fitting/search/block.h"
#include "data_fitting/search/find_cells.h"
#include "data_fitting/search/user_search.h"
#include "qor/zq_kernels.h"

namespace {

// The methods, under the words that stand for them in the kernels' names.
enum class Method { Uniform, QuasiUniform, Sorted, Peak, Hybrid, UserDef, UniUserDef };

// `parameter` means something else for each rule: the density of the breakpoints for the uniform
// and quasi-uniform ones, the bucket scale for the sorted and hybrid ones, and the expected cell
// for the peak one. Each instantiation keeps a single return, which gives `auto` its type.
template <Method method, class T, class Cell, class Start> auto rule_for(const SearchBlock<T, Cell, Start>& b) {
  using enum Method;
  // Here x holds just the two ends of the grid, so x[1] is the last breakpoint and nothing beyond
  // it may be read.
  if constexpr (method == Uniform || method == UniUserDef) return UniformRule<T>(b.x[0], b.x[1], b.parameter, b.nx);
  if constexpr (method == QuasiUniform) return QuasiUniformRule<T>(b.x, b.nx, b.parameter);
  if constexpr (method == Sorted) {
    return SortedRule<T>{b.x, b.nx, *b.start_cell, b.bucket_table, b.bucket_count, b.parameter};
  }
  if constexpr (method == Peak) return PeakRule<T>(b.x, b.nx, b.parameter);
  // Without the number of sites, a site that is no number is always placed by way of the first
  // bucket, never at nx.
  if constexpr (method == Hybrid) return HybridRule<T>(b.x, b.nx, b.bucket_table, b.bucket_count, b.parameter);
  if constexpr (method == UserDef) return GuessRule<T>{b.x, b.nx};
}

// The caller's search writes wide cells, so narrow ones come by way of a buffer.
template <class T, class Rule>
i32 find_user_cells(const UserSearch<T>& search, const Rule& rule, const T* site, i64 n, i32* final, i64* cell) {
  // One array serves as guess and result, since each guess is read before its cell is written.
  return search.find_cells(rule, site, n, cell, final, cell);
}
template <class T, class Rule>
i32 find_user_cells(const UserSearch<T>& search, const Rule& rule, const T* site, i64 n, i32* final, i32* cell) {
  constexpr i64 capacity = 1024;
  i64 wide[capacity];
  // This runs before the length is checked, so the bound keeps it inside the buffer: for n = 2000
  // it fills 1024, and the next line returns the error without calling the callback.
  std::fill_n(wide, std::min(n, capacity), 0);  // the search may leave some out
  return n > capacity ? i32(ZQ_ERR_NO_MEMORY) : search.find_cells(rule, site, n, wide, final, cell);
}

// `cell` is the block's own, with its type known.
template <Method method, class Block, class Cell> i32 search(const Block& b, Cell* cell) {
  // A cell can be as large as nx, so this is checked before any cell is written.
  if (std::is_same_v<Cell, i32> && !cells_fit_i32(b.nx)) return ZQ_ERR_NX;
  auto rule = rule_for<method>(b);
  if constexpr (method == Method::UserDef || method == Method::UniUserDef) {
    return find_user_cells({b.search_cb, b.search_params, b.aux}, rule, b.site, b.nsite, b.final, cell);
  } else {
    find_cells(rule, b.site, b.nsite, cell);
    // The next block goes on from this cell, so blocks of one ascending row must be searched in
    // order.
    if constexpr (method == Method::Sorted) *b.start_cell = rule.cell;
    return ZQ_OK;
  }
}

// The generic form.
template <Method method, class Block> i32 search(const Block& b, void* cell) {
  // Cells are narrow only if the second flag is set and the first is not; every other combination
  // writes i64.
  const bool narrow = (b.int_flags & (ZQ_FLAG_INT64 | ZQ_FLAG_CALLERS_CELLS)) == ZQ_FLAG_CALLERS_CELLS;
  return narrow ? search<method>(b, static_cast<i32*>(cell)) : search<method>(b, static_cast<i64*>(cell));
}

}  // namespace

// A `void*` cell picks the generic search(), a typed one the search() for its type.
#define ZQ_DEFINE_KERNEL(NAME, METHOD, ...)                                                                    \
  i32 NAME(ZQ_PARAMETERS(ZQ_SEARCH_ARGUMENTS, __VA_ARGS__)) {                                                  \
    return search<Method::METHOD>(SearchBlock<__VA_ARGS__>{ZQ_NAMES(ZQ_SEARCH_ARGUMENTS, __VA_ARGS__)}, cell); \
  }
#define ZQ_DEFINE(P, T, METHOD)                                                        \
  ZQ_DEFINE_KERNEL(qor_zq_kernel_##P##ZQ##METHOD##Search1D32, METHOD, T, i32, i32)     \
  ZQ_DEFINE_KERNEL(qor_zq_kernel_##P##ZQ##METHOD##Search1D64, METHOD, T, i64, i64)     \
  ZQ_DEFINE_KERNEL(qor_zq_kernel_##P##ZQ##METHOD##Search1D64Pack, METHOD, T, i64, i64) \
  ZQ_DEFINE_KERNEL(qor_zq_kernel_##P##ZQ##METHOD##Search1D, METHOD, T, void, i64)
ZQ_SEARCH_METHODS(ZQ_DEFINE, s, float)
ZQ_SEARCH_METHODS(ZQ_DEFINE, d, double)
