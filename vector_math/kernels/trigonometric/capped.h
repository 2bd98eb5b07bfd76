// A limit for the arguments of a method that doesn't serve the larger ones, lest it raise flags for them.
#pragma once
#include "vector_math/lanes.h"

inline namespace trigonometric {

// |x| up to a bound, and a number at the bound or just above for larger x and NaNs. Only the patterns' upper 32 bits
// are limited: that takes a single cycle, and raises no flag.
template <class V> V capped_size(V x, ElementOf<V> bound) {
  using M = MaskOf<V>;
  U8 size = U8(abs(x)), limit = U8(M(all(bound)) | (sizeof bound == 8 ? 0xffffffff : 0));
  return V(size < limit ? size : limit);
}

}  // namespace trigonometric
