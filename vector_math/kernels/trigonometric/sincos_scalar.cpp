#include "vector_math/kernels/trigonometric/sincos_scalar.h"

#include <bit>
#include <cmath>
#include <initializer_list>

#include "dsine_tables.h"
#include "qor/integers.h"

namespace {

// What is left of an angle after some quarter turns.
struct Rest {
  double head, rest;
  i64 quarters;
};

constexpr double four_over_pi = 0x1.45f306dc9c883p+0;

// Up to 2^30, pi/4 is subtracted in parts so short that their products with the number of octants are exact.
Rest subtract_quarters(double x) {
  int octants = int(x * four_over_pi);
  octants += octants & 1;
  double n = octants, head = x, rest = 0;
  auto subtract = [&](double part) {
    double next = head - n * part;
    rest += (head - next) - n * part;
    head = next;
  };
  auto renormalise = [&] {
    double sum = rest + head;
    rest += head - sum;
    head = sum;
  };
  if (x < 0x1p23) {
    for (double part : {0x1.921fb54p-1, 0x1.10b4612p-31, -0x1.676733cp-61}) subtract(part);
    rest -= n * 0x1.1701b839a252p-89;
  } else {
    for (double part : {0x1.921fap-1, 0x1.54443p-21, -0x1.73dcap-44}) subtract(part);
    renormalise();
    subtract(-0x1.3b39ap-64);
    rest -= n * 0x1.45c06e0e68948p-87;
  }
  renormalise();
  return {head, rest, octants / 2};
}

// A larger x is multiplied by just those bits of 4/pi that matter for the product modulo 8.
Rest multiply_by_four_over_pi(double x) {
  auto clear_low_bits = [](double v, int bits) { return std::bit_cast<double>(std::bit_cast<u64>(v) >> bits << bits); };
  int exponent = std::ilogb(x) - 30;
  const double* p = four_over_pi_25 + exponent / 25;
  double scaled = x * 0x1p-200, xh = clear_low_bits(scaled, 27), xl = scaled - xh;

  double sum = xl * p[0], lost = 0;
  auto add = [&](double term) {
    double next = term + sum;
    lost += term + (sum - next);
    sum = next;
  };
  add(p[1] * xh);
  sum -= clear_low_bits(lost + sum, 37 - exponent % 25);  // whole turns
  add(xl * p[1]);
  add(p[2] * xh);

  i64 octants = i64(p[3] * xh + (xl * p[2] + (lost + sum)));
  sum -= double(octants);
  double renormalised = lost + sum;
  lost += sum - renormalised;
  sum = renormalised - double(octants & 1);

  for (int i = 3; i < 6; ++i) add(xl * p[i - 1]), add(p[i] * xh);
  add(std::fma(xl, p[5], p[6] * xh));
  add(std::fma(xl, p[6], p[7] * xh));
  double last = std::fma(xl, p[7], xh * p[8]), fraction = last + sum, shift = fraction * 0x1.8p26;
  double head = (shift + fraction) - shift, rest = lost + (last + (sum - head));

  constexpr double quarter_pi = 0x1.921fb4p-1, quarter_pi_rest = 0x1.4442d18469899p-25;
  double large = quarter_pi * head, small = std::fma(quarter_pi, rest, (rest + head) * quarter_pi_rest);
  double radians = small + large;
  return {radians, small + (large - radians), (octants + 1) / 2};
}

}  // namespace

inline namespace trigonometric {

// Another reduction, by pi/32, leads to the table's rows.
SineCosine sincos_scalar(double x) {
  double a = std::fabs(x);
  if (a < 0x1p-252) return {x, 1};
  auto [head, rest, quarters] = a < 0x1p17   ? Rest{a, 0, 0}
                                : a < 0x1p30 ? subtract_quarters(a)
                                             : multiply_by_four_over_pi(a);

  constexpr double to_integer = 0x1.8p52;
  double n = (head * 0x1.45f306dc9c883p+3 + to_integer) - to_integer, part = n * 0x1.0b4611a6p-38;
  double t = head - n * 0x1.921fb544p-4, r = t - part;
  double r_rest = rest + (((t - r) - part) - n * 0x1.3198a2e037073p-73);

  double square = r * r, s = 0x1.71de3a556c734p-19, c = 0x1.a01a01a01a01ap-16;
  for (double k : {-0x1.a01a01a01a01ap-13, 0x1.1111111111111p-7, -0x1.5555555555555p-3}) s = std::fma(s, square, k);
  for (double k : {-0x1.6c16c16c16c17p-10, 0x1.5555555555555p-5, -0.5}) c = std::fma(c, square, k);
  s = r * (square * s), c = c * square;  // sin r - r and cos r - 1

  auto sine = [&](int step) {
    int row = step & 63;
    auto [slope_rest, slope_power, value, _] = sine_512[8 * row];
    double slope = slope_rest + slope_power;
    double a = slope_power * r, b = slope_rest * r, first = value + a, sum = first + b;
    double small = std::fma(std::fma(-value, r, slope), r_rest, double(sine_64_rest[row]));
    small = (b + (first - sum)) + ((a + (value - first)) + small);
    return sum + (value * c + (small + slope * s));
  };
  int step = int(n) + 16 * int(quarters & 3);
  return {std::copysign(1.0, x) * sine(step), sine(step + 16)};
}

}  // namespace trigonometric
