#include "vector_math/function_test.h"

namespace {

TEST(Exponentials, Double) {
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

}  // namespace
