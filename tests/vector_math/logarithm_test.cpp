#include "vector_math/function_test.h"

extern "C" void _puxsLn(int n, const float* a, float* r);
extern "C" void _puxdLn(int n, const double* a, double* r);

namespace {

TEST(Ln, Float) {
  verify<float>({"sLn",
                 [](Real x) { return log(x); },
                 {{{0, 3e38}}, {{0.5, 2}}},
                 {.la = 3.94, .ha = 0.94, .ep = 1.5e-4},
                 {
                     {{1}, {0}},
                     {{0x1.fffffep-1f}, {-0x1p-24f}},
                     {{0x1.559d2ep+1f}, {0x1.f69afcp-1f}, PUX_STATUS_OK, true},  // the largest error
                     {{0x1.555556p-1f}, {-0x1.9f323cp-2f}, PUX_STATUS_OK, true},
                     {{0x1.555554p-1f}, {-0x1.9f3242p-2f}, PUX_STATUS_OK, true},
                     {{0x1p-126f}, {-0x1.5d58ap+6f}},
                     {{0x1p-149f}, {-0x1.9d1dap+6f}},
                     {{0x1.fffffep+127f}, {0x1.62e43p+6f}},
                     {{INFINITY}, {INFINITY}},
                     {{NAN}, {NAN}},
                     {{0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                     {{-0.0f}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                     {{-1}, {NAN}, PUX_STATUS_DOMAIN},
                     {{-0x1p-149f}, {NAN}, PUX_STATUS_DOMAIN},
                     {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                 }});
}

TEST(Ln, Double) {
  verify<double>({"dLn",
                  [](Real x) { return log(x); },
                  {{{0, 1e308}}, {{0.5, 2}}},
                  {.la = 1.7, .ha = 0.75, .ep = 4e-10},
                  {
                      {{1}, {0}},
                      {{2}, {M_LN2}},
                      {{10}, {M_LN10}, PUX_STATUS_OK, true},
                      {{0x1p-1022}, {-0x1.6232bdd7abcd2p+9}},
                      {{0x1p-1074}, {-0x1.74385446d71c3p+9}},
                      {{0x1.fffffffffffffp+1023}, {0x1.62e42fefa39efp+9}},
                      {{INFINITY}, {INFINITY}},
                      {{NAN}, {NAN}},
                      {{0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                      {{-0.0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                      {{-1}, {NAN}, PUX_STATUS_DOMAIN},
                      {{-0x1p-1074}, {NAN}, PUX_STATUS_DOMAIN},
                      {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                  }});
}

// A thread whose mode treats subnormals as zero gets the logarithm of zero for them.
TEST(Ln, SubnormalsCanCountAsZero) {
  float x = -0x1p-149f, y;
  double u = 0x1p-1074, v;
  qor_pux_kernel_SetMode(PUX_FTZDAZ_ENABLE);
  _puxsLn(1, &x, &y);
  _puxdLn(1, &u, &v);
  qor_pux_kernel_SetMode(PUX_FTZDAZ_DISABLE);
  EXPECT_EQ(y, -INFINITY);
  EXPECT_EQ(v, -INFINITY);
}

TEST(Log1p, Float) {
  verify<float>({"sLog1p",
                 [](Real x) { return log1p(x); },
                 {{{-1, 3e38}}, {{-0.999, 2}}, {{-1e-3, 1e-3}}},
                 {.la = 2, .ha = 0.63, .ep = 1.5e-4},
                 {
                     {{0}, {0}},
                     {{-0.0f}, {-0.0f}},
                     {{-0x1p-149f}, {-0x1p-149f}},
                     {{1}, {float(M_LN2)}},
                     {{-0x1.fffffep-1f}, {-0x1.0a2b24p+4f}},
                     {{0x1p+118f}, {0x1.472a5cp+6f}},
                     {{0x1.000002p+118f}, {0x1.472a5cp+6f}},
                     {{0x1.fffffep+126f}, {0x1.601e68p+6f}},
                     {{0x1.fffffep+127f}, {0x1.62e43p+6f}},
                     {{INFINITY}, {INFINITY}},
                     {{NAN}, {NAN}},
                     {{-1}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                     {{-0x1.000002p+0f}, {NAN}, PUX_STATUS_DOMAIN},
                     {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                 }});
}

TEST(Log1p, Double) {
  verify<double>({"dLog1p",
                  [](Real x) { return log1p(x); },
                  {{{-1, 1e308}}, {{-0.999, 2}}, {{-1e-6, 1e-6}}},
                  {.la = 2.3, .ha = 0.75, .ep = 4e-10},
                  {
                      {{0}, {0}},
                      {{-0.0}, {-0.0}},
                      {{-0x1p-1074}, {-0x1p-1074}},
                      {{1}, {M_LN2}},
                      {{0x1p-31}, {0x1.fffffffep-32}},
                      {{-0x1.fffffffffffffp-1}, {-0x1.25e4f7b2737fap+5}},
                      {{0x1.ffffffffffp+1012}, {0x1.5f143c6bd09ccp+9}},
                      {{0x1.ffffffffff001p+1012}, {0x1.5f143c6bd09ccp+9}},
                      {{0x1.fffffffffffffp+1023}, {0x1.62e42fefa39efp+9}},
                      {{INFINITY}, {INFINITY}},
                      {{NAN}, {NAN}},
                      {{-1}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                      {{-0x1.0000000000001p+0}, {NAN}, PUX_STATUS_DOMAIN},
                      {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                  }});
}

}  // namespace
