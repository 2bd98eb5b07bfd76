/*
 * Checks ln, ln(1 + x), log10 and log2 in both precisions against MPFR references. Each record
 * given to verify holds ranges, bounds and listed cases, and a function that maps a case to the
 * flags that don't fit its result. That function is flags_up_to_zero for the plain logarithms;
 * flags_of_log1p builds on it by shifting the argument by 1. The base 10 and base 2 tests share
 * their ranges and, through listed, most of their listed cases.
 */
#include "vector_math/function_test.h"

namespace {

// The results at the pole and below it are constants, which raise no flag.
template <class T> int flags_up_to_zero(const Case<T, 1>& c) {
  // When flushing, each magnitude under the least normal number is a zero, otherwise just the two
  // zeros are.
  bool zero = c.flushing ? std::abs(c.x[0]) < std::numeric_limits<T>::min() : c.x[0] == 0;
  // Zero is tested before the sign. So -0x1p-149f gives FE_DIVBYZERO when flushed, in step with
  // its listed -INFINITY, and FE_INVALID otherwise, in step with its NaN. A NaN argument fails
  // both comparisons and gets 0.
  return zero ? FE_DIVBYZERO : c.x[0] < 0 ? FE_INVALID : 0;
}
// So it is for ln(1 + x), whose vector steps also overflow in the last binades, before their result is replaced.
template <class T> int flags_of_log1p(const Case<T, 1>& c) {
  // The limit is just under 2^118 for float and 2^1014 for double, so the listed 0x1p+118f is
  // already above it. Infinity is too.
  if (c.x[0] > std::numeric_limits<T>::max() / 1024) return FE_OVERFLOW | FE_INVALID;
  // The pole moves from 0 to -1: x = -1 becomes 0 and gives FE_DIVBYZERO, -0x1.000002p+0f becomes
  // -2^-23 and gives FE_INVALID. Flushing can be false, since near the pole the sum is either 0 or
  // at least 2^-24 in size, 2^-53 for double, and so never subnormal.
  return flags_up_to_zero<T>({c.accuracy, false, {c.x[0] + 1}});
}

// 0x1.555554p-1f and 0x1.555556p-1f are the adjacent floats on either side of 2/3. Just below 1
// the result is the distance itself, -2^-24. The argument -0x1p-149f is listed twice: a domain
// error as it stands, a singularity when flushed to -0.
TEST(Ln, Float) {
  verify<float>({.name = "sLn",
                 .reference = [](Real x) { return log(x); },
                 .ranges = {{{0, 3e38}}, {{0.5, 2}}},
                 .bounds = {.la = 3.94, .ha = 0.94, .ep = 1.5e-4},
                 .listed =
                     {
                         {{1}, {0}},
                         {{0x1.fffffep-1f}, {-0x1p-24f}},
                         {{0x1.559d2ep+1f}, {0x1.f69afcp-1f}, PUX_STATUS_OK, true},  // the largest error
                         {{0x1.555556p-1f}, {-0x1.9f323cp-2f}, PUX_STATUS_OK, true},
                         {{0x1.555554p-1f}, {-0x1.9f3242p-2f}, PUX_STATUS_OK, true},
                         {{0x1p-126f}, {-0x1.5d58ap+6f}},
                         {{0x1p-149f}, {-0x1.9d1dap+6f}},
                         {{0x1.fffffep+127f}, {0x1.62e43p+6f}},
                         {{INFINITY}, {INFINITY}},
                         {{NAN}, {NAN}},
                         {{0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                         {{-0.0f}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                         {{-1}, {NAN}, PUX_STATUS_DOMAIN},
                         {{-0x1p-149f}, {NAN}, PUX_STATUS_DOMAIN},
                         {.x = {-0x1p-149f}, .y = {-INFINITY}, .status = PUX_STATUS_SINGULARITY, .flushing = true},
                         {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                     },
                 .unfitting_flags = flags_up_to_zero<float>});
}

// The least normal and least subnormal numbers give -1022 * ln 2, about -708.4, and -1074 * ln 2,
// about -744.4, so a subnormal argument still has a full-precision result.
TEST(Ln, Double) {
  verify<double>({.name = "dLn",
                  .reference = [](Real x) { return log(x); },
                  .ranges = {{{0, 1e308}}, {{0.5, 2}}},
                  .bounds = {.la = 1.7, .ha = 0.76, .ep = 4e-10},
                  .listed =
                      {
                          {{1}, {0}},
                          {{2}, {M_LN2}},
                          {{10}, {M_LN10}, PUX_STATUS_OK, true},
                          {{0x1p-1022}, {-0x1.6232bdd7abcd2p+9}},
                          {{0x1p-1074}, {-0x1.74385446d71c3p+9}},
                          {{0x1.fffffffffffffp+1023}, {0x1.62e42fefa39efp+9}},
                          {{INFINITY}, {INFINITY}},
                          {{NAN}, {NAN}},
                          {{0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                          {{-0.0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                          {{-1}, {NAN}, PUX_STATUS_DOMAIN},
                          {{-0x1p-1074}, {NAN}, PUX_STATUS_DOMAIN},
                          {.x = {0x1p-1074}, .y = {-INFINITY}, .status = PUX_STATUS_SINGULARITY, .flushing = true},
                          {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                      },
                  .unfitting_flags = flags_up_to_zero<double>});
}

// The range around zero matters most: 1 + x rounds to 1 for a tiny x, and its logarithm would be
// 0, where the result should be x itself, as for -0x1p-149f, and -0 for -0. At the other end, 1 -
// 0x1.fffffep-1f is 2^-24, so the result is -24 * ln 2, about -16.6.
TEST(Log1p, Float) {
  verify<float>({.name = "sLog1p",
                 .reference = [](Real x) { return log1p(x); },
                 .ranges = {{{-1, 3e38}}, {{-0.999, 2}}, {{-1e-3, 1e-3}}},
                 .bounds = {.la = 2, .ha = 0.63, .ep = 1.5e-4},
                 .listed =
                     {
                         {{0}, {0}},
                         {{-0.0f}, {-0.0f}},
                         {{-0x1p-149f}, {-0x1p-149f}},
                         {{1}, {float(M_LN2)}},
                         {{-0x1.fffffep-1f}, {-0x1.0a2b24p+4f}},
                         {{0x1p+118f}, {0x1.472a5cp+6f}},
                         {{0x1.000002p+118f}, {0x1.472a5cp+6f}},
                         {{0x1.fffffep+126f}, {0x1.601e68p+6f}},
                         {{0x1.fffffep+127f}, {0x1.62e43p+6f}},
                         {{INFINITY}, {INFINITY}},
                         {{NAN}, {NAN}},
                         {{-1}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                         {{-0x1.000002p+0f}, {NAN}, PUX_STATUS_DOMAIN},
                         {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                     },
                 .unfitting_flags = flags_of_log1p<float>});
}

// At 2^-31 the second term of x - x^2 / 2 still shows: 2^-31 - 2^-63 is 0x1.fffffffep-32. The two
// listed arguments close to 2^1013 stay under the limit in flags_of_log1p, so overflow isn't
// accepted for them, unlike for the largest double.
TEST(Log1p, Double) {
  verify<double>({.name = "dLog1p",
                  .reference = [](Real x) { return log1p(x); },
                  .ranges = {{{-1, 1e308}}, {{-0.999, 2}}, {{-1e-6, 1e-6}}},
                  .bounds = {.la = 2.7, .ha = 0.76, .ep = 4e-10},
                  .listed =
                      {
                          {{0}, {0}},
                          {{-0.0}, {-0.0}},
                          {{-0x1p-1074}, {-0x1p-1074}},
                          {{1}, {M_LN2}},
                          {{0x1p-31}, {0x1.fffffffep-32}},
                          {{-0x1.fffffffffffffp-1}, {-0x1.25e4f7b2737fap+5}},
                          {{0x1.ffffffffffp+1012}, {0x1.5f143c6bd09ccp+9}},
                          {{0x1.ffffffffff001p+1012}, {0x1.5f143c6bd09ccp+9}},
                          {{0x1.fffffffffffffp+1023}, {0x1.62e42fefa39efp+9}},
                          {{INFINITY}, {INFINITY}},
                          {{NAN}, {NAN}},
                          {{-1}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                          {{-0x1.0000000000001p+0}, {NAN}, PUX_STATUS_DOMAIN},
                          {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                      },
                  .unfitting_flags = flags_of_log1p<double>});
}

// Listed elements whose results don't depend on the base, and those of the precision's ends.
template <class T> struct Ends { T largest, normal, least; };
template <class T> std::vector<Listed<T, 1, 1>> listed(Ends<T> log, std::vector<Listed<T, 1, 1>> more) {
  using Limits = std::numeric_limits<T>;
  // Some arguments appear twice, told apart by their conditions. -denorm_min is a domain error by
  // default but a singularity when flushing, and the second NaN entry names FE_INVALID as a flag
  // to be raised.
  more.insert(more.end(),
              {{{1}, {0}},
               {{Limits::max()}, {log.largest}, PUX_STATUS_OK, true},
               {{Limits::min()}, {log.normal}, PUX_STATUS_OK, true},
               {{Limits::denorm_min()}, {log.least}},
               {{0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
               {{-0.0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
               {{-1}, {NAN}, PUX_STATUS_DOMAIN},
               {{-Limits::denorm_min()}, {NAN}, PUX_STATUS_DOMAIN},
               {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
               {{INFINITY}, {INFINITY}},
               {.x = {Limits::denorm_min()}, .y = {-INFINITY}, .status = PUX_STATUS_SINGULARITY, .flushing = true},
               {.x = {-Limits::denorm_min()}, .y = {-INFINITY}, .status = PUX_STATUS_SINGULARITY, .flushing = true},
               {.x = {NAN}, .y = {NAN}, .raises = FE_INVALID}});
  return more;
}

const std::vector<std::array<Range, 1>> floats = {{{{0, 3.4e38}}}, {{{0.5, 2}}}, {{{0, 0x1p-126}}}};
const std::vector<std::array<Range, 1>> doubles = {{{{0, 1.79e308}}}, {{{0.5, 2}}}, {{{0, 0x1p-1022}}}};

// 1e7 and 1e22 are exact doubles, 1e22 being the largest power of ten that is, so their true
// logarithms are whole. 1e30f is rounded, but floats near 30 are 2^-19 apart, far more than that
// error.
TEST(Log10, BothPrecisions) {
  auto reference = [](Real x) { return log10(x); };
  verify<float>({.name = "sLog10",
                 .reference = reference,
                 .ranges = floats,
                 .bounds = {.la = 2.8, .ha = 0.78, .ep = 6e-5},
                 .listed = listed<float>({0x1.344136p+5f, -0x1.2f703p+5f, -0x1.66d3e8p+5f},
                                         {{{0.1f}, {-1}, PUX_STATUS_OK, true}, {{1e30f}, {30}, PUX_STATUS_OK, true}}),
                 .unfitting_flags = flags_up_to_zero<float>});
  verify<double>({.name = "dLog10",
                  .reference = reference,
                  .ranges = doubles,
                  .bounds = {.la = 2.2, .ha = 0.52, .ep = 3.4e-10},
                  .listed = listed<double>({0x1.34413509f79ffp+8, -0x1.33a7146f72a42p+8, -0x1.434e6420f4374p+8},
                                           {{{1e7}, {7}, PUX_STATUS_OK, true}, {{1e22}, {22}, PUX_STATUS_OK, true}}),
                  .unfitting_flags = flags_up_to_zero<double>});
}

// The least subnormals are powers of two as well, 2^-149 and 2^-1074, so even there the expected
// results are exact.
TEST(Log2, BothPrecisions) {
  auto reference = [](Real x) { return log2(x); };
  verify<float>({.name = "sLog2",
                 .reference = reference,
                 .ranges = floats,
                 .bounds = {.la = 2.2, .ha = 0.69, .ep = 6e-5},
                 .listed = listed<float>({128, -126, -149}, {{{0x1p-50f}, {-50}}, {{0x1p+127f}, {127}}}),
                 .unfitting_flags = flags_up_to_zero<float>});
  verify<double>({.name = "dLog2",
                  .reference = reference,
                  .ranges = doubles,
                  .bounds = {.la = 2.2, .ha = 0.51, .ep = 3.4e-10},
                  .listed = listed<double>({1024, -1022, -1074}, {{{0x1p-50}, {-50}}, {{0x1p+1023}, {1023}}}),
                  .unfitting_flags = flags_up_to_zero<double>});
}

}  // namespace
