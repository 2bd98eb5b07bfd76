/*
 * Tries the sine, cosine and tangent of angles in degrees, in both precisions. The references
 * reduce the angle exactly in degrees and turn to radians just for the rest, so zeros, poles and
 * whole turns come out exact even for huge angles. One template per function holds the listed
 * cases and passes them to verify together with the ranges and the allowances for flags and tiny
 * results; the tests add the error bounds of each precision.
 */
#include <array>
#include <cfenv>
#include <cmath>
#include <limits>
#include <string>
#include <vector>

#include "vector_math/function_test.h"

namespace {

template <class T> constexpr T largest = std::numeric_limits<T>::max();
template <class T> constexpr T least = std::numeric_limits<T>::denorm_min();
template <class T> constexpr bool single = sizeof(T) == 4;
template <class T> std::string name(const char* function) { return (single<T> ? "s" : "d") + std::string(function); }

// Whole turns and quarter turns are exact: they leave 45 degrees at most.
Real sine(const Real& x, int quarters_on = 0) {
  // For 2^60, which is 136 degrees after whole turns, quarters is 2 and r stands for -44 degrees;
  // quadrant 2 negates sin(r), which gives 0.6947.
  Real turned = fmod(x, 360), quarters = rint(turned / 90), r = (turned - 90 * quarters) * mpfr::const_pi() / 180;
  // Masking with 3 also suits negative counts: -90 degrees has quarters -1, so quadrant 3 and the
  // result -cos(0) = -1.
  int quadrant = (quarters.toLong() + quarters_on) & 3;
  Real y = quadrant % 2 ? cos(r) : sin(r);
  return quadrant < 2 || y == 0 ? y : -y;  // no zero is negative
}
// The quarter turn is added to the count of quarters, not to x, where a tiny angle would be lost
// in rounding.
Real cosine(const Real& x) { return sine(x, 1); }
// Poles rely on the cosine's zero being positive: the sign of the infinity is then that of the
// sine, +1 at 90 and -1 at -90 and 270.
Real tangent(const Real& x) { return sine(x) / cosine(x); }

// Small angles, those next to a zero or a pole, some turns, and any others.
template <class T>
const std::vector<std::array<Range, 1>> angles = {{{{-360, 360}}},
                                                  {{{89.99, 90.01}}},
                                                  {{{-180.0001, -179.9999}}},
                                                  {{{-1e5, 1e5}}},
                                                  {{{-1e9, 1e9}}},
                                                  {{{-1e17, 1e17}}},
                                                  {{{-double(largest<T>), double(largest<T>)}}}};

// Large angles also pass through the method for small ones, whose polynomial then overflows.
template <class T> int discarded_sine(const Case<T, 1>& c) {
  // High accuracy in double precision gets no allowance, so an overflow there is an error.
  if (!single<T> && c.accuracy == HA) return 0;
  return std::abs(c.x[0]) >= (single<T> ? 0x1p+42 : 0x1p+120) ? FE_OVERFLOW : 0;
}

// The rests of tiny results underflow.
template <class T> double without_rests(const Case<T, 1>& c) {
  return c.accuracy == HA && std::abs(c.x[0]) < (single<T> ? 0x1p-90 : 0x1p-955) ? 0.9 : 0;
}

// The infinity at a pole is picked, not computed. Only high accuracy overflows on its way there.
template <class T> int silent_pole(const Case<T, 1>& c) {
  // std::fmod is exact, so comparing with 90 needs no tolerance: 270 leaves 90, and -90 stays. An
  // infinite angle leaves a NaN, which matches nothing.
  return c.accuracy != HA && std::abs(std::fmod(c.x[0], 180)) == 90 ? FE_DIVBYZERO : 0;
}

// Negative zeros are written -T(0), since -0 would be a plain integer zero. The least number gives
// 0, because a degree is about 0.017 radians and the product rounds away. Floats get no wider
// bound for tiny results.
template <class T> void sind(Bounds bounds) {
  verify<T>({
      .name = name<T>("Sind"),
      .reference = [](Real x) { return sine(x); },
      .ranges = angles<T>,
      .bounds = bounds,
      .listed =
          {
              {{0}, {0}},
              {{-T(0)}, {-T(0)}},
              {{180}, {0}},
              {{-540}, {-T(0)}},
              {{-90}, {-1}},
              {{450}, {1}},
              {{30}, {0.5}, PUX_STATUS_OK, true},
              {{least<T>}, {0}},
              {{T(0x1p+60)}, {T(0.6946583704589973)}},
              {{T(-360 * 0x1p+62)}, {-T(0)}},
              {{INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{-INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{NAN}, {NAN}},
          },
      .wider_bound = single<T> ? nullptr : without_rests<T>,
      .unfitting_flags = discarded_sine<T>,
  });
}
TEST(TrigonometricDegrees, Sine) {
  sind<float>({.la = 2, .ha = 0.501, .ep = 2.2e-4});
  sind<double>({.la = 2.9, .ha = 0.51, .ep = 7e-9});
}

// No wider bound is needed, as no cosine here is tiny except an exact zero: the floats next to 90
// are 2^-17 degrees away, doubles 2^-46.
template <class T> void cosd(Bounds bounds) {
  verify<T>({
      .name = name<T>("Cosd"),
      .reference = cosine,
      .ranges = angles<T>,
      .bounds = bounds,
      .listed =
          {
              {{-T(0)}, {1}},
              {{least<T>}, {1}},
              {{-180}, {-1}},
              {{90}, {0}},
              {{-270}, {0}},
              {{60}, {0.5}, PUX_STATUS_OK, true},
              {{T(90 * 0x1p+60)}, {1}},
              {{INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{-INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{NAN}, {NAN}},
          },
      .unfitting_flags = discarded_sine<T>,
  });
}
TEST(TrigonometricDegrees, Cosine) {
  cosd<float>({.la = 2.1, .ha = 0.501, .ep = 2.2e-4});
  cosd<double>({.la = 2.9, .ha = 0.51, .ep = 7e-9});
}

// Unlike the sine, both precisions get the wider bound for tiny results. Zeros have listed signs:
// 180 and -360 give -0, but 180 * 2^60 gives +0.
template <class T> void tand(Bounds bounds) {
  verify<T>({
      .name = name<T>("Tand"),
      .reference = tangent,
      .ranges = angles<T>,
      .bounds = bounds,
      .listed =
          {
              {{0}, {0}},
              {{-T(0)}, {-T(0)}},
              {{-least<T>}, {-T(0)}},
              {{180}, {-T(0)}},
              {{-360}, {-T(0)}},
              {{45}, {1}},
              {{135}, {-1}},
              {{90}, {INFINITY}},
              {{-90}, {-INFINITY}},
              {{270}, {-INFINITY}},
              {{T(180 * 0x1p+60)}, {0}},
              {{INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{-INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{NAN}, {NAN}},
          },
      .wider_bound = without_rests<T>,
      .unfitting_flags = silent_pole<T>,
  });
}
TEST(TrigonometricDegrees, Tangent) {
  tand<float>({.la = 4.0, .ha = 0.51, .ep = 9.2e-7});
  tand<double>({.la = 3.7, .ha = 0.53, .ep = 7.5e-13});
}

}  // namespace
