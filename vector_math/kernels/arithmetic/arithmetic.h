// Sums and products whose operands keep their order.
#pragma once
#include "vector_math/exports.h"

inline namespace arithmetic {

// Of two NaNs a's comes out. The compiler may swap the operands of + and *, but not of these.
#define ORDERED(name, V, instruction)                   \
  inline V name(V a, V b) {                             \
    asm(instruction " %1, %0, %0" : "+x"(a) : "xm"(b)); \
    return a;                                           \
  }
ORDERED(ordered_sum, F8, "vaddps")
ORDERED(ordered_sum, D4, "vaddpd")
ORDERED(ordered_product, F8, "vmulps")
ORDERED(ordered_product, D4, "vmulpd")
#undef ORDERED

}  // namespace arithmetic
