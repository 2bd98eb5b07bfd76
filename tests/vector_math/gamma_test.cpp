/*
 * Checks the logarithm of the gamma function, the gamma function and the exponential integral E1,
 * in single and double precision. Each test fills a Subject with an MPFR reference, ranges to
 * sample densely, error bounds for three accuracies and listed elements with their exact results
 * and statuses, then hands it to verify, which does the measuring. The flag functions tell verify
 * at which arguments the raised flags are known not to fit the result. Their conditions have to
 * agree with the listed elements, so a changed threshold must be changed in both places.
 */
#include <cmath>

#include "vector_math/function_test.h"

namespace {

// Short names for the statuses in the listed elements. They are reports, apart from the FE_ flags,
// which an element gives in raises.
constexpr int ok = PUX_STATUS_OK, domain = PUX_STATUS_DOMAIN, singularity = PUX_STATUS_SINGULARITY;
constexpr int overflow = PUX_STATUS_OVERFLOW, underflow = PUX_STATUS_UNDERFLOW;

// 100 bits are enough, and much quicker.
Real log_gamma(Real x) {
  // Receives the sign of gamma, which is dropped, so the reference is the logarithm of the
  // absolute value. At -0.5 gamma is -3.545 and the result 1.266.
  int sign;
  // x is a copy, so the caller's number keeps its precision, and 100 bits hold a float or a double
  // exactly.
  return lgamma(x.setPrecision(100), &sign);
}
// MPFR gives NaN at negative integers and an infinity with the sign of the zero at 0 and -0, just
// as the listed elements demand.
Real gamma_of(Real x) { return gamma(x.setPrecision(100)); }
// Uses E1(x) = -Ei(-x) for positive x. Past 800 the value is below e^-800, about 2^-1154, and so
// rounds to 0 even in double. A zero of either sign isn't less than 0 and gives the infinity of
// the pole, and a NaN fails both comparisons and passes through.
Real expint1(Real x) { return x < 0 ? Real(NAN) : x > 800 ? Real(0) : -eint(-x.setPrecision(100)); }

// These results are constants, of which only their reports tell: the infinities for large x, also for a positive
// subnormal float that counts as 0; all NaNs; and the pole of E1.
template <class T> int log_gamma_flags(const Case<T, 1>& c) {
  const T x = c.x[0];
  // Limited to float, because a positive subnormal double keeps its finite result in flushing
  // mode, as the listed 0x1p-1023 shows.
  const bool flushed = sizeof(T) == 4 && c.flushing && std::fpclassify(x) == FP_SUBNORMAL;
  // The thresholds are the first arguments whose result overflows, and the tests list them with
  // their lower neighbours, which are still finite. Infinity passes the comparison as well;
  // negative arguments and NaNs don't.
  return x > 0 && (flushed || x >= (sizeof(T) == 4 ? 0x1.895f1cp+121 : 0x1.754d9278b51a8p+1014)) ? FE_OVERFLOW : 0;
}
// Picks the negative integers, where gamma is undefined, and the large arguments whose gamma is
// infinite. Minus infinity equals its own floor and so counts with the integers, as does -1e30,
// since floats of that size have no fraction. Tiny arguments such as 2^-1024 overflow too, but x >
// 1 leaves them out, so their flags must fit.
template <class T> int gamma_flags(const Case<T, 1>& c) {
  const T x = c.x[0];
  return x < 0 && x == std::floor(x) ? FE_INVALID : x > 1 && std::isinf(std::tgamma(x)) ? FE_OVERFLOW : 0;
}
// The order of the tests matters: a negative subnormal number that is flushed belongs to the pole
// and must not reach the last line, which would count it as a negative argument.
template <class T> int expint1_flags(const Case<T, 1>& c) {
  const T x = c.x[0];
  // Holds for both signs and, unlike the log gamma case, for both types.
  if (x == 0 || (c.flushing && std::fpclassify(x) == FP_SUBNORMAL)) return FE_DIVBYZERO;
  if (sizeof(T) == 8 && c.accuracy == EP && x > 1e30) return FE_INVALID | FE_OVERFLOW;  // its polynomials see every x
  return x < 0 ? FE_INVALID : 0;
}

// Poles lie at 0 and the negative integers, and from 2^23 on every float is an integer, so -1e30
// is a pole too. In flushing mode both signs of 2^-127 give infinity, but only the negative one is
// reported.
TEST(LGamma, Float) {
  // The bounds for la and ha are in units of the last place, the one for ep is relative; 6.1e-8 is
  // a little over 2^-24. Reports are expected under the name given here in place of the default
  // "vsLGamma", and 8000 samples replace the usual 20000.
  verify<float>(
      {.name = "sLGamma",
       .reference = log_gamma,
       .ranges = {{{0, 10}}, {{0, 1e30}}, {{-3, 0}}, {{-10000, 0}}},
       .bounds = {.la = 0.510, .ha = 0.510, .ep = 6.1e-8},
       .listed =
           {
               {{1}, {0}},
               {{2}, {0}},
               {{0x1p-149f}, {0x1.9d1dap+6f}},
               {{-0x1p-149f}, {0x1.9d1dap+6f}},
               {{8192}, {0x1.0055dp+16f}},
               {{-4194304.5f}, {-0x1.c7f9cap+25f}},
               {{-0x1.5fb41p+1f}, {-0x1.35a0b8p-23f}},  // next to zeros
               {{-0x1.fa4716p+1f}, {0x1.dd4b54p-20f}},
               {{0x1.895f1ap+121f}, {0x1.fffffcp+127f}},
               {{0x1.895f1cp+121f}, {INFINITY}, overflow},
               {{0}, {INFINITY}, singularity},
               {{-0.0f}, {INFINITY}, singularity},
               {{-2}, {INFINITY}, singularity},
               {{-1e30f}, {INFINITY}, singularity},
               {{INFINITY}, {INFINITY}},
               {{-INFINITY}, {INFINITY}},
               {{NAN}, {NAN}},
               {.x = {0x1p-127f}, .y = {INFINITY}, .status = ok, .flushing = true},  // subnormal numbers count as 0
               {.x = {-0x1p-127f}, .y = {INFINITY}, .status = singularity, .flushing = true},
           },
       .reported_as = "voDGamma",
       .samples = 8000,
       .unfitting_flags = log_gamma_flags<float>});
}

// The listed -0x1.fffffffffffffp+51 is -(2^52 - 0.5), the last double before all are integers, so
// it has a finite result while -2^52 is a pole.
TEST(LGamma, Double) {
  // The ranges overlap on purpose: the wide ones reach large arguments, and {-3, 0} and {-15, -2}
  // put more samples among the poles and zeros near the origin.
  verify<double>({.name = "dLGamma",
                  .reference = log_gamma,
                  .ranges = {{{0, 20}}, {{0, 1e300}}, {{-3, 0}}, {{-15, -2}}, {{-1e6, 0}}},
                  .bounds = {.la = 0.94, .ha = 0.94, .ep = 1.5e-16},
                  .listed =
                      {
                          {{1}, {0}},
                          {{2}, {0}},
                          {{0x1.0000000000001p+0}, {-0x1.2788cfc6fb617p-53}},
                          {{0x1.0000000000001p+1}, {0x1.b0ee6072093d1p-53}},
                          {{0x1p-1074}, {0x1.74385446d71c3p+9}},
                          {{-0x1p-1074}, {0x1.74385446d71c3p+9}},
                          {{-0x1.3a7fc9600f86cp+1}, {0x1.0323b6d1fe86dp-54}},  // next to the first zero and the last
                          {{-0x1.e0000000001afp+3}, {-0x1.321616b004692p-10}},
                          {{-0x1.0000148e92f13p+3}, {0x1.db460cbc2b2fbp-1}},  // cancels, as only the sums' rests tell
                          {{-0x1.fffffffffffffp+51}, {-0x1.185966f2b4f12p+57}},
                          {{0x1.754d9278b51a7p+1014}, {0x1.fffffffffffffp+1023}},
                          {{0x1.754d9278b51a8p+1014}, {INFINITY}, overflow},
                          {{0}, {INFINITY}, singularity},
                          {{-0.0}, {INFINITY}, singularity},
                          {{-3}, {INFINITY}, singularity},
                          {{-0x1p52}, {INFINITY}, singularity},
                          {{INFINITY}, {INFINITY}},
                          {{-INFINITY}, {INFINITY}},
                          {{NAN}, {NAN}},
                          {.x = {0x1p-1023}, .y = {0x1.628b76e3a7b61p+9}, .status = ok, .flushing = true},
                          {.x = {-0x1p-1023},
                           .y = {INFINITY},
                           .status = singularity,
                           .flushing = true},  // only this one counts as 0
                      },
                  .unfitting_flags = log_gamma_flags<double>});
}

TEST(TGamma, Float) {
  verify<float>({.name = "sTGamma",
                 .reference = gamma_of,
                 .ranges = {{{0, 35}}, {{0, 2}}, {{-33, 0}}},
                 .bounds = {.la = 0.503, .ha = 0.503, .ep = 6.1e-8},
                 .listed =
                     {
                         {{1}, {1}},
                         {{10}, {362880}},
                         {{0x1p-126f}, {0x1p126f}},
                         {{0x1.000008p-128f}, {0x1.fffffp+127f}},
                         {{-0x1p-128f}, {-INFINITY}, overflow},
                         {{0x1.18521ep+5f}, {0x1.ffff02p+127f}},
                         {{0x1.18522p+5f}, {INFINITY}, overflow},
                         {{-34.5f}, {-0x1.3a7e5p-129f}},
                         {{-39.5f}, {0}},
                         {{-40.5f}, {-0.0f}},
                         {.x = {-43.5f}, .y = {0}, .status = underflow, .raises = FE_UNDERFLOW},
                         {{-44.5f}, {-0.0f}, underflow},
                         {{0}, {INFINITY}, singularity},
                         {{-0.0f}, {-INFINITY}, singularity},
                         {{-1}, {NAN}, domain},
                         {{-1e30f}, {NAN}, domain},
                         {{INFINITY}, {INFINITY}},
                         {{-INFINITY}, {NAN}, domain},
                         {{NAN}, {NAN}},
                         {.x = {-0x1p-127f}, .y = {-INFINITY}, .status = singularity, .flushing = true},
                     },
                 .unfitting_flags = gamma_flags<float>});
}

// Just below -1 gamma is about 1/d - 0.42 for a distance d. With d = 2^-52 that is 2^52 - 0.42,
// and doubles there are 0.5 apart, hence 0x1.fffffffffffffp+51.
TEST(TGamma, Double) {
  // At -185.5 the result underflows to 0 with the flag raised but the status left at its default,
  // ok, unlike the float test's -43.5, which reports underflow.
  verify<double>({.name = "dTGamma",
                  .reference = gamma_of,
                  .ranges = {{{0, 171.6}}, {{0, 3}}, {{-170, 0}}, {{-3, 0}}},
                  .bounds = {.la = 0.56, .ha = 0.54, .ep = 1.2e-16},
                  .listed =
                      {
                          {{1}, {1}},
                          {{23}, {0x1.e77526159f06cp+69}},
                          {{-0x1.0000000000001p+0}, {0x1.fffffffffffffp+51}},
                          {{0x0.4000000000001p-1022}, {0x1.ffffffffffff8p+1023}},
                          {{0x1p-1024}, {INFINITY}, overflow},
                          {{-0x1p-1024}, {-INFINITY}, overflow},
                          {{0x1.573fae561f647p+7}, {0x1.ffffffffffe51p+1023}},
                          {{0x1.573fae561f648p+7}, {INFINITY}, overflow},
                          {{-175.5}, {0x0.000000000a6a0p-1022}},
                          {{-176.5}, {-0x0.00000000000f2p-1022}},
                          {{-184.5}, {-0.0}},
                          {.x = {-185.5}, .y = {0}, .raises = FE_UNDERFLOW},
                          {{0}, {INFINITY}, singularity},
                          {{-0.0}, {-INFINITY}, singularity},
                          {{-185}, {NAN}, domain},
                          {{INFINITY}, {INFINITY}},
                          {{-INFINITY}, {NAN}, domain},
                          {{NAN}, {NAN}},
                          {.x = {-0x1p-1023}, .y = {-INFINITY}, .status = singularity, .flushing = true},
                      },
                  .unfitting_flags = gamma_flags<double>});
}

// E1 falls roughly like e^-x / x, so the results turn subnormal near 82.9 and end at 2^-149 near
// 99.4; the next float gives 0, with no report. The widest range stops at 99 for that reason.
TEST(ExpInt1, Float) {
  // The true after ok marks an element whose last bits are binding for the accurate kernels only.
  verify<float>({.name = "sExpInt1",
                 .reference = expint1,
                 .ranges = {{{0, 1}}, {{0, 10}}, {{0, 99}}},
                 .bounds = {.la = 0.66, .ha = 0.66, .ep = 1.2e-5},
                 .listed =
                     {
                         {{1}, {0x1.c14c5ep-3f}, ok, true},
                         {{0x1p-149f}, {0x1.9ace8ep+6f}},
                         {{0x1.4ba0cp+6f}, {0x1.fffefcp-127f}},
                         {{0x1.8d7418p+6f}, {0x1p-149f}},
                         {{0x1.8d741ap+6f}, {0}},
                         {{INFINITY}, {0}},
                         {{0}, {INFINITY}, singularity},
                         {{-0.0f}, {INFINITY}, singularity},
                         {{-1}, {NAN}, domain},
                         {{-INFINITY}, {NAN}, domain},
                         {{NAN}, {NAN}},
                         {.x = {-0x1p-127f}, .y = {INFINITY}, .status = singularity, .flushing = true},
                     },
                 .unfitting_flags = expint1_flags<float>});
}

// Around 1 the slope is -e^-1, and a step of 2^-52 is 8 units of the result's last place, so the
// result drops by 8 * 0.368, about 3 units, from ...94 to ...91.
TEST(ExpInt1, Double) {
  // The last nonzero result, 2^-1074, comes near 738.5, just past the widest range, and its upper
  // neighbour gives 0.
  verify<double>({.name = "dExpInt1",
                  .reference = expint1,
                  .ranges = {{{0, 1}}, {{0, 10}}, {{0, 738}}},
                  .bounds = {.la = 0.68, .ha = 0.68, .ep = 3.3e-10},
                  .listed =
                      {
                          {{0x1.fffffffffffffp-1}, {0x1.c14c5d3bf8f95p-3}, ok, true},
                          {{1}, {0x1.c14c5d3bf8f94p-3}, ok, true},
                          {{0x1.0000000000001p+0}, {0x1.c14c5d3bf8f91p-3}, ok, true},
                          {{0x1p-1074}, {0x1.73ee7212e55d6p+9}},
                          {{0x1.5eebaf5f61543p+9}, {0x0.fffffffffffe3p-1022}},
                          {{0x1.71437b9cc2069p+9}, {0x1p-1074}},
                          {{0x1.71437b9cc206ap+9}, {0}},
                          {{INFINITY}, {0}},
                          {{0}, {INFINITY}, singularity},
                          {{-0.0}, {INFINITY}, singularity},
                          {{-1}, {NAN}, domain},
                          {{-INFINITY}, {NAN}, domain},
                          {{NAN}, {NAN}},
                          {.x = {-0x1p-1023}, .y = {INFINITY}, .status = singularity, .flushing = true},
                      },
                  .unfitting_flags = expint1_flags<double>});
}

}  // namespace
