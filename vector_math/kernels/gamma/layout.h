// How the tables of the gamma functions are laid out, for the kernels and the generator. Polynomials stand with their
// highest power first.
#pragma once
#include "vector_math/intervals.h"

inline namespace gamma_functions {

// A precise row has a polynomial of degree 10, and then what rounding took from its last two coefficients.
struct PreciseRow {
  static constexpr int degree = 10, slope = degree - 1, value = degree, slope_rest = degree + 1,
                       value_rest = degree + 2;
};

// gamma_data has precise rows for gamma(b + j/16 + t), with j from 0 to 16 for each base b = 1, 16, 32 ... 160.
struct GammaLayout {
  static constexpr int base_bits = 4, bases = 11, steps = 16, rows_per_base = steps + 1;
};

// sine_data has precise rows for sin(pi (j/64 + t))/pi, up to 1/2.
constexpr int sine_steps = 64;

// gammaf_data has gamma(b + t) for t from 0 to 1, with a row for each base b = 2, 8, 16 ... 40.
struct FloatGammaLayout {
  static constexpr int base_bits = 3, bases = 6, degree = 12;
};

// log_gamma_data has ln gamma(x)/((x - 1)(x - 2)) in powers of x less the middle of its interval, and then what
// rounding took from the constant term. Stirling's series follows on.
struct LogGammaLayout {
  static constexpr Intervals intervals = {4, 0.5};
  static constexpr double stirling_from = 16;
  static constexpr int degree = 9, value = degree, value_rest = degree + 1;
};

// log_gammaf_data has ln gamma(x) in powers of x - origin, and then the origin: for the quarters from 1 to 2, and from
// there on for octaves.
struct FloatLogGammaLayout {
  static constexpr Intervals quarters = {2, 1}, octaves = {0, 2};
  static constexpr double stirling_from = 8192;
  static constexpr int first_octave_row = quarters.per_octave(), degree = 11, origin = degree + 1;
};

// log_gamma_zeros has a row for each of the two zeros of ln |gamma(x)| from -2 to -3, from -3 to -4, and so on to -16:
// the zero in two parts, and ln |gamma(zero + t)|/t in powers of t.
struct ZeroLayout {
  static constexpr int first_pole = 2, last_pole = 16;  // negated
  static constexpr int head = 0, rest = 1, polynomial = 2, degree = 10, columns = polynomial + degree + 1;
};

}  // namespace gamma_functions
