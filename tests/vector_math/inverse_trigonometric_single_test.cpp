/*
 * Checks the single-precision inverse sine, cosine and tangent kernels, in radians and in half
 * turns, by handing verify one record per kernel. A record joins the kernel's name to a reference
 * written in MPFR reals, argument ranges, an error bound for each of three accuracies, and listed
 * arguments with the result and status they should give. Where a kernel raises flags that its
 * result doesn't call for, or errs more than usual, the record also carries a function that
 * decides this per case from the accuracy and the arguments.
 */
#include <immintrin.h>

#include <algorithm>
#include <array>
#include <cfenv>
#include <cmath>
#include <vector>

#include "vector_math/function_test.h"
#include "vector_math/scalar.h"

namespace {

// pi is the float nearest to the real number, and halving or quartering it changes just the
// exponent, so pi / 2 and pi / 4 are correctly rounded too. below_one is 1 - 2^-24 and above_one
// is 1 + 2^-23, the neighbours of 1, so above_one is the first float outside the domain of asin
// and acos.
constexpr float pi = 0x1.921fb6p+1f, least = 0x1p-149f, below_one = 0x1.fffffep-1f, above_one = 0x1.000002p+0f;
// A quiet NaN with a payload of its own, so that a listed case can ask for this very NaN back,
// sign included, and not just for some NaN.
constexpr float marked_nan = __builtin_nanf("0x12345");
// The unit is half a turn: pi maps to 1, so asin(1), which is pi / 2, becomes 0.5.
Real in_turns(Real angle) { return angle / mpfr::const_pi(); }

// Some processors estimate 1/sqrt to all bits. High accuracy's products with such an estimate aren't exact.
bool long_estimates() { return pattern(_mm_cvtss_f32(_mm_rsqrt_ss(_mm_set_ss(opaque(3.0f))))) & 0xff; }

// The high accuracy bound is picked at run time: 0.98 if the processor's estimate of 1/sqrt(3) has
// a bit set in its lowest byte, else 0.76. The listed 0x1.fffffep-2f and 0.5f are adjacent floats,
// and their results are one unit in the last place apart.
TEST(Asin, Float) {
  verify<float>({
      .name = "sAsin",
      .reference = [](Real x) { return asin(x); },
      .ranges = {{{-1, 1}}},
      .bounds = {.la = 2.3, .ha = long_estimates() ? 0.98 : 0.76, .ep = 6.2e-5},
      .listed =
          {
              {{0}, {0}},
              {{-0.0f}, {-0.0f}},
              {{least}, {least}},
              {{0x1.fffffep-2f}, {0x1.0c1522p-1f}, PUX_STATUS_OK, true},
              {{0.5f}, {0x1.0c1524p-1f}, PUX_STATUS_OK, true},
              {{-1}, {-pi / 2}},
              {{above_one}, {default_nan}, PUX_STATUS_DOMAIN},
              {{-INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{NAN}, {NAN}},
          },
  });
}

// Near 1, acos(1 - d) is about sqrt(2d), so a small slip in 1 - |x| shows greatly. For below_one d
// is 2^-24, which gives 2^-11.5, the listed 0x1.6a09e6p-12f; at -below_one the same amount is
// taken from pi.
TEST(Acos, Float) {
  verify<float>({
      .name = "sAcos",
      .reference = [](Real x) { return acos(x); },
      .ranges = {{{-1, 1}}},
      .bounds = {.la = 1.3, .ha = long_estimates() ? 0.95 : 0.8, .ep = 3.3e-5},
      .listed =
          {
              {{0}, {pi / 2}},
              {{1}, {0}},
              {{-1}, {pi}},
              {{below_one}, {0x1.6a09e6p-12f}, PUX_STATUS_OK, true},
              {{-below_one}, {0x1.921464p+1f}, PUX_STATUS_OK, true},
              {{-above_one}, {default_nan}, PUX_STATUS_DOMAIN},
              {{INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{NAN}, {NAN}},
          },
  });
}

// Dividing by pi shrinks tiny results: least / pi is 0.32 of the least subnormal and rounds to 0,
// where Asin returns least itself. 2^-126 / pi is subnormal and keeps fewer bits, hence
// 0x1.45f308p-128f.
TEST(Asinpi, Float) {
  verify<float>({
      .name = "sAsinpi",
      .reference = [](Real x) { return in_turns(asin(x)); },
      .ranges = {{{-1, 1}}},
      .bounds = {.la = 2.7, .ha = 0.79, .ep = 6.2e-5},
      .listed =
          {
              {{-0.0f}, {-0.0f}},
              {{least}, {0}},
              {{0x1p-126f}, {0x1.45f308p-128f}, PUX_STATUS_OK, true},
              {{0.5f}, {0x1.555556p-3f}, PUX_STATUS_OK, true},
              {{below_one}, {0x1.ffe33p-2f}},
              {{1}, {0.5f}},
              {{-above_one}, {default_nan}, PUX_STATUS_DOMAIN},
              {{INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{NAN}, {NAN}},
          },
  });
}

// The ends come out as the exact values 0 and 1. At -least the result differs from 0.5 by far less
// than a float can show, so 0.5f is expected.
TEST(Acospi, Float) {
  verify<float>({
      .name = "sAcospi",
      .reference = [](Real x) { return in_turns(acos(x)); },
      .ranges = {{{-1, 1}}},
      .bounds = {.la = 2.5, .ha = long_estimates() ? 0.92 : 0.8, .ep = 3.3e-5},
      .listed =
          {
              {{-least}, {0.5f}},
              {{1}, {0}},
              {{-1}, {1}},
              {{-below_one}, {0x1.fff198p-1f}, PUX_STATUS_OK, true},
              {{above_one}, {default_nan}, PUX_STATUS_DOMAIN},
              {{-INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{NAN}, {NAN}},
          },
  });
}

// Enhanced performance estimates 1/x, as a float, also where it doesn't need it.
int inverse_of_tiny(const Case<float, 1>& c) {
  // Below 2^-126, the least normal float, the inverse can leave the range: 1 / 2^-149 is 2^149,
  // while floats end just under 2^128. Zeros fall under the limit too; a NaN compares false and
  // gets 0.
  return c.accuracy == EP && std::abs(c.x[0]) < 0x1p-126f ? FE_INVALID : 0;
}

// The first range spans nearly all finite floats, the second samples closely around 1. Infinities
// are ordinary arguments here, with pi / 2 as the limit and no error status.
TEST(Atan, Float) {
  verify<float>({
      .name = "sAtan",
      .reference = [](Real x) { return atan(x); },
      .ranges = {{{-3.4e38, 3.4e38}}, {{-4, 4}}},
      .bounds = {.la = 2.5, .ha = 0.83, .ep = 2.3e-4},
      .listed =
          {
              {{0}, {0}},
              {{-0.0f}, {-0.0f}},
              {{-least}, {-least}},
              {{0.5f}, {0x1.dac67p-2f}, PUX_STATUS_OK, true},
              {{-1}, {-pi / 4}, PUX_STATUS_OK, true},
              {{INFINITY}, {pi / 2}},
              {{-INFINITY}, {-pi / 2}},
              {{NAN}, {NAN}},
              {{marked_nan}, {marked_nan}},
              {{-marked_nan}, {-marked_nan}},
          },
      .unfitting_flags = inverse_of_tiny,
  });
}

// High accuracy cuts its quotient short, and the rest of a tiny one underflows.
double without_rest(const Case<float, 1>& c) { return c.accuracy == HA && std::abs(c.x[0]) < 0x1p-96f ? 1 : 0; }

// For high accuracy below 2^-96, without_rest offers a bound of 1 in place of the usual 0.76, and
// 0 elsewhere. The listed results for least and 2^-126 are those of Asinpi, as both functions are
// close to x / pi there.
TEST(Atanpi, Float) {
  verify<float>({
      .name = "sAtanpi",
      .reference = [](Real x) { return in_turns(atan(x)); },
      .ranges = {{{-3.4e38, 3.4e38}}, {{-4, 4}}},
      .bounds = {.la = 3.3, .ha = 0.76, .ep = 2.3e-4},
      .listed =
          {
              {{-0.0f}, {-0.0f}},
              {{least}, {0}},
              {{0x1p-126f}, {0x1.45f308p-128f}},
              {{0.5f}, {0x1.2e4052p-3f}, PUX_STATUS_OK, true},
              {{1}, {0.25f}, PUX_STATUS_OK, true},
              {{-INFINITY}, {-0.5f}},
              {{NAN}, {NAN}},
              {{marked_nan}, {marked_nan}},
              {{-marked_nan}, {-marked_nan}},
          },
      .wider_bound = without_rest,
  });
}

// Both arguments near 1, where the vector paths compute, then small and large ones, and any pair.
const std::vector<std::array<Range, 2>> planes = {{{{-4, 4}, {-4, 4}}},
                                                  {{{-1e-37, 1e-37}, {-1e-37, 1e-37}}},
                                                  {{{-3.4e38, 3.4e38}, {-3.4e38, 3.4e38}}},
                                                  {{{-4, 4}, {-3.4e38, 3.4e38}}}};

// The scalar routine's points also pass through the lanes, whose quotient fails near the origin and far from it.
int discarded_quotient(const Case<float, 2>& c) {
  // The larger magnitude decides, and the upper limit belongs to the flagged side: {1, 0x1p+123f}
  // gets both flags, {-5, 0} gets none, and the origin, with size 0, gets them as well.
  float size = std::max(std::abs(c.x[0]), std::abs(c.x[1]));
  return size < 0x1p-125f || size >= 0x1p+123f ? FE_INVALID | FE_OVERFLOW : 0;
}

// The first argument is the ordinate. With a zero there, the sign of the second argument picks 0
// or pi, even if it is a zero as well, and the sign of the first goes to the result. {0x1p-130f,
// 0x1.8p-130f} holds two subnormals whose quotient, 2/3, is quite ordinary. Of two NaNs the first
// comes back.
TEST(Atan2, Float) {
  verify<float, 2>({
      .name = "sAtan2",
      .reference = [](Real a, Real b) { return atan2(a, b); },
      .ranges = planes,
      .bounds = {.la = 3.6, .ha = 1.00, .ep = 2.3e-4},
      .listed =
          {
              {{0, 0}, {0}},
              {{-0.0f, 0}, {-0.0f}},
              {{0, -0.0f}, {pi}},
              {{-0.0f, -5}, {-pi}},
              {{-0.0f, INFINITY}, {-0.0f}},
              {{5, -0.0f}, {pi / 2}},
              {{-least, 0}, {-pi / 2}},
              {{INFINITY, INFINITY}, {pi / 4}},
              {{-INFINITY, -INFINITY}, {-0x1.2d97c8p+1f}},
              {{-INFINITY, 1}, {-pi / 2}},
              {{1, INFINITY}, {0}},
              {{1, -INFINITY}, {pi}},
              {{least, 1}, {least}},
              {{1, 0x1p+123f}, {0x1p-123f}},
              {{0x1p-130f, 0x1.8p-130f}, {0x1.2d0eaep-1f}},
              {{1, -1}, {0x1.2d97c8p+1f}, PUX_STATUS_OK, true},
              {{NAN, 0}, {NAN}},
              {{0, NAN}, {NAN}},
              {{-marked_nan, NAN}, {-marked_nan}},
          },
      .unfitting_flags = discarded_quotient,
  });
}

// Unlike sAtan2, this kernel reports a domain error when both arguments are zeros, yet still
// delivers the signed 0 or 1. One zero alone is no error, as {-0.0f, -5} shows.
TEST(Atan2pi, Float) {
  verify<float, 2>({
      .name = "sAtan2pi",
      .reference = [](Real a, Real b) { return in_turns(atan2(a, b)); },
      .ranges = planes,
      .bounds = {.la = 3.1, .ha = 0.86, .ep = 2.3e-4},
      .listed =
          {
              {{0, 0}, {0}, PUX_STATUS_DOMAIN},
              {{-0.0f, 0}, {-0.0f}, PUX_STATUS_DOMAIN},
              {{0, -0.0f}, {1}, PUX_STATUS_DOMAIN},
              {{-0.0f, -0.0f}, {-1}, PUX_STATUS_DOMAIN},
              {{-0.0f, -5}, {-1}},
              {{-5, 0}, {-0.5f}},
              {{INFINITY, -INFINITY}, {0.75f}},
              {{-1, -INFINITY}, {-1}},
              {{1, -1}, {0.75f}, PUX_STATUS_OK, true},
              {{1, 0x1p+123f}, {0x1.45f306p-125f}},
              {{NAN, 0}, {NAN}},
              {{0, NAN}, {NAN}},
              {{-marked_nan, NAN}, {-marked_nan}},
          },
      .unfitting_flags = discarded_quotient,
  });
}

}  // namespace
