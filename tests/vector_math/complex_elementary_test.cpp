// Exponentials, logarithms, roots, powers, trigonometric and hyperbolic functions of complex numbers.
#include <complex>
#include <utility>

#include "vector_math/function_test.h"

namespace {

constexpr double inf = INFINITY, nan = NAN, pi = 0x1.921fb54442d18p+1;

// NaNs that show from which part of an argument they come.
constexpr double nan_x = -__builtin_nanf("0x111"), nan_y = -__builtin_nanf("0x222");

// Exact values. No formula cancels, so each part is right in its own terms however small it is beside the other. Those
// of the inverse functions are Kahan's ("Branch cuts for complex elementary functions", 1987).
using Z = RealComplex;
Z operator*(Z a, Z b) { return {a.re * b.re - a.im * b.im, a.re * b.im + a.im * b.re}; }
Z conjugate(Z z) { return {z.re, -z.im}; }
Z times_i(Z z) { return {-z.im, z.re}; }
Z over_i(Z z) { return {z.im, -z.re}; }
// sin z is sinh(iz) / i, and the same turn leads from tanh to tan, from asin to asinh and from
// atanh to atan. The turns only swap parts and flip signs, so they add no error.
template <Z f(Z)> Z rotated(Z z) { return over_i(f(times_i(z))); }

Z root(Z z) {
  // Both terms under the root are positive, and the smaller part follows from 2 * large * small =
  // |Im z|. For -3 + 4i large is sqrt((5 + 3) / 2) = 2 and small is 4 / 4 = 1, so the root is 1 +
  // 2i. Only z = 0 makes large 0, where the division would be 0 / 0.
  Real large = sqrt((hypot(z.re, z.im) + abs(z.re)) / 2), small = large == 0 ? large : abs(z.im) / (2 * large);
  // copysign takes the side of the cut from a signed zero: -4 + 0i has the root 2i and -4 - 0.0i
  // has -2i.
  return {z.re < 0 ? small : large, copysign(z.re < 0 ? large : small, z.im)};
}
Z ln(Z z) {
  Real more = max(abs(z.re), abs(z.im)), less = min(abs(z.re), abs(z.im));
  // Near the unit circle the logarithm of the size nearly vanishes, so |z|^2 - 1 goes to log1p.
  // For 0.6 + 0.8i that is (0.64 - 1) + 0.36, where just the rounding of 0.6 and 0.8 to doubles is
  // left.
  Real size = abs(more - 1) < 0.5 ? log1p((more * more - 1) + less * less) / 2 : log(hypot(more, less));
  return {size, atan2(z.im, z.re)};
}
Z decimal_logarithm(Z z) {
  static const Real ln10 = log(Real(10));
  auto [size, angle] = ln(z);
  return {size / ln10, angle / ln10};
}

// Beyond these exponents no result changes.
Real limited(const Real& x) { return std::clamp<Real>(x, -3000, 3000); }
// The limit of 3000 is far outside the exponents that doubles can hold, about 709.8 at most, so a
// clipped size still ends as infinity or 0 in both precisions.
Z exponential(Z z) {
  Real size = exp(limited(z.re));
  return {size * cos(z.im), size * sin(z.im)};
}
Z hyperbolic_cosine(Z z) { return {cosh(limited(z.re)) * cos(z.im), sinh(limited(z.re)) * sin(z.im)}; }
Z hyperbolic_sine(Z z) { return {sinh(limited(z.re)) * cos(z.im), cosh(limited(z.re)) * sin(z.im)}; }
Z hyperbolic_tangent(Z z) {
  // The divisor is the squared size of cosh z, written as a sum of squares that can't cancel. At
  // 2i it is cos^2 2, which leaves sin 2 / cos 2 = tan 2 as the imaginary part.
  Real s = sinh(limited(z.re)), c = cos(z.im), divisor = s * s + c * c;
  return {s * cosh(limited(z.re)) / divisor, c * sin(z.im) / divisor};
}
Z cosine(Z z) { return hyperbolic_cosine(times_i(z)); }

Z arc_cosine(Z z) {
  // The roots get the signs of zero imaginary parts, which choose the side of the cut. For 2 -
  // 0.0i minus is i and plus is sqrt 3, so the real part is 2 atan2(0, sqrt 3) = 0 and the
  // imaginary part asinh(sqrt 3) = 1.317.
  Z minus = root({1 - z.re, -z.im}), plus = root({1 + z.re, z.im});
  return {2 * atan2(minus.re, plus.re), asinh((conjugate(plus) * minus).im)};
}
Z arc_sine(Z z) {
  Z minus = root({1 - z.re, -z.im}), plus = root({1 + z.re, z.im});
  return {atan2(z.re, (minus * plus).re), asinh((conjugate(minus) * plus).im)};
}
Z area_cosine(Z z) {
  // These are the roots of z - 1 and z + 1, not of 1 - z. For -2 + 0i they are i sqrt 3 and i,
  // which gives asinh(sqrt 3) = 1.317 and 2 atan2(sqrt 3, 0) = pi.
  Z minus = root({z.re - 1, z.im}), plus = root({z.re + 1, z.im});
  return {asinh((conjugate(minus) * plus).re), 2 * atan2(minus.im, plus.re)};
}
Z area_tangent(Z z) {
  // The function is odd, so it is worked out for |Re z| and copysign restores the sign. For z = 2
  // the fraction is 8 / 1 and the real part log 9 / 4 = 0.549; the angle is atan2(0, -3) / 2 = pi
  // / 2.
  Real x = abs(z.re), square = z.im * z.im;
  return {copysign(log1p(4 * x / ((1 - x) * (1 - x) + square)) / 4, z.re),
          atan2(2 * z.im, (1 - x) * (1 + x) - square) / 2};
}

// Both precisions give the same listed results but for rounding.
using Values = std::vector<Listed<PuxComplex16, 1, 1>>;
struct Function {
  std::string name;
  Z (*reference)(Z);
  Range range;
  Values listed;
};
template <class C> Subject<C> subject_of(const Function& function, Bounds bounds) {
  auto rounded = [](PuxComplex16 z) { return of_parts<C>(z.re, z.im); };
  Subject<C> subject = {.name = (sizeof(C) == 8 ? "c" : "z") + function.name,
                        .reference = function.reference,
                        .ranges = {{{function.range}}, {{{-4, 4}}}},
                        .bounds = bounds,
                        .listed = {},
                        .samples = 3000};
  // Arguments and results are rounded to C, so a row may mean less to floats: 0x1p-1070 becomes 0
  // there. Status and flags are carried over as they stand and must hold in both precisions.
  for (const auto& [x, y, status, accurate_only, raises, flushing] : function.listed)
    subject.listed.push_back({{rounded(x[0])}, {rounded(y[0])}, status, accurate_only, raises, flushing});
  return subject;
}

// The routines in extended precision make a NaN of an infinite angle without a flag.
template <class C> int unflagged(const Case<C, 1>& element) {
  const auto [re, im] = element.x[0];
  return std::isinf(re) || std::isinf(im) ? FE_INVALID : 0;
}

// Whether doubles may be a unit off at an angle, since it's less than 2e-15 from a multiple of pi/2.
bool next_to_right_angle(long double angle) { return std::abs(angle) > 1 && std::abs(std::sin(2 * angle)) < 4e-15L; }

// One kernel serves every accuracy.
template <class C> void verify_per_element(const Function& function, double ulps) {
  Subject<C> subject = subject_of<C>(function, {.la = ulps, .ha = ulps, .ep = 0});
  if (sizeof(C) == 16)
    subject.wider_bound = [](const Case<C, 1>& element) { return any_part(element.x, next_to_right_angle) ? 1 : 0; };
  subject.extended_environment = {true, true, true};
  subject.unfitting_flags = unflagged<C>;
  verify(subject);
}
void verify_both(const Function& function) {
  // Extended precision carries 64 bits, 40 more than a float and 11 more than a double, so the
  // bound for floats can lie closer to the half unit of a single rounding.
  verify_per_element<PuxComplex8>(function, 0.501);
  verify_per_element<PuxComplex16>(function, 0.54);
}

// e^800 beside a zero imaginary part is listed without a status, but with one when the imaginary
// part overflows too. Infinite parts take the signs of cosine and sine, as for 3000 + 3i, where
// cos 3 is negative. Beside a real part of -inf even a NaN angle gives zeros.
const Values exponentials = {
    {{{{0, 0}}}, {{{1, 0}}}},
    {{{{0, -0.0}}}, {{{1, -0.0}}}},
    {{{{1, 0}}}, {{{0x1.5bf0a8b145769p+1, 0}}}},
    {{{{-inf, -0.0}}}, {{{0, -0.0}}}},
    {{{{nan_x, 0}}}, {{{nan_x, 0}}}},
    {{{{inf, 1}}}, {{{inf, inf}}}},
    {{{{-inf, 2}}}, {{{-0.0, 0}}}},
    {.x = {{{2, inf}}}, .y = {{{default_nan, default_nan}}}, .raises = FE_INVALID},
    {{{{0, nan_y}}}, {{{nan_y, nan_y}}}},
    {{{{nan_x, 1}}}, {{{nan_x, nan_x}}}},
    {{{{nan_x, nan_y}}}, {{{nan_x, nan_x}}}},
    {{{{inf, inf}}}, {{{inf, any_nan}}}},
    {{{{-inf, -inf}}}, {{{0, -0.0}}}},
    {{{{-inf, nan_y}}}, {{{0, 0}}}},
    {{{{800, 0}}}, {{{inf, 0}}}},
    {{{{800, 1}}}, {{{inf, inf}}}, PUX_STATUS_OVERFLOW},
    {{{{3000, 3}}}, {{{-inf, inf}}}, PUX_STATUS_OVERFLOW},
    {.x = {{{-1e30, 3}}}, .y = {{{-0.0, 0}}}, .raises = FE_UNDERFLOW},
    {.x = {{{-1000, -0.0}}}, .y = {{{0, -0.0}}}, .raises = FE_UNDERFLOW},
    {.x = {{{-1000, 2e10}}}, .y = {{{0, -0.0}}}, .raises = FE_UNDERFLOW},
};

TEST(ComplexElementary, Exp) {
  auto floats =
      subject_of<PuxComplex8>({"Exp", exponential, {-87, 87}, exponentials}, {.la = 2.4, .ha = 0.62, .ep = 0});
  // Overflow is reported wherever it begins, but not beside a part that counts as 0.
  floats.listed.push_back({{{{100, 1}}}, {{{INFINITY, INFINITY}}}, PUX_STATUS_OVERFLOW});
  // 0x1p-140 is a subnormal float and counts as 0 only with flushing, so the row is marked for
  // that mode.
  floats.listed.push_back({.x = {{{100, 0x1p-140}}}, .y = {{{INFINITY, 0}}}, .flushing = true});
  // This angle is 4.2e-9 from a multiple of pi/2.
  floats.wider_bound = [](auto element) {
    // The angle is about 252.9, or 161 right angles, so its cosine nearly vanishes. The comparison
    // is exact, and other angles keep the bound of 0.62.
    return element.accuracy == HA && std::abs(element.x[0].im) == 0x1.f9cbe2p+7f ? 0.86 : 0;
  };
  verify(floats);

  auto doubles =
      subject_of<PuxComplex16>({"Exp", exponential, {-708, 708}, exponentials}, {.la = 2.1, .ha = 0.54, .ep = 0});
  // Just one part overflows: e^710 is 2.23e308, which times cos 1 = 0.54 fits into a double and
  // times sin 1 = 0.84 doesn't.
  doubles.listed.push_back({{{{710, 1}}}, {{{0x1.57c636cf4f5f8p+1023, inf}}}, PUX_STATUS_OVERFLOW});
  // The accurate imaginary part is the sum of two terms, each of which is rounded if it's subnormal.
  doubles.wider_bound = [](auto element) {
    const auto [x, y] = element.x[0];
    // x + log|y| is the logarithm of e^x |y|, which is never less than the size of the imaginary
    // part. 0x1p-990 lies 32 binary places above the least normal double. For y = 0 the logarithm
    // is -inf, so the wider bound applies there too.
    const bool nearly_subnormal = x + std::log(std::abs(y)) < std::log(0x1p-990);
    return element.accuracy == HA && (nearly_subnormal || next_to_right_angle(y)) ? 1 : 0;
  };
  doubles.ha_strided_as = "vzExpI";
  doubles.extended_environment[HA] = true;
  // The dense accurate kernel takes the NaN of such an argument from the exported routine: positive, and without a
  // flag.
  doubles.strided_differs[HA] = true;
  doubles.unfitting_flags = [](auto element) {
    return element.accuracy == HA && element.x[0].re == inf && std::isinf(element.x[0].im) ? FE_INVALID : 0;
  };
  verify(doubles);
}

TEST(ComplexElementary, Sqrt) {
  // An infinite imaginary part makes the real part inf even beside a NaN. Small parts must survive
  // beside large ones: for 0x1p+120 + 0x1p-20i the imaginary part is 0x1p-20 / (2 * 0x1p+60) =
  // 0x1p-81.
  Function function = {"Sqrt",
                       root,
                       {-1e30, 1e30},
                       {
                           {{{{-4, 0}}}, {{{0, 2}}}},
                           {{{{-4, -0.0}}}, {{{0, -2}}}},
                           {{{{4, -0.0}}}, {{{2, -0.0}}}},
                           {{{{-0.0, -0.0}}}, {{{0, -0.0}}}},
                           {{{{-0.0, -8}}}, {{{2, -2}}}},
                           {{{{-3, 4}}}, {{{1, 2}}}},
                           {{{{3, -4}}}, {{{2, -1}}}},
                           {{{{0x1p+120, 0x1p-20}}}, {{{0x1p+60, 0x1p-81}}}},
                           {{{{-0x1p-140, 0}}}, {{{0, 0x1p-70}}}},
                           {{{{nan_x, -inf}}}, {{{inf, -inf}}}},
                           {{{{-inf, -inf}}}, {{{inf, -inf}}}},
                           {{{{-inf, -0.0}}}, {{{0, -inf}}}},
                           {{{{inf, -1}}}, {{{inf, -0.0}}}},
                           {{{{-inf, nan_y}}}, {{{nan_y, inf}}}},
                           {{{{inf, nan_y}}}, {{{inf, nan_y}}}},
                           {{{{nan, 1}}}, {{{nan, nan}}}},
                           {{{{1, nan_y}}}, {{{nan_y, nan_y}}}},
                       }};
  verify(subject_of<PuxComplex8>(function, {.la = 3.2, .ha = 0.501, .ep = 0}));
  // Changed only after the floats are done, since 1e300 is beyond them.
  function.range = {-1e300, 1e300};
  auto doubles = subject_of<PuxComplex16>(function, {.la = 3.3, .ha = 0.51, .ep = 0});
  doubles.extended_environment[HA] = true;
  verify(doubles);
}

TEST(ComplexElementary, Cosh) {
  // Each part is a product and takes its sign from both factors: for -1e30 + 2i, cos 2 and the
  // sinh are negative, and so are both infinities. The range ends at 80 because e^80 / 2, about
  // 2.8e34, still fits into a float.
  verify_both({"Cosh",
               hyperbolic_cosine,
               {-80, 80},
               {
                   {{{{0, 0}}}, {{{1, 0}}}},
                   {{{{-0.0, 0}}}, {{{1, -0.0}}}},
                   {{{{-0.0, 2}}}, {{{-0x1.aa22657537205p-2, -0.0}}}},
                   {{{{0, nan_y}}}, {{{nan_y, -0.0}}}},
                   {{{{0, -inf}}}, {{{nan, -0.0}}}},
                   {{{{-inf, 0.5}}}, {{{inf, -inf}}}},
                   {{{{inf, 2}}}, {{{-inf, inf}}}},
                   {{{{inf, 0}}}, {{{inf, 0}}}},
                   {{{{-inf, nan_y}}}, {{{inf, nan_y}}}},
                   {{{{nan_x, -0.0}}}, {{{nan_x, -0.0}}}},
                   {{{{1, inf}}}, {{{nan, nan}}}},
                   {{{{1000, 1}}}, {{{inf, inf}}}, PUX_STATUS_OVERFLOW},
                   {{{{-1e30, 2}}}, {{{-inf, -inf}}}, PUX_STATUS_OVERFLOW},
                   {{{{nan_x, nan_y}}}, {{{nan_x, nan_y}}}},
               }});
  // Where only floats overflow.
  verify_per_element<PuxComplex8>(
      {"Cosh", hyperbolic_cosine, {-80, 80}, {{{{{100, 0.5}}}, {{{inf, inf}}}, PUX_STATUS_OVERFLOW}}}, 0.501);
}

TEST(ComplexElementary, Sinh) {
  // The last row underflows in both precisions, each in another part: for floats 0x1p-140 is
  // subnormal and 0x1p-1070 rounds to 0, for doubles only 0x1p-1070 is subnormal. A zero real part
  // stays zero at infinite and NaN angles.
  verify_both({"Sinh",
               hyperbolic_sine,
               {-80, 80},
               {
                   {{{{0, 0}}}, {{{0, 0}}}},
                   {{{{-0.0, -0.0}}}, {{{-0.0, -0.0}}}},
                   {{{{0, inf}}}, {{{0, nan}}}},
                   {{{{-0.0, nan_y}}}, {{{-0.0, nan_y}}}},
                   {{{{-0.0, 2}}}, {{{0, 0x1.d18f6ead1b446p-1}}}},
                   {{{{inf, -inf}}}, {{{inf, nan}}}},
                   {{{{inf, 0.5}}}, {{{inf, inf}}}},
                   {{{{-inf, 2}}}, {{{inf, inf}}}},
                   {{{{-inf, -0.0}}}, {{{-inf, -0.0}}}},
                   {{{{nan_x, 0}}}, {{{nan_x, 0}}}},
                   {{{{nan_x, 1}}}, {{{nan_x, nan_x}}}},
                   {{{{-3000, 2}}}, {{{inf, inf}}}, PUX_STATUS_OVERFLOW},
                   {{{{nan_x, nan_y}}}, {{{nan_x, nan_y}}}},
                   {.x = {{{0x1p-140, 0x1p-1070}}}, .y = {{{0x1p-140, 0x1p-1070}}}, .raises = FE_UNDERFLOW},
               }});
}

TEST(ComplexElementary, Tanh) {
  // Far out the real part is 1 or -1 and the imaginary part shrinks like 4 e^(-2|x|) sin y cos y
  // until only its sign is left: for -600 + 2i it is -0.0, since sin 2 cos 2 is negative.
  verify_both({"Tanh",
               hyperbolic_tangent,
               {-80, 80},
               {
                   {{{{-0.0, 0}}}, {{{-0.0, 0}}}},
                   {{{{0, inf}}}, {{{nan, nan}}}},
                   {{{{0, 2}}}, {{{0, -0x1.17af62e0950f8p+1}}}},
                   {{{{1, nan_y}}}, {{{nan_y, nan_y}}}},
                   {{{{inf, inf}}}, {{{1, 0}}}},
                   {{{{-inf, -inf}}}, {{{-1, -0.0}}}},
                   {{{{inf, nan_y}}}, {{{1, 0}}}},
                   {{{{inf, 2}}}, {{{1, -0.0}}}},
                   {{{{-600, 2}}}, {{{-1, -0.0}}}},
                   {{{{1e30, -0.0}}}, {{{1, -0.0}}}},
                   {{{{nan_x, -0.0}}}, {{{nan_x, -0.0}}}},
                   {{{{nan_x, 5}}}, {{{nan_x, nan_x}}}},
                   {{{{nan_x, nan_y}}}, {{{nan_x, nan_y}}}},
               }});
}

TEST(ComplexElementary, Cos) {
  // cosine() turns the argument before it calls the hyperbolic function, so the NaN of the
  // imaginary part is listed in the real part with its sign flipped.
  verify_both({"Cos",
               cosine,
               {-80, 80},
               {
                   {{{{0, 0}}}, {{{1, -0.0}}}},
                   {{{{1, inf}}}, {{{inf, -inf}}}},
                   {{{{nan_x, 0}}}, {{{nan_x, 0}}}},
                   {{{{1, 1000}}}, {{{inf, -inf}}}, PUX_STATUS_OVERFLOW},
                   {{{{nan_x, nan_y}}}, {{{-nan_y, nan_x}}}},
               }});
}

TEST(ComplexElementary, Sin) {
  // For 1 + 1000i both parts are about e^1000 / 2 times a positive factor, sin 1 or cos 1. The
  // last row lists the imaginary NaN with its sign flipped, unlike the one for Tan.
  verify_both({"Sin",
               rotated<hyperbolic_sine>,
               {-80, 80},
               {
                   {{{{0, 0}}}, {{{0, 0}}}},
                   {{{{1, inf}}}, {{{inf, inf}}}},
                   {{{{nan_x, 0}}}, {{{nan_x, 0}}}},
                   {{{{1, 1000}}}, {{{inf, inf}}}, PUX_STATUS_OVERFLOW},
                   {{{{nan_x, nan_y}}}, {{{nan_x, -nan_y}}}},
               }});
}

TEST(ComplexElementary, Tan) {
  // tan(iy) is i tanh y, so a large or infinite imaginary part leads to i itself, with no overflow
  // to report.
  verify_both({"Tan",
               rotated<hyperbolic_tangent>,
               {-80, 80},
               {
                   {{{{0, 0}}}, {{{0, 0}}}},
                   {{{{1, inf}}}, {{{0, 1}}}},
                   {{{{0, 1000}}}, {{{0, 1}}}},
                   {{{{nan_x, nan_y}}}, {{{nan_x, nan_y}}}},
               }});
}

TEST(ComplexElementary, Acos) {
  // A NaN in one part spoils both results unless one is settled without it: a zero real part gives
  // pi / 2 beside a NaN, a real part of 2 doesn't. Infinite arguments give the angle of their
  // direction, 3 pi / 4 for -inf + inf i.
  verify_both({"Acos",
               arc_cosine,
               {-1e30, 1e30},
               {
                   {{{{0, 0}}}, {{{pi / 2, -0.0}}}},
                   {{{{0, -0.0}}}, {{{pi / 2, 0}}}},
                   {{{{1, 0}}}, {{{0, -0.0}}}},
                   {{{{-1, 0}}}, {{{pi, -0.0}}}},
                   {{{{2, -0.0}}}, {{{0, 0x1.5124271980435p+0}}}},
                   {{{{0.5, 0}}}, {{{0x1.0c152382d7366p+0, -0.0}}}},
                   {{{{-inf, inf}}}, {{{pi * 3 / 4, -inf}}}},
                   {{{{inf, 2}}}, {{{0, -inf}}}},
                   {{{{-inf, -2}}}, {{{pi, inf}}}},
                   {{{{3, inf}}}, {{{pi / 2, -inf}}}},
                   {{{{nan_x, inf}}}, {{{nan_x, -inf}}}},
                   {{{{inf, nan_y}}}, {{{nan_y, inf}}}},
                   {{{{0, nan_y}}}, {{{pi / 2, -nan_y}}}},
                   {{{{2, nan_y}}}, {{{nan_y, nan_y}}}},
                   {{{{nan_x, 0}}}, {{{nan_x, nan_x}}}},
                   {{{{nan_x, nan_y}}}, {{{nan_x, nan_y}}}},
               }});
}

TEST(ComplexElementary, Acosh) {
  // The imaginary part takes the sign of the argument's, also from a zero: -0.0 - 0.0i gives -pi /
  // 2. Unlike in Acos, a NaN beside a zero real part spoils both results.
  verify_both({"Acosh",
               area_cosine,
               {-1e30, 1e30},
               {
                   {{{{0, 0}}}, {{{0, pi / 2}}}},
                   {{{{-0.0, -0.0}}}, {{{0, -pi / 2}}}},
                   {{{{1, 0}}}, {{{0, 0}}}},
                   {{{{-1, -0.0}}}, {{{0, -pi}}}},
                   {{{{-2, 0}}}, {{{0x1.5124271980435p+0, pi}}}},
                   {{{{-0.0, 2}}}, {{{0x1.719218313d087p+0, pi / 2}}}},
                   {{{{3, inf}}}, {{{inf, pi / 2}}}},
                   {{{{-inf, inf}}}, {{{inf, pi * 3 / 4}}}},
                   {{{{-inf, -2}}}, {{{inf, -pi}}}},
                   {{{{-inf, nan_y}}}, {{{inf, nan_y}}}},
                   {{{{nan_x, inf}}}, {{{inf, nan_x}}}},
                   {{{{0, nan_y}}}, {{{nan_y, nan_y}}}},
                   {{{{nan_x, 0}}}, {{{nan_x, nan_x}}}},
                   {{{{nan_x, nan_y}}}, {{{nan_x, nan_y}}}},
               }});
}

TEST(ComplexElementary, Asinh) {
  // The cuts lie on the imaginary axis beyond i and -i, where the sign of a zero real part decides
  // that of the result: 0 + 2i gives 1.317, while -0.0 - inf i gives -inf.
  verify_both({"Asinh",
               rotated<arc_sine>,
               {-1e30, 1e30},
               {
                   {{{{-0.0, 0}}}, {{{-0.0, 0}}}},
                   {{{{nan_x, -0.0}}}, {{{nan_x, -0.0}}}},
                   {{{{-0.0, 0.5}}}, {{{-0.0, 0x1.0c152382d7366p-1}}}},
                   {{{{-0.0, -1}}}, {{{-0.0, -pi / 2}}}},
                   {{{{0, 2}}}, {{{0x1.5124271980435p+0, pi / 2}}}},
                   {{{{-0.0, -inf}}}, {{{-inf, -pi / 2}}}},
                   {{{{inf, inf}}}, {{{inf, pi / 4}}}},
                   {{{{-inf, 2}}}, {{{-inf, 0}}}},
                   {{{{3, -inf}}}, {{{inf, -pi / 2}}}},
                   {{{{nan_x, inf}}}, {{{inf, nan_x}}}},
                   {{{{-inf, nan_y}}}, {{{-inf, nan_y}}}},
                   {{{{0, nan_y}}}, {{{nan_y, nan_y}}}},
                   {{{{nan_x, nan_y}}}, {{{nan_x, nan_y}}}},
               }});
}

TEST(ComplexElementary, Asin) {
  // 2 + 0i and 2 - 0.0i lie on the two sides of the cut, so their results differ in the sign of
  // the imaginary part.
  verify_both({"Asin",
               arc_sine,
               {-1e30, 1e30},
               {
                   {{{{0, 0}}}, {{{0, 0}}}},
                   {{{{2, 0}}}, {{{pi / 2, 0x1.5124271980435p+0}}}},
                   {{{{2, -0.0}}}, {{{pi / 2, -0x1.5124271980435p+0}}}},
                   {{{{0.5, 0}}}, {{{0x1.0c152382d7366p-1, 0}}}},
                   {{{{nan_x, 0}}}, {{{nan_x, nan_x}}}},
                   {{{{nan_x, nan_y}}}, {{{nan_x, nan_y}}}},
               }});
}

// The real part is tiny beside large arguments.
TEST(ComplexElementary, Atanh) {
  // For 2 the real part is atanh(1 / 2) = log 3 / 2 = 0.549. Far out it is about Re z / |z|^2, so
  // 0x1p+100 in both parts gives 0x1p+100 / 0x1p+201 = 0x1p-101.
  verify_both({"Atanh",
               area_tangent,
               {-1e10, 1e10},
               {
                   {{{{-0.0, -0.0}}}, {{{-0.0, -0.0}}}},
                   {{{{0, nan_y}}}, {{{0, nan_y}}}},
                   {.x = {{{1, 0}}}, .y = {{{inf, 0}}}, .raises = FE_DIVBYZERO},
                   {{{{-1, -0.0}}}, {{{-inf, -0.0}}}},
                   {{{{2, 0}}}, {{{0x1.193ea7aad030bp-1, pi / 2}}}},
                   {{{{-2, -0.0}}}, {{{-0x1.193ea7aad030bp-1, -pi / 2}}}},
                   {{{{0x1p+100, 0x1p+100}}}, {{{0x1p-101, pi / 2}}}},
                   {{{{-inf, -2}}}, {{{-0.0, -pi / 2}}}},
                   {{{{-inf, nan_y}}}, {{{-0.0, nan_y}}}},
                   {{{{nan_x, inf}}}, {{{0, pi / 2}}}},
                   {{{{3, -inf}}}, {{{0, -pi / 2}}}},
                   {{{{nan_x, 2}}}, {{{nan_x, nan_x}}}},
                   {{{{3, nan_y}}}, {{{nan_y, nan_y}}}},
                   {{{{nan_x, nan_y}}}, {{{nan_x, nan_y}}}},
               }});
}

TEST(ComplexElementary, Atan) {
  // The turn by i moves the pole of Atanh from 1 to i, where the imaginary part is listed as inf.
  verify_both({"Atan",
               rotated<area_tangent>,
               {-1e10, 1e10},
               {
                   {{{{0, 0}}}, {{{0, 0}}}},
                   {{{{0, 2}}}, {{{pi / 2, 0x1.193ea7aad030bp-1}}}},
                   {{{{0, 1}}}, {{{0, inf}}}},
                   {{{{3, nan_y}}}, {{{nan_y, nan_y}}}},
                   {{{{nan_x, nan_y}}}, {{{nan_x, nan_y}}}},
               }});
}

// What both have in common: the angle of zeros, infinities and points of the real axis.
Values logarithms(double pi, double three_quarters) {
  // pi is the parameter here and hides the constant. Its halves and quarters are exact in a
  // double, but three quarters may need rounding, so the caller gives that value.
  return {
      {{{{0, 0}}}, {{{-inf, 0}}}},
      {{{{-0.0, -0.0}}}, {{{-inf, -pi}}}},
      {{{{1, 0}}}, {{{0, 0}}}},
      {{{{-1, -0.0}}}, {{{0, -pi}}}},
      {{{{0, 1}}}, {{{0, pi / 2}}}},
      {{{{-inf, inf}}}, {{{inf, three_quarters}}}},
      {{{{inf, -inf}}}, {{{inf, -pi / 4}}}},
      {{{{inf, -2}}}, {{{inf, -0.0}}}},
      {{{{nan_x, inf}}}, {{{inf, nan_x}}}},
      {{{{inf, nan_y}}}, {{{inf, nan_y}}}},
      {{{{nan_x, 2}}}, {{{nan_x, nan_x}}}},
      {{{{2, nan_y}}}, {{{nan_y, nan_y}}}},
  };
}

// Whether so much of |z|^2 - 1 cancels that the lanes, which sum it in two parts, keep too few digits.
bool too_near_unit_circle(double re, double im) {
  const long double more = std::max(std::abs(re), std::abs(im)), less = std::min(std::abs(re), std::abs(im));
  constexpr long double sound = 0x1p-77;
  // The factors give more^2 - 1 without rounding a square first. The listed -1 + 1e-10i isn't too
  // near: its sum is 1e-20, above 0x1p-77 = 6.6e-24. Where less^2 itself is no larger than that
  // limit, the answer is false.
  return less * less > sound && std::abs((more - 1) * (more + 1) + less * less) < sound;
}

// On the axes every accuracy is high: within so many units.
template <class C> void verify_logarithm(const Function& function, Bounds bounds, double on_axes) {
  Subject<C> subject = subject_of<C>(function, bounds);
  subject.wider_bound = [=](Case<C, 1> element) {
    const auto [re, im] = element.x[0];
    if (re != 0 && im != 0) return too_near_unit_circle(re, im) ? inf : 0;
    // on_axes counts units, while the bound for EP is relative, hence the factor epsilon.
    return element.accuracy == EP ? on_axes * std::numeric_limits<PartOf<C>>::epsilon() : on_axes;
  };
  // The logarithm of 0 comes without a flag.
  subject.unfitting_flags = [](Case<C, 1> element) {
    const auto [re, im] = element.x[0];
    // With flushing a subnormal argument counts as 0, so the test is for finite values that aren't
    // normal, which includes 0 itself.
    auto zero = [&](auto v) { return element.flushing ? !std::isnormal(v) && std::isfinite(v) : v == 0; };
    // The lanes of floats take the angle also of those that they leave.
    auto extreme = [](auto v) {
      return sizeof(v) == 4 && v != 0 && (std::abs(v) < 0x1p-124 || std::abs(v) >= 0x1p+123);
    };
    return (zero(re) && zero(im) ? FE_DIVBYZERO : 0) | (extreme(re) || extreme(im) ? FE_INVALID | FE_OVERFLOW : 0);
  };
  verify(subject);
}

TEST(ComplexElementary, Ln) {
  Function function = {"Ln", ln, {-1e30, 1e30}, logarithms(pi, pi * 3 / 4)};
  function.listed.push_back({{{{10, 0}}}, {{{0x1.26bb1bbb55516p+1, 0}}}});
  // Ln lists the two NaNs crossed and Log10 lists nan_y in both parts, so this row can't be in the
  // shared list.
  function.listed.push_back({{{{nan_x, nan_y}}}, {{{nan_y, nan_x}}}});
  verify_logarithm<PuxComplex8>(function, {.la = 3.5, .ha = 1, .ep = 2.3e-4}, 0.85);
  function.range = {-1e100, 1e100};
  // These rows come after the check of floats because they hold for doubles only: 0.6 and 0.8
  // round otherwise in floats, and 0x1p+1000 is beyond them. For -1 + 1e-10i the real part is
  // 1e-20 / 2 = 5e-21, although the size itself rounds to 1.
  function.listed.push_back({{{{0.6, 0.8}}}, {{{0x1.999999999999ap-56, 0x1.dac670561bb50p-1}}}, 0, true});
  function.listed.push_back({{{{-1, 1e-10}}}, {{{0x1.79ca10c924224p-68, 0x1.921fb5440bd7cp+1}}}, 0, true});
  function.listed.push_back({{{{0x1p+1000, 0x1p+1000}}}, {{{0x1.5abf335603bdbp+9, pi / 4}}}});
  verify_logarithm<PuxComplex16>(function, {.la = 3.5, .ha = 0.84, .ep = 2.5e-9}, 0.51);
}

TEST(ComplexElementary, Log10) {
  // These are pi / ln 10 = 1.364 and three quarters of it, 1.023, because a decimal logarithm
  // divides the angle by ln 10 as well.
  Values listed = logarithms(0x1.5d47c4cb2fba1p+0, 0x1.05f5d39863cb9p+0);
  listed.push_back({{{{nan_x, nan_y}}}, {{{nan_y, nan_y}}}});
  verify_both({"Log10", decimal_logarithm, {-1e30, 1e30}, listed});
}

// a^b = e^p, where ln a and the four products in p = b ln a are rounded to doubles: three roundings in each term. An
// error of Re p moves each part of the result by its own size, and one of Im p by the size of the other.
template <class C> struct Sensitivity {
  // own is the factor for a part's own size, including 1 for its own rounding; other is the factor
  // for the size of the other part; modulus is |a^b|.
  long double own, other, modulus;

  Sensitivity(C a, C b) {
    using Wide = std::complex<long double>;
    constexpr long double smallest = std::numeric_limits<double>::min();
    // The errors arise in doubles but are counted in units of the result: 3 for doubles and 3 *
    // 0x1p-29 for floats.
    constexpr long double unit = 3 * 0x1p-52 / std::numeric_limits<PartOf<C>>::epsilon();
    const Wide log = std::log(Wide(a.re, a.im));
    const long double size = std::abs(log.real()) + smallest, angle = std::abs(log.imag()) + smallest;
    // Re p is b.re * log.real() - b.im * log.imag(), and adding absolute values bounds its error
    // whatever the signs. For i^i in doubles size is next to 0 and angle is 1.571, so own is 1 + 3
    // * 1.571 = 5.7 and other is next to 0.
    own = 1 + unit * (std::abs(b.re) * size + std::abs(b.im) * angle);
    other = unit * (std::abs(b.re) * angle + std::abs(b.im) * size + smallest);
    modulus = std::exp((Wide(b.re, b.im) * log).real());
  }
  Z scale(const Z& y) const { return {own * abs(y.re) + other * abs(y.im), own * abs(y.im) + other * abs(y.re)}; }
  // No bound holds where the squares of those errors count, or where the scale is beyond the range.
  double wider_bound() const {
    using Limits = std::numeric_limits<PartOf<C>>;
    return (own + other) * Limits::epsilon() > 0x1p-20 || modulus * (own + other) > Limits::max() ? inf : 0;
  }
};

// Each element is asked about many times in a row.
template <class C> const Sensitivity<C>& sensitivity(C a, C b) {
  // last and answer start out in step, both for zeros, and change together. The reference that is
  // returned shows other values once other operands are asked about, so use or copy it at once.
  static std::array<C, 2> last = {};
  static Sensitivity<C> answer(last[0], last[1]);
  if (!same(std::exchange(last, {a, b}), std::array{a, b})) answer = {a, b};
  return answer;
}

// Those products may overflow, and take infinities and NaNs as they come.
template <class C> int flags_of_power(C a, C b) {
  const auto [own, other, modulus] = sensitivity(a, b);
  // A NaN in the factors fails the comparison, so the flags are allowed for it too.
  return own + other < 0x1p+1020 ? 0 : FE_INVALID | FE_OVERFLOW;
}

template <class C> void verify_powers(std::string precision, double large) {
  using T = PartOf<C>;
  constexpr T inf = INFINITY;
  auto power = [](Z a, Z b) { return exponential(b * ln(a)); };
  const C b = {2, 0.5};
  // For 1e20 (1 + i) ln a is about 46.4 + 0.785i and p about 92.4 + 24.8i. e^92.4 is beyond
  // floats, and the angle is 0.36 short of four turns, where the cosine is positive and the sine
  // negative.
  const Listed<C, 2, 1> overflow = {{{{T(large), T(large)}, b}}, {{{inf, -inf}}}, PUX_STATUS_OVERFLOW};
  const Bounds bounds = {.la = 1, .ha = 1, .ep = 0};

  // (-1)^2 is listed with a small imaginary part: p is twice pi as rounded to a double, and the
  // sine of that is -2.4e-16, not 0.
  verify<C, 2>({.name = precision + "Pow",
                .reference = power,
                .ranges = {{{{-10, 10}, {-4, 4}}}},
                .bounds = bounds,
                .listed =
                    {
                        {{{{-1, 0}, {2, 0}}}, {{{1, T(-0x1.1a62633145c07p-52)}}}},
                        {{{{0, 1}, {0, 1}}}, {{{T(0x1.a9bcc46f767ep-3), 0}}}},
                        {{{{0, 0}, {2, 0}}}, {{{0, 0}}}},
                        {{{{0, 0}, {0, 0}}}, {{{any_nan, any_nan}}}},
                        {{{{0, 0}, {-1, 0}}}, {{{inf, any_nan}}}},
                        {{{{3, 4}, {0, 0}}}, {{{1, 0}}}},
                        {{{{T(large), T(large)}, {4, 0}}}, {{{-inf, inf}}}},
                        overflow,
                    },
                .samples = 3000,
                .wider_bound = [](auto element) { return sensitivity(element.x[0], element.x[1]).wider_bound(); },
                .error_scale = [](auto element, Z y) { return sensitivity(element.x[0], element.x[1]).scale(y); },
                .unfitting_flags = [](auto element) { return flags_of_power(element.x[0], element.x[1]); },
                .extended_environment = {true, true, true}});

  // The exponent is one scalar here instead of a second argument. The overflow row is taken over
  // without its exponent, so the scalar must be the same b for the listed result to hold.
  verify<C>({.name = precision + "Powx",
             .reference = [=](Z a) { return power(a, exact(b)); },
             .ranges = {{{{-10, 10}}}},
             .bounds = bounds,
             .listed = {{{overflow.x[0]}, overflow.y, overflow.status}},
             .scalar = b,
             .samples = 3000,
             .wider_bound = [=](auto element) { return sensitivity(element.x[0], b).wider_bound(); },
             .error_scale = [=](auto element, Z y) { return sensitivity(element.x[0], b).scale(y); },
             .unfitting_flags = [=](auto element) { return flags_of_power(element.x[0], b); },
             .extended_environment = {true, true, true}});
}

TEST(ComplexElementary, Pow) {
  verify_powers<PuxComplex8>("c", 1e20);
  verify_powers<PuxComplex16>("z", 1e200);
}

}  // namespace
