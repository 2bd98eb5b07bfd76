// What the error functions share: a table has them at points so close to each other that little is left to compute.
#pragma once
#include <limits>

#include "error_tables.h"
#include "vector_math/kernel.h"

inline namespace error_functions {

// |x|, or the last point of the table if that's less or x isn't a number; the point x0 next to it, and its row. There
// are `steps` points from 0 to 1, of which every `stride`-th counts.
template <class T> struct NearPoint {
  Register<T> x, x0;
  Mask<T> row;
};
template <int steps, int stride = 1, class T, int n, int columns>
NearPoint<T> near_point(const T (&)[n][columns], Register<T> x) {
  // A sum with this rounds to a point and ends in its number.
  constexpr T shifter = T(stride) / steps / std::numeric_limits<T>::epsilon();
  Register<T> inside = min(abs(x), all(T(n - 1) / steps)), shifted = inside + shifter;
  return {inside, shifted - shifter, (Mask<T>(shifted) & 0x1fff) * stride};
}

}  // namespace error_functions
