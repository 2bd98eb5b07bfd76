#include <array>
#include <cfenv>
#include <cmath>
#include <vector>

#include "qor/pux_functions.h"
#include "vector_math/function_test.h"

namespace {

const std::vector<std::array<Range, 1>> ranges = {
    {{-4, 4}}, {{-1e4, 1e4}}, {{-524288, 524288}}, {{-0x1.fffffep+127, 0x1.fffffep+127}}};

// Large angles also pass through the method for small ones, whose polynomials then overflow.
int discarded_sine(const Case<float, 1>& c) { return std::abs(c.x[0]) >= 0x1p+39f ? FE_OVERFLOW : 0; }
int discarded_tangent(const Case<float, 1>& c) {
  return c.accuracy != HA && std::abs(c.x[0]) >= 0x1p+56f ? FE_OVERFLOW | FE_INVALID : 0;
}

TEST(Sin, Float) {
  verify<float>({
      .name = "sSin",
      .reference = [](Real x) { return sin(x); },
      .ranges = ranges,
      .bounds = {.la = 2.5, .ha = 0.88, .ep = 1.9e-4},
      .listed =
          {
              {{0}, {0}},
              {{-0.0f}, {-0.0f}},
              {{0x1p-149f}, {0x1p-149f}},
              {{0x1.921fb6p+0f}, {1}, PUX_STATUS_OK, true},
              {{0x1.921fb6p+1f}, {-0x1.777a5cp-24f}, PUX_STATUS_OK, true},
              {{0x1p+19f}, {0x1.57481ep-3f}, PUX_STATUS_OK, true},
              {{0x1.000002p+19f}, {0x1.d4b7e8p-3f}},
              {{-0x1.fffffep+127f}, {0x1.0b3366p-1f}},
              {{INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{-INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{NAN}, {NAN}},
          },
      .unfitting_flags = discarded_sine,
  });
}

TEST(Cos, Float) {
  verify<float>({
      .name = "sCos",
      .reference = [](Real x) { return cos(x); },
      .ranges = ranges,
      .bounds = {.la = 2.5, .ha = 0.88, .ep = 1.9e-4},
      .listed =
          {
              {{0}, {1}},
              {{-0x1p-149f}, {1}},
              {{0x1.fffffep-25f}, {1}},
              {{0x1.921fb6p+0f}, {-0x1.777a5cp-25f}, PUX_STATUS_OK, true},
              {{0x1.921fb6p+1f}, {-1}, PUX_STATUS_OK, true},
              {{-0x1p+19f}, {0x1.f8c198p-1f}, PUX_STATUS_OK, true},
              {{-0x1.e848p+19f}, {0x1.df9dfap-1f}},
              {{0x1.fffffep+127f}, {0x1.b4bf2cp-1f}},
              {{INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{-INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{NAN}, {NAN}},
          },
      .unfitting_flags = discarded_sine,
  });
}

TEST(Tan, Float) {
  verify<float>({
      .name = "sTan",
      .reference = [](Real x) { return tan(x); },
      .ranges = ranges,
      .bounds = {.la = 3.7, .ha = 0.51, .ep = 7e-5},
      .listed =
          {
              {{0}, {0}},
              {{-0.0f}, {-0.0f}},
              {{0x1p-149f}, {0x1p-149f}},
              {{0x1.921fb6p+0f}, {-0x1.5d1494p+24f}, PUX_STATUS_OK, true},
              {{-0x1.921fb6p+1f}, {-0x1.777a5cp-24f}, PUX_STATUS_OK, true},
              {{0x1.02p+13f}, {-0x1.b1b648p-4f}, PUX_STATUS_OK, true},
              {{0x1.020002p+13f}, {-0x1.adaae8p-4f}},
              {{-0x1.fffffep+127f}, {0x1.393d94p-1f}},
              {{INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{-INFINITY}, {default_nan}, PUX_STATUS_DOMAIN},
              {{NAN}, {NAN}},
          },
      .unfitting_flags = discarded_tangent,
  });
}

TEST(SinCos, Float) {
  verify<float, 1, 2>({
      .name = "sSinCos",
      .reference =
          [](Real x) {
            return std::array<Real, 2>{sin(x), cos(x)};
          },
      .ranges = ranges,
      .bounds = {.la = 2.2, .ha = 0.56, .ep = 2e-7},
      .listed =
          {
              {{0}, {0, 1}},
              {{-0.0f}, {-0.0f, 1}},
              {{0x1p-149f}, {0x1p-149f, 1}},
              {{0x1.921fb6p+0f}, {1, -0x1.777a5cp-25f}, PUX_STATUS_OK, true},
              {{0x1.fffffep+18f}, {0x1.1807a4p-3f, 0x1.fb30f6p-1f}},
              {{-0x1p+19f}, {-0x1.57481ep-3f, 0x1.f8c198p-1f}, PUX_STATUS_OK, true},
              {{0x1.fffffep+127f}, {-0x1.0b3366p-1f, 0x1.b4bf2cp-1f}, PUX_STATUS_OK, true},
              {{INFINITY}, {default_nan, default_nan}, PUX_STATUS_DOMAIN},
              {{-INFINITY}, {default_nan, default_nan}, PUX_STATUS_DOMAIN},
              {{NAN}, {NAN, NAN}},
          },
  });
}

// Last bits are behaviour. These differ from the nearest floats, each in its own way.
TEST(Trigonometric, LastBits) {
  struct {
    PuxTTable<PuxUnaryKernel<float>>& record;
    int slot;
    float x, y;
  } cases[] = {
      {qor_pux_kernel_sSin_ttab, 2, 1, 0x1.aede74p-1f},
      {qor_pux_kernel_sSin_ttab, 2, 10000, -0x1.38eefp-2f},
      {qor_pux_kernel_sCos_ttab, 0, 0x1.921fb6p+1f, -0x1.fffffep-1f},
      {qor_pux_kernel_sCos_ttab, 1, 1, 0x1.14a282p-1f},
      {qor_pux_kernel_sCos_ttab, 2, 0x1p-24f, 0x1.ffffa6p-1f},
      {qor_pux_kernel_sCos_ttab, 2, 10000, -0x1.e776bp-1f},
      {qor_pux_kernel_sTan_ttab, 0, 0x1.4p-20f, 0x1.400002p-20f},
      {qor_pux_kernel_sTan_ttab, 0, 8256, -0x1.b1b64ap-4f},
  };
  for (auto& [record, slot, x, y] : cases) {
    float got;
    record.kernel[slot](1, &x, &got);
    EXPECT_EQ(got, y) << x << " in slot " << slot;
  }
}

}  // namespace
