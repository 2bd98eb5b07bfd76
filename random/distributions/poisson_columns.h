// Where the coefficients stand in the rows that poisson_tables.cpp writes. A row serves the means (1 + t) 2^e of one
// exponent e, and its coefficients are those of polynomials in t, lowest power first.
#pragma once

constexpr int cubic_terms = 4;

// iPoissC, for a Gaussian number g: x = 1 + K + C0 g (C1 + C2 g + C3 g^2 + C4 g^3). Row e.
namespace common_mean {
constexpr int rows = 7;
constexpr int k_column = 0;              // a quadratic
constexpr int c_column = 3, cubics = 5;  // one after another
constexpr int columns = c_column + cubics * cubic_terms;
}  // namespace common_mean

// iPoissvC: x = 1 + mean + A + (sqrt(mean) + B) g (C + H g + D g^2 + G g^3). The last row serves all larger means too.
namespace varying_mean {
constexpr int least_exponent = -4, rows = 18;
constexpr int a_column = 0, b_column = 2;  // lines
constexpr int c_column = 4, cubics = 4;    // power by power, each for C, H, D and G, so that one register holds them
constexpr int columns = c_column + cubics * cubic_terms;
}  // namespace varying_mean
