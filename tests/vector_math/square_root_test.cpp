/*
 * Tries the kernels for sqrt(x), 1/sqrt(x), x^(3/2) and the hypotenuse in both precisions. Each
 * test hands verify a kernel's name, a reference computed in Real, ranges to sample, error bounds
 * for the three accuracies and listed cases with their exact results and statuses. Small functions
 * passed along say where stray floating-point flags are tolerated or a wider error bound applies.
 * A last test bypasses verify: it runs the kernels of each record directly, with and without
 * flushing of subnormal numbers, and compares the two results.
 */
#include <cfloat>

#include "qor/pux_functions.h"
#include "vector_math/function_test.h"

namespace {

// The first range ends just below the largest float. The second gives ordinary sizes with even and
// odd exponents, which matter to a root: 1 and 2 have the same fraction, but their roots do not.
const std::vector<std::array<Range, 1>> floats = {{{{0, 3.4e38}}}, {{{0.25, 4}}}};
const std::vector<std::array<Range, 1>> doubles = {{{{0, 1.79e308}}}, {{{0.25, 4}}}};

// The NaN for a negative number is a constant, which raises no flag. Outside the given sizes the vector steps may raise
// some before their result is replaced.
template <class T> auto flags_outside(T least, T most) {
  // For a NaN both comparisons are false, so no flag is excused; the same holds for a negative
  // zero when least is 0. Bounds are captured by value, as the function returned outlives this
  // call.
  return [=](const Case<T, 1>& c) { return c.x[0] < least || c.x[0] > most ? FE_INVALID | FE_OVERFLOW : 0; };
}

// Where the last correction of x^(3/2) is flushed, and where the result is less than the least subnormal number.
template <class T> auto one_unit_below(T flushed, T vanishing) {
  // At x = 2^-66 the float result 2^-99 is still normal, but a correction 27 binades smaller
  // reaches the end of the normal range, 2^-126. For doubles 2^-643 gives 2^-964.5, which is 57.5
  // binades above 2^-1022. The vanishing limit 0x1.ffp-717 gives about 0.997 * 2^-1074, just less
  // than the least subnormal number. Floats pass 0 there, which no positive argument is below.
  return [=](const Case<T, 1>& c) { return c.accuracy == HA && c.x[0] < (c.flushing ? flushed : vanishing) ? 1 : 0; };
}

TEST(SquareRoot, Sqrt) {
  auto reference = [](Real x) { return sqrt(x); };
  // The least float, 2^-149, has an odd exponent, so its root is 2^-74.5, or 1.414 * 2^-75. The
  // root of the largest float lies a trace under the midpoint between 0x1.fffffep+63 and 2^64 and
  // must round down. With flushing, a negative subnormal argument counts as a zero and gives no
  // domain error.
  verify<float>({.name = "sSqrt",
                 .reference = reference,
                 .ranges = floats,
                 .bounds = {.la = 2.4, .ha = 0.5, .ep = 3.3e-4},
                 .listed =
                     {
                         {{0}, {0}},
                         {{-0.0f}, {-0.0f}},
                         {{0x1p-149f}, {0x1.6a09e6p-75f}},
                         {{0x1.fffffep+127f}, {0x1.fffffep+63f}, PUX_STATUS_OK, true},
                         {{-0x1p-149f}, {NAN}, PUX_STATUS_DOMAIN},
                         {.x = {-0x1p-149f}, .y = {-0x1p-149f}, .flushing = true},  // a zero is its own root
                         {{-1}, {NAN}, PUX_STATUS_DOMAIN},
                         {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                         {{INFINITY}, {INFINITY}},
                         {{NAN}, {NAN}},
                     },
                 .unfitting_flags = flags_outside<float>(0, INFINITY)});
  // The least double has an even exponent, so its root 2^-537 is exact. Flags are also excused
  // from 0x1.ffp+1021 upwards, where the float kernel is granted nothing.
  verify<double>({.name = "dSqrt",
                  .reference = reference,
                  .ranges = doubles,
                  .bounds = {.la = 2.1, .ha = 0.54, .ep = 3.1e-11},
                  .listed =
                      {
                          {{0}, {0}},
                          {{-0.0}, {-0.0}},
                          {{0x1p-1074}, {0x1p-537}},
                          {{0x1p-1022}, {0x1p-511}, PUX_STATUS_OK, true},
                          {{0x1p+1022}, {0x1p+511}},
                          {{0x1.fffffffffffffp+1023}, {0x1.fffffffffffffp+511}},
                          {{-0x1p-1074}, {NAN}, PUX_STATUS_DOMAIN},
                          {.x = {0x1p-1074}, .y = {0x1p-1074}, .flushing = true},
                          {{-1}, {NAN}, PUX_STATUS_DOMAIN},
                          {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                          {{INFINITY}, {INFINITY}},
                          {{NAN}, {NAN}},
                      },
                  .unfitting_flags = flags_outside(0.0, 0x1.ffp+1021)});
}

// A zero gives an infinity of its own sign and the status of a singularity, not of a domain error.
// With flushing this extends to subnormal arguments: -2^-149 then gives -INFINITY instead of NaN.
// At the other end 1/sqrt of the largest float is 2^-64 * (1 + 2^-25), which rounds to 2^-64.
TEST(SquareRoot, InvSqrt) {
  auto reference = [](Real x) { return 1 / sqrt(x); };
  verify<float>({.name = "sInvSqrt",
                 .reference = reference,
                 .ranges = floats,
                 .bounds = {.la = 3.8, .ha = 0.51, .ep = 2.7e-7},
                 .listed =
                     {
                         {{0}, {INFINITY}, PUX_STATUS_SINGULARITY},
                         {{-0.0f}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                         {{0x1p-149f}, {0x1.6a09e6p+74f}},
                         {{0x1p-126f}, {0x1p+63f}, PUX_STATUS_OK, true},
                         {{0x1.fffffep+127f}, {0x1p-64f}, PUX_STATUS_OK, true},
                         {{-0x1p-149f}, {NAN}, PUX_STATUS_DOMAIN},
                         {.x = {-0x1p-149f}, .y = {-INFINITY}, .status = PUX_STATUS_SINGULARITY, .flushing = true},
                         {{-INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
                         {{INFINITY}, {0}},
                         {{NAN}, {NAN}},
                     },
                 .unfitting_flags = flags_outside<float>(0x1p-126f, INFINITY)});
  // Subnormal arguments have finite results, such as 2^537 for 2^-1074, so they must not be taken
  // for zeros unless flushing is on. Flags are excused for them, though, as they lie below
  // 0x1p-1022.
  verify<double>({.name = "dInvSqrt",
                  .reference = reference,
                  .ranges = doubles,
                  .bounds = {.la = 0.54, .ha = 0.54, .ep = 3.1e-11},
                  .listed =
                      {
                          {{0}, {INFINITY}, PUX_STATUS_SINGULARITY},
                          {{-0.0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                          {{0x1p-1074}, {0x1p+537}},
                          {{0x1p-1073}, {0x1.6a09e667f3bcdp+536}},
                          {{0x1p+1022}, {0x1p-511}},
                          {{0x1.fffffffffffffp+1023}, {0x1p-512}},
                          {{-0x1p-1074}, {NAN}, PUX_STATUS_DOMAIN},
                          {.x = {0x1p-1074}, .y = {INFINITY}, .status = PUX_STATUS_SINGULARITY, .flushing = true},
                          {{-INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
                          {{INFINITY}, {0}},
                          {{NAN}, {NAN}},
                      },
                  .unfitting_flags = flags_outside(0x1p-1022, 0x1.ffp+1021)});
}

TEST(SquareRoot, Pow3o2) {
  // The product also settles the sign of a zero: -0 times the root -0 is +0, as listed.
  auto reference = [](Real x) { return x * sqrt(x); };
  // The first range stops at 4.8e25, whose power 3.33e38 is still finite. Listed neighbours pin
  // both ends: 0x1.428a2ep+85 is the last float with a finite result and the next one overflows.
  // 2^-100 gives 2^-150, a tie that rounds to the even 0, while the next float up gives 2^-149.
  verify<float>({.name = "sPow3o2",
                 .reference = reference,
                 .ranges = {{{{0, 4.8e25}}}, {{{0.25, 4}}}},
                 .bounds = {.la = 3.3, .ha = 0.76, .ep = 3.3e-4},
                 .listed =
                     {
                         {{-0.0f}, {0}},
                         {{2.25f}, {3.375f}, PUX_STATUS_OK, true},
                         {{0x1.428a2ep+85f}, {0x1.fffffcp+127f}},
                         {.x = {0x1.428a30p+85f}, .y = {INFINITY}, .raises = FE_OVERFLOW},
                         {{0x1p-84f}, {0x1p-126f}},
                         {{0x1p-90f}, {0x1p-135f}},
                         {{0x1.000002p-100f}, {0x1p-149f}},
                         {{0x1p-100f}, {0}},
                         {{0x1p-149f}, {0}},
                         {{-0x1p-149f}, {NAN}, PUX_STATUS_DOMAIN},
                         {.x = {-0x1p-149f}, .y = {NAN}, .status = PUX_STATUS_DOMAIN, .flushing = true},
                         {.x = {0x1p-149f}, .y = {0}, .flushing = true},
                         {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                         {{INFINITY}, {INFINITY}},
                         {{NAN}, {NAN}},
                     },
                 .wider_bound = one_unit_below(0x1p-66f, 0.0f),
                 .unfitting_flags = flags_outside(0x1p-126f, 0x1.42p+85f)});
  // As for floats, the first range ends where the result, 1.793e308, is just finite. 0x1.ffp-717
  // is listed as it still rounds to the least subnormal number; it is also the limit below which
  // one unit of error is granted.
  verify<double>({.name = "dPow3o2",
                  .reference = reference,
                  .ranges = {{{{0, 3.18e205}}}, {{{0.25, 4}}}},
                  .bounds = {.la = 2.4, .ha = 0.78, .ep = 8.7e-11},
                  .listed =
                      {
                          {{-0.0}, {0}},
                          {{2.25}, {3.375}, PUX_STATUS_OK, true},
                          {{0x1.965fea53d6e3cp+682}, {0x1.fffffffffffffp+1023}},
                          {{0x1.965fea53d6e3dp+682}, {INFINITY}},
                          {{0x1p-680}, {0x1p-1020}},
                          {{0x1.ffp-717}, {0x1p-1074}},
                          {.x = {0x1p-1074}, .y = {0}, .raises = FE_UNDERFLOW},
                          {{-0x1p-1074}, {NAN}, PUX_STATUS_DOMAIN},
                          {.x = {-0x1p-1074}, .y = {NAN}, .status = PUX_STATUS_DOMAIN, .flushing = true},
                          {.x = {0x1p-1074}, .y = {0}, .flushing = true},
                          {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                          {{INFINITY}, {INFINITY}},
                          {{NAN}, {NAN}},
                      },
                  .wider_bound = one_unit_below(0x1p-643, 0x1.ffp-717),
                  .unfitting_flags = flags_outside(0x1p-1022, 0x1.965fep+682)});
}

// Adds the cases common to both precisions to those of one. An infinity wins over a NaN on either
// side, and of two NaNs the first is returned. The cases with largest and least have squares that
// overflow or vanish, yet exact results such as 5 * least from 3 * least and -4 * least, so a
// kernel must scale its arguments.
template <class T> std::vector<Listed<T, 2, 1>> hypotenuses(std::vector<Listed<T, 2, 1>> more) {
  const T largest = std::numeric_limits<T>::max(), least = std::numeric_limits<T>::denorm_min();
  more.insert(more.end(), {{{-3, -4}, {5}, PUX_STATUS_OK, true},
                           {{5, 12}, {13}, PUX_STATUS_OK, true},
                           {{T(0.7), 0}, {T(0.7)}, PUX_STATUS_OK, true},
                           {{-0.0, 0}, {0}},
                           {{0, -largest}, {largest}},
                           {{largest, largest}, {INFINITY}},
                           {{least, 0}, {least}},
                           {{3 * least, -4 * least}, {5 * least}},
                           {{-INFINITY, NAN}, {INFINITY}},
                           {{NAN, INFINITY}, {INFINITY}},
                           {{2, -INFINITY}, {INFINITY}},
                           {{NAN, 1}, {NAN}},
                           {{-NAN, NAN}, {-NAN}},
                           {.x = {least, -least}, .y = {0}, .flushing = true},
                           {{1, NAN}, {NAN}}});
  return more;
}

// The vector steps square any number.
template <class T> int flags_of_squares(const Case<T, 2>& c) {
  // The sum of squares overflows once the hypotenuse passes the root of the largest number, about
  // 1.845e19 for floats; the factor 0.99 moves the limit slightly down, to 1.826e19. std::hypot
  // does not overflow on the way, so the comparison holds for huge arguments. A NaN compares false
  // and excuses nothing.
  return std::hypot(c.x[0], c.x[1]) > T(0.99) * std::sqrt(std::numeric_limits<T>::max()) ? FE_OVERFLOW : 0;
}

TEST(SquareRoot, Hypot) {
  auto reference = [](Real a, Real b) { return hypot(a, b); };
  // Two sides of 2e38 give 2.83e38, so the samples stay below the largest float, 3.4e38.
  verify<float, 2>({.name = "sHypot",
                    .reference = reference,
                    .ranges = {{{{-2e38, 2e38}, {-2e38, 2e38}}}, {{{-4, 4}, {-4, 4}}}},
                    .bounds = {.la = 1.3, .ha = 0.69, .ep = 3.3e-4},
                    .listed = hypotenuses<float>({}),
                    .unfitting_flags = flags_of_squares<float>});
  // The extra case belongs to doubles alone, since 1e308 is no float. Its result is finite
  // although its squares are far out of range.
  verify<double, 2>({.name = "dHypot",
                     .reference = reference,
                     .ranges = {{{{-1e308, 1e308}, {-1e308, 1e308}}}, {{{-4, 4}, {-4, 4}}}},
                     .bounds = {.la = 1.5, .ha = 0.95, .ep = 8.7e-11},
                     .listed = hypotenuses<double>({{{1e308, 1e308}, {1.4142135623730951e308}}}),
                     .unfitting_flags = flags_of_squares<double>});
}

// Flushing concerns subnormal numbers only, not the steps between a normal argument and its normal result. Those come
// closest at the very ends of the range, the first of which gets the largest estimate.
template <class T> void flush_at_the_ends(const PuxTTable<PuxUnaryKernel<T>>& record, T smallest, T largest) {
  // Steps of 0.09% over a factor of 64 give about 4600 arguments at each end, beginning with the
  // end itself.
  const T step = T(1.0009);
  std::vector<T> x;
  for (T v = smallest; v < 64 * smallest; v *= step) x.push_back(v);
  for (T v = largest; v > largest / 64; v /= step) x.push_back(v);
  for (auto kernel : record.kernel) {
    std::vector<T> y(x.size()), flushed(x.size());
    kernel(int(x.size()), x.data(), y.data());
    // The first run relies on flushing being off. It is turned off again before the comparison,
    // because a failing ASSERT leaves this function at once and would otherwise pass the mode on
    // to later tests.
    qor_pux_kernel_SetMode(PUX_FTZDAZ_ENABLE);
    kernel(int(x.size()), x.data(), flushed.data());
    qor_pux_kernel_SetMode(PUX_FTZDAZ_DISABLE);
    // Dividing needs finite results other than zero, so callers must choose ends whose results are
    // normal. A NaN quotient fails the comparison too.
    for (std::size_t i = 0; i < x.size(); ++i)
      ASSERT_LE(std::abs(flushed[i] / y[i] - 1), std::numeric_limits<T>::epsilon()) << x[i];
  }
}
TEST(SquareRoot, FlushingAtTheEnds) {
  flush_at_the_ends(qor_pux_kernel_sSqrt_ttab, FLT_MIN, FLT_MAX);
  flush_at_the_ends(qor_pux_kernel_dSqrt_ttab, DBL_MIN, 0x1.fffffffffffffp+1021);
  flush_at_the_ends(qor_pux_kernel_sInvSqrt_ttab, FLT_MIN, FLT_MAX);
  flush_at_the_ends(qor_pux_kernel_dInvSqrt_ttab, DBL_MIN, 0x1.fffffffffffffp+1021);
  // These ends are set by the result: 0x1.1p-84 gives 1.095 * 2^-126, just above the least normal
  // float, and 2^85 gives 2^127.5, below overflow.
  flush_at_the_ends(qor_pux_kernel_sPow3o2_ttab, 0x1.1p-84f, 0x1p+85f);
  // Likewise 0x1.1p-681 gives about 2^-1021.4, still normal, and 2^682 gives 2^1023.
  flush_at_the_ends(qor_pux_kernel_dPow3o2_ttab, 0x1.1p-681, 0x1p+682);
}

}  // namespace
