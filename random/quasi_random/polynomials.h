// The built-in polynomials over GF(2), bit j standing for x^j, and their degrees.
#pragma once
#include <array>
#include <bit>

#include "qor/integers.h"

constexpr i32 degree(u32 polynomial) { return std::bit_width(polynomial) - 1; }

#pragma GCC visibility push(default)
extern "C" {
// Sobol's, from the second dimension on, and the numbers that each starts with.
extern const std::array<u32, 39> uSobolIrredPoly;
extern const std::array<i32, 39> iSobolIrredPolyDeg;
extern const std::array<std::array<u32, 8>, 39> uSobolMInit;

extern const std::array<u32, 318> uNiederrIrredPoly;
extern const std::array<i32, 318> iNiederrIrredPolyDeg;
}
#pragma GCC visibility pop
