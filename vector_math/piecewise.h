// Piecewise polynomials: each lane finds its interval, and takes the coefficients from that row of a table.
#pragma once
#include "vector_math/intervals.h"
#include "vector_math/lanes.h"

// Intervals::of() for each lane.
template <Intervals intervals, class V> inline MaskOf<V> interval_of(V x) {
  using T = ElementOf<V>;
  constexpr int shift = Format<T>::fraction_bits - intervals.bits;
  return MaskOf<V>((Patterns<T>(x) >> shift) - (pattern(T(intervals.first)) >> shift));
}

// One column of the lanes' rows.
template <int column, class T, int columns, class Rows> inline auto row_entry(const T (*table)[columns], Rows row) {
  auto [a, b, c, d] = rows(table, row, column / 4 * 4);
  return column % 4 == 0 ? a : column % 4 == 1 ? b : column % 4 == 2 ? c : d;
}

// Horner's scheme for the coefficients in the columns from `first` to `last`, that of the highest power first.
template <int first, int last, class T, int columns, class Rows, class V>
inline V row_polynomial(const T (*table)[columns], Rows row, V t) {
  if constexpr (first == last)
    return row_entry<last>(table, row);
  else {
    V higher = row_polynomial<first, last - 1>(table, row, t);
    return fma(higher, t, row_entry<last>(table, row));
  }
}
