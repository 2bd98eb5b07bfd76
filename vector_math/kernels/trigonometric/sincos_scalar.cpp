#include "vector_math/kernels/trigonometric/sincos_scalar.h"

#include <bit>
#include <cmath>

#include "vector_math/kernels/trigonometric/dsine.h"

namespace {

// An angle as quarter turns and what remains, in radians.
struct Quarters {
  i64 count;
  Pair<double> radians;
};

// Adds a term to a sum, and keeps what the rounding loses.
void add(Pair<double>& sum, double term) {
  auto [head, lost] = fast_two_sum(sum.head, term);
  sum = {head, sum.rest + lost};
}

// Cody and Waite's reduction, for x below 2^30. The first four parts of pi/4 are so short that their products with the
// number of octants are exact.
Quarters subtract_quarters(double x) {
  constexpr double octant[] = {0x1.921fap-1, 0x1.54443p-21, -0x1.73dcap-44, -0x1.3b39ap-64, 0x1.45c06e0e68948p-87};
  int count = (int(x * (4 * inverse_pi<double>)) + 1) / 2;
  double octants = 2 * count;
  Pair<double> r = {x, 0};
  for (int i = 0; i < 3; ++i) add(r, -octants * octant[i]);
  r = normalized(r);
  add(r, -octants * octant[3]);
  r.rest -= octants * octant[4];
  return {count, normalized(r)};
}

double cut_short(double x, int bits) { return std::bit_cast<double>(pattern(x) >> bits << bits); }

// Payne and Hanek's reduction, for x from 2^30: the octants x 4/pi modulo 8, from just those groups of 25 bits of 4/pi
// that reach below 8. x = high + low, whose products with the groups are exact.
Quarters multiply_by_four_over_pi(double x) {
  constexpr int group_bits = 25;
  const int binade = decompose(x).exponent - 30;
  const double* group = four_over_pi_25 + binade / group_bits;
  const double scaled = x * 0x1p-200, high = cut_short(scaled, 27), low = scaled - high;  // the groups carry 2^200

  // The first products, less their upper bits, which count whole turns.
  Pair<double> sum = {low * group[0], 0};
  add(sum, high * group[1]);
  sum.head -= cut_short(sum.head + sum.rest, 37 - binade % group_bits);
  add(sum, low * group[1]);
  add(sum, high * group[2]);

  // With the next two, the number of octants is known. The even one nearest to the sum is taken off.
  const i64 octants = i64(high * group[3] + (low * group[2] + (sum.head + sum.rest)));
  sum.head -= double(octants);
  sum = normalized(sum);
  sum.head -= double(octants & 1);

  // The fraction of an octant, as a head of 26 bits and a rest.
  for (int i = 2; i < 5; ++i) {
    add(sum, low * group[i]);
    add(sum, high * group[i + 1]);
  }
  auto both_products = [&](int i) { return fma(low, group[i], high * group[i + 1]); };
  add(sum, both_products(5));
  add(sum, both_products(6));
  const double last = both_products(7), fraction = sum.head + last, shifter = fraction * 0x1.8p26;
  const double head = (shifter + fraction) - shifter, rest = sum.rest + (last + (sum.head - head));

  // Radians: (head + rest) pi/4, where the product of the heads is exact.
  constexpr Pair<double> octant = {0x1.921fb4p-1, 0x1.4442d18469899p-25};
  return {(octants + 1) / 2, fast_two_sum(octant.head * head, fma(octant.head, rest, (rest + head) * octant.rest))};
}

}  // namespace

inline namespace trigonometric {

// The formula is that of sine_near(), with steps of pi/32 and Taylor's polynomials.
SineCosine sincos_scalar(double x) {
  const double a = std::fabs(x);
  const auto [quarters, angle] = a < 0x1p30 ? subtract_quarters(a) : multiply_by_four_over_pi(a);

  // angle = n pi/32 + r + r_rest
  constexpr int stride = 8;  // in sine_512
  constexpr double steps_in_unit = 32 * inverse_pi<double>;
  const double n = (angle.head * steps_in_unit + to_integer) - to_integer;
  auto minus_part = [n](int i) { return -n * (stride * sine_step[i]); };
  const auto [r, lost] = fast_two_sum(angle.head + minus_part(0), minus_part(1));
  const double r_rest = angle.rest + (lost + minus_part(2));

  const double square = r * r;
  const double sine_minus_r = r * (square * polynomial(square, 1.0 / 362880, -1.0 / 5040, 1.0 / 120, -1.0 / 6));
  const double cosine_minus_1 = square * polynomial(square, 1.0 / 40320, -1.0 / 720, 1.0 / 24, -1.0 / 2);

  auto sine = [&, r = r](int step) {
    const int row = step & 63;
    const auto [slope_rest, slope_power, value, cut_rest] = sine_512[stride * row];
    const double slope = slope_rest + slope_power, value_rest = sine_64_rest[row];
    const auto [first, first_lost] = fast_two_sum(value, slope_power * r);
    const auto [sum, sum_lost] = fast_two_sum(first, slope_rest * r);
    const double small = sum_lost + (first_lost + fma(fma(-value, r, slope), r_rest, value_rest));
    return sum + (value * cosine_minus_1 + (small + slope * sine_minus_r));
  };
  const int step = int(n) + 16 * int(quarters & 3);
  return {std::copysign(1.0, x) * sine(step), sine(step + 16)};
}

}  // namespace trigonometric
