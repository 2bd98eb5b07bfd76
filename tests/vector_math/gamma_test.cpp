#include "vector_math/function_test.h"

namespace {

constexpr int ok = PUX_STATUS_OK, domain = PUX_STATUS_DOMAIN, singularity = PUX_STATUS_SINGULARITY;
constexpr int overflow = PUX_STATUS_OVERFLOW, underflow = PUX_STATUS_UNDERFLOW;

// 100 bits are enough, and much quicker.
Real log_gamma(Real x) {
  int sign;
  return lgamma(x.setPrecision(100), &sign);
}
Real gamma_of(Real x) { return gamma(x.setPrecision(100)); }
Real expint1(Real x) { return -eint(-x.setPrecision(100)); }

TEST(LGamma, Float) {
  verify<float>({.name = "sLGamma",
                 .reference = log_gamma,
                 .ranges = {{{0, 10}}, {{0, 1e30}}, {{-3, 0}}, {{-10000, 0}}},
                 .bounds = {.la = 0.51, .ha = 0.51, .ep = 6.1e-8},
                 .listed =
                     {
                         {{1}, {0}},
                         {{2}, {0}},
                         {{0x1p-149f}, {0x1.9d1dap+6f}},
                         {{-0x1p-149f}, {0x1.9d1dap+6f}},
                         {{8192}, {0x1.0055dp+16f}},
                         {{-4194304.5f}, {-0x1.c7f9cap+25f}},
                         {{-0x1.5fb41p+1f}, {-0x1.35a0b8p-23f}},  // next to zeros
                         {{-0x1.fa4716p+1f}, {0x1.dd4b54p-20f}},
                         {{0x1.895f1ap+121f}, {0x1.fffffcp+127f}},
                         {{0x1.895f1cp+121f}, {INFINITY}, overflow},
                         {{0}, {INFINITY}, singularity},
                         {{-0.0f}, {INFINITY}, singularity},
                         {{-2}, {INFINITY}, singularity},
                         {{-1e30f}, {INFINITY}, singularity},
                         {{INFINITY}, {INFINITY}},
                         {{-INFINITY}, {INFINITY}},
                         {{NAN}, {NAN}},
                     },
                 .reported_as = "voDGamma"});
}

TEST(LGamma, Double) {
  verify<double>({"dLGamma",
                  log_gamma,
                  {{{0, 20}}, {{0, 1e300}}, {{-3, 0}}, {{-15, -2}}, {{-1e6, 0}}},
                  {.la = 0.8, .ha = 0.8, .ep = 1.5e-16},
                  {
                      {{1}, {0}},
                      {{2}, {0}},
                      {{0x1.0000000000001p+0}, {-0x1.2788cfc6fb617p-53}},
                      {{0x1.0000000000001p+1}, {0x1.b0ee6072093d1p-53}},
                      {{0x1p-1074}, {0x1.74385446d71c3p+9}},
                      {{-0x1p-1074}, {0x1.74385446d71c3p+9}},
                      {{-0x1.3a7fc9600f86cp+1}, {0x1.0323b6d1fe86dp-54}},  // next to the first zero and the last
                      {{-0x1.e0000000001afp+3}, {-0x1.321616b004692p-10}},
                      {{-0x1.fffffffffffffp+51}, {-0x1.185966f2b4f12p+57}},
                      {{0x1.754d9278b51a7p+1014}, {0x1.fffffffffffffp+1023}},
                      {{0x1.754d9278b51a8p+1014}, {INFINITY}, overflow},
                      {{0}, {INFINITY}, singularity},
                      {{-0.0}, {INFINITY}, singularity},
                      {{-3}, {INFINITY}, singularity},
                      {{-0x1p52}, {INFINITY}, singularity},
                      {{INFINITY}, {INFINITY}},
                      {{-INFINITY}, {INFINITY}},
                      {{NAN}, {NAN}},
                  }});
}

TEST(TGamma, Float) {
  verify<float>({"sTGamma",
                 gamma_of,
                 {{{0, 35}}, {{0, 2}}, {{-33, 0}}},
                 {.la = 0.51, .ha = 0.51, .ep = 6.1e-8},
                 {
                     {{1}, {1}},
                     {{10}, {362880}},
                     {{0x1p-126f}, {0x1p126f}},
                     {{0x1.000008p-128f}, {0x1.fffffp+127f}},
                     {{-0x1p-128f}, {-INFINITY}, overflow},
                     {{0x1.18521ep+5f}, {0x1.ffff02p+127f}},
                     {{0x1.18522p+5f}, {INFINITY}, overflow},
                     {{-34.5f}, {-0x1.3a7e5p-129f}},
                     {{-39.5f}, {0}},
                     {{-40.5f}, {-0.0f}},
                     {{-43.5f}, {0}, underflow},
                     {{-44.5f}, {-0.0f}, underflow},
                     {{0}, {INFINITY}, singularity},
                     {{-0.0f}, {-INFINITY}, singularity},
                     {{-1}, {NAN}, domain},
                     {{-1e30f}, {NAN}, domain},
                     {{INFINITY}, {INFINITY}},
                     {{-INFINITY}, {NAN}, domain},
                     {{NAN}, {NAN}},
                 }});
}

TEST(TGamma, Double) {
  verify<double>({"dTGamma",
                  gamma_of,
                  {{{0, 171.6}}, {{0, 3}}, {{-170, 0}}, {{-3, 0}}},
                  {.la = 0.51, .ha = 0.51, .ep = 1.2e-16},
                  {
                      {{1}, {1}},
                      {{23}, {0x1.e77526159f06cp+69}},
                      {{-0x1.0000000000001p+0}, {0x1.fffffffffffffp+51}},
                      {{0x0.4000000000001p-1022}, {0x1.ffffffffffff8p+1023}},
                      {{0x1p-1024}, {INFINITY}, overflow},
                      {{-0x1p-1024}, {-INFINITY}, overflow},
                      {{0x1.573fae561f647p+7}, {0x1.ffffffffffe51p+1023}},
                      {{0x1.573fae561f648p+7}, {INFINITY}, overflow},
                      {{-175.5}, {0x0.000000000a6a0p-1022}},
                      {{-176.5}, {-0x0.00000000000f2p-1022}},
                      {{-184.5}, {-0.0}},
                      {{-185.5}, {0}},
                      {{0}, {INFINITY}, singularity},
                      {{-0.0}, {-INFINITY}, singularity},
                      {{-185}, {NAN}, domain},
                      {{INFINITY}, {INFINITY}},
                      {{-INFINITY}, {NAN}, domain},
                      {{NAN}, {NAN}},
                  }});
}

TEST(ExpInt1, Float) {
  verify<float>({"sExpInt1",
                 expint1,
                 {{{0, 1}}, {{0, 10}}, {{0, 99}}},
                 {.la = 0.6, .ha = 0.6, .ep = 1.2e-5},
                 {
                     {{1}, {0x1.c14c5ep-3f}, ok, true},
                     {{0x1p-149f}, {0x1.9ace8ep+6f}},
                     {{0x1.4ba0cp+6f}, {0x1.fffefcp-127f}},
                     {{0x1.8d7418p+6f}, {0x1p-149f}},
                     {{0x1.8d741ap+6f}, {0}},
                     {{INFINITY}, {0}},
                     {{0}, {INFINITY}, singularity},
                     {{-0.0f}, {INFINITY}, singularity},
                     {{-1}, {NAN}, domain},
                     {{-INFINITY}, {NAN}, domain},
                     {{NAN}, {NAN}},
                 }});
}

TEST(ExpInt1, Double) {
  verify<double>({"dExpInt1",
                  expint1,
                  {{{0, 1}}, {{0, 10}}, {{0, 738}}},
                  {.la = 0.67, .ha = 0.67, .ep = 2.3e-10},
                  {
                      {{0x1.fffffffffffffp-1}, {0x1.c14c5d3bf8f95p-3}, ok, true},
                      {{1}, {0x1.c14c5d3bf8f94p-3}, ok, true},
                      {{0x1.0000000000001p+0}, {0x1.c14c5d3bf8f91p-3}, ok, true},
                      {{0x1p-1074}, {0x1.73ee7212e55d6p+9}},
                      {{0x1.5eebaf5f61543p+9}, {0x0.fffffffffffe3p-1022}},
                      {{0x1.71437b9cc2069p+9}, {0x1p-1074}},
                      {{0x1.71437b9cc206ap+9}, {0}},
                      {{INFINITY}, {0}},
                      {{0}, {INFINITY}, singularity},
                      {{-0.0}, {INFINITY}, singularity},
                      {{-1}, {NAN}, domain},
                      {{-INFINITY}, {NAN}, domain},
                      {{NAN}, {NAN}},
                  }});
}

// When subnormal numbers count as zero, most functions see a pole in them.
TEST(Gamma, FlushedArguments) {
  u32 mode = qor_pux_kernel_SetMode(PUX_FTZDAZ_ENABLE);
  auto result = [](const char* function, auto x) {
    using T = decltype(x);
    auto kernel = reinterpret_cast<void (*)(int, const T*, T*)>(dlsym(RTLD_DEFAULT, function));
    T y = 0;
    kernel(1, &x, &y);
    return y;
  };
  EXPECT_EQ(result("_puxsTGamma", -0x1p-127f), -INFINITY);
  EXPECT_EQ(result("_puxdTGamma", -0x1p-1023), -INFINITY);
  EXPECT_EQ(result("_puxsExpInt1", -0x1p-127f), INFINITY);
  EXPECT_EQ(result("_puxdExpInt1", -0x1p-1023), INFINITY);
  EXPECT_EQ(result("_puxsLGamma", 0x1p-127f), INFINITY);
  EXPECT_EQ(result("_puxdLGamma", -0x1p-1023), INFINITY);
  EXPECT_NEAR(result("_puxdLGamma", 0x1p-1023), 1023 * M_LN2, 1e-12);
  qor_pux_kernel_SetMode((mode & PUX_FTZDAZ_MASK) ? mode : PUX_FTZDAZ_DISABLE);
}

}  // namespace
