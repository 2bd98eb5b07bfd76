/*
 * Checks the kernels for e^x, e^x - 1, 2^x and 10^x, in single and double precision, against MPFR
 * references. Each test passes verify the ranges to draw arguments from, the bounds and the listed
 * rows, together with a function that tells which flags need not fit the result of a case. For all
 * but e^x - 1 that function is made from the interval outside which flags may be wrong. The rows
 * fix both the result and the reported status at the last argument before a change and the first
 * after it.
 */
#include "vector_math/function_test.h"

namespace {

// An overflow is a constant, which raises no flag. Far below 0 the vector steps, whose result is replaced, may raise
// some.
template <class T> auto flags_outside(double from, double to) {
  // Here `to` is the last argument with a finite result, so that argument must itself have proper
  // flags and the next one needn't raise overflow. A `from` of -INFINITY excuses nothing on the
  // low side, as no argument is below it. NaN fails both comparisons and gets 0.
  return [=](const Case<T, 1>& c) { return c.x[0] > to ? FE_OVERFLOW : c.x[0] < from ? FE_OVERFLOW | FE_INVALID : 0; };
}

// Those of e^x - 1 compute with the power of two itself, so they do wherever that isn't a normal number.
template <class T> int flags_of_expm1(const Case<T, 1>& c) {
  // The limit is 126 * ln 2 or about 87.34 for float, and 1022 * ln 2 or about 708.4 for double.
  // It works on the size of x, so -1000 is excused, and so are the last arguments below overflow,
  // though their results are finite.
  return std::abs(c.x[0]) > -std::log(std::numeric_limits<T>::min()) ? FE_OVERFLOW | FE_INVALID : 0;
}

TEST(Exp, Float) {
  // Reports of underflow begin with the first subnormal result, near -87.34 = -126 * ln 2, not
  // with the first 0. At -100 the value is 26.6 units of 2^-149 and rounds to 27, or 0x1b; the
  // processor's flag must be raised as well, since -100 is well inside the interval of
  // flags_outside. Flushing makes that result 0 but leaves the status as it is. An infinite
  // argument is exact in both directions and reports nothing.
  verify<float>({.name = "sExp",
                 .reference = [](Real x) { return exp(x); },
                 .ranges = {{{-103.9, 88.7}}, {{-1, 1}}},
                 .bounds = {.la = 2.7, .ha = 0.75, .ep = 1.6e-4},
                 .listed =
                     {
                         {{0}, {1}},
                         {{-0x1p-149f}, {1}},
                         {{1}, {0x1.5bf0a8p+1f}, PUX_STATUS_OK, true},
                         {{INFINITY}, {INFINITY}},
                         {{-INFINITY}, {0}},
                         {{NAN}, {NAN}},
                         {{0x1.62e42ep+6f}, {0x1.ffff08p+127f}, PUX_STATUS_OK, true},
                         {{0x1.62e430p+6f}, {INFINITY}, PUX_STATUS_OVERFLOW},
                         {{-0x1.5d589ep+6f}, {0x1.00004cp-126f}, PUX_STATUS_OK, true},
                         {{-0x1.5d58a0p+6f}, {0x1.ffff98p-127f}, PUX_STATUS_UNDERFLOW, true},
                         {{-0x1.9fe368p+6f}, {0x1p-149f}, PUX_STATUS_UNDERFLOW},
                         {{-0x1.9fe36ap+6f}, {0}, PUX_STATUS_UNDERFLOW},
                         {.x = {-100}, .y = {0x1bp-149f}, .status = PUX_STATUS_UNDERFLOW, .raises = FE_UNDERFLOW},
                         {.x = {-100}, .y = {0}, .status = PUX_STATUS_UNDERFLOW, .flushing = true},
                     },
                 .unfitting_flags = flags_outside<float>(-0x1p20, 0x1.62e42ep+6)});
}

TEST(Exp, Double) {
  // The range runs from -745 to 709.78, nearly the whole span between a result of 0 and overflow,
  // so subnormal results are drawn too. With flushing, -709 gives 0: e^-709 is about 1.2e-308,
  // below the least normal number, 2.2e-308.
  verify<double>({.name = "dExp",
                  .reference = [](Real x) { return exp(x); },
                  .ranges = {{{-745, 709.78}}, {{-1, 1}}},
                  .bounds = {.la = 4, .ha = 0.53, .ep = 4e-9},
                  .listed =
                      {
                          {{0}, {1}},
                          {{-0.0}, {1}},
                          {{1}, {M_E}, PUX_STATUS_OK, true},
                          {{INFINITY}, {INFINITY}},
                          {{-INFINITY}, {0}},
                          {{NAN}, {NAN}},
                          {{0x1.62e42fefa39efp+9}, {0x1.fffffffffff2ap+1023}},
                          {{0x1.62e42fefa39f0p+9}, {INFINITY}, PUX_STATUS_OVERFLOW},
                          {{-0x1.6232bdd7abcd2p+9}, {0x1.000000000007cp-1022}},
                          {{-0x1.6232bdd7abcd3p+9}, {0x0.ffffffffffe7cp-1022}, PUX_STATUS_UNDERFLOW},
                          {{-0x1.74910d52d3051p+9}, {0x1p-1074}, PUX_STATUS_UNDERFLOW},
                          {{-0x1.74910d52d3052p+9}, {0}, PUX_STATUS_UNDERFLOW},
                          {.x = {-740}, .y = {0x55p-1074}, .status = PUX_STATUS_UNDERFLOW, .raises = FE_UNDERFLOW},
                          {.x = {-709}, .y = {0}, .status = PUX_STATUS_UNDERFLOW, .flushing = true},
                      },
                  .unfitting_flags = flags_outside<double>(-0x1p40, 0x1.62e42fefa39efp+9)});
}

TEST(Expm1, Float) {
  // Close to 0 the result is x itself, down to the least subnormal and with the sign of zero kept;
  // computing e^x first and then taking 1 away would lose it all. Towards the left the result
  // settles at -1, as e^-20 = 2e-9 is too small to change it in float. Nothing is reported there.
  // The pair near 86.643 = 125 * ln 2 has results on either side of 2^125 and still lies below the
  // limit of flags_of_expm1.
  verify<float>({.name = "sExpm1",
                 .reference = [](Real x) { return expm1(x); },
                 .ranges = {{{-20, 88.7}}, {{-1, 1}}, {{-0.02, 0.02}}},
                 .bounds = {.la = 2.5, .ha = 0.56, .ep = 2.5e-5},
                 .listed =
                     {
                         {{0}, {0}},
                         {{-0.0f}, {-0.0f}},
                         {{0x1p-149f}, {0x1p-149f}},
                         {{-0x1p-60f}, {-0x1p-60f}},
                         {{-0.5f}, {-0x1.92e9ap-2f}, PUX_STATUS_OK, true},
                         {{-1000}, {-1}},
                         {{INFINITY}, {INFINITY}},
                         {{-INFINITY}, {-1}},
                         {{NAN}, {NAN}},
                         {{0x1.5a92d6p+6f}, {0x1.ffff98p+124f}, PUX_STATUS_OK, true},
                         {{0x1.5a92d8p+6f}, {0x1.00004cp+125f}, PUX_STATUS_OK, true},
                         {{0x1.62e42ep+6f}, {0x1.ffff08p+127f}, PUX_STATUS_OK, true},
                         {{0x1.62e430p+6f}, {INFINITY}, PUX_STATUS_OVERFLOW},
                     },
                 .unfitting_flags = flags_of_expm1<float>});
}

TEST(Expm1, Double) {
  // At M_LN2 and its negative the results come out as 1 and -0.5. M_LN2 / 256 is where the
  // argument left after reduction is largest, the steps being ln 2 / 128 apart. The rows near
  // 707.7 = 1021 * ln 2 cross 2^1021 and, like the float ones, stay below the limit of
  // flags_of_expm1.
  verify<double>({.name = "dExpm1",
                  .reference = [](Real x) { return expm1(x); },
                  .ranges = {{{-40, 709.78}}, {{-1, 1}}, {{-0.01, 0.01}}},
                  .bounds = {.la = 3.1, .ha = 0.62, .ep = 9e-10},
                  .listed =
                      {
                          {{0}, {0}},
                          {{-0.0}, {-0.0}},
                          {{0x1p-1074}, {0x1p-1074}},
                          {{-0x1p-60}, {-0x1p-60}},
                          {{M_LN2}, {1}},
                          {{-M_LN2}, {-0.5}},
                          {{M_LN2 / 256}, {0x1.635f4b5797dacp-9}, PUX_STATUS_OK, true},  // half a step of the reduction
                          {{-1000}, {-1}},
                          {{INFINITY}, {INFINITY}},
                          {{-INFINITY}, {-1}},
                          {{NAN}, {NAN}},
                          {{0x1.61da04cbafe43p+9}, {0x1.ffffffffffcf8p+1020}, PUX_STATUS_OK, true},
                          {{0x1.61da04cbafe44p+9}, {0x1.000000000007cp+1021}},
                          {{0x1.62e42fefa39efp+9}, {0x1.fffffffffff2ap+1023}},
                          {{0x1.62e42fefa39f0p+9}, {INFINITY}, PUX_STATUS_OVERFLOW},
                      },
                  .unfitting_flags = flags_of_expm1<double>});
}

Real power2(Real x) { return exp2(x); }
// Real(10) makes this the power of MPFR, so that the reference isn't rounded to double first.
Real power10(Real x) { return pow(Real(10), x); }

TEST(Exp2, Float) {
  // The low end is -INFINITY, so flags are excused above the last finite result alone. Results
  // below 2^-126 must have fitting flags, among them the exact 2^-127, which is reported as
  // underflow, and the tie at -150, which rounds to 0. The drawn arguments start at -126 and thus
  // give normal results; the subnormal ones are left to the rows.
  verify<float>({.name = "sExp2",
                 .reference = power2,
                 .ranges = {{{-126, 128}}, {{-1, 1}}},
                 .bounds = {.la = 0.62, .ha = 0.62, .ep = 0},
                 .listed =
                     {
                         {{0}, {1}},
                         {{126}, {0x1p126}},
                         {{127}, {0x1p127}},
                         // These show the last bits of the powers that make up the result.
                         {{-0x1.f35bc2p-3}, {0x1.b0628ep-1}},
                         {{-0x1.f02c3p-7}, {0x1.faa782p-1}},
                         {{0x1.623aaap-2}, {0x1.455e1cp+0}},
                         {{0x1.fffffep+6}, {0x1.ffff4ep+127}},
                         {{128}, {INFINITY}, PUX_STATUS_OVERFLOW},
                         {{-126}, {0x1p-126}},
                         {{-127}, {0x1p-127}, PUX_STATUS_UNDERFLOW},
                         {{-149.5}, {0x1p-149}, PUX_STATUS_UNDERFLOW},
                         {{-150}, {0}, PUX_STATUS_UNDERFLOW},
                         {{INFINITY}, {INFINITY}},
                         {{-INFINITY}, {0}},
                         {{NAN}, {NAN}},
                     },
                 .unfitting_flags = flags_outside<float>(-INFINITY, 0x1.fffffep+6)});
}

TEST(Exp2, Double) {
  // This range does reach subnormal results, which need the wider bound. Just below -1022 a
  // subnormal has one bit less than a normal number. The first rounding, off by up to 0.53 of the
  // finer unit, costs about 0.26 of the coarser one, and the second adds up to 0.5, which makes
  // 0.76. From -1022 up the function gives 0 and 0.53 holds.
  verify<double>({.name = "dExp2",
                  .reference = power2,
                  .ranges = {{{-1075, 1024}}, {{-1, 1}}},
                  .bounds = {.la = 0.53, .ha = 0.53, .ep = 0},
                  .listed =
                      {
                          {{-0.0}, {1}},
                          {{0.5}, {M_SQRT2}},
                          {{-1021.75}, {0x1.306fe0a31b715p-1022}},
                          {{0x1.fffffffffffffp+9}, {0x1.ffffffffffd3ap+1023}},
                          {{1024}, {INFINITY}, PUX_STATUS_OVERFLOW},
                          {{-1022}, {0x1p-1022}},
                          {{-0x1.ff00000000001p+9}, {0x0.ffffffffffe9dp-1022}, PUX_STATUS_UNDERFLOW},
                          {{-1074.5}, {0x1p-1074}, PUX_STATUS_UNDERFLOW},
                          {{-1075}, {0}, PUX_STATUS_UNDERFLOW},
                          {{INFINITY}, {INFINITY}},
                          {{-INFINITY}, {0}},
                          {{NAN}, {NAN}},
                      },
                  .wider_bound = [](const Case<double, 1>& c) { return c.x[0] < -1022 ? 0.76 : 0; },  // rounded twice
                  .unfitting_flags = flags_outside<double>(-INFINITY, 0x1.fffffffffffffp+9)});
}

TEST(Exp10, Float) {
  // Both ends of the first range stay within normal numbers: 10^-37.9 is 1.26e-38 against a least
  // of 1.18e-38, and 10^38.5 is 3.16e38 against a largest of 3.4e38. The last finite argument in
  // the rows, 0x1.344134p+5, is also the upper end given to flags_outside, and the two have to
  // agree.
  verify<float>({.name = "sExp10",
                 .reference = power10,
                 .ranges = {{{-37.9, 38.5}}, {{-1, 1}}},
                 .bounds = {.la = 0.53, .ha = 0.53, .ep = 0},
                 .listed =
                     {
                         {{-0.0}, {1}},
                         {{10}, {1e10}},
                         {{0x1.2f703p+5}, {0x1.ffffe2p+125}},
                         {{0x1.2f7032p+5}, {0x1.000084p+126}},
                         {{0x1.344134p+5}, {0x1.ffff66p+127}},
                         {{0x1.344136p+5}, {INFINITY}, PUX_STATUS_OVERFLOW},
                         {{-0x1.2f703p+5}, {0x1.00001p-126}},
                         {{-0x1.2f7032p+5}, {0x0.ffff7cp-126}, PUX_STATUS_UNDERFLOW},
                         {{-0x1.693c6ap+5}, {0x1p-149}, PUX_STATUS_UNDERFLOW},
                         {{-0x1.693c6cp+5}, {0}, PUX_STATUS_UNDERFLOW},
                         {{-INFINITY}, {0}},
                         {{NAN}, {NAN}},
                     },
                 .unfitting_flags = flags_outside<float>(-0x1p20, 0x1.344134p+5)});
}

TEST(Exp10, Double) {
  // Low arguments are excused from -2^40 down, so the rows that give subnormal results or 0,
  // around -307.65 and -323.6, must have fitting flags. The rows 22 and -1 ask for the double
  // nearest to a decimal power, of which 1e22 is exact and 0.1 isn't.
  verify<double>({.name = "dExp10",
                  .reference = power10,
                  .ranges = {{{-323.6, 308.25}}, {{-1, 1}}},
                  .bounds = {.la = 0.54, .ha = 0.54, .ep = 0},
                  .listed =
                      {
                          {{0}, {1}},
                          {{22}, {1e22}},
                          {{-1}, {0.1}},
                          {{0x1.34413509f79fep+8}, {0x1.ffffffffffba1p+1023}},
                          {{0x1.34413509f79ffp+8}, {INFINITY}, PUX_STATUS_OVERFLOW},
                          {{-0x1.33a7146f72a41p+8}, {0x1.0000000000231p-1022}},
                          {{-0x1.33a7146f72a42p+8}, {0x0.fffffffffffe3p-1022}, PUX_STATUS_UNDERFLOW},
                          {{-310}, {1e-310}, PUX_STATUS_UNDERFLOW},
                          {{-0x1.439b746e36b52p+8}, {0x1p-1074}, PUX_STATUS_UNDERFLOW},
                          {{-0x1.439b746e36b53p+8}, {0}, PUX_STATUS_UNDERFLOW},
                          {{-INFINITY}, {0}},
                          {{NAN}, {NAN}},
                      },
                  .unfitting_flags = flags_outside<double>(-0x1p40, 0x1.34413509f79fep+8)});
}

}  // namespace
