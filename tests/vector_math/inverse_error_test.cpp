/*
 * Checks the inverses of erf, of erfc and of the normal distribution function against references
 * that are computed here, by solving the forward function for its argument. A fast iteration in
 * long double comes close to the root, and one step in multiple precision finishes it. The
 * references lean on each other: the normal quantile is a scaled erfcinv, and erfcinv and
 * erfinv_anywhere pass an argument on to whichever of erf and erfc keeps its digits there. The
 * tests hand these references to verify, with listed rows for zeros, the ends of the domain and
 * NaN.
 */
#include <cmath>

#include "vector_math/function_test.h"

namespace {

// The z where erf, or with a sign of -1 its complement, has a value: by steps of third order, the last one exact.
template <class F> Real solved(F f, const Real& value, long double z, int sign) {
  const long double target = value.toLDouble(), half_root_pi = 0.886226925452758013649L;
  // The first step of 1 only gets the loop started. If z is NaN the comparison is false, so the
  // loop is skipped and NaN reaches the result instead of circling forever.
  for (long double step = 1; std::abs(step) > 1e-7L * std::abs(z);) {
    // This is Newton's step, the error divided by the derivative 2/sqrt(pi) * exp(-z^2), which is
    // negative for erfc; hence the sign. The exponent range of long double is needed: for
    // erfcinv(2^-1074) exp(z^2) starts near 2e323, more than a double holds.
    step = (f(z) - target) * std::exp(z * z) * half_root_pi * sign;
    // The second derivative is -2z times the first for erf and erfc alike, so this divisor turns
    // Newton's step into Halley's, which about cubes the error.
    z -= step / (1 + z * step);
  }
  // One step is enough: a start that is right to some 18 digits has an error far below the 100
  // bits, about 30 digits, after cubing. The value is used unrounded here, whereas the loop aimed
  // at its long double.
  Real root(z, 100), step = (f(root) - value) * exp(root * root) * sqrt(mpfr::const_pi()) / 2 * sign;
  return root - step / (1 + root * step);
}
// The two overloads let solved run the same formula first in long double and then in multiple
// precision. Erfc does the same for the complement.
struct Erf {
  long double operator()(long double x) const { return std::erf(x); }
  Real operator()(const Real& x) const { return mpfr::erf(x); }
};
struct Erfc {
  long double operator()(long double x) const { return std::erfc(x); }
  Real operator()(const Real& x) const { return mpfr::erfc(x); }
};
// Zero is returned as it is, which keeps its sign. Otherwise x itself is a good start, as the root
// is close to 0.886x for small x.
Real erfinv(const Real& x) { return x == 0 ? x : solved(Erf(), x, x.toLDouble(), 1); }
Real erfcinv(const Real& x) {
  // The ends of the domain are settled before any iteration, where the logarithm would fail: 0 of
  // either sign gives INFINITY, a negative number NaN.
  if (x <= 0) return x == 0 ? INFINITY : NAN;
  // As erfc(-z) = 2 - erfc(z), the upper half mirrors the lower one: 1.5 gives -erfcinv(0.5), 2
  // gives -INFINITY, and anything above 2 ends as NaN.
  if (x > 1) return -erfcinv(2 - x);
  // Near 1 the root is near 0 and erfc(z) - x would cancel, so erf solves it: 0.75 becomes
  // erfinv(0.25). Below that the start lies above the root, since erfc(z) <= exp(-z^2): for 0.25
  // it is 1.18, the root 0.813.
  return x > 0.5 ? erfinv(1 - x) : solved(Erfc(), x, std::sqrt(-std::log(x.toLDouble())), -1);
}
// Close to 1 erf is flat, and the distance from 1 carries the information; so -0.75 becomes
// -erfcinv(0.25). The ends give infinities and numbers beyond them NaN, through the first line of
// erfcinv.
Real erfinv_anywhere(const Real& x) { return abs(x) < 0.5 ? erfinv(x) : x < 0 ? -erfcinv(1 + x) : erfcinv(1 - x); }
// The distribution function is erfc(-z / sqrt(2)) / 2, solved for z. For 0.25 this is -1.41421 *
// erfcinv(0.5) = -1.41421 * 0.476936 = -0.67449.
Real cdfnorminv(const Real& x) { return -sqrt(Real(2)) * erfcinv(2 * x); }

// The ranges end at the floats next to 1 and -1, so the singular ends come only from listed rows.
// The smallest subnormal gives itself, as 0.886 of it rounds back up.
TEST(ErfInv, Float) {
  verify<float>({.name = "sErfInv",
                 .reference = erfinv_anywhere,
                 .ranges = {{{-0x1.fffffep-1, 0x1.fffffep-1}}, {{0.999, 0x1.fffffep-1}}},
                 .bounds = {.la = 3.19, .ha = 0.502, .ep = 6.7e-5},
                 .listed = {
                     {{0}, {0}},
                     {{-0.0f}, {-0.0f}},
                     {{0x1p-149f}, {0x1p-149f}},
                     {{-0x1.fffffep-25f}, {-0x1.c5bf88p-25f}},
                     {{0x1p-24f}, {0x1.c5bf8ap-25f}, PUX_STATUS_OK, true},
                     {{0.5f}, {0x1.e861fcp-2f}, PUX_STATUS_OK, true},
                     {{0x1.000002p-1f}, {0x1.e86200p-2f}, PUX_STATUS_OK, true},
                     {{0x1.fffffep-1f}, {0x1.ea8f96p+1f}, PUX_STATUS_OK, true},
                     {{1}, {INFINITY}, PUX_STATUS_SINGULARITY},
                     {{-1}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                     {{0x1.000002p+0f}, {default_nan}, PUX_STATUS_DOMAIN},
                     {{-INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
                     {{NAN}, {NAN}},
                 }});
}

// The result for 0x1p-1022 is only 0.886 times the smallest normal number, thus subnormal although
// the argument isn't.
TEST(ErfInv, Double) {
  verify<double>({.name = "dErfInv",
                  .reference = erfinv_anywhere,
                  .ranges = {{{-1, 1}}, {{0.999, 1}}, {{-1e-200, 1e-300}}},
                  .bounds = {.la = 2.3, .ha = 0.51, .ep = 7.4e-9},
                  .listed =
                      {
                          {{0}, {0}},
                          {{-0.0}, {-0.0}},
                          {{0x1p-1074}, {0x1p-1074}},
                          {.x = {0x1p-1022},
                           .y = {1.971920364530142e-308},
                           .accurate_only = true,
                           .flushing = true},  // a subnormal result all the same
                          {{0x1.00001p-53}, {9.839104760096699e-17}, PUX_STATUS_OK, true},
                          {{0x1.00000ffffffffp-53}, {9.839104760096696e-17}, PUX_STATUS_OK, true},
                          {{0.125}, {0.11123545184094996}, PUX_STATUS_OK, true},
                          {{0.5}, {0.4769362762044699}, PUX_STATUS_OK, true},
                          {{0.75}, {0.8134198475976185}, PUX_STATUS_OK, true},
                          {{-0x1.fffffffffffffp-1}, {-5.8635847487551676}, PUX_STATUS_OK, true},
                          {{1}, {INFINITY}, PUX_STATUS_SINGULARITY},
                          {{-1}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                          {{-0x1.0000000000001p+0}, {NAN}, PUX_STATUS_DOMAIN},
                          {{INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                          {{NAN}, {NAN}},
                      },
                  // Its NaN is a constant.
                  .unfitting_flags = [](const Case<double, 1>& c) { return std::abs(c.x[0]) > 1 ? FE_INVALID : 0; }});
}

// The domain is lopsided in floating point: near 0 arguments go down to 2^-149, with a result of
// about 10.02, but the last float below 2 gives only -3.744. Both zeros give +INFINITY. The narrow
// range surrounds 1, where the result passes through 0.
TEST(ErfcInv, Float) {
  verify<float>({.name = "sErfcInv",
                 .reference = erfcinv,
                 .ranges = {{{0, 2}}, {{0.99, 1.01}}},
                 .bounds = {.la = 3.08, .ha = 0.502, .ep = 6.7e-5},
                 .listed = {
                     {{1}, {0}},
                     {{0.5f}, {0x1.e861fcp-2f}, PUX_STATUS_OK, true},
                     {{1.5f}, {-0x1.e861fcp-2f}, PUX_STATUS_OK, true},
                     {{0x1p-24f}, {0x1.ea8f96p+1f}},
                     {{0x1.fffffep+0f}, {-3.74392128f}, PUX_STATUS_OK, true},
                     {{0x1p-126f}, {0x1.2639c0p+3f}},
                     {{0x1p-149f}, {0x1.40a27cp+3f}},
                     {{0}, {INFINITY}, PUX_STATUS_SINGULARITY},
                     {{-0.0f}, {INFINITY}, PUX_STATUS_SINGULARITY},
                     {{2}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                     {{-0x1p-149f}, {default_nan}, PUX_STATUS_DOMAIN},
                     {{0x1.000002p+1f}, {default_nan}, PUX_STATUS_DOMAIN},
                     {{INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
                     {{NAN}, {NAN}},
                 }});
}

TEST(ErfcInv, Double) {
  verify<double>({.name = "dErfcInv",
                  .reference = erfcinv,
                  .ranges = {{{0, 2}}, {{0.99, 1.01}}, {{0, 1e-300}}},
                  .bounds = {.la = 2.9, .ha = 0.52, .ep = 7.4e-9},
                  .listed = {
                      {{1}, {0}},
                      {{0.25}, {0.8134198475976185}, PUX_STATUS_OK, true},
                      {{1.5}, {-0.4769362762044699}, PUX_STATUS_OK, true},
                      {{0}, {INFINITY}, PUX_STATUS_SINGULARITY},
                      {{-0.0}, {INFINITY}, PUX_STATUS_SINGULARITY},
                      {{2}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                      {{-1e-300}, {default_nan}, PUX_STATUS_DOMAIN},
                      {{0x1.0000000000001p+1}, {default_nan}, PUX_STATUS_DOMAIN},
                      {{-INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
                      {{NAN}, {NAN}},
                  }});
}

TEST(CdfNormInv, Float) {
  verify<float>({.name = "sCdfNormInv",
                 .reference = cdfnorminv,
                 .ranges = {{{0, 1}}, {{0.499, 0.501}}},
                 .bounds = {.la = 2.90, .ha = 0.502, .ep = 6.7e-5},
                 .listed = {
                     {{0.5f}, {0}},
                     {{0.25f}, {-0x1.5956b8p-1f}, PUX_STATUS_OK, true},
                     {{0x1.fffffep-1f}, {5.29470396f}, PUX_STATUS_OK, true},
                     {{0x1p-24f}, {-5.29470396f}},
                     {{0x1p-149f}, {-0x1.c3e2bap+3f}},
                     {{0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                     {{-0.0f}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                     {{1}, {INFINITY}, PUX_STATUS_SINGULARITY},
                     {{-0.5f}, {default_nan}, PUX_STATUS_DOMAIN},
                     {{0x1.000002p+0f}, {default_nan}, PUX_STATUS_DOMAIN},
                     {{NAN}, {NAN}},
                 }});
}

// Mirrored pairs must agree: 1 - 2^-53 gives 8.2095 and 2^-53 its negative. Further out only the
// lower side has arguments, down to 2^-1074 with -38.467.
TEST(CdfNormInv, Double) {
  verify<double>({.name = "dCdfNormInv",
                  .reference = cdfnorminv,
                  .ranges = {{{0, 1}}, {{0.499, 0.501}}, {{0, 1e-300}}},
                  .bounds = {.la = 2.8, .ha = 0.51, .ep = 7.4e-9},
                  .listed = {
                      {{0.5}, {0}},
                      {{0.75}, {0.6744897501960817}, PUX_STATUS_OK, true},
                      {{0x1.fffffffffffffp-1}, {8.209536151601387}, PUX_STATUS_OK, true},
                      {{0x1p-53}, {-8.209536151601387}},
                      {{1e-20}, {-9.262340089798407}},
                      {{1e-300}, {-37.0470962993612}},
                      {{0x1p-1074}, {-38.467405617144344}},
                      {{0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                      {{-0.0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                      {{1}, {INFINITY}, PUX_STATUS_SINGULARITY},
                      {{-0.25}, {default_nan}, PUX_STATUS_DOMAIN},
                      {{0x1.0000000000001p+0}, {default_nan}, PUX_STATUS_DOMAIN},
                      {{INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
                      {{NAN}, {NAN}},
                  }});
}

}  // namespace
