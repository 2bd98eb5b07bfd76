/*
 * Checks acosh, asinh and atanh in both precisions by giving verify a high-precision reference,
 * argument ranges, error bounds and listed rows with expected results and statuses. Two templates
 * name the flags that intermediate computations raise although the result doesn't call for them,
 * with limits that depend on the precision; double atanh has a small function of its own. The
 * listed rows cover the limits of the domains, where acosh reports a domain error below 1 and
 * atanh a singularity at 1 and -1, as well as huge arguments whose results are still small.
 */
#include <cmath>

#include "vector_math/function_test.h"

namespace {

// The root of x^2 - 1 is taken also where it isn't needed: at 1, and where x^2 is too large for a float. In double
// precision the NaN is a constant.
template <class T> int acosh_flags(const Case<T, 1>& c) {
  // A float below 1 falls through to the next line and gets no flags, as only the constant NaN of
  // double precision lacks its FE_INVALID. A NaN argument fails each comparison, so it gets none
  // either.
  if (c.x[0] == 1 || (c.x[0] < 1 && sizeof(T) == 8)) return FE_INVALID;
  // The limit is a little under 2^64, whose square 2^128 is the first power of 2 beyond a float.
  // It holds for double arguments too, and INFINITY is included.
  return c.x[0] >= 0x1.fffffp63 ? FE_INVALID | FE_OVERFLOW : 0;
}

// Both the series for small numbers and the root of 1 + x^2 are computed for large ones too.
template <class T> int asinh_flags(const Case<T, 1>& c) {
  // In single precision the flags start much earlier, at 2^21 instead of just under 2^64. The
  // absolute value covers both signs, since asinh is odd.
  return std::abs(c.x[0]) >= (sizeof(T) == 4 ? 0x1p21 : 0x1.fffffp63) ? FE_INVALID | FE_OVERFLOW : 0;
}

// Next to 1 acosh(1 + d) is about sqrt(2d): for d = 2^-23 that is 2^-11, so a single step of the
// argument moves the result far from 0. For large x it is about ln(2x), and the largest float
// gives 129 ln 2 = 89.416 although 2x itself would overflow. Both neighbours at 2^30 round to the
// same 31 ln 2.
TEST(Acosh, Float) {
  verify<float>({.name = "sAcosh",
                 .reference = [](Real x) { return acosh(x); },
                 .ranges = {{{1, 3.4e38}}, {{1, 10}}, {{1, 1.1}}},
                 .bounds = {.la = 2.81, .ha = 0.91, .ep = 1.6e-4},
                 .listed =
                     {
                         {{1}, {0}},
                         {{0x1.000002p+0f}, {0x1p-11f}, PUX_STATUS_OK, true},
                         {{0x1.fffffep+29f}, {0x1.57cd0ep+4f}},
                         {{0x1p+30f}, {0x1.57cd0ep+4f}},
                         {{0x1.fffffep+127f}, {0x1.65a9f8p+6f}},
                         {{INFINITY}, {INFINITY}},
                         {{NAN}, {NAN}},
                         {{0x1.fffffep-1f}, {default_nan}, PUX_STATUS_DOMAIN},
                         {{0}, {default_nan}, PUX_STATUS_DOMAIN},
                         {{-2}, {default_nan}, PUX_STATUS_DOMAIN},
                         {{-INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
                     },
                 .unfitting_flags = acosh_flags<float>});
}

// The largest double gives about 1025 ln 2 = 710.476, the argument around which cosh overflows.
// INFINITY is in the domain and gives itself without an error, whereas 0 and everything negative
// is a domain error.
TEST(Acosh, Double) {
  verify<double>({.name = "dAcosh",
                  .reference = [](Real x) { return acosh(x); },
                  .ranges = {{{1, 1.7e308}}, {{1, 10}}, {{1, 1.001}}},
                  .bounds = {.la = 3.9, .ha = 0.92, .ep = 3.2e-10},
                  .listed =
                      {
                          {{1}, {0}},
                          {{0x1p+30}, {0x1.57cd0e702682p+4}},
                          {{0x1.fffffffffffffp+1023}, {0x1.633ce8fb9f87ep+9}, PUX_STATUS_OK, true},
                          {{INFINITY}, {INFINITY}},
                          {{NAN}, {NAN}},
                          {{0x1.fffffffffffffp-1}, {NAN}, PUX_STATUS_DOMAIN},
                          {{0}, {NAN}, PUX_STATUS_DOMAIN},
                          {{-2}, {NAN}, PUX_STATUS_DOMAIN},
                          {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                      },
                  .unfitting_flags = acosh_flags<double>});
}

// The rows at 2^-4 and just past it, with opposite signs, guard the change of method: both sides
// must meet the same bound. At 2^30 and at the largest float the results equal those of acosh,
// because adding or subtracting 1 under the root no longer matters.
TEST(Asinh, Float) {
  verify<float>({.name = "sAsinh",
                 .reference = [](Real x) { return asinh(x); },
                 .ranges = {{{-3.4e38, 3.4e38}}, {{-10, 10}}, {{-0.1, 0.1}}},
                 .bounds = {.la = 2.2, .ha = 0.72, .ep = 1.5e-4},
                 .listed =
                     {
                         {{0}, {0}},
                         {{-0.0f}, {-0.0f}},
                         {{0x1p-149f}, {0x1p-149f}},
                         {{0x1p-4f}, {0x1.ffaadp-5f}, PUX_STATUS_OK, true},  // the series ends here
                         {{-0x1.000002p-4f}, {-0x1.ffaad4p-5f}, PUX_STATUS_OK, true},
                         {{0x1.fffffep+29f}, {0x1.57cd0ep+4f}},
                         {{-0x1p+30f}, {-0x1.57cd0ep+4f}},
                         {{0x1.fffffep+127f}, {0x1.65a9f8p+6f}},
                         {{INFINITY}, {INFINITY}},
                         {{-INFINITY}, {-INFINITY}},
                         {{NAN}, {NAN}},
                     },
                 .unfitting_flags = asinh_flags<float>});
}

// The narrow ranges matter because small arguments need their own care: ln(x + sqrt(1 + x^2))
// would lose the digits of x beside 1. At 2^-9 the result is x - x^3/6, smaller than x by only
// 6.4e-7 of it.
TEST(Asinh, Double) {
  verify<double>({.name = "dAsinh",
                  .reference = [](Real x) { return asinh(x); },
                  .ranges = {{{-1.7e308, 1.7e308}}, {{-10, 10}}, {{-0.01, 0.01}}, {{-5e-4, 5e-4}}},
                  .bounds = {.la = 3.7, .ha = 0.86, .ep = 3.0e-11},
                  .listed =
                      {
                          {{0}, {0}},
                          {{-0.0}, {-0.0}},
                          {{0x1p-1074}, {0x1p-1074}},
                          {{-1e-300}, {-1e-300}},
                          {{0x1p-9}, {0x1.ffffeaaaad111p-10}},
                          {{-2}, {-0x1.719218313d087p+0}, PUX_STATUS_OK, true},
                          {{0x1p+30}, {0x1.57cd0e702682p+4}},
                          {{0x1.fffffffffffffp+1023}, {0x1.633ce8fb9f87ep+9}, PUX_STATUS_OK, true},
                          {{INFINITY}, {INFINITY}},
                          {{-INFINITY}, {-INFINITY}},
                          {{NAN}, {NAN}},
                      },
                  .unfitting_flags = asinh_flags<double>});
}

// The float before 1 is 1 - 2^-24, and its atanh is 0.5 * ln(2^25) = 12.5 ln 2 = 8.66, so finite
// results stay small right up to the singularity. At 2^-12 the term x^3/3 is a third of 2^-36,
// less than half a step of the result, which therefore equals x.
TEST(Atanh, Float) {
  verify<float>({.name = "sAtanh",
                 .reference = [](Real x) { return atanh(x); },
                 .ranges = {{{-1, 1}}, {{-0.1, 0.1}}},
                 .bounds = {.la = 2.05, .ha = 0.58, .ep = 1.5e-4},
                 .listed = {
                     {{0}, {0}},
                     {{-0.0f}, {-0.0f}},
                     {{0x1p-149f}, {0x1p-149f}},
                     {{-0x1p-104f}, {-0x1p-104f}},
                     {{0x1p-103f}, {0x1p-103f}},
                     {{0x1p-12f}, {0x1p-12f}, PUX_STATUS_OK, true},
                     {{-0x1.fffffep-1f}, {-0x1.154246p+3f}},
                     {{1}, {INFINITY}, PUX_STATUS_SINGULARITY},
                     {{-1}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                     {{0x1.000002p+0f}, {default_nan}, PUX_STATUS_DOMAIN},
                     {{-INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
                     {{NAN}, {NAN}},
                 }});
}

// The double before 1 gives 27 ln 2 = 18.71 in size. The end points are singularities with a
// signed infinity, while the next double past 1 is already a domain error with NaN.
TEST(Atanh, Double) {
  verify<double>({.name = "dAtanh",
                  .reference = [](Real x) { return atanh(x); },
                  .ranges = {{{-1, 1}}, {{-0.1, 0.1}}, {{-5e-4, 5e-4}}},
                  .bounds = {.la = 3.7, .ha = 0.73, .ep = 3.0e-11},
                  .listed =
                      {
                          {{0}, {0}},
                          {{-0.0}, {-0.0}},
                          {{0x1p-1074}, {0x1p-1074}},
                          {{-1e-300}, {-1e-300}},
                          {{0x1p-970}, {0x1p-970}},
                          {{-0x1.fffffffffffffp-1}, {-0x1.2b708872320e2p+4}},
                          {{1}, {INFINITY}, PUX_STATUS_SINGULARITY},
                          {{-1}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                          {{0x1.0000000000001p+0}, {NAN}, PUX_STATUS_DOMAIN},
                          {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                          {{NAN}, {NAN}},
                      },
                  // Its NaN is a constant.
                  .unfitting_flags = [](const Case<double, 1>& c) { return std::abs(c.x[0]) > 1 ? FE_INVALID : 0; }});
}

}  // namespace
