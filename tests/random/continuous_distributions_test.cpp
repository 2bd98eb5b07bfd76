// Continuous distributions: their laws, the formulas that make their numbers, and what a call leaves behind.
#include <immintrin.h>

#include <algorithm>
#include <cfenv>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <numbers>
#include <random>

#include "core_controls.h"
#include "qor/kiv_distributions.h"
#include "qor/pux_service.h"
#include "random/stream.h"
#include "support/by_precision.h"

namespace {
constexpr double pi = std::numbers::pi, inf = INFINITY;
// Index 0 serves float and index 1 double: ln 2^-149 is -103.279 and ln 2^-1074 is -744.440. Tests
// that feed zeros expect these finite values where a plain logarithm would give minus infinity.
constexpr double least_ln[] = {-103.2789306640625, -744.4400719213812};  // of the smallest float and double

// Written with erfc and not 1 + erf, so that the left tail keeps its relative precision; x = 0
// gives erfc(0) / 2 = 0.5.
double normal_cdf(double x) { return std::erfc(-x / std::sqrt(2)) / 2; }

// The incomplete gamma and beta functions, as series of positive terms.
double gamma_cdf(double alpha, double x) {
  if (x <= 0) return 0;
  // The first term is x^alpha e^-x / Gamma(alpha + 1). It is formed from logarithms, because the
  // power and the gamma function could each overflow where their quotient doesn't.
  double term = std::exp(alpha * std::log(x) - x - std::lgamma(alpha + 1)), sum = 0;
  // Terms can grow before they shrink, so a small one isn't always the end. With alpha = 1 and x =
  // 100 the first is about 4e-42, and only k < x keeps the sum going until the large terms have
  // been added.
  for (int k = 1; term > 1e-12 || k < x; ++k) {
    sum += term;
    term *= x / (alpha + k);
  }
  return sum;
}
double beta_cdf(double p, double q, double x) {
  // The reflection brings x to at most 0.5, where the ratio of neighbouring terms tends to x and
  // the series ends quickly. It recurses once at most, since 1 - x is then below 0.5; an x of 1 or
  // more ends as 1 - 0.
  if (x > 0.5) return 1 - beta_cdf(q, p, 1 - x);
  if (x <= 0) return 0;
  // log1p keeps the digits of a tiny x: for q = 1e10 typical numbers lie near 1e-10, and an error
  // in log(1 - x) would be multiplied by q.
  double term =
             std::exp(p * std::log(x) + q * std::log1p(-x) + std::lgamma(p + q) - std::lgamma(p + 1) - std::lgamma(q)),
         sum = 0;
  for (int k = 1; term > 1e-12; ++k) {
    sum += term;
    term *= x * (p + q + k - 1) / (p + k);
  }
  return sum;
}

// One distribution with its parameters fixed: how to draw n numbers from a stream, and the
// distribution function these must follow. The law is computed in double for both precisions.
template <class T> struct Case {
  const char* name;
  std::function<int(StreamState*, int, T*)> draw;
  std::function<double(double)> cdf;
  // Where this is false, only the sticky exception flags may differ after the call; masks,
  // rounding and the other control bits must still come back.
  bool own_environment = true;  // the call brings back all of MXCSR
  // Only these cases get a tolerance when they are drawn in portions; the others must agree
  // exactly.
  bool pairs = false;           // a pair that is cut by a call's end is rounded otherwise than a whole one
};

// The table that most of the typed tests below walk through, so a case added here is also drawn in
// portions, with odd thread settings, from callers' generators and with counts of 0 and -1.
template <class T> std::vector<Case<T>> all_cases() {
// The parameters follow the result pointer, and __VA_OPT__ adds the comma before them only if
// there are some. by_precision picks the float or the double entry point by T.
#define DRAW(name, method, ...)                                                                              \
  [](StreamState* stream, int n, T* r) {                                                                     \
    return by_precision<T>(_kivsRng##name, _kivdRng##name)(method, stream, n, r __VA_OPT__(, ) __VA_ARGS__); \
  }
  auto gaussian = [](double x) { return normal_cdf((x + 1) / 2); };
  // A result is 3 + 2 exp(1 + 0.5 z), which the law undoes from outside in: x = 3 + 2e gives
  // log(e) = 1, then z = 0 and a probability of 0.5. Nothing lies at or below 3, where the
  // logarithm has no value.
  auto lognormal = [](double x) { return x <= 3 ? 0 : normal_cdf((std::log((x - 3) / 2) - 1) / 0.5); };
  // Displacement 3 and scale 2 are taken off before the standard law is asked. The inner lambda
  // holds alpha by value, since it outlives this call.
  auto gamma = [](double alpha) { return [=](double x) { return gamma_cdf(alpha, (x - 3) / 2); }; };
  // A chi-square number with nu degrees of freedom is twice a gamma number of shape nu / 2.
  auto chi_square = [](double nu) { return [=](double x) { return gamma_cdf(nu / 2, x / 2); }; };
  // These numbers are spread over [-1, 1], so (x + 1) / 2 takes them back to the unit interval.
  auto beta = [](double p, double q) { return [=](double x) { return beta_cdf(p, q, (x + 1) / 2); }; };
  auto unit_beta = [](double p, double q) { return [=](double x) { return beta_cdf(p, q, x); }; };
  constexpr T large = sizeof(T) == 4 ? 0x1p15 : 0x1p24;  // from this shape on, beta numbers come from gamma numbers
  // For float, beta(5e4, 30) lies about 30 / 5e4 = 6e-4 below 1, where neighbouring floats are
  // 6e-8 apart. A much larger shape would crowd the numbers onto a few values, and the distance
  // from the law would grow through rounding alone.
  constexpr T larger = sizeof(T) == 4 ? 5e4 : 1e10;      // whose numbers, near 1, T can still tell apart
  return {
      {"uniform", DRAW(Uniform, 0, -1, 3), [](double x) { return (x + 1) / 4; }, false},
      {"Gaussian 0", DRAW(Gaussian, GaussianBoxMuller, -1, 2), gaussian},
      {"Gaussian 1", DRAW(Gaussian, GaussianBoxMuller2, -1, 2), gaussian, true, true},
      {"Gaussian 2", DRAW(Gaussian, GaussianInverse, -1, 2), gaussian},
      {"lognormal 0", DRAW(Lognormal, 0, 1, T(0.5), 3, 2), lognormal, false, true},
      {"lognormal 1", DRAW(Lognormal, 1, 1, T(0.5), 3, 2), lognormal, false},
      {"exponential", DRAW(Exponential, 0, 1, 2), [](double x) { return 1 - std::exp((1 - x) / 2); }},
      {"Laplace", DRAW(Laplace, 0, 1, 2),
       [](double x) { return x < 1 ? std::exp((x - 1) / 2) / 2 : 1 - std::exp((1 - x) / 2) / 2; }},
      {"Gumbel", DRAW(Gumbel, 0, 1, 2), [](double x) { return 1 - std::exp(-std::exp((x - 1) / 2)); }},
      {"Cauchy", DRAW(Cauchy, 0, 3, 2), [](double x) { return 0.5 + std::atan((x - 3) / 2) / pi; }, false},
      {"Rayleigh", DRAW(Rayleigh, 0, 1, 2), [](double x) { return 1 - std::exp(-(x - 1) * (x - 1) / 4); }},
      {"Weibull", DRAW(Weibull, 0, 3, 1, 2), [](double x) { return 1 - std::exp(-std::pow((x - 1) / 2, 3)); }},
      {"gamma 0.3", DRAW(Gamma, 0, T(0.3), 0, 1), [](double x) { return gamma_cdf(0.3, x); }},
      {"gamma 0.8", DRAW(Gamma, 0, T(0.8), 3, 2), gamma(0.8)},
      {"gamma 1", DRAW(Gamma, 0, 1, 3, 2), gamma(1)},
      {"gamma 1.1", DRAW(Gamma, 0, T(1.1), 3, 2), gamma(1.1)},
      {"gamma 20", DRAW(Gamma, 0, 20, 3, 2), gamma(20)},
      {"chi-square 1", DRAW(ChiSquare, 0, 1), chi_square(1), false},
      {"chi-square 3", DRAW(ChiSquare, 0, 3), chi_square(3), false},
      {"chi-square 5", DRAW(ChiSquare, 0, 5), chi_square(5), false},
      {"chi-square 6", DRAW(ChiSquare, 0, 6), chi_square(6), false},
      {"chi-square 16", DRAW(ChiSquare, 0, 16), chi_square(16), false},
      {"chi-square 18", DRAW(ChiSquare, 0, 18), chi_square(18), false},
      {"beta 0.5 0.4", DRAW(Beta, 0, T(0.5), T(0.4), -1, 2), beta(0.5, 0.4)},
      {"beta 0.8 0.9", DRAW(Beta, 0, T(0.8), T(0.9), -1, 2), beta(0.8, 0.9)},
      {"beta 0.5 3", DRAW(Beta, 0, T(0.5), 3, -1, 2), beta(0.5, 3)},
      {"beta 3 0.5", DRAW(Beta, 0, 3, T(0.5), -1, 2), beta(3, 0.5)},
      {"beta 1.5 4", DRAW(Beta, 0, T(1.5), 4, -1, 2), beta(1.5, 4)},
      {"beta 1 2", DRAW(Beta, 0, 1, 2, -1, 2), beta(1, 2)},
      {"beta 2 1", DRAW(Beta, 0, 2, 1, -1, 2), beta(2, 1)},
      {"beta 2 large-1", DRAW(Beta, 0, 2, large - 1, 0, 1), unit_beta(2, large - 1)},
      {"beta 2 large", DRAW(Beta, 0, 2, large, 0, 1), unit_beta(2, large)},
      {"beta larger 30", DRAW(Beta, 0, larger, 30, 0, 1), unit_beta(larger, 30)},
      {"beta larger 0.99", DRAW(Beta, 0, larger, T(0.99), 0, 1), unit_beta(larger, 0.99)},
      {"beta 2 1e10", DRAW(Beta, 0, 2, T(1e10), 0, 1), unit_beta(2, 1e10)},
      {"beta 0.3 1e8", DRAW(Beta, 0, T(0.3), T(1e8), 0, 1), unit_beta(0.3, 1e8)},
      {"beta 1 1e8", DRAW(Beta, 0, 1, T(1e8), 0, 1), unit_beta(1, 1e8)},
      {"beta 1e6 1e6", DRAW(Beta, 0, T(1e6), T(1e6), 0, 1), unit_beta(1e6, 1e6)},
  };
#undef DRAW
}

// In a process of its own, since a routine that was found once stays known.
TEST(TriangularMultiplies, DoNothingWithoutTheCoreRoutine) {
  // The threadsafe style starts the test program anew for the child, while a plain fork would
  // inherit any routine that earlier tests had already found.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto run = [] {
    const int one = 1;
    const double two = 2, matrix = 3;
    double b = 5;
    // All matrices are one by one, so the whole product is b = 2 * 3 * 5 = 30.
    auto multiply = [&] { qor_blas4pux_dptrmm("L", "L", "N", "N", &one, &one, &two, &matrix, &b, &one); };
    // This has to come before the first multiplication, which is when the routine is looked up.
    core_hide_routine("qor_blas_dptrmm");
    multiply();
    const double untouched = b;
    // With the routine visible again the second call must find it, so a failed search must not be
    // remembered as final.
    core_hide_routine(nullptr);
    multiply();
    // The exit status carries the verdict, since a failed expectation inside the child wouldn't
    // reach the parent's results.
    std::exit(untouched == 5 && b == 30 ? EXIT_SUCCESS : EXIT_FAILURE);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(EXIT_SUCCESS), "");
}

// Counts the live blocks before a test and again in TearDown. By then the body's streams are
// destroyed, so a difference means that a call kept memory, also on its error paths.
template <class T> class Continuous : public testing::Test {
  i64 blocks = core_live_blocks();
  void TearDown() override { EXPECT_EQ(core_live_blocks(), blocks); }
};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(Continuous, Precisions);

TYPED_TEST(Continuous, FollowTheirLaws) {
  using T = TypeParam;
  // Only every 50th of the sorted numbers is compared, which saves most of the slow series.
  // Without ties the share of numbers passed moves by just 50 / 100000 = 0.0005 between two
  // comparisons.
  constexpr int n = 100000, step = 50;
  std::vector<T> r(n);
  for (const Case<T>& c : all_cases<T>()) {
    // Each law starts from a new stream with a fixed seed, so its result is the same in every run
    // and doesn't depend on the cases before it.
    Stream stream(BRNG_MT19937, {1});
    ASSERT_EQ(c.draw(stream.state, n, r.data()), 0);
    std::sort(r.begin(), r.end());
    double distance = 0;
    for (int i = 0; i < n; i += step) {
      // Equal numbers, which are common in float, have to be counted together: in 1, 2, 2, 3 the
      // share up to 2 is 3 / 4 from either of the 2s. The search can start at i because the
      // numbers are sorted.
      const auto upto = std::upper_bound(r.begin() + i, r.end(), r[i]) - r.begin();
      distance = std::max(distance, std::abs(c.cdf(r[i]) - double(upto) / n));
    }
    // The Kolmogorov-Smirnov bound: a distance d is exceeded with a probability near 2 exp(-2 n
    // d^2), which is 2 exp(-8) = 0.00067 here. For n = 100000 the limit on d itself is 0.0063.
    EXPECT_LT(distance * std::sqrt(n), 2) << c.name;  // one time in 1500 it's more
  }
}

TYPED_TEST(Continuous, GiveTheSameNumbersInPortions) {
  using T = TypeParam;
  constexpr int n = 5000;
  std::mt19937 random;
  for (const Case<T>& c : all_cases<T>()) {
    Stream stream(BRNG_MT19937, {2}), other(stream);
    std::vector<T> r(n), portions(n);
    ASSERT_EQ(c.draw(stream.state, n, r.data()), 0);
    for (int done = 0; done < n;) {
      ASSERT_NO_FATAL_FAILURE(other.replace(random() % 2)) << c.name;  // with what it keeps for its next call
      // Three portions in four have 1 to 7 numbers, the others 0 to 1499, so both short tails and
      // long blocks are cut at many places. An empty portion leaves `done` alone and must not move
      // the stream.
      const int portion = std::min(n - done, int(random() % 4 ? 1 + random() % 7 : random() % 1500));
      ASSERT_EQ(c.draw(other.state, portion, portions.data() + done), 0);
      done += portion;
    }
    // A tolerance of 0 makes the comparison exact. For the pairs it grows with the number: a float
    // result of 3 may differ by 2e-6 * 4 = 8e-6.
    const double tolerance = !c.pairs ? 0 : sizeof(T) == 4 ? 2e-6 : 1e-7;
    for (int i = 0; i < n; ++i) ASSERT_NEAR(r[i], portions[i], tolerance * (1 + std::abs(r[i]))) << c.name << " " << i;
  }
}

// Each result from so many uniform numbers u, in the order of the stream.
TYPED_TEST(Continuous, AreMadeOfUniformNumbersByTheirFormulas) {
  using T = TypeParam;
// Unlike the macro in all_cases, this one takes the whole argument list, with method, stream,
// count and result spelled out in each row.
#define DRAW(name, ...) \
  [](StreamState* s, int n, T* r) { return by_precision<T>(_kivsRng##name, _kivdRng##name)(__VA_ARGS__); }
  const struct {
    const char* name;
    std::function<int(StreamState*, int, T*)> draw;
    // Every `results` results use up `numbers` uniform numbers: Gaussian 0 spends two on one
    // result, Gaussian 1 spends two on a sine and a cosine.
    int numbers, results;
    std::function<double(const T* u, int which)> formula;
    double tolerance = 4e-6;
  } cases[] = {
      {"Gaussian 0", DRAW(Gaussian, 0, s, n, r, 1, 2), 2, 1,
       [](auto* u, int) { return 1 + 2 * std::sqrt(-2 * std::log(u[0])) * std::sin(2 * pi * u[1]); }},
      {"Gaussian 1", DRAW(Gaussian, 1, s, n, r, 1, 2), 2, 2,
       [](auto* u, int which) {
         const double angle = 2 * pi * u[1];
         return 1 + 2 * std::sqrt(-2 * std::log(u[0])) * (which ? std::cos(angle) : std::sin(angle));
       }},
      {"exponential", DRAW(Exponential, 0, s, n, r, 3, 2), 1, 1, [](auto* u, int) { return 3 - 2 * std::log(u[0]); }},
      {"Laplace", DRAW(Laplace, 0, s, n, r, 3, 2), 2, 1,
       [](auto* u, int) { return 3 + (u[1] > 0.5 ? 2 : -2) * std::log(u[0]); }},
      {"Gumbel", DRAW(Gumbel, 0, s, n, r, 3, 2), 1, 1, [](auto* u, int) { return 3 + 2 * std::log(-std::log(u[0])); }},
      {"Rayleigh", DRAW(Rayleigh, 0, s, n, r, 3, 2), 1, 1,
       [](auto* u, int) { return 3 + 2 * std::sqrt(-std::log(u[0])); }},
      {"Weibull", DRAW(Weibull, 0, s, n, r, 3, 4, 2), 1, 1,
       [](auto* u, int) { return 4 + 2 * std::cbrt(-std::log(u[0])); }},
      {"chi-square 4", DRAW(ChiSquare, 0, s, n, r, 4), 2, 1,
       [](auto* u, int) { return -2 * std::log(double(u[0]) * u[1]); }, 4e-4},
      {"beta 1 2", DRAW(Beta, 0, s, n, r, 1, 2, 1, 2), 1, 1, [](auto* u, int) { return 3 - 2 * std::sqrt(u[0]); }},
      {"beta 2 1", DRAW(Beta, 0, s, n, r, 2, 1, 1, 2), 1, 1, [](auto* u, int) { return 1 + 2 * std::sqrt(u[0]); }},
  };
#undef DRAW
  constexpr int n = 3000;
  for (const auto& c : cases) {
    Stream stream(BRNG_MT19937, {3}), copy(stream);
    // The copy hands out the very numbers that the distribution is going to use: 3000 * 2 / 1 =
    // 6000 for Gaussian 0, 3000 * 2 / 2 = 3000 for Gaussian 1. n must be a multiple of `results`.
    std::vector<T> r(n), u = copy.draw<T>(n * c.numbers / c.results);
    ASSERT_EQ(c.draw(stream.state, n, r.data()), 0);
    for (int i = 0; i < n; ++i) {
      // The integer division comes first and finds the group. For Gaussian 1, i = 5 gives 5 / 2 *
      // 2 = 4, so the formula sees u[4] and u[5] and returns the second result.
      const double expected = c.formula(&u[i / c.results * c.numbers], i % c.results);
      ASSERT_NEAR(r[i], expected, c.tolerance * (1 + std::abs(expected))) << c.name << " " << i;
    }
    // Both streams must now stand at the same place, which shows that the distribution took
    // exactly the expected count of numbers and none ahead.
    ASSERT_EQ(stream.draw<T>(1), copy.draw<T>(1)) << c.name;
  }
}

TYPED_TEST(Continuous, InvertTheGaussianAndCauchyLaws) {
  using T = TypeParam;
  constexpr int n = 1000;
  Stream stream(BRNG_MT19937, {4}), copy(stream), third(stream);
  std::vector<T> u = third.draw<T>(n), z(n), t(n);
  by_precision<T>(_kivsRngGaussian, _kivdRngGaussian)(GaussianInverse, stream.state, n, z.data(), 0, 1);
  by_precision<T>(_kivsRngCauchy, _kivdRngCauchy)(0, copy.state, n, t.data(), 0, 1);
  for (int i = 0; i < n; ++i) {
    // Putting z back through the law must return the uniform number it came from, so this checks
    // the order of the results as well as the inversion.
    EXPECT_NEAR(normal_cdf(z[i]), u[i], 1e-6);
    EXPECT_NEAR(0.5 + std::atan(t[i]) / pi, u[i], 1e-6);
  }
}

// Shared by both precisions: LeaveTheThreadAsItWas expects it to be 0 and has to set it back at
// its end for the next type.
int callbacks;
i32 count_callback(PuxErrorContext*) {
  ++callbacks;
  return 0;
}

// Also when the stream gives no numbers, or one whose logarithm is reported.
TYPED_TEST(Continuous, LeaveTheThreadAsItWas) {
  using T = TypeParam;
  constexpr unsigned flags = _MM_EXCEPT_MASK, traps = _MM_MASK_INVALID | _MM_MASK_DIV_ZERO | _MM_MASK_OVERFLOW;
  // In MXCSR a cleared mask bit lets an exception trap, so a stray invalid operation, division by
  // zero or overflow would stop the test. The underflow flag is raised beforehand to see that
  // calls don't clear it.
  const unsigned before = _mm_getcsr(), unusual = (before & ~(traps | flags)) | _MM_EXCEPT_UNDERFLOW;
  // 0x37f masks all six x87 exceptions; without bits 0 and 2 it becomes 0x37a.
  unsigned short x87_before, x87_after, x87_unusual = 0x37a;  // traps invalid operations and divisions by zero
  asm volatile("fnstcw %0" : "=m"(x87_before));
  qor_pux_kernel_SetErrorCallBack(count_callback);
  qor_pux_kernel_SetMode(PUX_FTZDAZ_ENABLE);
  const u32 mode = qor_pux_kernel_GetMode();
  Stream good(BRNG_MT19937, {5});
  ConstantStream<T> empty(0, true);
  for (const Case<T>& c : all_cases<T>()) {
    for (Stream* stream : {&good, static_cast<Stream*>(&empty)}) {
      T r[100];
      _mm_setcsr(unusual);
      asm volatile("fldcw %0" ::"m"(x87_unusual));
      const int status = c.draw(stream->state, 100, r);
      const unsigned after = _mm_getcsr();
      // The usual settings return before the first expectation, since the test library's own
      // arithmetic could otherwise trap or raise flags.
      _mm_setcsr(before);
      asm volatile("fnstcw %0\n\tfldcw %1" : "=m"(x87_after) : "m"(x87_before));
      EXPECT_EQ(status, stream == &good ? 0 : KIV_ERR_REFILL_EMPTY) << c.name;
      EXPECT_EQ(c.own_environment ? after : after & ~flags, c.own_environment ? unusual : unusual & ~flags) << c.name;
      EXPECT_EQ(x87_after, x87_unusual) << c.name;
      EXPECT_EQ(qor_pux_kernel_GetMode(), mode) << c.name;
      EXPECT_EQ(qor_pux_kernel_GetErrorCallBack(), count_callback) << c.name;
    }
  }
  // What the distributions meet on the way, such as the logarithm of a zero, must not reach the
  // caller's callback.
  EXPECT_EQ(callbacks, 0);

  // A lognormal overflow is the caller's to handle.
  T r;
  // The mean of the logarithm is 1000, while exp overflows from about 88.7 in float and 709.8 in
  // double, so the random part can't prevent it. The call still returns 0, and the callback hears
  // of it once.
  EXPECT_EQ(by_precision<T>(_kivsRngLognormal, _kivdRngLognormal)(1, good.state, 1, &r, 1000, 1, 0, 1), 0);
  EXPECT_EQ(r, inf);
  EXPECT_EQ(callbacks, 1);
  callbacks = 0;
  qor_pux_kernel_SetErrorCallBack(nullptr);
  qor_pux_kernel_SetMode(PUX_DEFAULT_MODE | PUX_FTZDAZ_DISABLE);
}

// The mode that the library must have restored whenever it enters the caller's code. It has to
// follow each SetMode made in refill, or the nested check would compare with the wrong one.
u32 callers_mode;
StreamState* source;
void expect_callers_settings() {
  EXPECT_EQ(qor_pux_kernel_GetErrorCallBack(), count_callback);
  EXPECT_EQ(qor_pux_kernel_GetMode(), callers_mode);
}
int registered_floats(StreamState* stream, int n, float* r, float a, float b) {
  expect_callers_settings();
  return __kivsBRngMT19937(stream, n, r, a, b);
}
int registered_doubles(StreamState* stream, int n, double* r, double a, double b) {
  expect_callers_settings();
  return __kivdBRngMT19937(stream, n, r, a, b);
}

// Takes its numbers from another of the caller's generators, in a mode of its own.
template <class T> int refill(StreamState*, int* n, T* buffer, int*, int*, int*) {
  expect_callers_settings();
  // The mode is kept here and put back below, because refill runs in the middle of a
  // distribution's call and may not leave its own mode behind.
  const u32 outer_mode = callers_mode;
  qor_pux_kernel_SetMode(PUX_FTZDAZ_DISABLE);
  callers_mode = qor_pux_kernel_GetMode();
  // `source` is the registered stream, so this draw enters registered_floats or
  // registered_doubles, which check that the inner mode was restored for them too.
  EXPECT_EQ(by_precision<T>(_kivsRngUniform, _kivdRngUniform)(0, source, *n, buffer, 0, 1), 0);
  callers_mode = outer_mode;
  qor_pux_kernel_SetMode(outer_mode);
  return *n;
}

TYPED_TEST(Continuous, LetCallersGeneratorsComputeAsOutside) {
  using T = TypeParam;
  // A copy of the built-in row in which only the two real generators are replaced, so the stream
  // delivers MT19937's numbers but passes through the checks above.
  BrngProperties row = brng_row(BRNG_MT19937);
  row.sBRng = registered_floats;
  row.dBRng = registered_doubles;
  Stream registered(u32(__kivRegisterBrng(&row)), {1}), fed;
  // Must be set before anything is drawn from `fed`, whose refill reads it.
  source = registered.state;
  constexpr int n = 1000;  // for which some distributions draw from others several times
  T buffer[n], r[n];
  by_precision<T>(__kivsNewAbstractStream, __kivdNewAbstractStream)(&fed.state, n, buffer, 0, 1, refill<T>);
  qor_pux_kernel_SetErrorCallBack(count_callback);
  qor_pux_kernel_SetMode(PUX_FTZDAZ_ENABLE);
  callers_mode = qor_pux_kernel_GetMode();
  for (const Case<T>& c : all_cases<T>())
    for (const Stream* stream : {&registered, &fed}) EXPECT_EQ(c.draw(stream->state, n, r), 0) << c.name;
  expect_callers_settings();
  qor_pux_kernel_SetErrorCallBack(nullptr);
  qor_pux_kernel_SetMode(PUX_DEFAULT_MODE | PUX_FTZDAZ_DISABLE);
}

TYPED_TEST(Continuous, StayFiniteAtTheEndsOfTheUnitInterval) {
  using T = TypeParam;
  constexpr bool is_double = sizeof(T) == 8;
  const double ln = least_ln[is_double], end = is_double ? 5.8635847487551676 : 3.8325068950653076;
#define DRAW(name, ...) \
  [](StreamState* s, T* r) { return by_precision<T>(_kivsRng##name, _kivdRng##name)(__VA_ARGS__); }
  const struct {
    const char* name;
    int (*draw)(StreamState*, T* r);
    double expected;
    // Which result to look at. Gaussian 1 uses the second, made with the cosine, because the first
    // is multiplied by sin 0 = 0 and would hide the radius. For Gaussian 0 that zero is the point:
    // 7 is left only if the radius is finite, as infinity times 0 is NaN.
    int which = 0;
  } cases[] = {
      {"exponential", DRAW(Exponential, 0, s, 1, r, 0, 1), -ln},
      {"Laplace", DRAW(Laplace, 0, s, 1, r, 0, 1), -ln},
      {"Rayleigh", DRAW(Rayleigh, 0, s, 1, r, 0, 1), std::sqrt(-ln)},
      {"chi-square", DRAW(ChiSquare, 0, s, 1, r, 4), -2 * ln},
      {"Gaussian 0", DRAW(Gaussian, 0, s, 1, r, 7, 1), 7},
      {"Gaussian 1", DRAW(Gaussian, 1, s, 2, r, 0, 1), std::sqrt(2 * end), 1},
      {"Gaussian 2", DRAW(Gaussian, 2, s, 1, r, 0, 1), -end * std::sqrt(2)},
      {"beta", DRAW(Beta, 0, s, 1, r, 1, 1, 2, 3), 5},
      {"gamma", DRAW(Gamma, 0, s, 1, r, 2, 0, 1), T(2) - 1. / 3},
  };
#undef DRAW
  for (const auto& c : cases) {
    ConstantStream<T> zeros(0);
    T r[2];
    // Cleared for each case, so that the status read below comes from this call. The zero is
    // recorded there although the call itself returns 0.
    qor_pux_kernel_SetErrStatus(0);
    EXPECT_EQ(c.draw(zeros.state, r), 0);
    EXPECT_NEAR(r[c.which], c.expected, 1e-6 * (1 + std::abs(c.expected))) << c.name;
    EXPECT_NE(qor_pux_kernel_GetErrStatus(), PUX_STATUS_OK) << c.name;
  }
}

TYPED_TEST(Continuous, KeepToTheirRangeWhenAsked) {
  using T = TypeParam;
  constexpr int n = 1000;
  std::vector<T> r(n);
  Stream stream(BRNG_MT19937, {6});
#define DRAW(name, ...) \
  by_precision<T>(_kivsRng##name, _kivdRng##name)(KIV_ACCURATE_BIT, stream.state, n, r.data(), __VA_ARGS__)
  // Compares exactly: results must sit on the limit itself and not merely near it.
  auto all_are = [&](T value) { return std::count(r.begin(), r.end(), value) == n; };
  DRAW(Uniform, 2, 1);
  EXPECT_TRUE(all_are(1));
  // A negative scale puts 5 - x below the displacement, so every number has to be raised to 5.
  DRAW(Exponential, 5, -1);
  EXPECT_TRUE(all_are(5));
  DRAW(Rayleigh, 5, -1);
  EXPECT_TRUE(all_are(5));
  DRAW(Weibull, 2, 5, -1);
  EXPECT_TRUE(all_are(5));
  DRAW(Gamma, 2, 5, -1);
  EXPECT_TRUE(all_are(5));
  DRAW(Lognormal, 0, 1, 5, -1);
  EXPECT_TRUE(all_are(5));
  // The displacement is 5 and the other end 5 - 1 = 4, so the ends are reversed; the results must
  // take the second one, as with the uniform numbers above.
  DRAW(Beta, 2, 3, 5, -1);
  EXPECT_TRUE(all_are(4));
  DRAW(Uniform, T(0.1), T(0.3));
  EXPECT_TRUE(std::all_of(r.begin(), r.end(), [](T x) { return x >= T(0.1) && x <= T(0.3); }));
#undef DRAW
  // In double, 0.2 + 0.1 is 0.30000000000000004, and taking 0.1 off leaves 0.20000000000000004. A
  // stream of ones reaches this end, so the result has to be held down to b.
  const T a = T(-0.1), b = T(0.2);  // a + (b - a) rounds to more than b
  by_precision<T>(_kivsRngUniform, _kivdRngUniform)(KIV_ACCURATE_BIT, ConstantStream<T>(1).state, 1, r.data(), a, b);
  EXPECT_EQ(r[0], b);
}

TYPED_TEST(Continuous, ReturnFromEveryCall) {
  using T = TypeParam;
  constexpr auto gaussian = by_precision<T>(_kivsRngGaussian, _kivdRngGaussian);
  constexpr auto gamma = by_precision<T>(_kivsRngGamma, _kivdRngGamma);
  constexpr auto beta = by_precision<T>(_kivsRngBeta, _kivdRngBeta);
  constexpr auto chi_square = by_precision<T>(_kivsRngChiSquare, _kivdRngChiSquare);
  constexpr auto gaussian_mv = by_precision<T>(_kivsRngGaussianMV, _kivdRngGaussianMV);
  Stream stream(BRNG_MT19937, {7});
  T r[2] = {-7, -7};
  // The first and then the second allocation fails, and the failure is armed anew before each
  // call. In the second round the block already obtained must be released, which TearDown checks.
  for (i64 failing : {1, 2}) {
    core_fail_allocation(failing);
    EXPECT_EQ(gaussian(GaussianBoxMuller2, stream.state, 1, r, 0, 1), KIV_ERR_NO_MEMORY);
    core_fail_allocation(failing);
    EXPECT_EQ(gamma(0, stream.state, 1, r, 2, 0, 1), KIV_ERR_NO_MEMORY);
  }
  core_fail_allocation(0);
  EXPECT_EQ(gaussian(3, stream.state, 1, r, 0, 1), KIV_ERR_BAD_METHOD);
  // Every comparison with NaN is false, so a test like alpha <= 0 alone would let it through.
  EXPECT_EQ(gamma(0, stream.state, 1, r, NAN, 0, 1), KIV_ERR_BAD_ARGUMENT);
  EXPECT_EQ(chi_square(0, stream.state, 1, r, -1), KIV_ERR_BAD_ARGUMENT);
  EXPECT_EQ(beta(0, stream.state, 1, r, 0, 2, 0, 1), KIV_ERR_BAD_ARGUMENT);
  EXPECT_EQ(beta(0, stream.state, 1, r, T(inf), 2, 0, 1), KIV_ERR_BAD_ARGUMENT);
  // 2^16 * 2^16 elements are 2^32, more than an int holds. r has just two elements and also stands
  // for mean and factor, so the refusal must come before any of them is used.
  EXPECT_EQ(gaussian_mv(0, stream.state, 1 << 16, r, 1 << 16, MatrixDiagonal, r, r), KIV_ERR_BAD_ARGUMENT);
  EXPECT_EQ(r[0], -7);
  constexpr T largest = std::numeric_limits<T>::max();
  T x = 0;
  // p + q overflows here, yet the law is so narrow around 1 / 2 that the result must be exactly
  // that.
  EXPECT_EQ(beta(0, stream.state, 1, &x, largest, largest, 0, 1), 0);
  EXPECT_EQ(x, 0.5);
  // With so small a p almost all numbers are too close to 0 to change the displacement, and 5 + x
  // rounds to 5.
  EXPECT_EQ(beta(0, stream.state, 1, &x, sizeof(T) == 4 ? T(3e-6) : T(3e-8), T(0.96), 5, 1), 0);
  EXPECT_EQ(x, 5);
  EXPECT_EQ(chi_square(0, stream.state, 1, &x, 0), 0);
  EXPECT_EQ(x, 0);
  for (const Case<T>& c : all_cases<T>()) {
    EXPECT_EQ(c.draw(stream.state, 0, r), 0) << c.name;
    // The pointer is to the second element, so a write at the result or just before it would
    // replace a -7.
    c.draw(stream.state, -1, r + 1);
    EXPECT_TRUE(r[0] == -7 && r[1] == -7) << c.name;
  }
}

// x = a + T z, with the numbers z of a Gaussian call.
TYPED_TEST(Continuous, FormGaussianVectors) {
  using T = TypeParam;
  constexpr int n = 50;
  for (int dimen : {1, 2, 10, 11}) {
    // Above the diagonal the matrix stays NaN. A call that reads there spoils its result, and the
    // comparison fails.
    std::vector<T> a(dimen), full(dimen * dimen, T(NAN)), packed;
    for (int i = 0; i < dimen; ++i) {
      a[i] = T(i);
      for (int k = 0; k <= i; ++k) full[i * dimen + k] = T(1 + i) / T(1 + k);
    }
    // The lower triangle column by column: for three dimensions the order is (0,0), (1,0), (2,0),
    // (1,1), (2,1), (2,2).
    for (int k = 0; k < dimen; ++k)
      for (int i = k; i < dimen; ++i) packed.push_back(full[i * dimen + k]);
    for (int storage = 0; storage < 4; ++storage) {
      Stream stream(BRNG_MT19937, {8}), copy(stream);
      std::vector<T> x(n * dimen), z(n * dimen);
      const int method = storage % 3;
      by_precision<T>(_kivsRngGaussian, _kivdRngGaussian)(method, copy.state, n * dimen, z.data(), 0, 1);
      const T* t = storage == MatrixPacked ? packed.data() : storage == MatrixFull ? full.data() : a.data();
      EXPECT_EQ(by_precision<T>(_kivsRngGaussianMV, _kivdRngGaussianMV)(method, stream.state, n, x.data(), dimen,
                                                                        storage, a.data(), t),
                0);
      for (int i = 0; i < n * dimen; ++i) {
        // Position in the current vector, whose first normal number is z[i - row]. For dimen = 10
        // and i = 23 the row is 3, and the sum runs over z[20] to z[23].
        const int row = i % dimen;
        // For a diagonal factor the mean also serves as the factor, hence a[row] twice. Storage 3
        // leaves the normal numbers as they are, except in one dimension, where the formula with
        // t[0] holds for every storage.
        double expected = storage == MatrixDiagonal ? a[row] * z[i] + a[row] : storage == 3 ? z[i] : a[row];
        if (dimen == 1)
          expected = a[0] + t[0] * z[i];
        else if (storage < 2)
          for (int k = 0; k <= row; ++k) expected += double(full[row * dimen + k]) * z[i - row + k];
        ASSERT_NEAR(x[i], expected, 1e-4) << dimen << " " << storage;
      }
    }
  }
}

// In a random walk, the next steps take the place of the last one. That may be any vector of the result.
TYPED_TEST(Continuous, GaussianVectorsMayReplaceTheirMean) {
  using T = TypeParam;
  constexpr auto gaussian_mv = by_precision<T>(_kivsRngGaussianMV, _kivdRngGaussianMV);
  constexpr int n = 3;
  for (int dimen : {2, 80}) {
    // All elements are equal, so one array of full size can be read as a full, a packed or a
    // diagonal factor.
    const std::vector<T> mean(dimen, 100), factor(dimen * dimen, 2);
    for (int storage : {MatrixFull, MatrixPacked, MatrixDiagonal}) {
      auto draw = [&](T* r, const T* a) {
        Stream stream(BRNG_MT19937, {8});
        return gaussian_mv(GaussianInverse, stream.state, n, r, dimen, storage, a, factor.data());
      };
      std::vector<T> expected(n * dimen);
      ASSERT_EQ(draw(expected.data(), mean.data()), KIV_OK);
      for (int place = 0; place < n; ++place) {
        std::vector<T> r(n * dimen);
        // The mean lies inside the result. At place 0 the first vector written destroys it while
        // the other two still need it, so the call can't simply read it as it goes.
        T* const a = r.data() + place * dimen;
        std::copy(mean.begin(), mean.end(), a);
        ASSERT_EQ(draw(r.data(), a), KIV_OK);
        EXPECT_EQ(r, expected) << dimen << " elements, storage " << storage << ", mean in vector " << place;
      }
    }
  }
}

TEST(ScalarFunctions, FloorInEveryRoundingMode) {
  // At 2^51 neighbouring doubles are 0.5 apart, so this is in the last range that still has
  // fractions. The value just below 2^51 in the list ends in .75.
  constexpr double half = 0x1p51 + 0.5;
  for (int rounding : {FE_TONEAREST, FE_DOWNWARD, FE_UPWARD, FE_TOWARDZERO})
    for (double x :
         {0.0, -0.0, -0.3, 0.7, -2.0, 2.5, -2.5, half, -half, 0x1.fffffffffffffp50, 0x1p60, inf, -inf, 5e-324}) {
      std::fesetround(rounding);
      const double y = __kivdFloor(x);
      // Back to the usual rounding before the expected value is computed and compared.
      std::fesetround(FE_TONEAREST);
      EXPECT_EQ(y, std::floor(x)) << x;
      // 0.0 and -0.0 compare equal, so the sign needs a check of its own.
      EXPECT_EQ(std::signbit(y), std::signbit(x)) << x;
    }
  EXPECT_TRUE(std::isnan(__kivdFloor(NAN)));
}

TEST(ScalarFunctions, TakeLogarithmsAndRoots) {
  for (auto [x, ln] : {std::pair{0.0, least_ln[1]}, {5e-324, least_ln[1]}, {1e-310, -713.8013788281542}, {1.0, 0.0}})
    EXPECT_EQ(__kivdLn(x), ln);
  // The scalar float function gives double's least logarithm, about -744.44, and not the -103.28
  // that float distributions use.
  EXPECT_EQ(__kivsLn(0), float(least_ln[1]));
  std::mt19937_64 random;
  for (int i = 0; i < 100000; ++i) {
    // The offset lies in [-0.5, 0.5) and is scaled down by up to 2^-29, since near 1 the logarithm
    // is close to 0 and easily loses its relative precision.
    const double near_1 = 1 + std::ldexp(double(random()) - 0x1p63, -64 - int(random() % 30));
    const double any = std::ldexp(1 + std::ldexp(double(random()), -64), int(random() % 2000) - 1000);
    for (double x : {near_1, any}) {
      const long double exact = std::log((long double)x);
      // The distance to the next double above the exact value. At x = 1 that is the smallest
      // double, so nothing but 0 passes.
      const double ulp = std::nextafter(std::abs(double(exact)), inf) - std::abs(double(exact));
      ASSERT_LT(std::abs(__kivdLn(x) - exact), ulp) << x;
      ASSERT_EQ(__kivdSqrt(x), std::sqrt(x));
    }
  }
}
}  // namespace
