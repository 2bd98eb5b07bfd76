// Exponentials, logarithms, roots, powers, trigonometric and hyperbolic functions of complex numbers.
#include "vector_math/function_test.h"

namespace {

constexpr double inf = INFINITY, nan = NAN, pi = 0x1.921fb54442d18p+1, least = 0x1p-1074;

// Exact complex numbers, with enough digits for parts of very different sizes.
using Z = RealComplex;
Z operator+(Z a, Z b) { return {a.re + b.re, a.im + b.im}; }
Z operator-(Z a, Z b) { return {a.re - b.re, a.im - b.im}; }
Z operator*(Z a, Z b) { return {a.re * b.re - a.im * b.im, a.re * b.im + a.im * b.re}; }
Z operator*(Z a, Real b) { return {a.re * b, a.im * b}; }
const Z one = {1, 0};
Z turn(Z z) { return {-z.im, z.re}; }
Z turn_back(Z z) { return {z.im, -z.re}; }

Z root(Z z) {
  Real size = hypot(z.re, z.im), large = sqrt((size + abs(z.re)) / 2), small = abs(z.im) / (2 * large);
  Real re = z.re < 0 ? small : large, im = z.re < 0 ? large : small;
  return {re, z.im < 0 ? -im : im};
}
Z ln(Z z) { return {log(hypot(z.re, z.im)), atan2(z.im, z.re)}; }
Z exponential(Z z) { return {exp(z.re) * cos(z.im), exp(z.re) * sin(z.im)}; }
Z hyperbolic_cosine(Z z) { return {cosh(z.re) * cos(z.im), sinh(z.re) * sin(z.im)}; }
Z hyperbolic_sine(Z z) { return {sinh(z.re) * cos(z.im), cosh(z.re) * sin(z.im)}; }
Z hyperbolic_tangent(Z z) {
  Real divisor = cosh(2 * z.re) + cos(2 * z.im);
  return {sinh(2 * z.re) / divisor, sin(2 * z.im) / divisor};
}
Z area_cosine(Z z) { return ln(root((z + one) * 0.5) + root((z - one) * 0.5)) * 2; }
Z area_sine(Z z) {
  Z a = z.re < 0 ? Z{-z.re, -z.im} : z, y = ln(a + root(a * a + one));
  return z.re < 0 ? Z{-y.re, -y.im} : y;
}
Z area_tangent(Z z) { return (ln(one + z) - ln(one - z)) * 0.5; }

Z arc_cosine(Z z) { return Z{mpfr::const_pi() / 2, 0} - turn_back(area_sine(turn(z))); }

template <Z function(Z)> Z of_turned_argument(Z z) { return function(turn(z)); }
template <Z function(Z)> Z of_turned(Z z) { return turn_back(function(turn(z))); }
template <Z function(Z)> Z precisely(Z z) {
  Real::set_default_prec(500);
  z.re.setPrecision(500), z.im.setPrecision(500);
  Z y = function(z);
  Real::set_default_prec(200);
  return y;
}

// Both precisions give the same listed results but for rounding. One kernel serves every accuracy.
using Values = std::vector<Listed<PuxComplex16, 1, 1>>;
struct Function {
  std::string name;
  std::function<Z(Z)> reference;
  Range range;
  Values listed;
};
template <class C> void verify_precision(const Function& function, std::string precision, Bounds bounds) {
  auto rounded = [](PuxComplex16 z) { return of_parts<C>(z.re, z.im); };
  Subject<C> subject = {precision + function.name, function.reference, {{{function.range}}, {{{-4, 4}}}}, bounds, {}};
  subject.samples = 3000;
  if (subject.name == "zExp") subject.ha_strided_as = "vzExpI";
  for (const auto& [x, y, status, accurate_only, raises, flushing] : function.listed)
    subject.listed.push_back({{rounded(x[0])}, {rounded(y[0])}, status, accurate_only});
  verify<C>(subject);
}
void verify_both(const Function& function) {
  verify_precision<PuxComplex8>(function, "c", {.la = 0.51, .ha = 0.51, .ep = 6e-8});
  verify_precision<PuxComplex16>(function, "z", {.la = 0.51, .ha = 0.51, .ep = 1.2e-16});
}

const Values exponentials = {
    {{{{0, 0}}}, {{{1, 0}}}},
    {{{{0, -0.0}}}, {{{1, -0.0}}}},
    {{{{1, 0}}}, {{{0x1.5bf0a8b145769p+1, 0}}}},
    {{{{-inf, -0.0}}}, {{{0, -0.0}}}},
    {{{{nan, 0}}}, {{{nan, 0}}}},
    {{{{inf, 1}}}, {{{inf, inf}}}},
    {{{{-inf, 2}}}, {{{-0.0, 0}}}},
    {{{{2, inf}}}, {{{nan, nan}}}},
    {{{{0, nan}}}, {{{nan, nan}}}},
    {{{{nan, 1}}}, {{{nan, nan}}}},
    {{{{inf, inf}}}, {{{inf, nan}}}},
    {{{{-inf, -inf}}}, {{{0, -0.0}}}},
    {{{{-inf, nan}}}, {{{0, 0}}}},
    {{{{800, 0}}}, {{{inf, 0}}}},
    {{{{800, 1}}}, {{{inf, inf}}}, PUX_STATUS_OVERFLOW},
    {{{{3000, 3}}}, {{{-inf, inf}}}, PUX_STATUS_OVERFLOW},
    {{{{-3000, 3}}}, {{{-0.0, 0}}}},
};

TEST(ComplexElementary, Exp) {
  Values floats = exponentials, doubles = exponentials;
  // Overflow is reported wherever it begins.
  floats.push_back({{{{100, 1}}}, {{{inf, inf}}}, PUX_STATUS_OVERFLOW});
  verify_precision<PuxComplex8>({"Exp", exponential, {-87, 87}, floats}, "c", {.la = 4, .ha = 1, .ep = 1});
  doubles.push_back({{{{710, 1}}}, {{{0x1.57c636cf4f5f8p+1023, inf}}}, PUX_STATUS_OVERFLOW});
  verify_precision<PuxComplex16>({"Exp", exponential, {-708, 708}, doubles}, "z", {.la = 4, .ha = 1, .ep = 1});
}

TEST(ComplexElementary, Sqrt) {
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
                           {{{{nan, -inf}}}, {{{inf, -inf}}}},
                           {{{{-inf, -inf}}}, {{{inf, -inf}}}},
                           {{{{-inf, -0.0}}}, {{{0, -inf}}}},
                           {{{{inf, -1}}}, {{{inf, -0.0}}}},
                           {{{{-inf, nan}}}, {{{nan, inf}}}},
                           {{{{inf, nan}}}, {{{inf, nan}}}},
                           {{{{nan, 1}}}, {{{nan, nan}}}},
                           {{{{1, nan}}}, {{{nan, nan}}}},
                       }};
  verify_precision<PuxComplex8>(function, "c", {.la = 4, .ha = 1, .ep = 1});
  function.range = {-1e300, 1e300};
  verify_precision<PuxComplex16>(function, "z", {.la = 4, .ha = 0.51, .ep = 1});
}

TEST(ComplexElementary, Cosh) {
  verify_both({"Cosh",
               precisely<hyperbolic_cosine>,
               {-80, 80},
               {
                   {{{{0, 0}}}, {{{1, 0}}}},
                   {{{{-0.0, 0}}}, {{{1, -0.0}}}},
                   {{{{-0.0, 2}}}, {{{-0x1.aa22657537205p-2, -0.0}}}},
                   {{{{0, nan}}}, {{{nan, -0.0}}}},
                   {{{{0, -inf}}}, {{{nan, -0.0}}}},
                   {{{{-inf, 0.5}}}, {{{inf, -inf}}}},
                   {{{{inf, 2}}}, {{{-inf, inf}}}},
                   {{{{inf, 0}}}, {{{inf, 0}}}},
                   {{{{-inf, nan}}}, {{{inf, nan}}}},
                   {{{{nan, -0.0}}}, {{{nan, -0.0}}}},
                   {{{{1, inf}}}, {{{nan, nan}}}},
                   {{{{1000, 1}}}, {{{inf, inf}}}, PUX_STATUS_OVERFLOW},
                   {{{{-1e30, 2}}}, {{{-inf, -inf}}}, PUX_STATUS_OVERFLOW},
               }});
  // Where only floats overflow.
  Function floats = {
      "Cosh", precisely<hyperbolic_cosine>, {-80, 80}, {{{{{100, 0.5}}}, {{{inf, inf}}}, PUX_STATUS_OVERFLOW}}};
  verify_precision<PuxComplex8>(floats, "c", {.la = 0.51, .ha = 0.51, .ep = 6e-8});
}

TEST(ComplexElementary, Sinh) {
  verify_both({"Sinh",
               precisely<hyperbolic_sine>,
               {-80, 80},
               {
                   {{{{0, 0}}}, {{{0, 0}}}},
                   {{{{-0.0, -0.0}}}, {{{-0.0, -0.0}}}},
                   {{{{0, inf}}}, {{{0, nan}}}},
                   {{{{-0.0, nan}}}, {{{-0.0, nan}}}},
                   {{{{-0.0, 2}}}, {{{0, 0x1.d18f6ead1b446p-1}}}},
                   {{{{inf, -inf}}}, {{{inf, nan}}}},
                   {{{{inf, 0.5}}}, {{{inf, inf}}}},
                   {{{{-inf, 2}}}, {{{inf, inf}}}},
                   {{{{-inf, -0.0}}}, {{{-inf, -0.0}}}},
                   {{{{nan, 0}}}, {{{nan, 0}}}},
                   {{{{nan, 1}}}, {{{nan, nan}}}},
                   {{{{-3000, 2}}}, {{{inf, inf}}}, PUX_STATUS_OVERFLOW},
               }});
}

TEST(ComplexElementary, Tanh) {
  verify_both({"Tanh",
               precisely<hyperbolic_tangent>,
               {-80, 80},
               {
                   {{{{-0.0, 0}}}, {{{-0.0, 0}}}},
                   {{{{0, inf}}}, {{{nan, nan}}}},
                   {{{{0, 2}}}, {{{0, -0x1.17af62e0950f8p+1}}}},
                   {{{{1, nan}}}, {{{nan, nan}}}},
                   {{{{inf, inf}}}, {{{1, 0}}}},
                   {{{{-inf, -inf}}}, {{{-1, -0.0}}}},
                   {{{{inf, nan}}}, {{{1, 0}}}},
                   {{{{inf, 2}}}, {{{1, -0.0}}}},
                   {{{{-600, 2}}}, {{{-1, -0.0}}}},
                   {{{{1e30, -0.0}}}, {{{1, -0.0}}}},
                   {{{{nan, -0.0}}}, {{{nan, -0.0}}}},
                   {{{{nan, 5}}}, {{{nan, nan}}}},
               }});
}

TEST(ComplexElementary, Cos) {
  verify_both({"Cos",
               precisely<of_turned_argument<hyperbolic_cosine>>,
               {-80, 80},
               {
                   {{{{0, 0}}}, {{{1, -0.0}}}},
                   {{{{1, inf}}}, {{{inf, -inf}}}},
                   {{{{nan, 0}}}, {{{nan, 0}}}},
                   {{{{1, 1000}}}, {{{inf, -inf}}}, PUX_STATUS_OVERFLOW},
               }});
}

TEST(ComplexElementary, Sin) {
  verify_both({"Sin",
               precisely<of_turned<hyperbolic_sine>>,
               {-80, 80},
               {
                   {{{{0, 0}}}, {{{0, 0}}}},
                   {{{{1, inf}}}, {{{inf, inf}}}},
                   {{{{nan, 0}}}, {{{nan, 0}}}},
                   {{{{1, 1000}}}, {{{inf, inf}}}, PUX_STATUS_OVERFLOW},
               }});
}

TEST(ComplexElementary, Tan) {
  verify_both({"Tan",
               precisely<of_turned<hyperbolic_tangent>>,
               {-80, 80},
               {
                   {{{{0, 0}}}, {{{0, 0}}}},
                   {{{{1, inf}}}, {{{0, 1}}}},
                   {{{{0, 1000}}}, {{{0, 1}}}},
               }});
}

TEST(ComplexElementary, Acos) {
  verify_both({"Acos",
               precisely<arc_cosine>,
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
                   {{{{nan, inf}}}, {{{nan, -inf}}}},
                   {{{{inf, nan}}}, {{{nan, inf}}}},
                   {{{{0, nan}}}, {{{pi / 2, nan}}}},
                   {{{{2, nan}}}, {{{nan, nan}}}},
                   {{{{nan, 0}}}, {{{nan, nan}}}},
               }});
}

TEST(ComplexElementary, Acosh) {
  verify_both({"Acosh",
               precisely<area_cosine>,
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
                   {{{{-inf, nan}}}, {{{inf, nan}}}},
                   {{{{nan, inf}}}, {{{inf, nan}}}},
                   {{{{0, nan}}}, {{{nan, nan}}}},
                   {{{{nan, 0}}}, {{{nan, nan}}}},
               }});
}

TEST(ComplexElementary, Asinh) {
  verify_both({"Asinh",
               precisely<area_sine>,
               {-1e30, 1e30},
               {
                   {{{{-0.0, 0}}}, {{{-0.0, 0}}}},
                   {{{{nan, -0.0}}}, {{{nan, -0.0}}}},
                   {{{{-0.0, 0.5}}}, {{{-0.0, 0x1.0c152382d7366p-1}}}},
                   {{{{-0.0, -1}}}, {{{-0.0, -pi / 2}}}},
                   {{{{0, 2}}}, {{{0x1.5124271980435p+0, pi / 2}}}},
                   {{{{-0.0, -inf}}}, {{{-inf, -pi / 2}}}},
                   {{{{inf, inf}}}, {{{inf, pi / 4}}}},
                   {{{{-inf, 2}}}, {{{-inf, 0}}}},
                   {{{{3, -inf}}}, {{{inf, -pi / 2}}}},
                   {{{{nan, inf}}}, {{{inf, nan}}}},
                   {{{{-inf, nan}}}, {{{-inf, nan}}}},
                   {{{{0, nan}}}, {{{nan, nan}}}},
               }});
}

TEST(ComplexElementary, Asin) {
  verify_both({"Asin",
               precisely<of_turned<area_sine>>,
               {-1e30, 1e30},
               {
                   {{{{0, 0}}}, {{{0, 0}}}},
                   {{{{2, 0}}}, {{{pi / 2, 0x1.5124271980435p+0}}}},
                   {{{{2, -0.0}}}, {{{pi / 2, -0x1.5124271980435p+0}}}},
                   {{{{0.5, 0}}}, {{{0x1.0c152382d7366p-1, 0}}}},
                   {{{{nan, 0}}}, {{{nan, nan}}}},
               }});
}

// The real part is tiny beside large arguments.
TEST(ComplexElementary, Atanh) {
  verify_both({"Atanh",
               precisely<area_tangent>,
               {-1e10, 1e10},
               {
                   {{{{-0.0, -0.0}}}, {{{-0.0, -0.0}}}},
                   {{{{0, nan}}}, {{{0, nan}}}},
                   {{{{1, 0}}}, {{{inf, 0}}}},
                   {{{{-1, -0.0}}}, {{{-inf, -0.0}}}},
                   {{{{2, 0}}}, {{{0x1.193ea7aad030bp-1, pi / 2}}}},
                   {{{{-2, -0.0}}}, {{{-0x1.193ea7aad030bp-1, -pi / 2}}}},
                   {{{{0x1p+100, 0x1p+100}}}, {{{0x1p-101, pi / 2}}}},
                   {{{{-inf, -2}}}, {{{-0.0, -pi / 2}}}},
                   {{{{-inf, nan}}}, {{{-0.0, nan}}}},
                   {{{{nan, inf}}}, {{{0, pi / 2}}}},
                   {{{{3, -inf}}}, {{{0, -pi / 2}}}},
                   {{{{nan, 2}}}, {{{nan, nan}}}},
                   {{{{3, nan}}}, {{{nan, nan}}}},
               }});
}

TEST(ComplexElementary, Atan) {
  verify_both({"Atan",
               precisely<of_turned<area_tangent>>,
               {-1e10, 1e10},
               {
                   {{{{0, 0}}}, {{{0, 0}}}},
                   {{{{0, 2}}}, {{{pi / 2, 0x1.193ea7aad030bp-1}}}},
                   {{{{0, 1}}}, {{{0, inf}}}},
                   {{{{3, nan}}}, {{{nan, nan}}}},
               }});
}

// What both have in common: the angle of zeros, infinities and points of the real axis.
Values logarithms(double pi, double three_quarters) {
  return {
      {{{{0, 0}}}, {{{-inf, 0}}}},
      {{{{-0.0, -0.0}}}, {{{-inf, -pi}}}},
      {{{{1, 0}}}, {{{0, 0}}}},
      {{{{-1, -0.0}}}, {{{0, -pi}}}},
      {{{{0, 1}}}, {{{0, pi / 2}}}},
      {{{{-inf, inf}}}, {{{inf, three_quarters}}}},
      {{{{inf, -inf}}}, {{{inf, -pi / 4}}}},
      {{{{inf, -2}}}, {{{inf, -0.0}}}},
      {{{{nan, inf}}}, {{{inf, nan}}}},
      {{{{inf, nan}}}, {{{inf, nan}}}},
      {{{{nan, 2}}}, {{{nan, nan}}}},
      {{{{2, nan}}}, {{{nan, nan}}}},
  };
}

// Around |z| = 1 the real part keeps its bits.
TEST(ComplexElementary, Ln) {
  Function function = {"Ln", precisely<ln>, {-1e30, 1e30}, logarithms(pi, pi * 3 / 4)};
  verify_precision<PuxComplex8>(function, "c", {.la = 4, .ha = 1, .ep = 1});
  function.range = {-1e100, 1e100};
  function.listed.push_back({{{{0.6, 0.8}}}, {{{0x1.999999999999ap-56, 0x1.dac670561bb50p-1}}}, 0, true});
  function.listed.push_back({{{{-1, 1e-10}}}, {{{0x1.79ca10c924224p-68, 0x1.921fb5440bd7cp+1}}}, 0, true});
  function.listed.push_back({{{{0x1p+1000, 0x1p+1000}}}, {{{0x1.5abf335603bdbp+9, pi / 4}}}});
  verify_precision<PuxComplex16>(function, "z", {.la = 4, .ha = 1, .ep = 1});
}

TEST(ComplexElementary, Log10) {
  verify_both({"Log10",
               [](Z z) { return precisely<ln>(z) * (1 / log(Real(10))); },
               {-1e30, 1e30},
               logarithms(0x1.5d47c4cb2fba1p+0, 0x1.05f5d39863cb9p+0)});
}

// Powers go by the logarithm of the base in double precision: errors grow with the exponent's size.
template <class C> void verify_powers(std::string precision, double ulps, double large) {
  using T = decltype(C::re);
  constexpr T inf = INFINITY, nan = NAN;
  auto power = [](Z a, Z b) { return exponential(b * ln(a)); };
  std::vector<Listed<C, 2, 1>> listed = {
      {{{{-1, 0}, {2, 0}}}, {{{1, T(-0x1.1a62633145c07p-52)}}}},
      {{{{0, 1}, {0, 1}}}, {{{T(0x1.a9bcc46f767ep-3), 0}}}},
      {{{{0, 0}, {2, 0}}}, {{{0, 0}}}},
      {{{{0, 0}, {0, 0}}}, {{{nan, nan}}}},
      {{{{0, 0}, {-1, 0}}}, {{{inf, nan}}}},
      {{{{3, 4}, {0, 0}}}, {{{1, 0}}}},
      {{{{T(large), T(large)}, {2, 0.5}}}, {{{inf, -inf}}}, PUX_STATUS_OVERFLOW},
      {{{{T(large), T(large)}, {4, 0}}}, {{{-inf, inf}}}},
  };
  Bounds bounds = {.la = ulps, .ha = ulps, .ep = ulps * std::numeric_limits<T>::epsilon()};
  Subject<C, 2> pow = {precision + "Pow", power, {{{{-10, 10}, {-4, 4}}}}, bounds, listed};
  pow.by_magnitude = {true, true, true}, pow.samples = 3000;
  verify<C, 2>(pow);

  C b = {2, 0.5};
  Subject<C> powx = {precision + "Powx", [=](Z a) { return power(a, {b.re, b.im}); }, {{{{-10, 10}}}}, bounds, {}, b};
  for (const auto& [x, y, status, accurate_only, raises, flushing] : listed)
    if (x[1].re == b.re && x[1].im == b.im) powx.listed.push_back({{x[0]}, y, status});
  powx.by_magnitude = pow.by_magnitude, powx.samples = 3000;
  verify<C>(powx);
}

TEST(ComplexElementary, Pow) {
  verify_powers<PuxComplex8>("c", 0.71, 1e20);
  verify_powers<PuxComplex16>("z", 450, 1e200);
}

}  // namespace
