// How tanh finds its polynomial, in both precisions.
#pragma once
#include "hyperbolic_tables.h"
#include "vector_math/kernels/hyperbolic/layout.h"
#include "vector_math/piecewise.h"

inline namespace hyperbolic {

template <class V> struct TanhArgument {
  V size;  // |x|, but no more than where the result is 1
  MaskOf<V> row;
};

// The order of the operands matters: of a NaN and a number, min and max give their second operand. So a NaN stays in
// `size`, by which it reaches the result, but gets row 0. Nothing else keeps it from pointing beyond the table.
template <TanhLayout layout, class V> inline TanhArgument<V> tanh_argument(V x) {
  using T = ElementOf<V>;
  V size = min(all(T(layout.one_from)), abs(x));
  return {size, interval_of<layout.intervals>(max(size, all(T(layout.intervals.first))))};
}

}  // namespace hyperbolic
