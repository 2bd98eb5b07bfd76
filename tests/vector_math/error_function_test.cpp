/*
 * Checks the kernels of the error function, its complement, the scaled complement and the normal
 * distribution, in single and double precision. Each test gives verify an MPFR reference, ranges
 * to draw arguments from, error bounds and listed rows. The rows pin down signed zeros,
 * infinities, NaN and the neighbouring arguments between which a result turns to 0 or infinity.
 * One further test calls kernels directly on a single element and looks at the processor's
 * underflow flag.
 */
#include <cmath>
#include <limits>

#include "qor/pux_functions.h"
#include "vector_math/function_test.h"

namespace {

// Taking erfc of the negated argument keeps the left tail accurate: at -2 it gives erfc(1.414...)
// / 2 = 0.02275, where 1 + erf would cancel. The 2 is a Real so that its root has the reference's
// precision.
Real normal(Real x) { return erfc(-x / sqrt(Real(2))) / 2; }

Real erfcx(Real x) {
  // Negative arguments come this way too. There erfc lies between 1 and 2 and the exponential
  // makes the result grow.
  if (x < 1e4) return exp(x * x) * erfc(x);
  Real half = 1 / (2 * x * x);  // where MPFR's erfc underflows, its series serves
  // The first three terms of the asymptotic series, 1 - h + 3h^2 with h = half. From 1e4 on h is
  // at most 5e-9, so the first term left out, 15h^3, is below 2e-24, far finer than a double. For
  // an infinite x, h is 0 and the result is 0.
  return (1 - half * (1 - 3 * half)) / (x * sqrt(mpfr::const_pi()));
}

TEST(Erf, Float) {
  // Near 0 the function is about 1.12838 * x, which holds down to subnormal numbers: 100 units of
  // 2^-149 give 112.8, rounded to 113 or 0x71. The leave for EP concerns rows such as -0x1p+100f,
  // whose square, 2^200, is beyond float.
  verify<float>(
      {.name = "sErf",
       .reference = [](Real x) { return erf(x); },
       .ranges = {{{-5, 5}}, {{-1, 1}}, {{-0.03, 0.03}}},
       .bounds = {.la = 1.93, .ha = 0.78, .ep = 2.5e-4},
       .listed =
           {
               {{0}, {0}},
               {{-0.0f}, {-0.0f}},
               {{0x64p-149f}, {0x71p-149f}},
               {{INFINITY}, {1}},
               {{-INFINITY}, {-1}},
               {{NAN}, {NAN}},
               {{0x1.f7p+1f}, {1}},
               {{-0x1p+100f}, {-1}},
           },
       // The polynomial of EP is evaluated also where the result is 1.
       .unfitting_flags =
           [](const Case<float, 1>& c) { return c.accuracy == EP && std::abs(c.x[0]) > 100 ? FE_OVERFLOW : 0; }});
}

TEST(Erf, Double) {
  // No flags are excused here, not even for EP. The row of 1e-300 and the subnormal one check the
  // slope 2 / sqrt(pi) where squares of the argument vanish.
  verify<double>({.name = "dErf",
                  .reference = [](Real x) { return erf(x); },
                  .ranges = {{{-7, 7}}, {{-1, 1}}, {{-0.06, 0.06}}},
                  .bounds = {.la = 2.6, .ha = 0.79, .ep = 5.0e-11},
                  .listed = {
                      {{0}, {0}},
                      {{-0.0}, {-0.0}},
                      {{1e-300}, {1.1283791670955126e-300}},
                      {{0x64p-1074}, {0x71p-1074}},
                      {{INFINITY}, {1}},
                      {{-INFINITY}, {-1}},
                      {{NAN}, {NAN}},
                      {{-1}, {-0x1.af767a741088bp-1}},
                      {{0x1.7f8p+2}, {1}},
                  }});
}

TEST(Erfc, Float) {
  // Underflow is reported when a finite argument gives 0, not when the result is merely subnormal.
  // At 10 the value is about 1.49 units of 2^-149, which rounds to one unit with status OK. An
  // infinite argument gives an exact 0, also without a report. The first range ends at 10.05, just
  // short of the last argument with a nonzero result, about 10.054.
  verify<float>({.name = "sErfc",
                 .reference = [](Real x) { return erfc(x); },
                 .ranges = {{{-4, 10.05}}, {{-1, 1}}},
                 .bounds = {.la = 1.62, .ha = 0.94, .ep = 2.5e-5},
                 .listed = {
                     {{0}, {1}},
                     {{-0.0f}, {1}},
                     {{-0x1p-140f}, {1}},
                     {{0.5f}, {0x1.eb0214p-2f}},
                     {{-INFINITY}, {2}},
                     {{INFINITY}, {0}},
                     {{NAN}, {NAN}},
                     {{10}, {0x1p-149f}},
                     {{0x1.41bbf6p+3f}, {0x1p-149f}},  // the last that doesn't round to 0
                     {{0x1.41bbf8p+3f}, {0}, PUX_STATUS_UNDERFLOW},
                     {{0x1.fffffep+127f}, {0}, PUX_STATUS_UNDERFLOW},
                 }});
}

TEST(Erfc, Double) {
  // The two rows near 27.226 are neighbouring doubles: the first still rounds to 0x1p-1074, the
  // second to 0 with a report.
  verify<double>({.name = "dErfc",
                  .reference = [](Real x) { return erfc(x); },
                  .ranges = {{{-6, 27.22}}, {{-1, 1}}},
                  .bounds = {.la = 2.3, .ha = 0.84, .ep = 7.7e-10},
                  .listed = {
                      {{0}, {1}},
                      {{-0.0}, {1}},
                      {{0.5}, {0x1.eb02147ce245cp-2}},
                      {{-INFINITY}, {2}},
                      {{INFINITY}, {0}},
                      {{NAN}, {NAN}},
                      {{0x1.b39dc41e48bfcp+4}, {0x1p-1074}},
                      {{0x1.b39dc41e48bfdp+4}, {0}, PUX_STATUS_UNDERFLOW},
                      {{0x1.fffffffffffffp+1023}, {0}, PUX_STATUS_UNDERFLOW},
                  }});
}

TEST(CdfNorm, Float) {
  // The tail to watch is the left one, mirrored from Erfc and stretched by sqrt(2): results vanish
  // below about -14.17, where the first range starts.
  verify<float>({.name = "sCdfNorm",
                 .reference = normal,
                 .ranges = {{{-14.17, 6}}, {{-1, 1}}},
                 .bounds = {.la = 1.53, .ha = 0.84, .ep = 1.2e-5},
                 .listed = {
                     {{0}, {0.5}},
                     {{-0.0f}, {0.5}},
                     {{-2}, {0x1.74bcf8p-6f}},
                     {{INFINITY}, {1}},
                     {{-INFINITY}, {0}},
                     {{NAN}, {NAN}},
                     {{-0x1.c57228p+3f}, {0x1p-149f}},
                     {{-0x1.c5722ap+3f}, {0}, PUX_STATUS_UNDERFLOW},
                     {{-0x1.fffffep+127f}, {0}, PUX_STATUS_UNDERFLOW},
                 }});
}

TEST(CdfNorm, Double) {
  // The report depends on the argument, not on what is stored. At the last argument with a nonzero
  // result flushing turns 0x1p-1074 into 0 and the status stays OK; one double further down,
  // underflow is reported in either mode.
  verify<double>({.name = "dCdfNorm",
                  .reference = normal,
                  .ranges = {{{-38.48, 9}}, {{-1, 1}}},
                  .bounds = {.la = 1.9, .ha = 0.80, .ep = 3.4e-10},
                  .listed = {
                      {{0}, {0.5}},
                      {{-0.0}, {0.5}},
                      {{-2}, {0x1.74bcf82c9d860p-6}},
                      {{INFINITY}, {1}},
                      {{-INFINITY}, {0}},
                      {{NAN}, {NAN}},
                      {{-0x1.33e21dc3f3bd7p+5}, {0x1p-1074}},
                      {.x = {-0x1.33e21dc3f3bd7p+5}, .y = {0}, .flushing = true},  // and still nothing is reported
                      {{-0x1.33e21dc3f3bd8p+5}, {0}, PUX_STATUS_UNDERFLOW},
                      {{-0x1.fffffffffffffp+1023}, {0}, PUX_STATUS_UNDERFLOW},
                  }});
}

template <class T> bool underflows(PuxUnaryKernel<T>* erf, T x) {
  T y;
  // Flags are sticky, so one left by earlier code would otherwise be taken for the kernel's.
  std::feclearexcept(FE_ALL_EXCEPT);
  erf(1, &x, &y);
  return std::fetestexcept(FE_UNDERFLOW);
}

TEST(Erf, RaisesNoUnderflowForSmallNormalResults) {
  // The results, about 1.13e-30 and 1.13e-300, are normal, but the squares of the arguments, 1e-60
  // and 1e-600, are too small for their types. A kernel that let such a square underflow would
  // fail here, though its result were right.
  for (auto erf : {_puxsErf_21, _puxsErf_HA}) EXPECT_FALSE(underflows(erf, 1e-30f));
  for (auto erf : {_puxdErf_50, _puxdErf_HA, _puxdErf_26}) EXPECT_FALSE(underflows(erf, 1e-300));
}

// 1/x is formed also next to 0, where it isn't needed; and the infinity is a constant.
template <class T> int erfcx_flags(const Case<T, 1>& c) {
  // Covers 0, whose reciprocal is a division by zero, and subnormal numbers, whose reciprocal may
  // overflow: 1 / 2^-149 is 2^149.
  if (std::abs(c.x[0]) < std::numeric_limits<T>::min()) return FE_DIVBYZERO | FE_OVERFLOW;
  // For negative x the function is close to 2 * exp(x^2). Computing that in T finds the arguments
  // whose result is infinite, for float those below about -9.38. NaN passes neither test and gets
  // no leave.
  return c.x[0] < 0 && std::isinf(2 * std::exp(c.x[0] * c.x[0])) ? FE_OVERFLOW : 0;
}

TEST(Erfcx, Float) {
  // An infinite result from a finite argument has status OK here. On the positive side the
  // function falls like 1 / (x * sqrt(pi)), which stays above 0 for any finite float, hence the
  // range up to 3e38.
  verify<float>({.name = "sErfcx",
                 .reference = erfcx,
                 .ranges = {{{-9.38, 20}}, {{-1, 5}}, {{0, 3e38}}},
                 .bounds = {.la = 0.97, .ha = 0.97, .ep = 1.2e-7},
                 .listed =
                     {
                         {{0}, {1}},
                         {{-0.0f}, {1}},
                         {{-0x1p-149f}, {1}},
                         {{0.5f}, {0x1.3b3bc4p-1f}},
                         {{-8}, {0x1.425982p+93f}},
                         {{-0x1.2c3cbcp+3f}, {0x1.ffffbcp+127f}},
                         {{-0x1.2c3cbep+3f}, {INFINITY}},
                         {{INFINITY}, {0}},
                         {{-INFINITY}, {INFINITY}},
                         {{NAN}, {NAN}},
                     },
                 // The quotient's correction is flushed with the subnormal numbers.
                 .wider_bound =
                     [](const Case<float, 1>& c) {
                       // Past 2^100 the result is below 2^-100, and a correction some 2^-24 of its
                       // size comes near 2^-126, under which numbers are flushed. LA and HA then
                       // get 1.4 instead of 0.97; the figure for EP is the same as its usual
                       // bound.
                       return c.flushing && c.x[0] > 0x1p100f ? (c.accuracy == EP ? 1.2e-7 : 1.4) : 0;
                     },
                 .unfitting_flags = erfcx_flags<float>});
}

TEST(Erfcx, Double) {
  // At 0x1p+512 the square is 2^1024 and overflows, yet the result is an ordinary 0.5642 * 2^-512.
  // The largest double gives a subnormal result, and this isn't reported as underflow.
  verify<double>({.name = "dErfcx",
                  .reference = erfcx,
                  .ranges = {{{-26.6287, 50}}, {{-1, 5}}, {{0, 1.7e308}}},
                  .bounds = {.la = 1.05, .ha = 1.05, .ep = 2e-16},
                  .listed =
                      {
                          {{0}, {1}},
                          {{-0.0}, {1}},
                          {{-0x1p-1074}, {1}},
                          {{0.5}, {0x1.3b3bc3c98b0f3p-1}},
                          {{0x1p+512}, {0x1.20dd750429b6dp-513}},
                          {{0x1.fffffffffffffp+1023}, {3.138408733985445e-309}},
                          {{-0x1.aa0f4d2e063cfp+4}, {INFINITY}},
                          {{INFINITY}, {0}},
                          {{-INFINITY}, {INFINITY}},
                          {{NAN}, {NAN}},
                      },
                  .unfitting_flags = erfcx_flags<double>});
}

}  // namespace
