// What the library's own parts ask of the registry.
#pragma once
#include <algorithm>

#include "random/streams/engines.h"

// An id is (family + 1) 2^member_bits + member. Those below the first family's are the older ids.
constexpr int member_bits = 20;
constexpr i32 family_of(u32 id) { return i32(id >> member_bits) - 1; }

// Do the numbers come from the caller: through an abstract stream's callback, or from a family that he registered?
constexpr bool is_callers_own(u32 id) {
  constexpr i32 last_built_in = family_of(BRNG_PHILOX4X32X10);
  const i32 family = family_of(id);
  return family > last_built_in || (family_of(BRNG_IABSTRACT) <= family && family <= family_of(BRNG_SABSTRACT));
}

// The registry row of a valid id, as every stream carries one.
inline const BrngProperties& brng_row(u32 id) {
  i32 family, member;
  const BrngProperties* table = __kivGetBrngBaseOffset(id, &family, &member);
  return table[family];
}

// The checks of the engine behind a valid id; null for a family registered at run time.
const EngineChecks* engine_checks(u32 id);

// What a stream holds after its head. A registered family may declare less than the head itself.
inline std::size_t engine_bytes(const BrngProperties& row) {
  return std::max<i64>(i64(row.state_bytes) - i64(sizeof(StreamState)), 0);
}
