#include "vector_math/function_test.h"

extern "C" {
void _puxdInv(int n, const double* a, double* r);
void _puxdRemainder(int n, const double* a, const double* b, double* r);
void _puxdFmod(int n, const double* a, const double* b, double* r);
}

namespace {

TEST(Division, Inv) {
  auto reciprocal = [](Real x) { return Real(1 / x); };
  verify<float>({"sInv",
                 reciprocal,
                 {{{-1e38, 1e38}}, {{-4, 4}}},
                 {.la = 1.5, .ha = 0.5, .ep = 3.3e-4},
                 {
                     {{0}, {INFINITY}, PUX_STATUS_SINGULARITY},
                     {{-0.0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                     {{0x1p-128f}, {INFINITY}},
                     {{0x1.000008p-128f}, {0x1.fffffp+127f}},
                     {{0x1p+126f}, {0x1p-126f}},
                     {{-0x1p+127f}, {-0x1p-127f}},
                     {{-INFINITY}, {-0.0}},
                     {{NAN}, {NAN}},
                 }});
  verify<double>({"dInv",
                  reciprocal,
                  {{{-1e308, 1e308}}, {{-4, 4}}, {{-1e-250, 1e-250}}},
                  {.la = 0.57, .ha = 0.5, .ep = 5e-11},
                  {
                      {{0}, {INFINITY}, PUX_STATUS_SINGULARITY},
                      {{-0.0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                      {{0x1p-1074}, {INFINITY}},
                      {{0x1p-1023}, {0x1p+1023}},
                      {{-0x1p-1022}, {-0x1p+1022}},
                      {{0x1p+1022}, {0x1p-1022}},
                      {{-INFINITY}, {-0.0}},
                      {{NAN}, {NAN}},
                  }});
}

TEST(Division, Div) {
  auto quotient = [](Real a, Real b) { return Real(a / b); };
  verify<float, 2>({"sDiv",
                    quotient,
                    {{{{-1e38, 1e38}, {-1e38, 1e38}}}, {{{-4, 4}, {-4, 4}}}},
                    {.la = 2.5, .ha = 0.5, .ep = 3.3e-4},
                    {
                        {{1, -0.0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                        {{-0.0, 0}, {NAN}, PUX_STATUS_SINGULARITY},
                        {{NAN, 0}, {NAN}, PUX_STATUS_SINGULARITY},
                        {{1, 0x1p-149f}, {INFINITY}},
                        {{0x1p-149f, 0x1p-149f}, {1}},
                        {{0x1.fffffep+125f, 0x1.fffffep+125f}, {1}},  // its estimated reciprocal vanishes
                        {{1, 0x1p+126f}, {0x1p-126f}},
                        {{-5, INFINITY}, {-0.0}},
                        {{INFINITY, INFINITY}, {NAN}},
                        {{1, NAN}, {NAN}},
                    }});
  verify<double, 2>({"dDiv",
                     quotient,
                     {{{{-1e308, 1e308}, {-1e308, 1e308}}}, {{{-4, 4}, {-4, 4}}}},
                     {.la = 0.5, .ha = 0.5, .ep = 5e-11},
                     {
                         {{1, -0.0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                         {{-0.0, 0}, {NAN}, PUX_STATUS_SINGULARITY},
                         {{1, 0x1p-1074}, {INFINITY}},
                         {{3, 0x1p-1022}, {0x1.8p+1023}},
                         {{1, 0x1p+1022}, {0x1p-1022}},
                         {{-5, INFINITY}, {-0.0}},
                         {{INFINITY, INFINITY}, {NAN}},
                         {{1, NAN}, {NAN}},
                     }});
}

template <class T> struct Rest : testing::Test {};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(Rest, Precisions);

template <class T> constexpr T least = std::numeric_limits<T>::denorm_min();
template <class T> constexpr T largest = std::numeric_limits<T>::max();
constexpr Bounds exact{0, 0, 0};

template <class T>
void verify_rest(std::string function, std::function<Real(Real, Real)> reference, std::vector<Listed<T, 2, 1>> listed) {
  bool single = sizeof(T) == 4;
  // Quotients of up to 2^12 or 2^26 are the vector paths' work, as are divisors of middle size.
  Range any = single ? Range{-1e38, 1e38} : Range{-1e308, 1e308},
        small = single ? Range{-1e-28, 1e-28} : Range{-1e-290, 1e-290};
  verify<T, 2>({(single ? "s" : "d") + function,
                reference,
                {{{any, any}}, {{{-1e5, 1e5}, {-100, 100}}}, {{any, small}}, {{small, small}}},
                exact,
                listed});
}

TYPED_TEST(Rest, Remainder) {
  using T = TypeParam;
  verify_rest<T>("Remainder", [](Real a, Real b) { return remainder(a, b); },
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
                     {{-largest<T>, 3}, {sizeof(T) == 4 ? -0.0 : 1}},
                     {{2, -INFINITY}, {2}},
                     {{largest<T>, INFINITY}, {largest<T>}},
                     {{0, -0.0}, {NAN}, PUX_STATUS_DOMAIN},
                     {{INFINITY, 0}, {NAN}, PUX_STATUS_DOMAIN},
                     {{INFINITY, 2}, {NAN}},
                     {{NAN, 0}, {NAN}},
                     {{2, NAN}, {NAN}},
                 });
}

TYPED_TEST(Rest, Fmod) {
  using T = TypeParam;
  verify_rest<T>("Fmod", [](Real a, Real b) { return fmod(a, b); },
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
                 });
}

// Where subnormal numbers count as zeros, so they do as divisors, but what they leave over is exact all the same.
TEST(Division, FlushedSubnormals) {
  constexpr double unit = least<double>, sevenfold = 7 * unit, fourfold = 4 * unit, huge = 1e308, tiny = 1e-308;
  double inverse, remainder, rest;
  qor_pux_kernel_SetMode(PUX_FTZDAZ_ENABLE);
  qor_pux_kernel_ClearErrStatus();
  _puxdInv(1, &unit, &inverse);
  int status = qor_pux_kernel_ClearErrStatus();
  _puxdRemainder(1, &sevenfold, &fourfold, &remainder);
  _puxdFmod(1, &huge, &tiny, &rest);
  qor_pux_kernel_SetMode(PUX_FTZDAZ_DISABLE);
  EXPECT_EQ(inverse, INFINITY);
  EXPECT_EQ(status, PUX_STATUS_SINGULARITY);
  EXPECT_EQ(remainder, -unit);
  EXPECT_EQ(rest, 3.498445546245627e-309);
}

}  // namespace
