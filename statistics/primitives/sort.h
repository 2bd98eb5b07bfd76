// The sort of the library's own floats and doubles.
#pragma once
#include "support/integers.h"

// Longer arrays are parted before they are sorted, so that the buffer needn't hold more than this.
inline constexpr i64 longest_whole_sort = i64(1) << 20;

// Sorts as the exported radix sorts do, in the order of the values' bits, any number of them. The buffer has room for
// as many, but no more than longest_whole_sort.
template <class T> void sort_values(T* values, T* buffer, i64 n);
