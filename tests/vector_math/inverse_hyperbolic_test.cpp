#include "vector_math/function_test.h"

namespace {

TEST(Acosh, Float) {
  verify<float>({"sAcosh",
                 [](Real x) { return acosh(x); },
                 {{{1, 3.4e38}}, {{1, 10}}, {{1, 1.1}}},
                 {.la = 2.9, .ha = 0.9, .ep = 1.6e-4},
                 {
                     {{1}, {0}},
                     {{0x1.000002p+0f}, {0x1p-11f}, PUX_STATUS_OK, true},
                     {{0x1.fffffep+29f}, {0x1.57cd0ep+4f}},
                     {{0x1p+30f}, {0x1.57cd0ep+4f}},
                     {{0x1.fffffep+127f}, {0x1.65a9f8p+6f}},
                     {{INFINITY}, {INFINITY}},
                     {{NAN}, {NAN}},
                     {{0x1.fffffep-1f}, {NAN}, PUX_STATUS_DOMAIN},
                     {{0}, {NAN}, PUX_STATUS_DOMAIN},
                     {{-2}, {NAN}, PUX_STATUS_DOMAIN},
                     {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                 }});
}

TEST(Acosh, Double) {
  verify<double>({"dAcosh",
                  [](Real x) { return acosh(x); },
                  {{{1, 1.7e308}}, {{1, 10}}, {{1, 1.001}}},
                  {.la = 5.5, .ha = 0.9, .ep = 3e-10},
                  {
                      {{1}, {0}},
                      {{0x1p+30}, {0x1.57cd0e702682p+4}},
                      {{0x1.fffffffffffffp+1023}, {0x1.633ce8fb9f87ep+9}, PUX_STATUS_OK, true},
                      {{INFINITY}, {INFINITY}},
                      {{NAN}, {NAN}},
                      {{0x1.fffffffffffffp-1}, {NAN}, PUX_STATUS_DOMAIN},
                      {{0}, {NAN}, PUX_STATUS_DOMAIN},
                      {{-2}, {NAN}, PUX_STATUS_DOMAIN},
                      {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                  }});
}

TEST(Asinh, Float) {
  verify<float>({"sAsinh",
                 [](Real x) { return asinh(x); },
                 {{{-3.4e38, 3.4e38}}, {{-10, 10}}, {{-0.1, 0.1}}},
                 {.la = 2, .ha = 0.67, .ep = 1.5e-4},
                 {
                     {{0}, {0}},
                     {{-0.0f}, {-0.0f}},
                     {{0x1p-149f}, {0x1p-149f}},
                     {{0x1p-4f}, {0x1.ffaadp-5f}, PUX_STATUS_OK, true},  // the series ends here
                     {{-0x1.000002p-4f}, {-0x1.ffaad4p-5f}, PUX_STATUS_OK, true},
                     {{0x1.fffffep+29f}, {0x1.57cd0ep+4f}},
                     {{-0x1p+30f}, {-0x1.57cd0ep+4f}},
                     {{0x1.fffffep+127f}, {0x1.65a9f8p+6f}},
                     {{INFINITY}, {INFINITY}},
                     {{-INFINITY}, {-INFINITY}},
                     {{NAN}, {NAN}},
                 }});
}

TEST(Asinh, Double) {
  verify<double>({"dAsinh",
                  [](Real x) { return asinh(x); },
                  {{{-1.7e308, 1.7e308}}, {{-10, 10}}, {{-0.01, 0.01}}, {{-5e-4, 5e-4}}},
                  {.la = 5.5, .ha = 0.75, .ep = 3e-11},
                  {
                      {{0}, {0}},
                      {{-0.0}, {-0.0}},
                      {{0x1p-1074}, {0x1p-1074}},
                      {{-1e-300}, {-1e-300}},
                      {{0x1p-9}, {0x1.ffffeaaaad111p-10}},
                      {{-2}, {-0x1.719218313d087p+0}, PUX_STATUS_OK, true},
                      {{0x1p+30}, {0x1.57cd0e702682p+4}},
                      {{0x1.fffffffffffffp+1023}, {0x1.633ce8fb9f87ep+9}, PUX_STATUS_OK, true},
                      {{INFINITY}, {INFINITY}},
                      {{-INFINITY}, {-INFINITY}},
                      {{NAN}, {NAN}},
                  }});
}

TEST(Atanh, Float) {
  verify<float>({"sAtanh",
                 [](Real x) { return atanh(x); },
                 {{{-1, 1}}, {{-0.1, 0.1}}},
                 {.la = 2.1, .ha = 0.58, .ep = 1.5e-4},
                 {
                     {{0}, {0}},
                     {{-0.0f}, {-0.0f}},
                     {{0x1p-149f}, {0x1p-149f}},
                     {{-0x1p-104f}, {-0x1p-104f}},
                     {{0x1p-103f}, {0x1p-103f}},
                     {{0x1p-12f}, {0x1p-12f}, PUX_STATUS_OK, true},
                     {{-0x1.fffffep-1f}, {-0x1.154246p+3f}},
                     {{1}, {INFINITY}, PUX_STATUS_SINGULARITY},
                     {{-1}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                     {{0x1.000002p+0f}, {NAN}, PUX_STATUS_DOMAIN},
                     {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                     {{NAN}, {NAN}},
                 }});
}

TEST(Atanh, Double) {
  verify<double>({"dAtanh",
                  [](Real x) { return atanh(x); },
                  {{{-1, 1}}, {{-0.1, 0.1}}, {{-5e-4, 5e-4}}},
                  {.la = 5.5, .ha = 0.75, .ep = 3e-11},
                  {
                      {{0}, {0}},
                      {{-0.0}, {-0.0}},
                      {{0x1p-1074}, {0x1p-1074}},
                      {{-1e-300}, {-1e-300}},
                      {{0x1p-970}, {0x1p-970}},
                      {{-0x1.fffffffffffffp-1}, {-0x1.2b708872320e2p+4}},
                      {{1}, {INFINITY}, PUX_STATUS_SINGULARITY},
                      {{-1}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                      {{0x1.0000000000001p+0}, {NAN}, PUX_STATUS_DOMAIN},
                      {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                      {{NAN}, {NAN}},
                  }});
}

}  // namespace
