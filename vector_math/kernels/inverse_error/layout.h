// How the tables of the inverse error functions are laid out, for the kernels and the generator.
#pragma once
#include "vector_math/intervals.h"

inline namespace inverse_error {

// A row has the polynomial for one of the 2^bits equal intervals of an octave of y, highest power first. Its variable
// is t = (y - the interval's middle)/(the octave's lower end).
struct Fit {
  int bits, degree;
};
template <class T> constexpr Fit ha_fit = sizeof(T) == 4 ? Fit{3, 5} : Fit{2, 14};
template <class T> constexpr Fit la_fit = sizeof(T) == 4 ? Fit{3, 3} : Fit{2, 11};
template <class T> constexpr Fit ep_fit = sizeof(T) == 4 ? Fit{4, 1} : Fit{4, 3};

// Only the last bits of y's exponent count for the row, so that every pattern has one, also a NaN's. The last octave is
// that from 1 to 2.
template <class T> constexpr int table_octaves = sizeof(T) == 4 ? 32 : 64;

// A row of high accuracy begins with short heads of the constant term and of the slope. The polynomial follows with
// what is left of the two.
constexpr int value_column = 0, slope_column = 1, first_rest_column = 2;

// erfcinv_tail has such rows of high accuracy for erfcinv y itself, in -ln y from 32 to 1024.
constexpr Intervals tail_intervals = {ha_fit<double>.bits, 32};
constexpr int tail_rows = tail_intervals.of(1024);

// ln_of_middles has the logarithms of the middles of these intervals, up to 2.
constexpr Intervals sixteenths = {4, 1};

}  // namespace inverse_error
