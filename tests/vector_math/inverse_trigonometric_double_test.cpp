/*
 * Checks the double-precision inverse trigonometric functions, and their variants divided by pi,
 * through descriptions passed to verify. The variants reuse the plain references by way of
 * in_turns, so a pair differs only in that division and in its own edge cases. The functions of
 * two arguments share their ranges and the function that tells which flags come from a quotient
 * that isn't used. Listed rows fix signed zeros, the ends of the domain, subnormal results and,
 * for the arctangents, which NaN is returned.
 */
#include <algorithm>
#include <array>
#include <cfenv>
#include <cmath>
#include <vector>

#include "vector_math/function_test.h"

namespace {

// pi is the nearest double, and halving is exact, so pi / 2 and pi / 4 are correctly rounded as
// well. The neighbours of 1 differ in distance: below_one is 1 - 2^-53, above_one is 1 + 2^-52.
constexpr double pi = 0x1.921fb54442d18p+1, least = 0x1p-1074, below_one = 0x1.fffffffffffffp-1,
                 above_one = 0x1.0000000000001p+0;
// A NaN with a recognizable payload shows whether a function passes on its argument's NaN, sign
// included, or makes a new one.
constexpr double marked_nan = __builtin_nan("0x123456789abcd");
// The unit is half a turn: pi becomes 1 and a right angle 0.5. The division is done in multiple
// precision, before any rounding to double.
Real in_turns(Real angle) { return angle / mpfr::const_pi(); }

// Close to 1 the result is pi/2 - sqrt(2d): for below_one, d = 2^-53, that is 2^-26 less than pi /
// 2, a change in the seventh hex digit. The neighbours 0x1.fffffffffffffp-2 and 0.5 have results
// one step apart.
TEST(Asin, Double) {
  verify<double>({
      .name = "dAsin",
      .reference = [](Real x) { return asin(x); },
      .ranges = {{{-1, 1}}, {{-0.52, 0.52}}},
      .bounds = {.la = 2.3, .ha = 0.91, .ep = 1.1e-9},
      .listed =
          {
              {{0}, {0}},
              {{-0.0}, {-0.0}},
              {{-least}, {-least}},
              {{0x1.fffffffffffffp-2}, {0x1.0c152382d7365p-1}, PUX_STATUS_OK, true},
              {{0.5}, {0x1.0c152382d7366p-1}, PUX_STATUS_OK, true},
              {{below_one}, {0x1.921fb50442d18p+0}, PUX_STATUS_OK, true},
              {{-1}, {-pi / 2}},
              {{above_one}, {default_nan}, PUX_STATUS_DOMAIN},
              {{-INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{NAN}, {NAN}},
          },
  });
}

// At below_one the whole result is sqrt(2 * 2^-53) = 2^-26, so any error in 1 - x would show at
// once. Unlike asin, this function isn't odd: -0.0 gives pi / 2, and negative arguments give up to
// pi.
TEST(Acos, Double) {
  verify<double>({
      .name = "dAcos",
      .reference = [](Real x) { return acos(x); },
      .ranges = {{{-1, 1}}, {{-0.52, 0.52}}},
      .bounds = {.la = 1.4, .ha = 0.85, .ep = 5.7e-10},
      .listed =
          {
              {{-0.0}, {pi / 2}},
              {{1}, {0}},
              {{-1}, {pi}},
              {{below_one}, {0x1p-26}, PUX_STATUS_OK, true},
              {{-below_one}, {0x1.921fb52442d18p+1}, PUX_STATUS_OK, true},
              {{-above_one}, {default_nan}, PUX_STATUS_DOMAIN},
              {{INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{NAN}, {NAN}},
          },
  });
}

// The rests of tiny results underflow.
double without_rests(const Case<double, 1>& c) { return c.accuracy == HA && std::abs(c.x[0]) < 0x1p-962 ? 1.1 : 0; }

// Division by pi can push a result below the subnormals: the least double becomes 0.32 of itself
// and rounds to 0, while 2^-1070, 16 times the least, becomes 5.09 and rounds to 5 times the
// least. The sign of -0.0 is kept.
TEST(Asinpi, Double) {
  verify<double>({
      .name = "dAsinpi",
      .reference = [](Real x) { return in_turns(asin(x)); },
      .ranges = {{{-1, 1}}, {{-0.52, 0.52}}},
      .bounds = {.la = 2.6, .ha = 1.04, .ep = 1.1e-9},
      .listed =
          {
              {{-0.0}, {-0.0}},
              {{least}, {0}},
              {{0x1p-1070}, {0x5p-1074}},
              {{0.5}, {0x1.5555555555556p-3}, PUX_STATUS_OK, true},
              {{1}, {0.5}},
              {{-above_one}, {default_nan}, PUX_STATUS_DOMAIN},
              {{INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{NAN}, {NAN}},
          },
      .wider_bound = without_rests,
  });
}

// A tiny argument leaves exactly 0.5, and the ends give exactly 0 and 1. Next to -1 the result
// falls short of 1 by 2^-26 / pi.
TEST(Acospi, Double) {
  verify<double>({
      .name = "dAcospi",
      .reference = [](Real x) { return in_turns(acos(x)); },
      .ranges = {{{-1, 1}}, {{-0.52, 0.52}}},
      .bounds = {.la = 2.5, .ha = 0.83, .ep = 5.7e-10},
      .listed =
          {
              {{-least}, {0.5}},
              {{1}, {0}},
              {{-1}, {1}},
              {{0.5}, {0x1.5555555555555p-2}, PUX_STATUS_OK, true},
              {{-below_one}, {0x1.ffffffd7419f2p-1}},
              {{above_one}, {default_nan}, PUX_STATUS_DOMAIN},
              {{-INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{NAN}, {NAN}},
          },
  });
}

// Enhanced performance estimates 1/x, as a float, also where it doesn't need it.
int inverse_of_tiny(const Case<double, 1>& c) {
  // 2^-126 is the smallest normal float, so a smaller x is subnormal or zero once converted. Zero
  // itself is included; the other accuracies have no such flags.
  return c.accuracy == EP && std::abs(c.x[0]) < 0x1p-126 ? FE_INVALID : 0;
}

// There is no domain error here: infinities give pi / 2 with their sign, and a NaN must come back
// with its payload and sign.
TEST(Atan, Double) {
  verify<double>({
      .name = "dAtan",
      .reference = [](Real x) { return atan(x); },
      .ranges = {{{-1.7e308, 1.7e308}}, {{-10, 10}}},
      .bounds = {.la = 2.7, .ha = 0.76, .ep = 2.5e-9},
      .listed =
          {
              {{0}, {0}},
              {{-0.0}, {-0.0}},
              {{-least}, {-least}},
              {{0.5}, {0x1.dac670561bb4fp-2}, PUX_STATUS_OK, true},
              {{-1.5}, {-0x1.f730bd281f69bp-1}, PUX_STATUS_OK, true},
              {{INFINITY}, {pi / 2}},
              {{-INFINITY}, {-pi / 2}},
              {{NAN}, {NAN}},
              {{marked_nan}, {marked_nan}},
              {{-marked_nan}, {-marked_nan}},
          },
      .unfitting_flags = inverse_of_tiny,
  });
}

// The scalar routine's elements also pass through the lanes, where the largest have no inverse.
int inverse_of_huge(const Case<double, 1>& c) { return std::abs(c.x[0]) >= 0x1p+1021 ? FE_INVALID | FE_OVERFLOW : 0; }

// 2^-1022 is normal, but divided by pi it is subnormal and has fewer bits, which is why the last
// digit of the expected result is a multiple of 4.
TEST(Atanpi, Double) {
  verify<double>({
      .name = "dAtanpi",
      .reference = [](Real x) { return in_turns(atan(x)); },
      .ranges = {{{-1.7e308, 1.7e308}}, {{-10, 10}}, {{-1e-300, 1e-300}}},
      .bounds = {.la = 3.2, .ha = 0.93, .ep = 2.5e-9},
      .listed =
          {
              {{-0.0}, {-0.0}},
              {{least}, {0}},
              {{0x1p-1070}, {0x5p-1074}},
              {{-0x1p-1022}, {-0x1.45f306dc9c884p-1024}},
              {{0.5}, {0x1.2e4051d9df308p-3}, PUX_STATUS_OK, true},
              {{1}, {0.25}, PUX_STATUS_OK, true},
              {{-0x1p+1023}, {-0.5}},
              {{INFINITY}, {0.5}},
              {{NAN}, {NAN}},
              {{marked_nan}, {marked_nan}},
              {{-marked_nan}, {-marked_nan}},
          },
      .unfitting_flags = inverse_of_huge,
  });
}

// Both arguments near 1, where the vector paths compute, then small and large ones, and any pair.
const std::vector<std::array<Range, 2>> planes = {{{{-4, 4}, {-4, 4}}},
                                                  {{{-1e-305, 1e-305}, {-1e-305, 1e-305}}},
                                                  {{{-1.7e308, 1.7e308}, {-1.7e308, 1.7e308}}},
                                                  {{{-4, 4}, {-1.7e308, 1.7e308}}}};

// The scalar routine's points also pass through the lanes, whose quotient fails near the origin and far from it.
int discarded_quotient(const Case<double, 2>& c) {
  // The larger size decides, so a tiny argument beside an ordinary one is no special case: 2^-1021
  // with 2^40 has no unfitting flags. As std::max returns its first argument when a comparison
  // fails, a NaN in front makes both tests below false, but one in second place leaves the size of
  // the first.
  double size = std::max(std::abs(c.x[0]), std::abs(c.x[1]));
  return size < 0x1p-1020 || size >= 0x1p+961 ? FE_INVALID | FE_OVERFLOW : 0;
}

// The first argument is the ordinate. With a zero there, the sign of the second selects the side:
// 0 with 0 gives 0, 0 with -0.0 gives pi. For 2^-1000 with -2^-1070 the angle passes pi / 2 by
// only 2^-70, which rounding removes. Of two NaNs the first is returned.
TEST(Atan2, Double) {
  verify<double, 2>({
      .name = "dAtan2",
      .reference = [](Real a, Real b) { return atan2(a, b); },
      .ranges = planes,
      .bounds = {.la = 3.5, .ha = 0.99, .ep = 2.5e-9},
      .listed =
          {
              {{0, 0}, {0}},
              {{-0.0, 0}, {-0.0}},
              {{0, -0.0}, {pi}},
              {{-0.0, -5}, {-pi}},
              {{-0.0, INFINITY}, {-0.0}},
              {{5, -0.0}, {pi / 2}},
              {{-least, 0}, {-pi / 2}},
              {{INFINITY, INFINITY}, {pi / 4}},
              {{-INFINITY, -INFINITY}, {-0x1.2d97c7f3321d2p+1}},
              {{-INFINITY, 1}, {-pi / 2}},
              {{1, INFINITY}, {0}},
              {{1, -INFINITY}, {pi}},
              {{0x1p-1021, 0x1p+40}, {0x1p-1061}},
              {{0x1p-1070, -0x1p-1070}, {0x1.2d97c7f3321d2p+1}},
              {{0x1p-1000, -0x1p-1070}, {pi / 2}},
              {{1, -1}, {0x1.2d97c7f3321d2p+1}, PUX_STATUS_OK, true},
              {{NAN, 0}, {NAN}},
              {{0, NAN}, {NAN}},
              {{-marked_nan, NAN}, {-marked_nan}},
          },
      .unfitting_flags = discarded_quotient,
  });
}

// Unlike Atan2, a pair of zeros reports a domain error here, yet the result still follows the
// signs: 0, -0.0, 1 or -1. For 1 with 2^1023 the result 2^-1023 / pi is subnormal and must not be
// flushed to 0.
TEST(Atan2pi, Double) {
  verify<double, 2>({
      .name = "dAtan2pi",
      .reference = [](Real a, Real b) { return in_turns(atan2(a, b)); },
      .ranges = planes,
      .bounds = {.la = 4.1, .ha = 0.98, .ep = 2.5e-9},
      .listed =
          {
              {{0, 0}, {0}, PUX_STATUS_DOMAIN},
              {{-0.0, 0}, {-0.0}, PUX_STATUS_DOMAIN},
              {{0, -0.0}, {1}, PUX_STATUS_DOMAIN},
              {{-0.0, -0.0}, {-1}, PUX_STATUS_DOMAIN},
              {{-0.0, -5}, {-1}},
              {{-5, 0}, {-0.5}},
              {{INFINITY, -INFINITY}, {0.75}},
              {{-1, -INFINITY}, {-1}},
              {{1, 0x1p+1023}, {0x0.28be60db93910p-1022}},
              {{1, -1}, {0.75}, PUX_STATUS_OK, true},
              {{1, 3}, {0x1.a37f5c4c419efp-4}, PUX_STATUS_OK, true},
              {{NAN, 0}, {NAN}},
              {{0, NAN}, {NAN}},
              {{-marked_nan, NAN}, {-marked_nan}},
          },
      .unfitting_flags = discarded_quotient,
  });
}

}  // namespace
