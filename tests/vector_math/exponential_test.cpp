#include "vector_math/function_test.h"

namespace {

TEST(Exp, Float) {
  verify<float>({"sExp",
                 [](Real x) { return exp(x); },
                 {{{-103.9, 88.7}}, {{-1, 1}}},
                 {.la = 2.6, .ha = 0.75, .ep = 1.6e-4},
                 {
                     {{0}, {1}},
                     {{-0x1p-149f}, {1}},
                     {{1}, {0x1.5bf0a8p+1f}, PUX_STATUS_OK, true},
                     {{INFINITY}, {INFINITY}},
                     {{-INFINITY}, {0}},
                     {{NAN}, {NAN}},
                     {{0x1.62e42ep+6f}, {0x1.ffff08p+127f}, PUX_STATUS_OK, true},
                     {{0x1.62e430p+6f}, {INFINITY}, PUX_STATUS_OVERFLOW},
                     {{-0x1.5d589ep+6f}, {0x1.00004cp-126f}, PUX_STATUS_OK, true},
                     {{-0x1.5d58a0p+6f}, {0x1.ffff98p-127f}, PUX_STATUS_UNDERFLOW, true},
                     {{-0x1.9fe368p+6f}, {0x1p-149f}, PUX_STATUS_UNDERFLOW},
                     {{-0x1.9fe36ap+6f}, {0}, PUX_STATUS_UNDERFLOW},
                 }});
}

TEST(Exp, Double) {
  verify<double>({"dExp",
                  [](Real x) { return exp(x); },
                  {{{-745, 709.78}}, {{-1, 1}}},
                  {.la = 4, .ha = 0.53, .ep = 4e-9},
                  {
                      {{0}, {1}},
                      {{-0.0}, {1}},
                      {{1}, {M_E}, PUX_STATUS_OK, true},
                      {{INFINITY}, {INFINITY}},
                      {{-INFINITY}, {0}},
                      {{NAN}, {NAN}},
                      {{0x1.62e42fefa39efp+9}, {0x1.fffffffffff2ap+1023}},
                      {{0x1.62e42fefa39f0p+9}, {INFINITY}, PUX_STATUS_OVERFLOW},
                      {{-0x1.6232bdd7abcd2p+9}, {0x1.000000000007cp-1022}},
                      {{-0x1.6232bdd7abcd3p+9}, {0x0.ffffffffffe7cp-1022}, PUX_STATUS_UNDERFLOW},
                      {{-0x1.74910d52d3051p+9}, {0x1p-1074}, PUX_STATUS_UNDERFLOW},
                      {{-0x1.74910d52d3052p+9}, {0}, PUX_STATUS_UNDERFLOW},
                  }});
}

TEST(Expm1, Float) {
  verify<float>({"sExpm1",
                 [](Real x) { return expm1(x); },
                 {{{-20, 88.7}}, {{-1, 1}}, {{-0.02, 0.02}}},
                 {.la = 2.5, .ha = 0.56, .ep = 2.5e-5},
                 {
                     {{0}, {0}},
                     {{-0.0f}, {-0.0f}},
                     {{0x1p-149f}, {0x1p-149f}},
                     {{-0x1p-60f}, {-0x1p-60f}},
                     {{-0.5f}, {-0x1.92e9ap-2f}, PUX_STATUS_OK, true},
                     {{-1000}, {-1}},
                     {{INFINITY}, {INFINITY}},
                     {{-INFINITY}, {-1}},
                     {{NAN}, {NAN}},
                     {{0x1.5a92d6p+6f}, {0x1.ffff98p+124f}, PUX_STATUS_OK, true},
                     {{0x1.5a92d8p+6f}, {0x1.00004cp+125f}, PUX_STATUS_OK, true},
                     {{0x1.62e42ep+6f}, {0x1.ffff08p+127f}, PUX_STATUS_OK, true},
                     {{0x1.62e430p+6f}, {INFINITY}, PUX_STATUS_OVERFLOW},
                 }});
}

TEST(Expm1, Double) {
  verify<double>({"dExpm1",
                  [](Real x) { return expm1(x); },
                  {{{-40, 709.78}}, {{-1, 1}}, {{-0.01, 0.01}}},
                  {.la = 3.1, .ha = 0.62, .ep = 9e-10},
                  {
                      {{0}, {0}},
                      {{-0.0}, {-0.0}},
                      {{0x1p-1074}, {0x1p-1074}},
                      {{-0x1p-60}, {-0x1p-60}},
                      {{M_LN2}, {1}},
                      {{-M_LN2}, {-0.5}},
                      {{M_LN2 / 256}, {0x1.635f4b5797dacp-9}, PUX_STATUS_OK, true},  // half a step of the reduction
                      {{-1000}, {-1}},
                      {{INFINITY}, {INFINITY}},
                      {{-INFINITY}, {-1}},
                      {{NAN}, {NAN}},
                      {{0x1.61da04cbafe43p+9}, {0x1.ffffffffffcf8p+1020}, PUX_STATUS_OK, true},
                      {{0x1.61da04cbafe44p+9}, {0x1.000000000007cp+1021}},
                      {{0x1.62e42fefa39efp+9}, {0x1.fffffffffff2ap+1023}},
                      {{0x1.62e42fefa39f0p+9}, {INFINITY}, PUX_STATUS_OVERFLOW},
                  }});
}

}  // namespace
