// The derivatives d of a natural cubic spline with two or three breakpoints, for which its system needs no solver.
// h are the widths of the intervals, m their slopes, and bc has the values for the two ends. The formulas are the
// solutions of the rows in system.h.
#pragma once
#include <algorithm>
#include <cmath>

#include "qor/zq_types.h"
#include "support/integers.h"

inline namespace fitting {

inline constexpr i64 max_closed_form_nx = 3;

template <class T> inline constexpr T one_sixth = T(1.0 / 6);
template <class T> inline constexpr T one_seventh = T(1.0 / 7);

// a * b + c, with one rounding in single precision and two in double.
template <class T> T multiply_add(T a, T b, T c) { return std::is_same_v<T, float> ? std::fma(a, b, c) : a * b + c; }

template <class T> void solve_two_points(i64 bc_type, T h, T m, const T* bc, T* d) {
  switch (bc_type) {
    case ZQ_BC_1ST_1ST:
      d[0] = bc[0];
      d[1] = bc[1];
      break;
    case ZQ_BC_1ST_2ND:
      d[0] = bc[0];
      // d1 = (3 m - d0) / 2 + h bc1 / 4
      d[1] = std::fma(bc[1], h * T(0.25), std::fma(m, T(1.5), bc[0] * T(-0.5)));
      break;
    case ZQ_BC_2ND_1ST:
      // d0 = (3 m - d1) / 2 - h bc0 / 4
      d[0] = std::fma(bc[0], h * T(-0.25), std::fma(bc[1], T(-0.5), m * T(1.5)));
      d[1] = bc[1];
      break;
    case ZQ_BC_2ND_2ND:
      // d0 = m - h (2 bc0 + bc1) / 6, and d1 = m + h (bc0 + 2 bc1) / 6
      d[0] = multiply_add(h * -one_sixth<T>, std::fma(T(2), bc[0], bc[1]), m);
      d[1] = multiply_add(h * one_sixth<T>, std::fma(T(2), bc[1], bc[0]), m);
      break;
    case ZQ_BC_PERIODIC:
      std::fill_n(d, 2, T(0));
      break;
    default:
      std::fill_n(d, 2, m);
  }
}

// `both` is the distance between the outer breakpoints. With not-a-knot ends every cubic through the three points is a
// solution; taken is the parabola, so that points on a line give the line.
template <class T> void solve_three_points(i64 bc_type, T h0, T h1, T both, T m0, T m1, const T* bc, T* d) {
  switch (bc_type) {
    case ZQ_BC_NOT_A_KNOT: {
      // Half the parabola's second derivative. Its slope is m0 in the middle of the first interval, m1 in that of the
      // second.
      const T c2 = (m1 - m0) / both;
      d[0] = m0 - h0 * c2;
      d[1] = m0 + h0 * c2;
      d[2] = m1 + h1 * c2;
      break;
    }
    case ZQ_BC_FREE_END:
      // d1 = (h1 m0 + h0 m1) / both, d0 = (3 m0 - d1) / 2, and d2 = (3 m1 - d1) / 2
      d[1] = std::fma(m0, h1, m1 * h0) / both;
      d[0] = std::fma(m0, T(1.5), T(-0.5) * d[1]);
      d[2] = std::fma(m1, T(1.5), T(-0.5) * d[1]);
      break;
    case ZQ_BC_1ST_1ST:
      d[0] = bc[0];
      // d1 = (3 (h1 m0 + h0 m1) - (h1 d0 + h0 d2)) / (2 both)
      d[1] = std::fma(std::fma(h1, m0, h0 * m1), T(1.5), std::fma(bc[1], h0, h1 * bc[0]) * T(-0.5)) / both;
      d[2] = bc[1];
      break;
    case ZQ_BC_1ST_2ND: {
      // (3 h0 + 4 h1) d1 = 6 h1 m0 + 3 h0 m1 - h1 (2 bc0 + h0 bc1 / 2)
      // (3 h0 + 4 h1) d2 = (3 h0 + 6 h1) m1 + h1 (bc0 + both bc1 - 3 m0)
      const T scale = 1 / std::fma(h1, T(4), 3 * h0);
      d[0] = bc[0];
      d[1] = std::fma(std::fma(-bc[1], T(0.5) * h0, -2 * bc[0]), h1, 6 * h1 * m0 + 3 * h0 * m1) * scale;
      d[2] = std::fma(-3 * m0 + (both * bc[1] + bc[0]), h1, 3 * h0 * m1 + 6 * h1 * m1) * scale;
      break;
    }
    case ZQ_BC_2ND_1ST: {
      // (4 h0 + 3 h1) d0 = (6 h0 + 3 h1) m0 + h0 (bc1 - both bc0 - 3 m1)
      // (4 h0 + 3 h1) d1 = 3 h1 m0 + 6 h0 m1 + h0 (h1 bc0 / 2 - 2 bc1)
      const T scale = 1 / (3 * h1 + 4 * h0);
      d[0] = std::fma(h0, bc[1] - both * bc[0] + -3 * m1, m0 * (6 * h0 + 3 * h1)) * scale;
      d[1] = std::fma(h0, std::fma(T(0.5) * bc[0], h1, -2 * bc[1]), std::fma(3 * h1, m0, m1 * (6 * h0))) * scale;
      d[2] = bc[1];
      break;
    }
    case ZQ_BC_2ND_2ND:
      // d1 = (h1 (m0 + h0 (bc0 - bc1) / 6) + h0 m1) / both, then the first and the last row
      d[1] = std::fma(std::fma(h0 * one_sixth<T>, bc[0] - bc[1], m0), h1, h0 * m1) / both;
      d[0] = std::fma(bc[0], T(-0.25) * h0, std::fma(m0, T(1.5), T(-0.5) * d[1]));
      d[2] = std::fma(bc[1], T(0.25) * h1, std::fma(m1, T(1.5), T(-0.5) * d[1]));
      break;
    case ZQ_BC_PERIODIC:
      // All three are (h1 m0 + h0 m1) / (h0 + h1).
      std::fill_n(d, 3, std::fma(h1, m0, h0 * m1) / (h1 + h0));
  }
}

// Both intervals are h wide. Where only ratios of widths matter, the solution is that of two intervals one wide.
template <class T> void solve_three_uniform_points(i64 bc_type, T h, T m0, T m1, const T* bc, T* d) {
  switch (bc_type) {
    case ZQ_BC_1ST_2ND:
      d[0] = bc[0];
      // 7 d1 = 6 m0 + 3 m1 - 2 bc0 - h bc1 / 2, and 7 d2 = 3 (3 m1 - m0) + bc0 + 2 h bc1
      d[1] = std::fma(bc[1], h * T(-0.5), std::fma(T(6), m0, 3 * m1 - (bc[0] + bc[0]))) * one_seventh<T>;
      d[2] = std::fma(T(3), 3 * m1 - m0, std::fma(h + h, bc[1], bc[0])) * one_seventh<T>;
      break;
    case ZQ_BC_2ND_1ST:
      // -7 d0 = 3 (m1 - 3 m0) + 2 h bc0 - bc1, and 7 d1 = 3 m0 + 6 m1 + h bc0 / 2 - 2 bc1
      d[0] = multiply_add(T(3), m1 - 3 * m0, multiply_add(h + h, bc[0], -bc[1])) * -one_seventh<T>;
      d[1] = (multiply_add(T(6), m1, std::fma(h * T(0.5), bc[0], -(bc[1] + bc[1]))) + 3 * m0) * one_seventh<T>;
      d[2] = bc[1];
      break;
    case ZQ_BC_2ND_2ND: {
      // 2 d1 = m0 + m1 + h (bc0 - bc1) / 6, then the first and the last row
      const T two_d1 = std::fma(bc[0] - bc[1], h * one_sixth<T>, m0 + m1), minus_half_d1 = two_d1 * T(-0.25);
      d[0] = minus_half_d1 + std::fma(T(1.5), m0, -(bc[0] * (h * T(0.25))));
      d[1] = two_d1 * T(0.5);
      d[2] = std::fma(h * T(0.25), bc[1], std::fma(m1, T(1.5), minus_half_d1));
      break;
    }
    default:
      solve_three_points(bc_type, T(1), T(1), T(2), m0, m1, bc, d);
  }
}

}  // namespace fitting
