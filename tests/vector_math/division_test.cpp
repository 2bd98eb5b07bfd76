/*
 * Checks the kernels for reciprocals, quotients and both kinds of division remainder, in single
 * and double precision, against MPFR references and rows of edge cases. Each test describes a
 * kernel by its reference, argument ranges, error bounds and listed rows, and hands that to
 * verify. Reciprocals and quotients may err within a bound for each accuracy. Remainders are
 * exactly representable, so they share a helper that allows no error at all. Where a kernel's
 * steps can leave flags that its result doesn't call for, a function of the case tells which.
 */
#include "vector_math/function_test.h"

namespace {

// The estimate of a divisor at either end of the range may raise flags before it is replaced.
template <class T, int Args> int flags_of_estimates(const Case<T, Args>& c) {
  // The divisor is the last argument, so this serves Inv with its one argument as well as Div with
  // two.
  T size = std::abs(c.x.back()), least = std::numeric_limits<T>::min();
  // For float the ends are sizes below 2^-126 and from 2^126 up. A divisor of 0x1p+126f gets this
  // leave, 0x1p-126f doesn't, nor does a NaN, which fails both comparisons.
  return c.accuracy != HA && (size < least || size >= 1 / least) ? FE_INVALID | FE_OVERFLOW : 0;
}

TEST(Division, Inv) {
  auto reciprocal = [](Real x) { return Real(1 / x); };
  // A zero is reported as a singularity, but a subnormal whose reciprocal overflows isn't: 2^-128
  // gives 2^128, which is infinity with status OK. The next float up, 2^-128 * (1 + 2^-21), still
  // has a finite reciprocal, 2^128 * (1 - 2^-21) or 0x1.fffffp+127. At the other end 2^127 must
  // give the subnormal 2^-127.
  verify<float>({.name = "sInv",
                 .reference = reciprocal,
                 .ranges = {{{-1e38, 1e38}}, {{-4, 4}}},
                 .bounds = {.la = 2.0, .ha = 0.5, .ep = 3.3e-4},
                 .listed =
                     {
                         {{0}, {INFINITY}, PUX_STATUS_SINGULARITY},
                         {{-0.0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                         {{0x1p-128f}, {INFINITY}},
                         {{0x1.000008p-128f}, {0x1.fffffp+127f}},
                         {{0x1p+126f}, {0x1p-126f}},
                         {{-0x1p+127f}, {-0x1p-127f}},
                         {{-INFINITY}, {-0.0}},
                         {{NAN}, {NAN}},
                     },
                 .unfitting_flags = flags_of_estimates<float, 1>});
  // The argument 0x1p-1074 is listed twice. Without flushing it is a number whose reciprocal
  // overflows, with nothing to report. With flushing it counts as 0, so the same infinity comes
  // with the status of a singularity.
  verify<double>({.name = "dInv",
                  .reference = reciprocal,
                  .ranges = {{{-1e308, 1e308}}, {{-4, 4}}, {{-1e-250, 1e-250}}},
                  .bounds = {.la = 0.57, .ha = 0.5, .ep = 5e-11},
                  .listed =
                      {
                          {{0}, {INFINITY}, PUX_STATUS_SINGULARITY},
                          {{-0.0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                          {{0x1p-1074}, {INFINITY}},
                          {.x = {0x1p-1074}, .y = {INFINITY}, .status = PUX_STATUS_SINGULARITY, .flushing = true},
                          {{0x1p-1023}, {0x1p+1023}},
                          {{-0x1p-1022}, {-0x1p+1022}},
                          {{0x1p+1022}, {0x1p-1022}},
                          {{-INFINITY}, {-0.0}},
                          {{NAN}, {NAN}},
                      },
                  .unfitting_flags = flags_of_estimates<double, 1>});
}

TEST(Division, Div) {
  auto quotient = [](Real a, Real b) { return Real(a / b); };
  // The status follows the divisor alone: NAN / 0 is reported although its result is just the NaN,
  // while 1 / 0x1p-149f overflows unreported. The row of 0x1.fffffep+125f lies just below 2^126,
  // so flags_of_estimates gives it no leave and its flags must be right too.
  verify<float, 2>({.name = "sDiv",
                    .reference = quotient,
                    .ranges = {{{{-1e38, 1e38}, {-1e38, 1e38}}}, {{{-4, 4}, {-4, 4}}}},
                    .bounds = {.la = 3.2, .ha = 0.5, .ep = 3.3e-4},
                    .listed =
                        {
                            {{1, -0.0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                            {{-0.0, 0}, {default_nan}, PUX_STATUS_SINGULARITY},
                            {{NAN, 0}, {NAN}, PUX_STATUS_SINGULARITY},
                            {{1, 0x1p-149f}, {INFINITY}},
                            {{0x1p-149f, 0x1p-149f}, {1}},
                            {{0x1.fffffep+125f, 0x1.fffffep+125f}, {1}},  // its estimated reciprocal vanishes
                            {{1, 0x1p+126f}, {0x1p-126f}},
                            {{-5, INFINITY}, {-0.0}},
                            {{INFINITY, INFINITY}, {default_nan}},
                            {{1, NAN}, {NAN}},
                        },
                    .unfitting_flags = flags_of_estimates<float, 2>});
  // The row 3 / 0x1p-1022 is 1.5 * 2^1023, close to the top of the range but finite. Its divisor
  // is the least normal number, which flags_of_estimates doesn't excuse.
  verify<double, 2>({.name = "dDiv",
                     .reference = quotient,
                     .ranges = {{{{-1e308, 1e308}, {-1e308, 1e308}}}, {{{-4, 4}, {-4, 4}}}},
                     .bounds = {.la = 0.5, .ha = 0.5, .ep = 5e-11},
                     .listed =
                         {
                             {{1, -0.0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                             {{-0.0, 0}, {default_nan}, PUX_STATUS_SINGULARITY},
                             {{1, 0x1p-1074}, {INFINITY}},
                             {{3, 0x1p-1022}, {0x1.8p+1023}},
                             {{1, 0x1p+1022}, {0x1p-1022}},
                             {{-5, INFINITY}, {-0.0}},
                             {{INFINITY, INFINITY}, {default_nan}},
                             {{1, NAN}, {NAN}},
                         },
                     .unfitting_flags = flags_of_estimates<double, 2>});
}

template <class T> struct Rest : testing::Test {};
using Precisions = testing::Types<float, double>;
// Googletest needs the types registered before the first TYPED_TEST of the suite. Each body below
// is then compiled for float and for double.
TYPED_TEST_SUITE(Rest, Precisions);

// Written as multiples of these, one row fits both precisions: 3 * least<T> is exact, being 3 *
// 2^-149 or 3 * 2^-1074.
template <class T> constexpr T least = std::numeric_limits<T>::denorm_min();
template <class T> constexpr T normal = std::numeric_limits<T>::min();
template <class T> constexpr T largest = std::numeric_limits<T>::max();
// A remainder of two floating-point numbers is itself representable, so LA, HA and EP all have to
// hit it.
constexpr Bounds exact{0, 0, 0};

// The vector steps divide any pair, and their flags stay.
template <class T> int flags_of_quotient(const Case<T, 2>& c) {
  auto [a, b] = c.x;
  // When flushing, a subnormal divisor acts as 0, and dividing by it raises what a division by
  // zero does.
  if (c.flushing && !std::isnormal(b)) return FE_DIVBYZERO | FE_INVALID;
  // Catches a quotient near overflow as well as its product with the divisor. For float, 3e38 / 2
  // is 1.5e38, but times 2 it passes the limit of about 1.7e38. The maximum with 1 keeps a divisor
  // below 1 from hiding a large quotient. If a or b is NaN the comparison fails and nothing is
  // excused.
  return std::abs(a / b) * std::max(std::abs(b), T(1)) > largest<T> / 2 ? FE_OVERFLOW | FE_INVALID : 0;
}

template <class T>
void verify_rest(std::string function, std::function<Real(Real, Real)> reference, std::vector<Listed<T, 2, 1>> listed) {
  bool single = sizeof(T) == 4;
  // Quotients of up to 2^12 or 2^26 are the vector paths' work, as are divisors of middle size.
  Range any = single ? Range{-1e38, 1e38} : Range{-1e308, 1e308},
        small = single ? Range{-1e-28, 1e-28} : Range{-1e-290, 1e-290};
  // The third pair of ranges yields huge quotients, up to 1e38 / 1e-28 = 1e66 for float, and the
  // fourth has both operands tiny. They lead away from the vector paths, which the first two
  // mostly exercise.
  verify<T, 2>({.name = (single ? "s" : "d") + function,
                .reference = reference,
                .ranges = {{{any, any}}, {{{-1e5, 1e5}, {-100, 100}}}, {{any, small}}, {{small, small}}},
                .bounds = exact,
                .listed = listed,
                .unfitting_flags = flags_of_quotient<T>});
}

TYPED_TEST(Rest, Remainder) {
  using T = TypeParam;
  constexpr bool single = sizeof(T) == 4;
  // NaNs are compared by pattern, and the two precisions give an undefined remainder opposite
  // signs.
  constexpr T undefined = single ? NAN : default_nan;
  // The quotient is rounded to nearest, ties to even: 5 / 2 goes to 2 and leaves 1, 3 / 2 goes to
  // 2 and leaves -1. A zero remainder takes the sign of the dividend. The largest float is (2^24 -
  // 1) * 2^104, a multiple of 3, hence -0.0 there, while the largest double leaves 2, so that its
  // negative is 1 above the nearest multiple. A zero divisor is a domain error unless the dividend
  // is NaN; an infinite dividend over 2 goes unreported.
  verify_rest<T>(
      "Remainder", [](Real a, Real b) { return remainder(a, b); },
      {
          {{5, 2}, {1}},
          {{7, -2}, {-1}},
          {{-5, 2}, {-1}},
          {{1, 2}, {1}},
          {{3, 2}, {-1}},
          {{4, -2}, {0}},
          {{-4, 2}, {-0.0}},
          {{-0.0, 3}, {-0.0}},
          {{3 * least<T>, 2 * least<T>}, {-least<T>}},
          {{5 * least<T>, -2 * least<T>}, {least<T>}},
          {{-least<T>, 2 * least<T>}, {-least<T>}},
          {{largest<T>, least<T>}, {0}},
          {{-largest<T>, 3}, {single ? -0.0 : 1}},
          {{2, -INFINITY}, {2}},
          {{largest<T>, INFINITY}, {largest<T>}},
          {{0, -0.0}, {undefined}, PUX_STATUS_DOMAIN},
          {{INFINITY, 0}, {undefined}, PUX_STATUS_DOMAIN},
          {{INFINITY, 2}, {undefined}},
          {{NAN, 0}, {NAN}},
          {{2, NAN}, {NAN}},
          // Flushing takes subnormal numbers for equal, and flushes the result of a quotient that was rounded up.
          {.x = {7 * least<T>, 4 * least<T>}, .y = {0}, .flushing = true},
          {.x = {T(1.75) * normal<T>, normal<T>}, .y = {-0.0}, .flushing = true},
          {.x = {T(1.25) * normal<T>, normal<T>}, .y = {normal<T> / 4}, .flushing = true},
          {.x = {normal<T> + 3 * least<T>, 4 * least<T>}, .y = {-least<T>}, .flushing = true},
          {.x = {0, least<T>},
           .y = {single ? 0 : undefined},
           .status = single ? PUX_STATUS_OK : PUX_STATUS_DOMAIN,
           .flushing = true},
      });
}

TYPED_TEST(Rest, Fmod) {
  using T = TypeParam;
  constexpr bool single = sizeof(T) == 4;
  // The quotient is cut towards 0, so 5.5 / -2 goes to -2 and leaves 1.5, with the dividend's
  // sign. The number just below 3000 has to give 999 and a rest just below 3; taking the quotient
  // for 1000 would leave a negative rest. Unlike in Remainder, an infinite dividend is reported,
  // as a singularity, unless the divisor is NaN. A dividend smaller than the divisor comes back
  // unflushed in both precisions, as 3 * least<T> shows.
  verify_rest<T>(
      "Fmod", [](Real a, Real b) { return fmod(a, b); },
      {
          {{5.5, -2}, {1.5}},
          {{-5.5, 2}, {-1.5}},
          {{-6, 3}, {-0.0}},
          {{-0.0, 3}, {-0.0}},
          {{3 * least<T>, -2 * least<T>}, {least<T>}},
          {{-largest<T>, least<T>}, {-0.0}},
          {{std::nextafter(T(3000), T(0)), 3}, {3 - (3000 - std::nextafter(T(3000), T(0)))}},
          {{-2, INFINITY}, {-2}},
          {{0, -0.0}, {NAN}, PUX_STATUS_SINGULARITY},
          {{INFINITY, 2}, {NAN}, PUX_STATUS_SINGULARITY},
          {{-INFINITY, largest<T> / 8}, {NAN}, PUX_STATUS_SINGULARITY},
          {{INFINITY, INFINITY}, {NAN}, PUX_STATUS_SINGULARITY},
          {{NAN, 0}, {NAN}},
          {{INFINITY, NAN}, {NAN}},
          // Only single precision flushes what a long division leaves.
          {.x = {T(-1.5) * normal<T>, normal<T>}, .y = {single ? T(-0.0) : -normal<T> / 2}, .flushing = true},
          {.x = {7 * least<T>, 4 * least<T>}, .y = {single ? 0 : 3 * least<T>}, .flushing = true},
          {.x = {3 * least<T>, 4 * least<T>}, .y = {3 * least<T>}, .flushing = true},
      });
}

}  // namespace
