// What the error functions share: a table has them at points so close to each other that little is left to compute.
#pragma once
#include <bit>
#include <limits>

#include "error_tables.h"
#include "vector_math/kernel.h"
#include "vector_math/kernels/error/layout.h"
#include "vector_math/scalar.h"

inline namespace error_functions {

template <class T> struct TablePoint {
  Register<T> size;  // |x|, or the table's last point if that's less or x isn't a number
  Register<T> x0;    // the point next to it
  Mask<T> row;
};

// Of the table's points only every `stride`-th counts.
template <Grid grid, int stride = 1, class T, int n, int columns>
TablePoint<T> nearest_point(const T (&)[n][columns], Register<T> x) {
  // A sum with the shifter rounds to a point, and has its number in its last bits.
  constexpr T shifter = T(stride) / grid.steps / std::numeric_limits<T>::epsilon();
  constexpr int number_mask = std::bit_ceil(unsigned(n)) - 1;
  // Of a NaN and a number, min gives its second operand: that keeps a NaN's row inside the table.
  Register<T> size = min(abs(x), all(T(n - 1) / grid.steps)), shifted = size + shifter;
  return {size, shifted - shifter, (Mask<T>(shifted) & number_mask) * stride};
}

}  // namespace error_functions
