/*
 * Checks that the binary exponent kernels are exact in both precisions, subnormals included, with
 * one typed test that derives its expected values from numeric_limits.
 */
#include "vector_math/function_test.h"

namespace {

template <class T> struct BinaryExponent : testing::Test {};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(BinaryExponent, Precisions);

TYPED_TEST(BinaryExponent, IsExact) {
  using T = TypeParam;
  using Limits = std::numeric_limits<T>;
  // The exponent of the least subnormal: -125 - 24 = -149 for float, -1021 - 53 = -1074 for
  // double.
  const T lowest = Limits::min_exponent - Limits::digits;
  // MPFR keeps significands in [0.5, 1), so 8 is 0.5 * 2^4 and get_exp must be lowered by 1 to
  // give 3.
  verify<T>({.name = sizeof(T) == 4 ? "sLogb" : "dLogb",
             .reference = [](Real x) { return Real(x.get_exp() - 1); },
             .ranges = {{{-1e30, 1e30}}, {{-2 * Limits::min(), 2 * Limits::min()}}},
             .bounds = {0, 0, 0},
             .listed = {
                 {{1}, {0}},
                 {{-8}, {3}},
                 {{Limits::max()}, {Limits::max_exponent - 1}},
                 {{Limits::min()}, {Limits::min_exponent - 1}},
                 {{Limits::denorm_min()}, {lowest}},
                 {{0}, {-INFINITY}, PUX_STATUS_DOMAIN},
                 {{-0.0}, {-INFINITY}, PUX_STATUS_DOMAIN},
                 {.x = {Limits::denorm_min()},
                  .y = {-INFINITY},
                  .status = PUX_STATUS_DOMAIN,
                  .raises = FE_DIVBYZERO,
                  .flushing = true},
                 {{-NAN}, {NAN}},
                 {{-INFINITY}, {INFINITY}},
                 {{NAN}, {NAN}},
             }});
}

}  // namespace
