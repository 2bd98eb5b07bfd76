/*
 * Checks the kernels for powers of 2 and of 10, in single and double precision, against MPFR. The
 * descriptions given to verify are written by position: name, reference, ranges, bounds, listed
 * rows. The rows sit mostly at the edges of the result's range, on neighbouring arguments where it
 * overflows, becomes subnormal or rounds to 0.
 */
#include "vector_math/function_test.h"

namespace {

constexpr auto overflow = PUX_STATUS_OVERFLOW, underflow = PUX_STATUS_UNDERFLOW;

Real power2(Real x) { return exp2(x); }
// The base is a Real so that the power is computed by MPFR and not in double.
Real power10(Real x) { return pow(Real(10), x); }

TEST(Exponentials, Exp2Float) {
  // Underflow is reported as soon as the result is subnormal, even when it is exact, as 2^-127 is.
  // At -149.5 the value is 0.71 units of 2^-149 and rounds up to one; at -150 it is exactly half a
  // unit and the tie goes to 0.
  verify<float>({"sExp2",
                 power2,
                 {{{-126, 128}}, {{-1, 1}}},
                 {.la = 0.62, .ha = 0.62, .ep = 0},
                 {
                     {{0}, {1}},
                     {{126}, {0x1p126}},
                     {{127}, {0x1p127}},
                     // These show the last bits of the powers that make up the result.
                     {{-0x1.f35bc2p-3}, {0x1.b0628ep-1}},
                     {{-0x1.f02c3p-7}, {0x1.faa782p-1}},
                     {{0x1.623aaap-2}, {0x1.455e1cp+0}},
                     {{0x1.fffffep+6}, {0x1.ffff4ep+127}},
                     {{128}, {INFINITY}, overflow},
                     {{-126}, {0x1p-126}},
                     {{-127}, {0x1p-127}, underflow},
                     {{-149.5}, {0x1p-149}, underflow},
                     {{-150}, {0}, underflow},
                     {{INFINITY}, {INFINITY}},
                     {{-INFINITY}, {0}},
                     {{NAN}, {NAN}},
                 }});
}

TEST(Exponentials, Exp2Double) {
  // The argument -1021.75 gives 2^0.25 * 2^-1022, a normal number. The double just below -1022
  // gives the first subnormal result and with it the report.
  verify<double>({"dExp2",
                  power2,
                  {{{-1022, 1024}}, {{-1, 1}}},
                  {.la = 0.53, .ha = 0.53, .ep = 0},
                  {
                      {{-0.0}, {1}},
                      {{0.5}, {M_SQRT2}},
                      {{-1021.75}, {0x1.306fe0a31b715p-1022}},
                      {{0x1.fffffffffffffp+9}, {0x1.ffffffffffd3ap+1023}},
                      {{1024}, {INFINITY}, overflow},
                      {{-1022}, {0x1p-1022}},
                      {{-0x1.ff00000000001p+9}, {0x0.ffffffffffe9dp-1022}, underflow},
                      {{-1074.5}, {0x1p-1074}, underflow},
                      {{-1075}, {0}, underflow},
                      {{INFINITY}, {INFINITY}},
                      {{-INFINITY}, {0}},
                      {{NAN}, {NAN}},
                  }});
}

TEST(Exponentials, Exp10Float) {
  // Rows in pairs of neighbouring floats straddle a power of two: 37.93 is about 126 * log10(2),
  // so the results lie on either side of 2^126, and for the negated pair on either side of 2^-126,
  // where reports begin. Near -45.154 the value passes 2^-150, half of the least subnormal.
  verify<float>({"sExp10",
                 power10,
                 {{{-37.9, 38.5}}, {{-1, 1}}},
                 {.la = 0.53, .ha = 0.53, .ep = 0},
                 {
                     {{-0.0}, {1}},
                     {{10}, {1e10}},
                     {{0x1.2f703p+5}, {0x1.ffffe2p+125}},
                     {{0x1.2f7032p+5}, {0x1.000084p+126}},
                     {{0x1.344134p+5}, {0x1.ffff66p+127}},
                     {{0x1.344136p+5}, {INFINITY}, overflow},
                     {{-0x1.2f703p+5}, {0x1.00001p-126}},
                     {{-0x1.2f7032p+5}, {0x0.ffff7cp-126}, underflow},
                     {{-0x1.693c6ap+5}, {0x1p-149}, underflow},
                     {{-0x1.693c6cp+5}, {0}, underflow},
                     {{-INFINITY}, {0}},
                     {{NAN}, {NAN}},
                 }});
}

TEST(Exponentials, Exp10Double) {
  // 1e22 is the largest power of ten that a double holds exactly. Unlike the float range, this one
  // reaches into subnormal results, down to 10^-323.6, just above half of 2^-1074.
  verify<double>({"dExp10",
                  power10,
                  {{{-323.6, 308.25}}, {{-1, 1}}},
                  {.la = 0.52, .ha = 0.52, .ep = 0},
                  {
                      {{0}, {1}},
                      {{22}, {1e22}},
                      {{-1}, {0.1}},
                      {{0x1.34413509f79fep+8}, {0x1.ffffffffffba1p+1023}},
                      {{0x1.34413509f79ffp+8}, {INFINITY}, overflow},
                      {{-0x1.33a7146f72a41p+8}, {0x1.0000000000231p-1022}},
                      {{-0x1.33a7146f72a42p+8}, {0x0.fffffffffffe3p-1022}, underflow},
                      {{-310}, {1e-310}, underflow},
                      {{-0x1.439b746e36b52p+8}, {0x1p-1074}, underflow},
                      {{-0x1.439b746e36b53p+8}, {0}, underflow},
                      {{-INFINITY}, {0}},
                      {{NAN}, {NAN}},
                  }});
}

}  // namespace
