// How the tables of the error functions are laid out, for the kernels and the generator.
#pragma once

inline namespace error_functions {

// Row j of a table is for the point j/steps. Numbers that could be subnormal, or lead to subnormal products, stand
// 2^scale times too large.
struct Grid {
  int steps, scale;
};
constexpr Grid erf_grid = {128, 0};  // of LA and EP
template <class T> constexpr Grid erf_ha_grid = sizeof(T) == 4 ? Grid{256, 6} : Grid{128, 32};
template <class T> constexpr Grid tail_grid = sizeof(T) == 4 ? Grid{64, 64} : Grid{128, 128};  // of erfc and CdfNorm

// The tables of erfcx have a column for each of four intervals. Their rows are the centre, the coefficients of a
// polynomial, highest power first, and what rounding took from the last two of them.
template <class T> struct ErfcxLayout {
  static constexpr int degree = sizeof(T) == 4 ? 10 : 18;
  static constexpr int centre = 0, rows = degree + 4;
  static constexpr int coefficient(int power) { return 1 + degree - power; }
  static constexpr int rest(int power) { return coefficient(power) + 2; }
};

}  // namespace error_functions
