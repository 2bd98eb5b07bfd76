// Between complex numbers and their polar form. None of these functions reports anything.
#include "vector_math/function_test.h"

namespace {

constexpr float inf = INFINITY, nan = NAN;
// The two differ in sign and in payload, so a listed result can name the operand whose NaN is due.
// Widening to double keeps both marks, which lets one pair of floats serve both precisions.
constexpr float nan_x = -__builtin_nanf("0x111"), nan_y = __builtin_nanf("0x222");  // they show where they come from
using Z = RealComplex;

// Both precisions give these moduli, however far beyond the range of numbers the squares are.
template <class C> std::vector<Listed<C, 1, 1, decltype(C::re)>> moduli(decltype(C::re) least, decltype(C::re) most) {
  // An infinite part outweighs a NaN in the other, so {nan, -inf} has modulus inf. The root of 2
  // times the smallest subnormal rounds back to that subnormal, while {most, most} exceeds the
  // range by the same factor and gives inf. The last row is a 3-4-5 triangle scaled by most / 8:
  // its squares overflow, but its modulus, about 0.16 most, does not.
  return {
      {{{{3, 4}}}, {5}, PUX_STATUS_OK, true},
      {{{{-0.0, 0}}}, {0}},
      {{{{nan, -inf}}}, {inf}},
      {{{{inf, nan}}}, {inf}},
      {{{{nan_x, 1}}}, {nan_x}},
      {{{{1, nan_y}}}, {nan_y}},
      {{{{0, least}}}, {least}},
      {{{{least, -least}}}, {least}},
      {{{{-most, 0}}}, {most}},
      {{{{most, most}}}, {inf}},
      {{{{most / 8, most / 8 * 0.75f}}}, {most / 8 * 1.25f}},
  };
}

template <class C> void verify_moduli(std::string name, Bounds bounds) {
  using T = PartOf<C>;
  using Limits = std::numeric_limits<T>;
  // Parts stop at half of the largest number so that the modulus stays finite: two parts of max /
  // 2 give about 0.71 max.
  verify<C, 1, 1, T>({.name = name,
                      .reference = [](Z z) { return hypot(z.re, z.im); },
                      .ranges = {{{{-Limits::max() / 2, Limits::max() / 2}}}, {{{-4, 4}}}},
                      .bounds = bounds,
                      .listed = moduli<C>(Limits::denorm_min(), Limits::max()),
                      // The lanes form the squares also of the elements that they leave.
                      .unfitting_flags =
                          [](Case<C, 1> element) {
                            const auto [re, im] = element.x[0];
                            // The sum of squares reaches the top of the range when the modulus
                            // reaches the root of the largest number, about 1.8e19 for float. The
                            // factor 0.99 sets the flag slightly earlier. An infinite part makes
                            // hypot infinite and also gives FE_OVERFLOW, whereas a NaN beside a
                            // finite part fails the comparison and gives 0.
                            return std::hypot(re, im) > 0.99 * std::sqrt(Limits::max()) ? FE_OVERFLOW : 0;
                          }});
}

TEST(ComplexPolar, Abs) {
  verify_moduli<PuxComplex8>("cAbs", {.la = 1.3, .ha = 0.69, .ep = 3.3e-4});
  verify_moduli<PuxComplex16>("zAbs", {.la = 1.5, .ha = 0.95, .ep = 8.7e-11});
}

// Large doubles also pass through the method for small ones, whose polynomials then overflow.
int discarded_flags(Case<double, 1> element) {
  // HA has the higher threshold but two flags beyond it. An argument of 1e22, about 2^73, gives 0
  // in either branch; the largest double passes both thresholds, and a NaN fails both comparisons.
  if (element.accuracy == HA) return std::abs(element.x[0]) >= 0x1p+223 ? FE_OVERFLOW | FE_INVALID : 0;
  return std::abs(element.x[0]) >= 0x1p+122 ? FE_OVERFLOW : 0;
}

TEST(ComplexPolar, CIS) {
  auto reference = [](Real x) { return Z{cos(x), sin(x)}; };
  // The sine keeps the sign of a zero, and the smallest subnormal is its own sine. An infinity has
  // the default NaN in both parts, whereas a NaN argument comes out with its own marks.
  verify<float, 1, 1, PuxComplex8>({
      .name = "cCIS",
      .reference = reference,
      .ranges = {{{{-3.4e38, 3.4e38}}}, {{{-10, 10}}}},
      .bounds = {.la = 2.3, .ha = 0.57, .ep = 1.8e-7},
      .listed =
          {
              {{0}, {{{1, 0}}}},
              {{-0.0f}, {{{1, -0.0f}}}},
              {{0x1p-149f}, {{{1, 0x1p-149f}}}},
              {{0x1.fffffep+18f}, {{{0x1.fb30f6p-1f, 0x1.1807a4p-3f}}}},
              {{0x1.fffffep+127f}, {{{0x1.b4bf2cp-1f, -0x1.0b3366p-1f}}}, PUX_STATUS_OK, true},
              {.x = {inf}, .y = {{{default_nan, default_nan}}}, .raises = FE_INVALID},
              {.x = {nan_x}, .y = {{{nan_x, nan_x}}}, .raises = FE_INVALID},
          },
  });
  // 1e22 is exactly a double, since 5^22 fits in 53 bits, so its row depends on reducing a large
  // angle and not on how the literal rounds.
  verify<double, 1, 1, PuxComplex16>({
      .name = "zCIS",
      .reference = reference,
      .ranges = {{{{-1.7e308, 1.7e308}}}, {{{-10, 10}}}},
      .bounds = {.la = 3.6, .ha = 0.52, .ep = 7e-9},
      .listed =
          {
              {{0}, {{{1, 0}}}},
              {{-0.0}, {{{1, -0.0}}}},
              {{1}, {{{0x1.14a280fb5068cp-1, 0x1.aed548f090ceep-1}}}, PUX_STATUS_OK, true},
              {{1e22}, {{{0x1.0be2cef01c8f4p-1, -0x1.b453ab76bf397p-1}}}},
              {{0x1.fffffffffffffp+1023}, {{{-0x1.fffe62ecfab75p-1, 0x1.452fc98b34e97p-8}}}},
              {.x = {-inf}, .y = {{{default_nan, default_nan}}}, .raises = FE_INVALID},
              {.x = {nan_x}, .y = {{{nan_x, nan_x}}}, .raises = FE_INVALID},
          },
      .unfitting_flags = discarded_flags,
  });
}

// Angles where rounding leaves no choice, to the last bit in every accuracy.
template <class C> std::vector<Listed<C, 1, 1, decltype(C::re)>> angles() {
  using T = decltype(C::re);
  // Halving and quartering pi are exact in T; just pi / 4 * 3 can round again. The sign of a zero
  // real part picks between 0 and pi. Unlike in moduli(), a NaN outweighs an infinity here, and of
  // two NaNs the real part's is due.
  constexpr T pi = T(0x1.921fb54442d18p+1), least = std::numeric_limits<T>::denorm_min();
  constexpr T most = std::numeric_limits<T>::max();
  return {
      {{{{0, 0}}}, {0}},
      {{{{-0.0, 0}}}, {pi}},
      {{{{-0.0, -0.0}}}, {-pi}},
      {{{{5, -0.0}}}, {-0.0}},
      {{{{-inf, -0.0}}}, {-pi}},
      {{{{-0.0, 5}}}, {pi / 2}},
      {{{{0, -inf}}}, {-pi / 2}},
      {{{{inf, -1}}}, {-0.0}},
      {{{{-7, inf}}}, {pi / 2}},
      {{{{inf, inf}}}, {pi / 4}},
      {{{{-inf, -inf}}}, {-pi / 4 * 3}},
      {{{{nan_x, 0}}}, {nan_x}},
      {{{{inf, nan_y}}}, {nan_y}},
      {{{{nan_x, nan_y}}}, {nan_x}},
      {{{{1, least}}}, {least}},
      {{{{-least, least}}}, {pi / 4 * 3}},
      {{{{most, most}}}, {pi / 4}},
  };
}

// The lanes take coordinates of the sizes given. They go through their steps also for the others, which they leave.
template <class C> void verify_angles(std::string name, Bounds bounds, Range sizes) {
  using T = PartOf<C>;
  verify<C, 1, 1, T>({.name = name,
                      .reference = [](Z z) { return atan2(z.im, z.re); },
                      .ranges = {{{{-sizes.to, sizes.to}}}, {{{-4, 4}}}},
                      .bounds = bounds,
                      .listed = angles<C>(),
                      .unfitting_flags =
                          [=](Case<C, 1> element) {
                            const auto [re, im] = element.x[0];
                            // The larger part alone decides: with the float sizes, {1, least}
                            // gives 0 because 1 lies within them, but {-least, least} gives both
                            // flags, as 2^-149 is below 2^-124.
                            return sizes.holds(std::max(std::abs(re), std::abs(im))) ? 0 : FE_INVALID | FE_OVERFLOW;
                          }});
}

TEST(ComplexPolar, Arg) {
  verify_angles<PuxComplex8>("cArg", {.la = 3.6, .ha = 1.00, .ep = 2.4e-4}, {0x1p-124, 0x1p+123});
  verify_angles<PuxComplex16>("zArg", {.la = 3.5, .ha = 0.99, .ep = 2.6e-9}, {0x1p-1020, 0x1p+993});
}

}  // namespace
