/*
 * Hands verify a description of cosh, sinh and tanh in single and double precision: a
 * high-precision reference, argument ranges, an error bound for each accuracy, and listed
 * arguments with their expected results and statuses. Many listed rows stand where the behaviour
 * changes, such as the last finite result, signed zeros, infinities and NaN. Two templates compute
 * the floating-point flags that don't fit the result near the overflow, and the one for cosh
 * builds on the one for sinh. The last test calls the two tanh callouts directly, on arguments
 * where their values can differ from tanh.
 */
#include <cmath>

#include "qor/pux_functions.h"
#include "vector_math/function_test.h"

namespace {

// Shortly before the results overflow, the vector paths' powers of 2 do so already, and the scalar path takes over.
template <class T> int sinh_flags(const Case<T, 1>& c) {
  const bool single = sizeof(T) == 4;
  // High accuracy in single precision has no unfitting flags here; in double the accuracy plays no
  // part.
  if (single && c.accuracy == HA) return 0;
  // The lower limits lie below the point where a power of 2 itself overflows, 128 ln 2 = 88.72 or
  // 1024 ln 2 = 709.78. The upper ones lie just above the point where sinh does, one ln 2 further,
  // at 89.416 or 710.476. So 88.9f gives both flags although its sinh is finite, while 80 and
  // 2^127 give none.
  return Range{single ? 87.6 : 708, single ? 89.5 : 710.5}.holds(std::abs(c.x[0])) ? FE_INVALID | FE_OVERFLOW : 0;
}
// The infinity of cosh is a constant: only its report tells of the overflow.
template <class T> int cosh_flags(const Case<T, 1>& c) {
  // Past the upper limit sinh_flags gives nothing, so for 2^127 the overflow comes from this term
  // alone. The overload for T matters: cosh(100) is infinite as a float but not as a double. An
  // infinite argument gets the flag too.
  return sinh_flags(c) | (std::isinf(std::cosh(c.x[0])) ? FE_OVERFLOW : 0);
}

// The wide range stops just short of the overflow at about 89.416, so only listed rows go beyond
// it. Two of them are neighbouring floats: 0x1.65a9f8p+6 still has a finite cosh, the next one
// overflows. Negative arguments check that the sign is dropped.
TEST(Cosh, Float) {
  verify<float>({.name = "sCosh",
                 .reference = [](Real x) { return cosh(x); },
                 .ranges = {{{-89.4, 89.4}}, {{-1, 1}}},
                 .bounds = {.la = 2.08, .ha = 0.58, .ep = 3.3e-5},
                 .listed =
                     {
                         {{0}, {1}},
                         {{-0x1p-149f}, {1}},
                         {{-1}, {0x1.8b0756p+0f}, PUX_STATUS_OK, true},
                         {{0x1.0bc67p-9f}, {0x1.000024p+0f}, PUX_STATUS_OK, true},  // by a fixed row
                         {{0x1.5d589cp+6f}, {0x1.fffe68p+124f}},  // where the quicker ones leave the vector path
                         {{0x1.62cep+6f}, {0x1.f50694p+126f}, PUX_STATUS_OK, true},  // and where this one does
                         {{0x1.62ce02p+6f}, {0x1.f5078ep+126f}},
                         {{-0x1.65a9f8p+6f}, {0x1.ffffd8p+127f}},
                         {{-0x1.65a9fap+6f}, {INFINITY}, PUX_STATUS_OVERFLOW},
                         {{0x1p+127f}, {INFINITY}, PUX_STATUS_OVERFLOW},
                         {{INFINITY}, {INFINITY}},
                         {{-INFINITY}, {INFINITY}},
                         {{NAN}, {NAN}},
                     },
                 .unfitting_flags = cosh_flags<float>});
}

// Here the last finite result belongs to 0x1.633ce8fb9f87dp+9, about 710.476, and the next double
// already reports an overflow. An infinite argument gives the same infinity, but with no such
// status.
TEST(Cosh, Double) {
  verify<double>(
      {.name = "dCosh",
       .reference = [](Real x) { return cosh(x); },
       .ranges = {{{-710.4, 710.4}}, {{-1, 1}}},
       .bounds = {.la = 1.6, .ha = 0.77, .ep = 4e-16},
       .listed =
           {
               {{0}, {1}},
               {{-0x1p-1074}, {1}},
               {{0x1.61d99ffffffffp+9}, {0x1.fe6d6fd5d9a2bp+1019}, PUX_STATUS_OK, true},  // the vector path ends here
               {{0x1.61d9ap+9}, {0x1.fe6d6fd5d9e28p+1019}},
               {{-0x1.633ce8fb9f87dp+9}, {0x1.ffffffffffd3bp+1023}},
               {{-0x1.633ce8fb9f87ep+9}, {INFINITY}, PUX_STATUS_OVERFLOW},
               {{INFINITY}, {INFINITY}},
               {{-INFINITY}, {INFINITY}},
               {{NAN}, {NAN}},
           },
       .unfitting_flags = cosh_flags<double>});
}

// For large arguments the results equal those listed for cosh, since e^-x is lost in rounding
// beside e^x. The sign must survive everywhere: in -0.0, in the last finite result and in an
// overflow, where a negative argument gives -INFINITY.
TEST(Sinh, Float) {
  verify<float>({.name = "sSinh",
                 .reference = [](Real x) { return sinh(x); },
                 .ranges = {{{-89.4, 89.4}}, {{-1, 1}}},
                 .bounds = {.la = 1.55, .ha = 0.72, .ep = 8.1e-5},
                 .listed =
                     {
                         {{0}, {0}},
                         {{-0.0f}, {-0.0f}},
                         {{0x1p-149f}, {0x1p-149f}},
                         {{-1}, {-0x1.2cd9fcp+0f}, PUX_STATUS_OK, true},
                         {{0x1.53221ap+0f}, {0x1.bf6706p+0f}, PUX_STATUS_OK, true},  // by a fixed row
                         {{0x1.5d589cp+6f}, {0x1.fffe68p+124f}},
                         {{0x1.62cep+6f}, {0x1.f50694p+126f}, PUX_STATUS_OK, true},
                         {{0x1.62ce02p+6f}, {0x1.f5078ep+126f}},
                         {{-0x1.65a9f8p+6f}, {-0x1.ffffd8p+127f}},
                         {{-0x1.65a9fap+6f}, {-INFINITY}, PUX_STATUS_OVERFLOW},
                         {{0x1p+127f}, {INFINITY}, PUX_STATUS_OVERFLOW},
                         {{INFINITY}, {INFINITY}},
                         {{-INFINITY}, {-INFINITY}},
                         {{NAN}, {NAN}},
                     },
                 .unfitting_flags = sinh_flags<float>});
}

// Tiny arguments come back unchanged, because x^3/6, the next term of the series, is far below the
// last bit of x.
TEST(Sinh, Double) {
  verify<double>({.name = "dSinh",
                  .reference = [](Real x) { return sinh(x); },
                  .ranges = {{{-710.4, 710.4}}, {{-1, 1}}},
                  .bounds = {.la = 2.0, .ha = 0.89, .ep = 4e-16},
                  .listed =
                      {
                          {{0}, {0}},
                          {{-0.0}, {-0.0}},
                          {{0x1p-1074}, {0x1p-1074}},
                          {{-1e-300}, {-1e-300}},
                          {{0.05}, {0x1.99c54bcf10dfbp-5}, PUX_STATUS_OK, true},
                          {{0x1.4ee34p+9}, {0x1.372faeeaca2fbp+965}, PUX_STATUS_OK, true},  // HA leaves the vector path
                          {{0x1.61d9ap+9}, {0x1.fe6d6fd5d9e28p+1019}},                      // the others do
                          {{-0x1.633ce8fb9f87dp+9}, {-0x1.ffffffffffd3bp+1023}},
                          {{-0x1.633ce8fb9f87ep+9}, {-INFINITY}, PUX_STATUS_OVERFLOW},
                          {{INFINITY}, {INFINITY}},
                          {{-INFINITY}, {-INFINITY}},
                          {{NAN}, {NAN}},
                      },
                  .unfitting_flags = sinh_flags<double>});
}

// As tanh x is about 1 - 2e^-2x, a float result rounds to 1 from about 9.01 on. At 0x1.007ffep+3,
// about 8.016, the distance from 1 is 2.2e-7 and rounds to 2^-22, hence 0x1.fffff8p-1; at 10 the
// result is 1.
TEST(Tanh, Float) {
  verify<float>({.name = "sTanh",
                 .reference = [](Real x) { return tanh(x); },
                 .ranges = {{{-10, 10}}, {{-1, 1}}, {{-1e38, 1e38}}},
                 .bounds = {.la = 3.82, .ha = 0.515, .ep = 9.1e-5},
                 .listed =
                     {
                         {{0}, {0}},
                         {{-0.0f}, {-0.0f}},
                         {{0x1p-149f}, {0x1p-149f}},
                         {{-0x1p-3f}, {-0x1.fd5992p-4f}, PUX_STATUS_OK, true},
                         {{0x1.007ffep+3f}, {0x1.fffff8p-1f}, PUX_STATUS_OK, true},
                         {{10}, {1}},
                         {{-3e38f}, {-1}},
                         {{INFINITY}, {1}},
                         {{-INFINITY}, {-1}},
                         {{NAN}, {NAN}},
                     },
                 // The rational functions are evaluated also where the result is 1.
                 .unfitting_flags =
                     [](const Case<float, 1>& c) {
                       return c.accuracy != HA && std::abs(c.x[0]) > 1e5 ? FE_INVALID | FE_OVERFLOW : 0;
                     }});
}

// In double the result becomes 1 only from about 19.06 on. At 18 the distance 2e^-36 = 4.6e-16 is
// still four steps of 2^-53, at 19.5 nothing is left of it.
TEST(Tanh, Double) {
  verify<double>({.name = "dTanh",
                  .reference = [](Real x) { return tanh(x); },
                  .ranges = {{{-20, 20}}, {{-1, 1}}, {{-1e300, 1e300}}},
                  .bounds = {.la = 2.2, .ha = 0.77, .ep = 4e-16},
                  .listed = {
                      {{0}, {0}},
                      {{-0.0}, {-0.0}},
                      {{0x1p-1074}, {0x1p-1074}},
                      {{0x1.fffffffffffffp-4}, {0x1.fd5992bc4b834p-4}},
                      {{0x1.1dcc9dc73bc67p+0}, {0x1.9cd539afaa8f9p-1}, PUX_STATUS_OK, true},  // by a fixed row
                      {{-18}, {-0x1.ffffffffffffcp-1}, PUX_STATUS_OK, true},
                      {{19.5}, {1}, PUX_STATUS_OK, true},
                      {{20}, {1}},
                      {{-1e308}, {-1}},
                      {{INFINITY}, {1}},
                      {{-INFINITY}, {-1}},
                      {{NAN}, {NAN}},
                  }});
}

// They serve NaN and numbers whose tanh is 1 or -1; in double, small ones too.
TEST(Tanh, Callouts) {
  EXPECT_EQ(qor_pux_kernel_stanh_callout(-INFINITY), -1);
  // Only the sign counts for a float that isn't NaN: 0.5f gives 1, though its tanh is about 0.46.
  // A caller must therefore pass only arguments whose result is already 1 or -1.
  EXPECT_EQ(qor_pux_kernel_stanh_callout(0.5f), 1);
  // The sign bit decides, as a comparison with 0 would take -0.0f for positive.
  EXPECT_EQ(qor_pux_kernel_stanh_callout(-0.0f), -1);
  EXPECT_TRUE(std::isnan(qor_pux_kernel_stanh_callout(NAN)));
  EXPECT_EQ(qor_pux_kernel_dtanh_callout(INFINITY), 1);
  EXPECT_EQ(qor_pux_kernel_dtanh_callout(-0x1p+1023), -1);
  EXPECT_EQ(qor_pux_kernel_dtanh_callout(1e-300), 1e-300);
  // This isn't tanh(0.5) either; it pins the value for an argument outside those the callout
  // serves.
  EXPECT_EQ(qor_pux_kernel_dtanh_callout(0.5), 0.75);
  EXPECT_TRUE(std::isnan(qor_pux_kernel_dtanh_callout(NAN)));
}

}  // namespace
