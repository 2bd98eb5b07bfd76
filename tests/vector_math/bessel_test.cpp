/*
 * Compares Bessel functions of the first and second kind and the modified ones, in float and
 * double, with references of higher precision. The references choose between MPFR, Hankel's
 * series, a recurrence over the order and a power series, depending on order and argument. Each
 * accuracy test fills a Subject, and check adds sample counts, flag rules and error scales by the
 * kind of function before verify runs it. The last tests call the kernels for single points, at
 * orders and arguments where the way of computing matters.
 */
#include <cmath>
#include <limits>
#include <vector>

#include "qor/pux_functions.h"
#include "vector_math/function_test.h"

namespace {

constexpr int overflow = PUX_STATUS_OVERFLOW;
// Both convert exactly to double, so the lists for either precision use them.
constexpr float inf = INFINITY, nan = NAN;

// J + iY for an order of 0 or 1 and x >= 40 by Hankel's series, whose terms fall below 2^-100. MPFR is slow there.
RealComplex hankel(int n, const Real& x) {
  Real p = 1, q = 0, term = 1;
  // Even terms go to p and odd ones to q, with signs in the pattern + - - + from k = 1. The series
  // diverges in the end: its smallest term is about e^(-2x), which is 2^-115 at x = 40 and meets
  // the limit. At x = 30 it would be about 2^-87, and the loop wouldn't stop.
  for (int k = 1; abs(term) > 0x1p-100; ++k) {
    term = term * (4 * n * n - (2 * k - 1) * (2 * k - 1)) / (8 * k) / x;
    (k % 2 ? q : p) += k & 2 ? -term : term;
  }
  // The usual amplitude is sqrt(2 / (pi x)). Its sqrt 2 cancels against the one left out of c and
  // s.
  const Real sine = sin(x), cosine = cos(x), amplitude = 1 / sqrt(mpfr::const_pi() * x);
  const Real c = n ? sine - cosine : sine + cosine, s = n ? -sine - cosine : sine - cosine;  // of the phase, by sqrt 2
  return {amplitude * (p * c - q * s), amplitude * (p * s + q * c)};
}

// Order n from orders 0 and 1.
Real upward(int n, const Real& x, Real previous, Real current) {
  for (int k = 1; k < n; ++k) {
    // This is C(k+1) = 2k / x * C(k) - C(k-1). The new value overwrites the older one, and the
    // swap restores the order. For n = 1 the loop doesn't run and current is returned.
    previous = 2 * k * current / x - previous;
    swap(previous, current);
  }
  return current;
}

// 100 bits are enough, and much quicker than more.
template <int n> Real first_kind(Real x) {
  if (x < 0) return n % 2 ? -first_kind<n>(-x) : first_kind<n>(-x);
  // Below 40 Hankel's series isn't precise enough. Below n the upward recurrence would lose the
  // shrinking J among errors that grow like Y. Both cases go to MPFR.
  if (x < std::max(40, n)) return besseljn(n, x.setPrecision(100));
  return n < 2 ? hankel(n, x).re : upward(n, x, hankel(0, x).re, hankel(1, x).re);
}
template <int n> Real second_kind(Real x) {
  if (x < 0) return NAN;
  // Y grows with the order once that exceeds x, so the recurrence is stable upward for any
  // positive x and needs no limit at n.
  if (n >= 2) return upward(n, x, second_kind<0>(x), second_kind<1>(x));
  return x < 40 ? besselyn(n, x.setPrecision(100)) : hankel(n, x).im;
}

// The modified functions, by their series, whose terms have one sign.
template <int n> Real modified(Real x) {
  // Beyond 800 the result exceeds the range of double in any case, so the series is skipped. The
  // product with x gives order 1 its odd sign.
  if (abs(x) > 800) return n ? x * INFINITY : Real(INFINITY);
  x.setPrecision(100);
  // The first term (x / 2)^n / n! is written without the factorial, which holds for orders 0 and
  // 1. At x = 0 order 1 starts with a zero term, so the loop doesn't run and the sum stays 0.
  Real sum = 0, term = n ? x / 2 : Real(1), square = x * x / 4;
  for (int k = 1; abs(term) > abs(sum) * 1e-25; ++k) {
    sum += term;
    term *= square / k / (k + n);
  }
  return sum;
}

// Y's results at 0 and below are constants, and so are the infinities of I well beyond the first that overflows.
template <class T> int y_flags(const Case<T, 1>& c) {
  // The sign is tested before the pole, so a negative subnormal counts as invalid even when
  // flushed, in line with the NaN listed for -0x1p-1074 in Y0.
  const bool flushed = c.flushing && std::fpclassify(c.x[0]) == FP_SUBNORMAL;
  return c.x[0] < 0 ? FE_INVALID : c.x[0] == 0 || flushed ? FE_DIVBYZERO : 0;
}
template <class T> int i_flags(const Case<T, 1>& c) {
  // The limits lie slightly above the first overflows, which are near 91.9 and 713.99. The listed
  // 93 and 715 are beyond them.
  return std::abs(c.x[0]) > (sizeof(T) == 4 ? 92 : 714) ? FE_OVERFLOW : 0;
}

// The amplitude of the oscillation, for x >= n. The last term keeps it finite at x = n, and is small beside the others.
Real amplitude(int n, const Real& x) {
  // At n = x = 100 this gives about 0.194. The values listed in Orders for that point, 0.0964 and
  // -0.1669, have a hypotenuse of 0.193.
  return sqrt(2 / (mpfr::const_pi() * sqrt(x * x - n * n + 0.62 * std::pow(n, 4.0 / 3))));
}

// Where Hankel's series serves orders 0 and 1, results next to the zeros have errors of a fixed size.
Real low_order_scale(const Case<double, 1>& c, const Real& due) {
  const double x = std::abs(c.x[0]);
  // At x = 100 the amplitude is about 0.08, so a result close to a zero is judged as if its size
  // were 0.005.
  return x < 38.5 ? due : max(abs(due), amplitude(0, x) / 16);
}

// With higher orders that holds for all zeros, and errors count as if the result lay at a crest.
template <class T, int n> Real crest_scale(const Case<T, 1>& c, const Real& due) {
  const double x = std::abs(c.x[0]);
  // Below n the functions don't oscillate and have no zeros, so the error stays relative to the
  // result itself.
  return x < n ? due : max(abs(due), amplitude(n, x));
}

// One kernel serves every accuracy.
template <class T> Bounds ulps(double bound) { return {bound, bound, bound * std::numeric_limits<T>::epsilon()}; }

// J and Y return a NaN as it is.
template <class T> void check(Subject<T> subject) {
  // The first letter of the name is the precision, so "dYn" gives Y.
  const char kind = subject.name[1];  // J, Y or I
  subject.samples = subject.scalar ? 1500 : 4000;
  subject.copies_nans = kind != 'I';
  if (kind == 'Y') subject.unfitting_flags = y_flags<T>;
  if (kind == 'I') subject.unfitting_flags = i_flags<T>;
  // The scale takes a Case of double and wouldn't compile for float. Subjects with an order bring
  // their own scale, which must not be replaced.
  if constexpr (sizeof(T) == 8)
    if (kind != 'I' && !subject.scalar) subject.error_scale = low_order_scale;
  verify(subject);
}

TEST(Bessel, J0) {
  check<float>({.name = "sJ0",
                .reference = first_kind<0>,
                .ranges = {{{-1, 1}}, {{-40, 40}}, {{-1e38, 1e38}}},
                .bounds = ulps<float>(0.54),
                .listed = {{{0}, {1}}, {{-inf}, {0}}, {{nan}, {nan}}}});
  // The second listed argument is the double nearest to the first zero of J0. The result of about
  // -6e-17 comes entirely from the rounding of that zero, so the kernel must know the zero to more
  // than double precision.
  check<double>(
      {.name = "dJ0",
       .reference = first_kind<0>,
       .ranges = {{{-1, 1}}, {{-40, 40}}, {{-1e300, 1e300}}},
       .bounds = ulps<double>(1.6),
       .listed = {{{0}, {1}}, {{2.404825557695773}, {-0x1.19b7921f03c8ep-54}}, {{-inf}, {0}}, {{nan}, {nan}}}});
}

TEST(Bessel, J1) {
  check<float>({.name = "sJ1",
                .reference = first_kind<1>,
                .ranges = {{{-1, 1}}, {{-40, 40}}, {{-1e38, 1e38}}},
                .bounds = ulps<float>(0.519),
                .listed = {{{0}, {0}}, {{-0.0f}, {-0.0f}}, {{-inf}, {-0.0f}}, {{inf}, {0}}, {{nan}, {nan}}}});
  // J1 is odd, so zeros and infinities give zeros with the sign of the argument. The third point
  // again lies next to a zero of the function.
  check<double>({.name = "dJ1",
                 .reference = first_kind<1>,
                 .ranges = {{{-1, 1}}, {{-40, 40}}, {{-1e300, 1e300}}},
                 .bounds = ulps<double>(1.6),
                 .listed = {{{0}, {0}},
                            {{-0.0}, {-0.0}},
                            {{3.8317059702075125}, {-0x1.1b9c1c3fb286fp-54}},
                            {{-inf}, {-0.0}},
                            {{inf}, {0}},
                            {{nan}, {nan}}}});
}

TEST(Bessel, Y0) {
  check<float>({.name = "sY0",
                .reference = second_kind<0>,
                .ranges = {{{0, 1}}, {{0, 40}}, {{0, 1e38}}},
                .bounds = ulps<float>(0.5),
                .listed = {{{0}, {-inf}}, {{-0.0f}, {-inf}}, {{-1}, {nan}}, {{inf}, {0}}, {{nan}, {nan}}}});
  // Y0 grows like a logarithm, so even the smallest subnormal argument gives a finite result,
  // about -474.
  check<double>({.name = "dY0",
                 .reference = second_kind<0>,
                 .ranges = {{{0, 1}}, {{0, 40}}, {{0, 1e300}}},
                 .bounds = ulps<double>(1.6),
                 .listed = {{{0}, {-inf}},
                            {{-0.0}, {-inf}},
                            {.x = {-0x1p-1074}, .y = {nan}, .flushing = true},
                            {{0x1p-1074}, {-0x1.d9ffc3469e1b3p+8}},
                            {{0.8935769662791675}, {-0x1.af74bfa0f1304p-56}},
                            {{-1}, {nan}},
                            {{inf}, {0}},
                            {{nan}, {nan}}}});
}

TEST(Bessel, Y1) {
  check<float>({.name = "sY1",
                .reference = second_kind<1>,
                .ranges = {{{0, 1}}, {{0, 40}}, {{0, 1e38}}},
                .bounds = ulps<float>(0.5),
                .listed = {{{0}, {-inf}}, {{-0.0f}, {-inf}}, {{-1}, {nan}}, {{inf}, {0}}, {{nan}, {nan}}}});
  // Near 0 this is about -2 / (pi x). At 1e-309 that would be -6.4e308, beyond double, while the
  // smallest normal argument still gives a finite result.
  check<double>({.name = "dY1",
                 .reference = second_kind<1>,
                 .ranges = {{{0, 1}}, {{0, 40}}, {{0, 1e300}}},
                 .bounds = ulps<double>(1.6),
                 .listed = {{{0}, {-inf}},
                            {{-0.0}, {-inf}},
                            {{1e-309}, {-inf}},
                            {{0x1p-1022}, {-0x1.45f306dc9c883p+1021}},
                            {{2.197141326031017}, {0x1.cf9f8d5e1a475p-56}},
                            {{-1}, {nan}},
                            {{inf}, {0}},
                            {{nan}, {nan}}}});
}

TEST(Bessel, I0) {
  // The second and third points are neighbouring floats: one gives the last finite result and the
  // next overflows. An infinite argument gives infinity without an overflow status.
  check<float>({.name = "sI0",
                .reference = modified<0>,
                .ranges = {{{-91.9, 91.9}}, {{-20, 20}}},
                .bounds = ulps<float>(0.99),
                .listed = {{{0}, {1}},
                           {{91.90076446533203f}, {0x1.fffffap+127f}},
                           {{91.90077209472656f}, {inf}, overflow},
                           {{-93}, {inf}, overflow},
                           {{-inf}, {inf}},
                           {{nan}, {nan}}}});
  check<double>({.name = "dI0",
                 .reference = modified<0>,
                 .ranges = {{{-713.98, 713.98}}, {{-20, 20}}},
                 .bounds = ulps<double>(1.6),
                 .listed = {{{0}, {1}},
                            {{713.9869085439682}, {0x1.ffffffffffd74p+1023}},
                            {{713.9869085439683}, {inf}, overflow},
                            {{-715}, {inf}, overflow},
                            {{-inf}, {inf}},
                            {{nan}, {nan}}}});
}

TEST(Bessel, I1) {
  // The float list expects +0 for -0, while the double list below expects the sign to be kept. I1
  // is smaller than I0, so it overflows slightly later, past 91.906 instead of 91.9007.
  check<float>({.name = "sI1",
                .reference = modified<1>,
                .ranges = {{{-91.9, 91.9}}, {{-20, 20}}},
                .bounds = ulps<float>(0.83),
                .listed = {{{0}, {0}},
                           {{-0.0f}, {0}},
                           {{91.90625762939453f}, {0x1.ffff0ep+127f}},
                           {{91.90626525878906f}, {inf}, overflow},
                           {{-93}, {-inf}, overflow},
                           {{-inf}, {-inf}},
                           {{nan}, {nan}}}});
  check<double>({.name = "dI1",
                 .reference = modified<1>,
                 .ranges = {{{-713.98, 713.98}}, {{-20, 20}}},
                 .bounds = ulps<double>(3.2),
                 .listed = {{{-0.0}, {-0.0}},
                            {{713.9876098185422}, {0x1.ffffffffffc38p+1023}},
                            {{-713.9876098185423}, {-inf}, overflow},
                            {{715}, {inf}, overflow},
                            {{-inf}, {-inf}},
                            {{nan}, {nan}}}});
}

// For a negative odd order, which also loses its fraction.
template <class T, int n> void check_order(double j_bound, double y_bound) {
  const bool single = sizeof(T) == 4;
  // For n = 3 the order is -3.9, which must be cut to -3; rounding or floor would make it -4.
  // Negating a zero of type T gives -0, which an integer 0 couldn't.
  const T order = T(-n - 0.9), zero = 0, least = std::numeric_limits<T>::min();
  // For odd n the function of order -n is the negative of that of order n, hence the minus in the
  // reference. The wide range ends at 2002 for n = 3 and at 24650 for n = 301.
  check<T>(
      {.name = single ? "sJn" : "dJn",
       .reference = [](Real x) { return -first_kind<n>(x); },
       .ranges = {{{-2 * n, 2 * n}}, {{0, n * n / 4 + 2000}}},
       .bounds = ulps<T>(j_bound),
       .listed = {{{0}, {-zero}},
                  {{-zero}, {0}},
                  {{least}, {single || n < 128 ? -zero : zero}},  // from order 128 on, an early underflow has no sign
                  {{inf}, {single ? zero : -zero}},
                  {{-inf}, {0}},
                  {{nan}, {nan}}},
       .scalar = order,
       // For this order, the double results are +0 there, though some would be subnormal or -0.
       .wider_bound = [=](const Case<T, 1>& c) { return !single && n >= 128 && std::abs(c.x[0]) < 18.3 ? inf : 0; },
       .error_scale = crest_scale<T, n>});
  // At 0 the result is -inf in spite of the negated order, but the smallest normal argument gives
  // +inf, the overflow of -Y.
  check<T>(
      {.name = single ? "sYn" : "dYn",
       .reference = [](Real x) { return -second_kind<n>(x); },
       .ranges = {{{0, 2 * n}}, {{0, n * n / 4 + 2000}}},
       .bounds = ulps<T>(y_bound),
       .listed = {{{0}, {-inf}}, {{-zero}, {-inf}}, {{-1}, {nan}}, {{inf}, {-zero}}, {{nan}, {nan}}, {{least}, {inf}}},
       .scalar = order,
       .error_scale = crest_scale<T, n>});
}
TEST(Bessel, LowOrder) {
  check_order<float, 3>(0.51, 0.51);
  check_order<double, 3>(8.1, 5.2);
}
TEST(Bessel, HighOrder) {
  check_order<float, 301>(0.51, 0.51);
  // Order 301 also reaches the branches for orders from 128 on. In double its bounds are far wider
  // than at order 3, while float keeps 0.51.
  check_order<double, 301>(240, 180);
}

double at(PuxScalarArgKernel<double>* function, double n, double x) {
  double y;
  function(1, &x, n, &y);
  return y;
}

// Each way of computing, where it begins and ends. Beyond x = n errors are measured against the amplitude.
TEST(Bessel, Orders) {
  struct {
    double n, x, j, y;
  } cases[] = {
      {2, 2.8, 0.47768549540173644, -0.24766927590029214},
      {2, 2.9, 0.48322705049065495, -0.2038151798516468},
      {2, 1039, -0.0019773004948162231, -0.024674174773499494},
      {2, 1040, 0.019684765416357022, -0.014988177613466174},
      {100, 19, 2.5856336302772514e-61, -1.2539148123956089e+58},
      {100, 21, 4.7020149981143134e-57, -6.924062750096571e+53},
      {100, 99.9, 0.094478321994195313, -0.17026004583972873},
      {100, 100, 0.096366673295861547, -0.1669214114175765},
      {100, 5000, 0.0040797698516356644, -0.010521639806871765},
      {300, 100, 3.5203666218469364e-109, -3.19681593626643e+105},
      {2000, 41000, 0.0039388545353835139, -0.00017675803338586686},
      {5000, 4950, 0.00013011978139779723, -3.480036660005994},
      {5152, 5000, 1.6503391700390942e-13, -1552844235.2904384},
  };
  for (auto [n, x, j, y] : cases) {
    // The tolerance grows with the order: 1.1e-14 at n = 100 and about 5e-13 at n = 5152.
    double few = 1e-16 * (10 + n), size = std::hypot(j, y);
    EXPECT_NEAR(at(_puxdJn, n, x), j, few * (x < n ? j : size)) << n << ' ' << x;
    // Multiplied by y, this allows an absolute error of few * size. Below n, Y dominates the size,
    // so it amounts to a relative error there.
    EXPECT_NEAR(at(_puxdYn, n, x) / y, 1, few * size / std::abs(y)) << n << ' ' << x;
  }
  // At x = 1000 these orders, and a NaN as order, give the limits for a large order: 0 for J and
  // an overflow to -inf for Y.
  for (double n : {6000.0, 0x1p40, double(nan)}) {
    EXPECT_EQ(at(_puxdJn, n, 1000), 0);
    // Flags stay raised until cleared, so one left by an earlier call would make the check below
    // pass.
    std::feclearexcept(FE_ALL_EXCEPT);
    EXPECT_EQ(at(_puxdYn, n, 1000), -inf);
    EXPECT_TRUE(std::fetestexcept(FE_OVERFLOW));
  }
  // Both true values, near 1e-426 and 1e-378, underflow, but only the second keeps its negative
  // sign. EXPECT_EQ would take the two zeros as equal, so same is used.
  EXPECT_TRUE(same(at(_puxdJn, 159, -0.25), 0.0));
  EXPECT_TRUE(same(at(_puxdJn, 159, -0.5), -0.0));
}

// The recurrence would take 10^8 steps, and lose three digits on its way.
TEST(Bessel, HugeOrder) {
  // The order still shifts the phase by about n^2 / (2x) = 2 radians, so it can't be neglected
  // even at this x. The amplitude is 1.6e-8, which makes the tolerance about 2e-15 of it.
  EXPECT_NEAR(at(_puxdJn, 1e8, 2.5e15), -1.5621399547326846e-08, 3e-23);
  EXPECT_NEAR(at(_puxdYn, 1e8, 2.5e15), -3.2588011798527096e-09, 3e-23);
}

}  // namespace
