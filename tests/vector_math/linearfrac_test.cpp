/*
 * Checks the kernels for (scalea * a + shifta) / (scaleb * b + shiftb) in both precisions.
 * Overloads named dense and strided hide the precision, so that the typed tests can run the same
 * cases through the contiguous and the strided form. The cases cover ordinary values, the ends of
 * the range, exception flags and flushing.
 */
#include <gtest/gtest.h>

#include <array>
#include <cfenv>
#include <cmath>
#include <limits>
#include <random>
#include <vector>

#include "qor/pux_functions.h"
#include "qor/pux_service.h"
#include "support/integers.h"

namespace {

void dense(int n, const float* a, const float* b, std::array<float, 4> s, float* r) {
  _puxsLinearFrac(n, a, b, s[0], s[1], s[2], s[3], r);
}
void dense(int n, const double* a, const double* b, std::array<double, 4> s, double* r) {
  _puxdLinearFrac(n, a, b, s[0], s[1], s[2], s[3], r);
}
// Reads both sources with stride 1 but writes every second element, so result i lands in r[2 * i].
void strided(int n, const float* a, const float* b, std::array<float, 4> s, float* r) {
  _puxsLinearFracI(n, a, 1, b, 1, s[0], s[1], s[2], s[3], r, 2);
}
void strided(int n, const double* a, const double* b, std::array<double, 4> s, double* r) {
  _puxdLinearFracI(n, a, 1, b, 1, s[0], s[1], s[2], s[3], r, 2);
}

template <class T> struct LinearFrac : testing::Test {};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(LinearFrac, Precisions);

TYPED_TEST(LinearFrac, DividesInBothForms) {
  using T = TypeParam;
  // 45 is odd, so whole vectors can't cover it and a remainder is left. The extra element of r
  // keeps its -1 unless a kernel writes past the end.
  const int n = 45;
  std::mt19937 random;
  std::uniform_real_distribution<T> uniform(1, 100);
  std::vector<T> a(n), b(n), r(n + 1, -1), spread(2 * n);
  for (int i = 0; i < n; ++i) {
    a[i] = uniform(random);
    b[i] = uniform(random);
  }
  // Scalars: scalea, shifta, scaleb, shiftb. An array that a zero scale makes irrelevant isn't even there.
  for (std::array<T, 4> s : {std::array<T, 4>{3, 5, 7, 11}, {3, 5, 0, 11}, {0, 5, 7, 11}, {0, 5, 0, 11}}) {
    // b is null whenever its scale is zero, a just when scaleb isn't zero as well. Reading a null
    // array would crash the test.
    const T *from_a = s[0] == 0 && s[2] != 0 ? nullptr : a.data(), *from_b = s[2] == 0 ? nullptr : b.data();
    dense(n, from_a, from_b, s, r.data());
    strided(n, from_a, from_b, s, spread.data());
    for (int i = 0; i < n; ++i) {
      // All terms are positive, so nothing cancels and a relative tolerance of two epsilons
      // suffices.
      long double exact = ((long double)s[0] * a[i] + s[1]) / ((long double)s[2] * b[i] + s[3]);
      EXPECT_NEAR(r[i] / exact, 1, 2 * std::numeric_limits<T>::epsilon()) << i << ": " << s[0] << ' ' << s[2];
      EXPECT_EQ(spread[2 * i], r[i]);
    }
    EXPECT_EQ(r[n], -1);
  }
}

TYPED_TEST(LinearFrac, HoldsAtTheEnds) {
  using T = TypeParam;
  // The quotients of equal extremes must be 1, which a detour through the inverse would spoil: in
  // single precision 1 / least is 2^149, an overflow. With zero shifts, 1 / 0 gives infinity and 1
  // / infinity gives 0.
  const T largest = std::numeric_limits<T>::max(), least = std::numeric_limits<T>::denorm_min(), infinity = INFINITY;
  struct {
    T a, b;
    std::array<T, 4> scalars;
    T result;
  } cases[] = {{largest, largest, {1, 0, 1, 0}, 1}, {1, 0, {1, 0, 1, 0}, infinity},  {1, infinity, {1, 0, 1, 0}, 0},
               {largest, 0, {1, 0, 0, largest}, 1}, {least, 0, {1, 0, 0, least}, 1}, {-1, 0, {1, 0, 0, 0}, -infinity}};
  for (auto c : cases) {
    T r[2];
    dense(1, &c.a, &c.b, c.scalars, r);
    EXPECT_EQ(r[0], c.result) << c.a << ' ' << c.b;
    strided(1, &c.a, &c.b, c.scalars, r);
    EXPECT_EQ(r[0], c.result) << c.a << ' ' << c.b;
  }
}

// Whichever number idle lanes might hold, some scalars have their pole there.
TYPED_TEST(LinearFrac, IdleLanesRaiseNoFlag) {
  using T = TypeParam;
  for (T pole : {0.0, 0.5, 0.75, 1.0}) {
    T x = 2, r;
    std::feclearexcept(FE_ALL_EXCEPT);
    // The divisor is 4 * (x - pole). The one real element has x = 2 and divides by 4 to 8, so a
    // flag could come just from a lane holding the pole itself.
    dense(1, &x, &x, {1, 0, 4, -4 * pole}, &r);
    EXPECT_FALSE(std::fetestexcept(FE_DIVBYZERO | FE_INVALID)) << pole;
  }
}

// A subnormal scale counts as zero in single precision, so b isn't read. Double precision never flushes.
TEST(LinearFrac, FlushesInSinglePrecisionOnly) {
  u32 mode = qor_pux_kernel_SetMode(PUX_FTZDAZ_ENABLE);
  float a = 3, r;
  dense(1, &a, nullptr, {1, 0, 0x1p-140f, 2}, &r);
  double subnormal = 0x1p-1070, one = 1, s;
  dense(1, &subnormal, &one, {1, 0, 1, 0}, &s);
  qor_pux_kernel_SetMode(mode);
  EXPECT_EQ(r, 1.5f);
  EXPECT_EQ(s, subnormal);
}

}  // namespace
