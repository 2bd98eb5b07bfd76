// How the tables of the hyperbolic functions are laid out, for the kernels and the generator.
#pragma once
#include "vector_math/intervals.h"

inline namespace hyperbolic {

// vscosh_data and vssinh_data: row j has a cubic for the neighbourhood of j ln 2/2^cubic_bits. The first rows of sinh
// hold sinh x - x.
constexpr int cubic_bits = 4, cubic_rows = 256, sinh_rows_less_x = 32;

// vdcosh_data_ha, vdcosh_data_la and vdsinh_data: powers of 2 for an octave, in 2^bits steps.
constexpr int cosh_ha_bits = 7, cosh_la_bits = 8, sinh_la_bits = 7;

// vstanh_data and vdtanh_data: a polynomial for each interval, highest power first. Row 0 serves all x below 1/8, and
// the last row holds the constant 1.
struct TanhLayout {
  Intervals intervals;
  double one_from;  // where the last row begins: tanh x rounds to 1 there
  int degree;

  constexpr int last_row() const { return intervals.of(one_from); }
};
constexpr TanhLayout stanh_layout = {{2, 0x1.cp-4}, 10, 6};
constexpr TanhLayout dtanh_layout = {{3, 0x1.ep-4}, 20, 10};

// In double the powers are those of x - centre, and two columns follow: what rounding took from the constant term, and
// the centre.
constexpr int dtanh_rest_column = dtanh_layout.degree + 1, dtanh_centre_column = dtanh_layout.degree + 2;

}  // namespace hyperbolic
