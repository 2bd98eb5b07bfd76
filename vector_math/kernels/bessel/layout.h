// How the tables of the Bessel functions are laid out, for the kernels and the generator.
#pragma once
#include "vector_math/intervals.h"

inline namespace bessel {

// A row has its centre, a polynomial in x - centre from the 12th to the 2nd power, and then the slope and the value at
// the centre, each in two parts.
struct BesselRow {
  static constexpr int centre = 0, highest = 1, square = 11, slope = 12, slope_rest = 13, value = 14, value_rest = 15;
  static constexpr int degree = 12, columns = 16;
};

// J0, J1, Y0 and Y1 have rows of width 1/2, until Hankel's series takes over.
constexpr double tables_end = 38.5;
constexpr int rows_per_unit = 2, j_rows = int(rows_per_unit * tables_end);

// But towards its pole, Y has eighths of octaves, from 1/2 to 4. From there on, its row is J's and so many more.
constexpr Intervals y_intervals = {3, 0.5};
constexpr double y_intervals_end = 4;
constexpr int y_extra_rows = y_intervals.of(y_intervals_end) - int(rows_per_unit * y_intervals_end);

// For I0 and I1 the tables have 2^64 e^-x I(x), in eighths of octaves, until after I overflows.
constexpr int modified_scale = 64;
constexpr Intervals i0_intervals = {3, 12}, i1_intervals = {3, 3};
constexpr double modified_tables_end = 768;

}  // namespace bessel
