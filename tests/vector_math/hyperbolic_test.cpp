#include "vector_math/function_test.h"

namespace {

TEST(Cosh, Float) {
  verify<float>({"sCosh",
                 [](Real x) { return cosh(x); },
                 {{{-89.4, 89.4}}, {{-1, 1}}},
                 {.la = 2.1, .ha = 0.57, .ep = 3.3e-5},
                 {
                     {{0}, {1}},
                     {{-0x1p-149f}, {1}},
                     {{-1}, {0x1.8b0756p+0f}, PUX_STATUS_OK, true},
                     {{0x1.5d589cp+6f}, {0x1.fffe68p+124f}},  // where the quicker ones leave the vector path
                     {{0x1.62cep+6f}, {0x1.f50694p+126f}, PUX_STATUS_OK, true},  // and where this one does
                     {{0x1.62ce02p+6f}, {0x1.f5078ep+126f}},
                     {{-0x1.65a9f8p+6f}, {0x1.ffffd8p+127f}},
                     {{-0x1.65a9fap+6f}, {INFINITY}, PUX_STATUS_OVERFLOW},
                     {{0x1p+127f}, {INFINITY}, PUX_STATUS_OVERFLOW},
                     {{INFINITY}, {INFINITY}},
                     {{-INFINITY}, {INFINITY}},
                     {{NAN}, {NAN}},
                 }});
}

TEST(Cosh, Double) {
  verify<double>(
      {"dCosh",
       [](Real x) { return cosh(x); },
       {{{-710.4, 710.4}}, {{-1, 1}}},
       {.la = 1.5, .ha = 0.76, .ep = 4e-16},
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
       }});
}

TEST(Sinh, Float) {
  verify<float>({"sSinh",
                 [](Real x) { return sinh(x); },
                 {{{-89.4, 89.4}}, {{-1, 1}}},
                 {.la = 1.5, .ha = 0.73, .ep = 8.1e-5},
                 {
                     {{0}, {0}},
                     {{-0.0f}, {-0.0f}},
                     {{0x1p-149f}, {0x1p-149f}},
                     {{-1}, {-0x1.2cd9fcp+0f}, PUX_STATUS_OK, true},
                     {{0x1.5d589cp+6f}, {0x1.fffe68p+124f}},
                     {{0x1.62cep+6f}, {0x1.f50694p+126f}, PUX_STATUS_OK, true},
                     {{0x1.62ce02p+6f}, {0x1.f5078ep+126f}},
                     {{-0x1.65a9f8p+6f}, {-0x1.ffffd8p+127f}},
                     {{-0x1.65a9fap+6f}, {-INFINITY}, PUX_STATUS_OVERFLOW},
                     {{0x1p+127f}, {INFINITY}, PUX_STATUS_OVERFLOW},
                     {{INFINITY}, {INFINITY}},
                     {{-INFINITY}, {-INFINITY}},
                     {{NAN}, {NAN}},
                 }});
}

TEST(Sinh, Double) {
  verify<double>({"dSinh",
                  [](Real x) { return sinh(x); },
                  {{{-710.4, 710.4}}, {{-1, 1}}},
                  {.la = 1.9, .ha = 0.84, .ep = 4e-16},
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
                  }});
}

TEST(Tanh, Float) {
  verify<float>({"sTanh",
                 [](Real x) { return tanh(x); },
                 {{{-10, 10}}, {{-1, 1}}, {{-1e38, 1e38}}},
                 {.la = 3.83, .ha = 0.52, .ep = 9.1e-5},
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
                 }});
}

TEST(Tanh, Double) {
  verify<double>({"dTanh",
                  [](Real x) { return tanh(x); },
                  {{{-20, 20}}, {{-1, 1}}, {{-1e300, 1e300}}},
                  {.la = 2.2, .ha = 0.76, .ep = 4e-16},
                  {
                      {{0}, {0}},
                      {{-0.0}, {-0.0}},
                      {{0x1p-1074}, {0x1p-1074}},
                      {{0x1.fffffffffffffp-4}, {0x1.fd5992bc4b834p-4}},
                      {{-18}, {-0x1.ffffffffffffcp-1}, PUX_STATUS_OK, true},
                      {{19.5}, {1}, PUX_STATUS_OK, true},
                      {{20}, {1}},
                      {{-1e308}, {-1}},
                      {{INFINITY}, {1}},
                      {{-INFINITY}, {-1}},
                      {{NAN}, {NAN}},
                  }});
}

extern "C" float qor_pux_kernel_stanh_callout(float);
extern "C" double qor_pux_kernel_dtanh_callout(double);

// They serve NaN and numbers whose tanh is 1 or -1; in double, small ones too.
TEST(Tanh, Callouts) {
  EXPECT_EQ(qor_pux_kernel_stanh_callout(-INFINITY), -1);
  EXPECT_EQ(qor_pux_kernel_stanh_callout(0.5f), 1);
  EXPECT_EQ(qor_pux_kernel_stanh_callout(-0.0f), -1);
  EXPECT_TRUE(std::isnan(qor_pux_kernel_stanh_callout(NAN)));
  EXPECT_EQ(qor_pux_kernel_dtanh_callout(INFINITY), 1);
  EXPECT_EQ(qor_pux_kernel_dtanh_callout(-0x1p+1023), -1);
  EXPECT_EQ(qor_pux_kernel_dtanh_callout(1e-300), 1e-300);
  EXPECT_EQ(qor_pux_kernel_dtanh_callout(0.5), 0.75);
  EXPECT_TRUE(std::isnan(qor_pux_kernel_dtanh_callout(NAN)));
}

}  // namespace
