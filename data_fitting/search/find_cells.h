// The cells of a row of sites by one rule.
#pragma once
#include "data_fitting/search/cell_rules.h"

inline namespace fitting {

template <class T, class Cell, class Rule> void find_cells(Rule& rule, const T* site, i64 n, Cell* cell) {
  for (i64 i = 0; i < n; ++i) cell[i] = Cell(rule(site[i]));
}

// Stores two registers of cells that lie some steps above another cell. The steps are sums of masks, so negative.
template <class Cell, class Steps> void store_cells(Cell* cell, i64 from, Steps low, Steps high) {
  constexpr int lanes = sizeof(Steps) / sizeof(low[0]);
  typedef Cell Cells __attribute__((vector_size(lanes * sizeof(Cell)), aligned(sizeof(Cell)), may_alias));
  if constexpr (sizeof(Cell) < sizeof(low[0])) {
    const I8 both = __builtin_shufflevector(I8(low), I8(high), 0, 2, 4, 6, 8, 10, 12, 14);
    _mm256_storeu_si256(reinterpret_cast<__m256i_u*>(cell), __m256i(i32(from) - both));
  } else {
    reinterpret_cast<Cells*>(cell)[0] = Cell(from) - __builtin_convertvector(low, Cells);
    reinterpret_cast<Cells*>(cell)[1] = Cell(from) - __builtin_convertvector(high, Cells);
  }
}

// Sites that are searched at once fill four registers.
template <class T> inline constexpr i64 group_length = 4 * Lanes<T>::count;

// Each breakpoint that a group passes is compared with all its sites. Beyond this many the hybrid search is faster.
inline constexpr i64 max_group_steps = 128;

// A group of sites at once: the cell of each lies as many steps further as there are breakpoints not beyond it.
// False, and nothing is done, if they don't ascend or pass too many breakpoints.
// It is inlined so that the rule stays in registers.
template <class T, class Cell>
[[gnu::always_inline]] inline bool find_sorted_group(SortedRule<T>& rule, const T* site, Cell* cell) {
  using L = Lanes<T>;
  constexpr i64 lanes = L::count;
  const T* const x = rule.x + rule.cell;
  const T last = site[group_length<T> - 1];
  const i64 max_steps = std::min(rule.nx - 1 - rule.cell, max_group_steps) / lanes * lanes;
  if (max_steps <= 0 || !(last < x[max_steps])) return false;
  const Register<T> a = L::load(site), b = L::load(site + lanes), c = L::load(site + 2 * lanes),
                    d = L::load(site + 3 * lanes);
  const Mask<T> ascending = (a <= L::load(site + 1)) & (b <= L::load(site + lanes + 1)) &
                            (c <= L::load(site + 2 * lanes + 1)) & (L::load(site + 3 * lanes - 1) <= d);
  if (bits(ascending) != (1u << lanes) - 1) return false;

  Mask<T> a_steps{}, b_steps{}, c_steps{}, d_steps{};
  i64 steps = 0;
  for (i64 k = 0; x[k] <= last; k += lanes) {
#pragma GCC unroll 8
    for (i64 j = k; j < k + lanes; ++j) {
      a_steps += a >= x[j];
      b_steps += b >= x[j];
      c_steps += c >= x[j];
      d_steps += d >= x[j];
    }
    steps += count_not_above(x + k, last);
  }
  store_cells(cell, rule.cell, a_steps, b_steps);
  store_cells(cell + 2 * lanes, rule.cell, c_steps, d_steps);
  rule.cell += steps;
  return true;
}

// Do the next sites, a group or what is left of one, pass few breakpoints? They do where few are left. Elsewhere they
// don't if the last site is no number.
template <class T> bool are_near(const SortedRule<T>& rule, const T* site, i64 n) {
  const i64 limit = rule.cell + max_group_steps;
  return limit >= rule.nx || site[std::min(n, group_length<T>) - 1] < rule.x[limit];
}

// Finds the cells of one group after another, until the next one is near again. Returns how many it found.
//
// All are left to the hybrid search, which finds the same cells and doesn't wait for the site before. Each is checked,
// since the hybrid search's table doesn't fit breakpoints that were written over in place.
template <class T, class Cell>
[[gnu::noinline]] i64 find_distant_cells(SortedRule<T>& rule, const T* site, i64 n, Cell* cell) {
  const HybridRule<T> hybrid(rule.x, rule.nx, rule.table, rule.bucket_count, rule.bucket_scale);
  SortedRule<T> own_rule = rule;
  const T* const x = rule.x;
  i64 i = 0;
  do {
    for (const i64 end = std::min(i + group_length<T>, n); i < end; ++i) {
      const T s = site[i];
      const i64 found = hybrid(s), least = std::max<i64>(own_rule.cell, 1);
      const bool fits = least <= found && found < rule.nx && x[found - 1] <= s && s < x[found];
      cell[i] = Cell(fits ? own_rule.cell = found : own_rule(s));
    }
  } while (i < n && !are_near(own_rule, site + i, n - i));
  rule.cell = own_rule.cell;
  return i;
}

template <class T, class Cell> void find_cells(SortedRule<T>& rule, const T* site, i64 n, Cell* cell) {
  SortedRule<T> own_rule = rule;
  for (i64 i = 0; i < n;) {
    if (n - i >= group_length<T> && find_sorted_group(own_rule, site + i, cell + i)) {
      i += group_length<T>;
    } else if (are_near(own_rule, site + i, n - i)) {
      for (const i64 end = std::min(i + group_length<T>, n); i < end; ++i) cell[i] = Cell(own_rule(site[i]));
    } else {
      rule.cell = own_rule.cell;  // the copy's address isn't taken, so that it stays in registers
      i += find_distant_cells(rule, site + i, n - i, cell + i);
      own_rule.cell = rule.cell;
    }
  }
  rule.cell = own_rule.cell;
}

}  // namespace fitting
