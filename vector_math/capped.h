// A limit for the arguments of a method that doesn't serve the larger ones, lest it raise flags for them.
#pragma once
#include "vector_math/lanes.h"

// |x| up to a bound, and a number at the bound or just above it for larger x and NaNs. Only the upper 32 bits of the
// patterns are limited, as integers: that is faster than min(), and raises no flag.
template <class V> V capped_size(V x, ElementOf<V> bound) {
  constexpr u32 lower_half = sizeof bound == 8 ? ~0u : 0;
  U8 size = U8(abs(x)), limit = U8(MaskOf<V>(all(bound)) | lower_half);
  return V(size < limit ? size : limit);
}
