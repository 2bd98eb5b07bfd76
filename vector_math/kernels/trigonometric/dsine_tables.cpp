// Tables for the sine and cosine in double precision.
#include <array>

#include "tables.h"

const Real pi = mpfr::const_pi(1400);

// The sine after j steps, `half` of which make half a turn.
Real sine(int j, int half) { return j % half ? sin(pi * j / half) : Real(0); }

int main() {
  Real::set_default_prec(1400);

  // At each 1/512 turn, and on for another quarter: the sine's slope, as a rest and the nearest power of two, products
  // with which are exact; and the sine in two parts.
  columns("sine_512", 640, [](int j) {
    Real slope = sine(j + 128, 256), power = leading(1, slope), value = sine(j, 256), head = value.toDouble();
    return std::array<Real, 4>{slope - power, power, head, leading(24, value - head, MPFR_RNDZ)};
  });

  // At each even degree and on beyond 90, as far as six bits count: the sine in two parts, and its slope for a degree,
  // products of which with 29 bits are exact, with its rest.
  columns("sine_of_even_degrees", 64, [](int j) {
    Real value = sine(j, 90), slope = sine(j + 45, 90) * pi / 180, head = leading(24, slope);
    return std::array<Real, 4>{value, value - value.toDouble(), head, slope - head};
  });

  // The second part at each 1/64 turn, rounded for the scalar routine.
  column<float>("sine_64_rest", 64, [](int j) { return sine(j, 32) - sine(j, 32).toDouble(); });

  // 2^200 4/pi in groups of 25 bits, after a zero.
  column("four_over_pi_25", 50, [](int j) {
    Real whole = floor(ldexp(4 / pi, 25 * j - 1));
    return ldexp(whole - ldexp(floor(ldexp(whole, -25)), 25), 201 - 25 * j);
  });
}
