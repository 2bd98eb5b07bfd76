// Constants as objects in memory, for routines that must read them at run time, and the processor class.
#include <limits>

#include "qor/pux_service.h"

#define CONSTANTS(T)                                                                    \
  constexpr T qor_pux_constant_##T##_one = 1;                                           \
  constexpr T qor_pux_constant_##T##_zero = 0;                                          \
  constexpr T qor_pux_constant_##T##_minus_one = -1;                                    \
  constexpr T qor_pux_constant_##T##_infinity = std::numeric_limits<T>::infinity();     \
  constexpr T qor_pux_constant_##T##_pos_infinity = std::numeric_limits<T>::infinity(); \
  constexpr T qor_pux_constant_##T##_neg_infinity = -std::numeric_limits<T>::infinity();
CONSTANTS(float)
CONSTANTS(double)

int dll_cpu_version() { return 7; }  // AVX2 with FMA
