// The extended-precision functions against MPFR, at their special values and by their tables.
#include <gtest/gtest.h>
#include <mpfr.h>

#include <algorithm>
#include <cfenv>
#include <cmath>
#include <cstring>
#include <limits>
#include <random>
#include <string>
#include <vector>

#include "qor/pux_extended.h"

namespace {

// Compares the long double kernels with MPFR, first by the size of their errors and then by exact
// bits and floating-point flags at special arguments. The functions table drives the accuracy
// sweep and the NaN test: an argument goes through a kernel and its MPFR counterpart, and error
// turns the difference into units of the last place. The two-argument arctangent and the reduction
// by pi/4 have tests of their own, as do the lookup tables, which are recomputed from their
// formulas. Random arguments come from one generator that the tests share, so the draws of one
// shift those of the next.
constexpr long double inf = INFINITY;
const long double largest = std::numeric_limits<long double>::max();
const long double smallest = std::numeric_limits<long double>::denorm_min();
long double next(long double x) { return std::nextafter(x, inf); }
long double before(long double x) { return std::nextafter(x, -inf); }

// Only 10 of the bytes of an x87 long double hold its value and the rest is padding, so comparing
// sizeof bytes could fail on equal numbers. Unlike ==, this tells -0 from 0 and one NaN from
// another.
bool same(long double a, long double b) { return std::memcmp(&a, &b, 10) == 0; }

// Owns an MPFR variable of 160 bits, which takes the 64-bit significand of a long double exactly
// and leaves 96 bits for the reference. Copying is deleted because two owners would clear the same
// memory.
struct Number {
  mpfr_t v;
  explicit Number(long double x) {
    mpfr_init2(v, 160);
    mpfr_set_ld(v, x, MPFR_RNDN);
  }
  ~Number() { mpfr_clear(v); }
  Number(const Number&) = delete;
};

// The distance in units of the last place of the exact value.
double error(long double result, const Number& exact) {
  Number distance(result);
  // An infinity has no distance and a zero no last place, so here the result must equal the exact
  // value or the error is infinite. The signs of zeros aren't compared.
  if (std::isinf(result) || mpfr_zero_p(exact.v)) return mpfr_cmp_ld(exact.v, result) == 0 ? 0 : INFINITY;
  mpfr_sub(distance.v, distance.v, exact.v, MPFR_RNDN);
  // MPFR's exponent e puts a value in [2^(e-1), 2^e), so the last of 64 bits is worth 2^(e-64).
  // For 1, e is 1 and the unit 2^-63. Below the normal numbers the unit stays at 2^-16445, hence
  // the floor of -16381.
  mpfr_mul_2si(distance.v, distance.v, 64 - std::max(mpfr_get_exp(exact.v), mpfr_exp_t(-16381)), MPFR_RNDN);
  return std::fabs(mpfr_get_d(distance.v, MPFR_RNDN));
}

// Makes a kernel with two results fit the one-result signature of the table; the parameter picks
// the sine or the cosine.
template <bool second> long double sincos(long double x) {
  long double y[2];
  return qor_pux_kernel_sincosl_scalar(x, &y[0], &y[1]), y[second];
}
template <bool second> long double sinhcosh(long double x) {
  long double y[2];
  return qor_pux_kernel_sinhcoshl_scalar(x, &y[0], &y[1]), y[second];
}

// One row of the accuracy sweep. Arguments outside low and high are skipped, which keeps out those
// where the function is undefined or overflows.
struct Function {
  const char* name;
  long double (*f)(long double);
  int (*reference)(mpfr_t, const mpfr_t, mpfr_rnd_t);
  std::vector<long double> changes;  // magnitudes at which the method changes
  long double low = -largest, high = largest;
};

// Expands to two initializers, the name as a string and the kernel's address, so a row can't pair
// a name with the wrong kernel.
#define F(name) #name, qor_pux_kernel_##name##_scalar
// MPFR's exponent range is far wider than that of long double, so an overflow to infinity would
// count as an infinite error. That's why expl ends at 11356.523, just below the logarithm of
// 2^16384.
const Function functions[] = {
    {F(sqrtl), mpfr_sqrt, {1, 2, 4}, 0},
    {F(expl), mpfr_exp, {0x1p-67, 0x1p-26, 0x1p-18, 0x1p-11, 0x1p-5, 64, 11355.137L, 11363}, -11400.19L, 11356.523L},
    {F(logl), mpfr_log, {0x1p-16382L, 0.96875, 1 - 0x1p-16, 1, 1 + 0x1p-15, 1 + 2049 / 32768.}, 0},
    {F(log1pl), mpfr_log1p, {0x1p-75, 0x1p-38, 0x1p-25, 0x1p-14, 0.0625, 0.5, 1, 0x1p32, 0x1p74}, -1},
    {F(sinl), mpfr_sin, {0x1p-75, 0x1p-19, 0x1p-11, 0x1p-5, M_PI / 4, M_PI, 0x1p17, 0x1p30, 0x1p52}},
    {F(cosl), mpfr_cos, {0x1p-75, 0x1p-19, 0x1p-11, 0x1p-5, M_PI / 4, M_PI / 2, 0x1p17, 0x1p30, 0x1p52}},
    {"sincosl's sine", sincos<false>, mpfr_sin, {0x1p-75, 0x1p-19, 0x1p-11, 0x1p-5, 1, 0x1p17}},
    {"sincosl's cosine", sincos<true>, mpfr_cos, {0x1p-75, 0x1p-19, 0x1p-11, 0x1p-5, 1, 0x1p17}},
    {F(tanl), mpfr_tan, {0x1p-75, 0x1p-19, 0x1p-12, 0x1p-10, M_PI / 64, M_PI / 4, M_PI / 2, 0x1p17, 0x1p30}},
    {F(asinl), mpfr_asin, {0x1p-75, 0x1p-18, 0x1p-12, 0x1p-7, 0.25, 0.5, 0.875, 1}, -1, 1},
    {F(acosl), mpfr_acos, {0x1p-75, 0x1p-18, 0x1p-12, 0x1p-7, 0.25, 0.5, 0.875, 1}, -1, 1},
    {F(atanl), mpfr_atan, {0x1p-75, 0x1p-18, 0x1p-12, 0x1p-7, 0.125, 1, 0x1p11, 0x1p65}},
    {F(sinhl), mpfr_sinh, {0x1p-75, 0x1p-17, 0x1p-10, 0x1p-5, 0.5, 26.166015625L, 11357}, -11357.2L, 11357.2L},
    {F(coshl), mpfr_cosh, {0x1p-75, 0x1p-18, 0x1p-11, 0x1p-5, 0.5, 26.166015625L, 11357}, -11357.2L, 11357.2L},
    {"sinhcoshl's sine", sinhcosh<false>, mpfr_sinh, {0x1p-75, 0x1p-18, 0x1p-11, 0.5, 5}, -11357.2L, 11357.2L},
    {"sinhcoshl's cosine", sinhcosh<true>, mpfr_cosh, {0x1p-75, 0x1p-18, 0x1p-11, 0.5, 5}, -11357.2L, 11357.2L},
    {F(tanhl), mpfr_tanh, {0x1p-75, 0x1p-18, 0x1p-12, 0x1p-7, 0.5, 4.699951171875L, 32}},
    {F(asinhl), mpfr_asinh, {0x1p-75, 0x1p-18, 0x1p-12, 0x1p-7, 0.5, 2, 32, 2048, 0x1p18, 0x1p38}},
    {F(acoshl), mpfr_acosh, {1, 1 + 0x1p-9, 1.25, 2, 32, 2048, 0x1p18, 0x1p34}, 1},
    {F(atanhl), mpfr_atanh, {0x1p-75, 0x1p-18, 0x1p-12, 0x1p-7, 0.25, 0.5, 0.75, 1}, -1, 1},
};

std::mt19937_64 random_bits(7);
// Sets the top one of 64 random bits, giving an integer in [2^63, 2^64) that long double holds
// exactly, and scales it into [2^e, 2^(e+1)) for a random e. With -1 and 0 the results span 0.5 to
// 2.
long double any_magnitude(int low, int high) {
  std::uniform_int_distribution<int> exponent(low, high);
  return std::ldexp((long double)(random_bits() | 1ull << 63), exponent(random_bits) - 63);
}

constexpr int tries = 500;

TEST(Extended, StaysWithinHalfAUnitOfMpfr) {
  for (const auto& [name, f, reference, changes, low, high] : functions) {
    double worst = 0;
    long double at = 0;
    // Keeps the worst error and its argument, so that a function fails once with its worst case
    // and not once for each sample.
    auto check = [&](long double x) {
      if (!(x >= low && x <= high)) return;
      Number exact(x);
      reference(exact.v, exact.v, MPFR_RNDN);
      const double e = error(f(x), exact);
      // A NaN fails this comparison too, so it gets past and is recorded as an infinite error.
      if (e <= worst) return;
      worst = std::isnan(e) ? INFINITY : e;
      at = x;
    };
    auto check_both = [&](long double x) {
      check(x);
      check(-x);
    };
    for (int i = 0; i < tries; ++i) check_both(any_magnitude(-16445, 16383));
    // The draws above spread over 32829 exponents, of which these are 36, so fewer than one in 500
    // would be expected to land here without this second loop.
    for (int i = 0; i < tries; ++i) check_both(any_magnitude(-20, 15));
    for (long double x : changes) {
      // An off-by-one comparison at a change of method shows at the change itself or right beside
      // it. The samples below then cover half to twice its magnitude.
      for (long double near : {before(x), x, next(x)}) check_both(near);
      for (int i = 0; i < tries; ++i) check_both(x * any_magnitude(-1, 0));
    }
    // Rounding to nearest alone costs up to 0.5, which leaves 0.02 for the kernel's own error.
    EXPECT_LE(worst, 0.52) << name << " at " << at;
  }
}

TEST(Extended, HandlesSpecialArguments) {
  constexpr int none = 0, rounded = FE_INEXACT, underflow = FE_UNDERFLOW | FE_INEXACT;
  // Pi rounded to long double. Halving is exact, so pi / 2 is correctly rounded as well.
  const long double pi = 0x1.921fb54442d1846ap+1L;
  struct Case {
    const char* name;
    long double (*f)(long double);
    long double x, result;
    int flags;
  };
  // The flags must match exactly, so a superfluous one fails as well as a missing one. For log1pl
  // at 2^-40, the series x - x^2/2 gives 2^-40 - 2^-81, and the next term, near 2^-122, is far too
  // small to change the last bit but makes the result inexact.
  const Case cases[] = {
      {F(sqrtl), -0.0L, -0.0L, none},
      {F(sqrtl), inf, inf, none},
      {F(sqrtl), -smallest, NAN, none},
      {F(sqrtl), -inf, -NAN, FE_INVALID},
      {F(fabsl), -0.0L, 0, none},
      {F(fabsl), -inf, inf, none},
      {F(expl), -0.0L, 1, none},
      {F(expl), smallest, 1, rounded},
      {F(expl), 11357, inf, none},
      {F(expl), -11401, 0, none},
      {F(expl), inf, inf, none},
      {F(expl), -inf, 0, none},
      {F(logl), -0.0L, -inf, none},
      {F(logl), 1, 0, none},
      {F(logl), inf, inf, none},
      {F(logl), -smallest, NAN, none},
      {F(logl), -inf, NAN, none},
      {F(log1pl), -0.0L, -0.0L, none},
      {F(log1pl), -1, -inf, none},
      {F(log1pl), -2, NAN, none},
      {F(log1pl), 0x1p-40L, 0x1p-40L - 0x1p-81L, rounded},
      {F(sinl), -0.0L, -0.0L, none},
      {F(sinl), -smallest, -smallest, underflow},
      {F(sinl), -inf, NAN, none},
      {F(cosl), smallest, 1, none},
      {F(cosl), -inf, NAN, none},
      {F(tanl), -0.0L, -0.0L, none},
      {F(tanl), inf, NAN, none},
      {F(asinl), -1, -pi / 2, rounded},
      {F(asinl), next(1), NAN, none},
      {F(asinl), -inf, NAN, none},
      {F(acosl), 1, 0, none},
      {F(acosl), -1, pi, none},
      {F(acosl), -inf, NAN, none},
      {F(atanl), -inf, -pi / 2, rounded},
      {F(atanl), smallest, smallest, underflow},
      {F(sinhl), -inf, -inf, none},
      {F(sinhl), -11358, -inf, FE_OVERFLOW | FE_INEXACT},
      {F(coshl), -inf, inf, none},
      {F(coshl), -11358, inf, none},
      {F(tanhl), -inf, -1, none},
      {F(tanhl), -32, -1, rounded},
      {F(asinhl), -inf, -inf, none},
      {F(acoshl), 1, 0, none},
      {F(acoshl), before(1), NAN, none},
      {F(acoshl), -inf, NAN, none},
      {F(acoshl), inf, inf, none},
      {F(atanhl), -1, -inf, FE_DIVBYZERO},
      {F(atanhl), next(1), NAN, none},
  };
  for (const auto& [name, f, x, expected, flags] : cases) {
    // Clearing comes right before the call and testing right after it, so that flags from other
    // work, such as printing, don't count.
    std::feclearexcept(FE_ALL_EXCEPT);
    const long double y = f(x);
    EXPECT_EQ(std::fetestexcept(FE_ALL_EXCEPT), flags) << name << "(" << x << ")";
    EXPECT_TRUE(same(y, expected)) << name << "(" << x << ") = " << y;
  }
}

TEST(Extended, ReturnsNansUntouched) {
  // Both carry the same payload and differ in the quiet bit, so quieting the first must give
  // exactly the second.
  const long double signaling = __builtin_nansl("123"), quiet = __builtin_nanl("123");
  for (const auto& function : functions) {
    const std::string name = function.name;
    const bool quiets = name == "sqrtl" || name == "coshl" || name == "sinhcoshl's cosine";
    std::feclearexcept(FE_ALL_EXCEPT);
    const long double y = function.f(signaling);
    // The sine comes from the same call as the cosine, so the invalid flag shows here too although
    // the sine itself stays signaling.
    const bool raises = quiets || name == "sinhcoshl's sine";
    EXPECT_EQ(std::fetestexcept(FE_ALL_EXCEPT), raises ? FE_INVALID : 0) << name;
    EXPECT_TRUE(same(y, quiets ? quiet : signaling)) << name;
  }
}

TEST(Extended, GivesTheAngleOfAnyPoint) {
  const auto f = qor_pux_kernel_atan2l_scalar;
  const long double values[] = {0, smallest, 0x1p-9000L, 1, 3, 0x1p9000L, largest, inf};
  for (long double y : values) {
    for (long double x : values) {
      // The first pair spells out the type that the braced ones take. Negating 0 gives -0, so
      // signed zeros are covered.
      for (auto [sy, sx] : {std::pair(y, x), {y, -x}, {-y, x}, {-y, -x}}) {
        Number exact(sy), other(sx);
        mpfr_atan2(exact.v, exact.v, other.v, MPFR_RNDN);
        EXPECT_LE(error(f(sy, sx), exact), 0.51) << sy << " " << sx;
        // Needed besides the error, which takes 0 and -0 as equal.
        EXPECT_EQ(std::signbit(f(sy, sx)), std::signbit(sy));
      }
    }
  }
  EXPECT_TRUE(std::isnan(f(NAN, 0)) && std::isnan(f(0, NAN)) && std::isnan(f(inf, NAN)));

  for (int i = 0; i < 20 * tries; ++i) {
    // Even rounds range over nearly all exponents and odd ones stay at moderate sizes. The sign of
    // x changes every two rounds, so both scales meet both signs.
    const int scale = i % 2 ? 0 : 16000;
    const long double y = any_magnitude(-100 - scale, scale), x = y * any_magnitude(-80, 80) * (i % 4 < 2 ? 1 : -1);
    Number exact(y), other(x);
    mpfr_atan2(exact.v, exact.v, other.v, MPFR_RNDN);
    ASSERT_LE(error(f(y, x), exact), 0.52) << y << " " << x;
  }
}

// count = floor(x / (pi/4)) + offset, and r = x - j pi/4 for the j next to it that makes j + offset even.
TEST(Extended, ReducesAnglesForAnyOffset) {
  mpfr_t quarter_pi, x, j, rest;
  // For the largest argument j has about 16384 bits before the point. 17000 bits still leave some
  // 600 for the remainder once the leading ones cancel.
  mpfr_inits2(17000, quarter_pi, x, j, rest, nullptr);
  mpfr_const_pi(quarter_pi, MPFR_RNDN);
  mpfr_div_2ui(quarter_pi, quarter_pi, 2, MPFR_RNDN);
  for (int i = 0; i < 400; ++i) {
    const long double argument = i == 0 ? largest : any_magnitude(0, i % 2 ? 40 : 16383);
    const int offset = i % 5;
    double r[2];
    const int count = qor_pux_kernel_reduce_pi04l(argument, offset, r);

    mpfr_set_ld(x, argument, MPFR_RNDN);
    mpfr_div(j, x, quarter_pi, MPFR_RNDN);
    mpfr_floor(j, j);
    // j can be far too large for an int, but its value modulo 8 is enough for the three bits
    // compared and keeps its parity.
    mpfr_fmod_ui(rest, j, 8, MPFR_RNDN);
    const int whole = int(mpfr_get_si(rest, MPFR_RNDN)) + offset;
    EXPECT_EQ(count & 7, whole & 7) << argument;
    // For x = 1, j is 1. Offset 1 makes the sum even, so r = 1 - pi/4 = 0.215; offset 0 makes it
    // odd, so j becomes 2 and r = 1 - pi/2 = -0.571. The count is compared before this step, as it
    // keeps the floor.
    if (whole & 1) mpfr_add_ui(j, j, 1, MPFR_RNDN);
    mpfr_mul(j, j, quarter_pi, MPFR_RNDN);
    mpfr_sub(rest, x, j, MPFR_RNDN);
    const long double size = std::fabs(mpfr_get_ld(rest, MPFR_RNDN));
    // The parts are subtracted one by one, since adding them first in a machine format could round
    // away the low bits under test.
    mpfr_sub_d(rest, rest, r[0], MPFR_RNDN);
    mpfr_sub_d(rest, rest, r[1], MPFR_RNDN);
    EXPECT_LE(std::fabs(mpfr_get_ld(rest, MPFR_RNDN)), size * 0x1p-80L) << argument;
  }
  mpfr_clears(quarter_pi, x, j, rest, nullptr);
}

TEST(Extended, TablesHoldTheirFormulas) {
  // Subtracting the value before adding the second part cancels the leading digits first, so less
  // of the small part is lost to rounding.
  auto close = [](const double* row, long double value) { return std::fabs(row[0] - value + row[1]) <= 0x1p-62L; };
  for (int i = 0; i <= 256; ++i) EXPECT_TRUE(close(qor_pux_core_expl_table_256[i], exp2l((i - 128) / 256.0L))) << i;
  for (int i = 0; i <= 512; ++i) {
    // The point walks along three sides of a square: (128, 0) at i = 0, (128, 128) at 128, (0,
    // 128) at 256 and (-128, 0) at 512, so the angles run from 0 to pi.
    const long double x = std::clamp(256 - i, -128, 128), y = std::min({i, 128, 512 - i});
    EXPECT_TRUE(close(qor_pux_core_atanl_table_128[i], atan2l(y, x))) << i;
  }
  for (int j = 0; j < 256; ++j) {
    // The reciprocal of the middle of the j-th of 256 parts of [1, 2), rounded to a multiple of
    // 1/2048. For j = 0, 2048 / 1.00195 is 2044.008, so c is 2044/2048.
    const double c = qor_pux_core_double_rcp_table_256[j];
    EXPECT_EQ(c, std::nearbyint(2048 / (1 + (j + 0.5) / 256)) / 2048);
    EXPECT_EQ(c, qor_pux_core_rcp_table_256[j]);
    EXPECT_TRUE(close(qor_pux_core_logl_table_256[j], -logl(c))) << j;
    EXPECT_TRUE(close(qor_pux_core_log_table_256[j], -logl(c))) << j;
    // In this table the small part comes first.
    EXPECT_LT(qor_pux_core_log_table_256[j][0], 0x1p-20 * qor_pux_core_log_table_256[j][1]) << j;
  }
}

}  // namespace
