/*
 * Tries the double kernels for sine, cosine, both at once, and tangent, with angles in radians.
 * Each test passes verify a reference in Real, the shared ranges, error bounds and listed cases.
 * The hard part is the reduction by multiples of pi/2, so the tests share a few awkward arguments:
 * one extremely close to such a multiple, the largest double and -1e22. Two functions state from
 * which size on stray flags are tolerated for an accuracy.
 */
#include <array>
#include <cfenv>
#include <cmath>
#include <vector>

#include "vector_math/function_test.h"

namespace {

// Small angles, those of the quick reductions, and any others.
const std::vector<std::array<Range, 1>> angles = {
    {{{-10, 10}}}, {{{-1e5, 1e5}}}, {{{-1e9, 1e9}}}, {{{-1.7e308, 1.7e308}}}};

// Next to a multiple of pi/2, and the largest of all.
constexpr double near_quarter = 0x1.6ac5b262ca1ffp+849, largest = 0x1.fffffffffffffp+1023;

// Large angles also pass through the method for small ones, whose polynomials then overflow.
int discarded_sine(const Case<double, 1>& c) {
  // High accuracy overflows later than the others, from 2^223 instead of 2^122, but may raise
  // FE_INVALID as well. Infinite angles are covered too; a NaN compares false and is not.
  if (c.accuracy == HA) return std::abs(c.x[0]) >= 0x1p+223 ? FE_OVERFLOW | FE_INVALID : 0;
  return std::abs(c.x[0]) >= 0x1p+122 ? FE_OVERFLOW : 0;
}
int discarded_tangent(const Case<double, 1>& c) {
  // Here it is high accuracy that gets no allowance.
  return c.accuracy != HA && std::abs(c.x[0]) >= 0x1p+200 ? FE_OVERFLOW | FE_INVALID : 0;
}

// M_PI is not pi but falls short of it by 1.22e-16, and the sine there is that shortfall. The
// reduction therefore needs far more digits of pi than a double holds, or this result would be
// lost. The sine of near_quarter rounds to 1, which hides its distance from the multiple; the
// cosine and tangent tests expose it.
TEST(Trigonometric, Sin) {
  verify<double>({
      .name = "dSin",
      .reference = [](Real x) { return sin(x); },
      .ranges = angles,
      .bounds = {.la = 3.5, .ha = 0.51, .ep = 7e-9},
      .listed =
          {
              {{0}, {0}},
              {{-0.0}, {-0.0}},
              {{0x1p-1074}, {0x1p-1074}},
              {{-0x1p-1022}, {-0x1p-1022}},
              {{M_PI}, {0x1.1a62633145c07p-53}, PUX_STATUS_OK, true},
              {{-1e22}, {0x1.b453ab76bf397p-1}},
              {{near_quarter}, {1}},
              {{largest}, {0x1.452fc98b34e97p-8}},
              {{INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{-INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{NAN}, {NAN}},
          },
      .unfitting_flags = discarded_sine,
  });
}

// At near_quarter the cosine is about -4.7e-19, so the reduction must carry some 61 bits beyond
// the point before the result's first bit appears. For 2^-53 the cosine is 1 - 2^-107, which
// rounds to 1.
TEST(Trigonometric, Cos) {
  verify<double>({
      .name = "dCos",
      .reference = [](Real x) { return cos(x); },
      .ranges = angles,
      .bounds = {.la = 3.6, .ha = 0.51, .ep = 7e-9},
      .listed =
          {
              {{-0.0}, {1}},
              {{0x1p-1074}, {1}},
              {{0x1p-53}, {1}},
              {{M_PI_2}, {0x1.1a62633145c07p-54}, PUX_STATUS_OK, true},
              {{-1e22}, {0x1.0be2cef01c8f4p-1}},
              {{near_quarter}, {-0x1.14ae72e6ba22fp-61}},
              {{largest}, {-0x1.fffe62ecfab75p-1}},
              {{INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{NAN}, {NAN}},
          },
      .unfitting_flags = discarded_sine,
  });
}

TEST(Trigonometric, SinCos) {
  // The listed pairs repeat the results of the single functions, and each bound is the larger of
  // their two.
  verify<double, 1, 2>({
      .name = "dSinCos",
      .reference =
          [](Real x) {
            // The order, sine first, is that of the two results in the listed cases. The type is
            // spelled out because a lambda cannot deduce its return type from bare braces.
            return std::array<Real, 2>{sin(x), cos(x)};
          },
      .ranges = angles,
      .bounds = {.la = 3.6, .ha = 0.51, .ep = 7e-9},
      .listed =
          {
              {{0}, {0, 1}},
              {{-0.0}, {-0.0, 1}},
              {{0x1p-1074}, {0x1p-1074, 1}, PUX_STATUS_OK, true},
              {{-1e22}, {0x1.b453ab76bf397p-1, 0x1.0be2cef01c8f4p-1}},
              {{near_quarter}, {1, -0x1.14ae72e6ba22fp-61}},
              {{largest}, {0x1.452fc98b34e97p-8, -0x1.fffe62ecfab75p-1}},
              {{-INFINITY}, {default_nan, default_nan}, PUX_STATUS_DOMAIN},
              {{NAN}, {NAN, NAN}},
          },
      .unfitting_flags = discarded_sine,
  });
}

// No double is an odd multiple of pi/2, so even M_PI_2 has a finite tangent, about 1.63e16, and
// the list has no pole. Such results are reciprocals of the tiny rest, so a relative error in the
// reduction shows in full: near_quarter gives about -2.1e18, the reciprocal of its cosine with the
// sine at 1.
TEST(Trigonometric, Tan) {
  verify<double>({
      .name = "dTan",
      .reference = [](Real x) { return tan(x); },
      .ranges = angles,
      .bounds = {.la = 3.6, .ha = 0.53, .ep = 2.5e-11},
      .listed =
          {
              {{0}, {0}},
              {{-0.0}, {-0.0}},
              {{0x1p-1074}, {0x1p-1074}},
              {{M_PI_2}, {0x1.d02967c31cdb5p+53}, PUX_STATUS_OK, true},
              {{0x1.0004p+16}, {0x1.8269d08d00808p-4}, PUX_STATUS_OK, true},   // half a step of the reduction,
              {{0x1.000fp+16}, {-0x1.43ddc94415e0cp+3}, PUX_STATUS_OK, true},  // from above and below
              {{-1e22}, {0x1.a0f79c1b6b257p+0}},
              {{near_quarter}, {-0x1.d9ba9a7975636p+60}, PUX_STATUS_OK, true},
              {{largest}, {-0x1.4530cfe729484p-8}, PUX_STATUS_OK, true},
              {{INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{-INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{NAN}, {NAN}},
          },
      .unfitting_flags = discarded_tangent,
  });
}

}  // namespace
