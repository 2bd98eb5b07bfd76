#include "vector_math/function_test.h"

extern "C" void _puxdLogb(int, const double*, double*);

namespace {

template <class T> struct BinaryExponent : testing::Test {};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(BinaryExponent, Precisions);

TYPED_TEST(BinaryExponent, IsExact) {
  using T = TypeParam;
  using Limits = std::numeric_limits<T>;
  const T lowest = Limits::min_exponent - Limits::digits;
  verify<T>({sizeof(T) == 4 ? "sLogb" : "dLogb",
             [](Real x) { return Real(x.get_exp() - 1); },
             {{{-1e30, 1e30}}, {{-2 * Limits::min(), 2 * Limits::min()}}},
             {0, 0, 0},
             {
                 {{1}, {0}},
                 {{-8}, {3}},
                 {{Limits::max()}, {Limits::max_exponent - 1}},
                 {{Limits::min()}, {Limits::min_exponent - 1}},
                 {{Limits::denorm_min()}, {lowest}},
                 {{0}, {-INFINITY}, PUX_STATUS_DOMAIN},
                 {{-0.0}, {-INFINITY}, PUX_STATUS_DOMAIN},
                 {{-INFINITY}, {INFINITY}},
                 {{NAN}, {NAN}},
             }});
}

TEST(BinaryExponent, CountsSubnormalsAsZerosIfTheModeSaysSo) {
  u32 before = qor_pux_kernel_SetMode(PUX_FTZDAZ_ENABLE);
  double x = 1e-310, y;
  _puxdLogb(1, &x, &y);
  EXPECT_EQ(y, -INFINITY);
  qor_pux_kernel_SetMode(before);
}

}  // namespace
