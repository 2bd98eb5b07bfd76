/*
 * Checks the cube root, its reciprocal and the two-thirds power in float and double. Each test
 * hands verify() a reference formula, the shared argument ranges, error bounds for three
 * accuracies and a list of arguments with their due results. The functions part ways at zero: the
 * root returns the zero itself, the reciprocal a signed infinity with PUX_STATUS_SINGULARITY, and
 * the power a positive zero. Rows marked as flushing expect the smallest subnormal to be treated
 * as such a zero. The tests share constants alone, so their order does not matter.
 */
#include "vector_math/function_test.h"

namespace {

// The last range ends just below the smallest normal float, 2^-126 or about 1.1755e-38, so it
// holds nothing but subnormals and zero. Raising it to 1.18e-38 would let normal numbers in.
const std::vector<std::array<Range, 1>> floats = {{{{-8, 8}}}, {{{-3.4e38, 3.4e38}}}, {{{-1.17e-38, 1.17e-38}}}};
// The same three kinds of range for double, whose smallest normal number is about 2.225e-308 and
// whose largest is about 1.798e308.
const std::vector<std::array<Range, 1>> doubles = {{{{-8, 8}}}, {{{-1.79e308, 1.79e308}}}, {{{-2.2e-308, 2.2e-308}}}};

TEST(CubeRoot, Cbrt) {
  auto reference = [](Real x) { return cbrt(x); };
  // The exponent of a subnormal argument must be brought to a multiple of three. 2^-147 divides
  // evenly and gives 2^-49, but 2^-149 is 2 * 2^-150, so its root is the root of 2, about 1.26,
  // times 2^-50.
  verify<float>({.name = "sCbrt",
                 .reference = reference,
                 .ranges = floats,
                 .bounds = {.la = 2.8, .ha = 0.53, .ep = 2.2e-7},
                 .listed = {
                     {{0}, {0}},
                     {{-0.0f}, {-0.0f}},
                     {{INFINITY}, {INFINITY}},
                     {{-INFINITY}, {-INFINITY}},
                     {{NAN}, {NAN}},
                     {{1}, {1}},
                     {{-8}, {-2}},
                     {{64}, {4}},
                     {{343}, {7}, PUX_STATUS_OK, true},
                     {{-0x1p-126f}, {-0x1p-42f}},
                     {{0x1p-147f}, {0x1p-49f}},
                     {{-0x1p-149f}, {-0x1.428a3p-50f}},
                     {.x = {-0x1p-149f}, .y = {-0x1p-149f}, .flushing = true},  // a zero is its own root
                 }});
  // The double nearest to 0.001 is not exactly a thousandth, yet its root rounds to the double
  // nearest to 0.1, because a cube root cuts a relative error to a third. 15 * 2^-1074 has the
  // root 2.466 * 2^-358, which is 1.233 * 2^-357.
  verify<double>({.name = "dCbrt",
                  .reference = reference,
                  .ranges = doubles,
                  .bounds = {.la = 1.6, .ha = 0.53, .ep = 2.4e-9},
                  .listed = {
                      {{0}, {0}},
                      {{-0.0}, {-0.0}},
                      {{INFINITY}, {INFINITY}},
                      {{-INFINITY}, {-INFINITY}},
                      {{NAN}, {NAN}},
                      {{-8}, {-2}, PUX_STATUS_OK, true},
                      {{0.001}, {0.1}, PUX_STATUS_OK, true},
                      {{0x1p-1074}, {0x1p-358}},
                      {{-0xfp-1074}, {-0x1.3bacd6561ff5ep-357}},
                      {.x = {-0x1p-1074}, .y = {-0x1p-1074}, .flushing = true},
                  }});
}

TEST(CubeRoot, InvCbrt) {
  auto reference = [](Real x) { return 1 / cbrt(x); };
  // Results for finite nonzero floats stay between about 2^-43 and 2^50, so they are normal even
  // where the argument is subnormal. -2^-149 gives about -1.587 * 2^49 when it counts as a number,
  // but -INFINITY and the singularity status under flushing, with the sign kept.
  verify<float>({.name = "sInvCbrt",
                 .reference = reference,
                 .ranges = floats,
                 .bounds = {.la = 1.7, .ha = 0.52, .ep = 5.4e-5},
                 .listed = {
                     {{0}, {INFINITY}, PUX_STATUS_SINGULARITY},
                     {{-0.0f}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                     {{INFINITY}, {0}},
                     {{-INFINITY}, {-0.0f}},
                     {{NAN}, {NAN}},
                     {{-8}, {-0.5f}, PUX_STATUS_OK, true},
                     {{0x1.fffffep+127f}, {0x1.428a3p-43f}, PUX_STATUS_OK, true},
                     {{-0x1p-149f}, {-0x1.965feap+49f}},
                     {.x = {-0x1p-149f}, .y = {-INFINITY}, .status = PUX_STATUS_SINGULARITY, .flushing = true},
                 }});
  verify<double>({.name = "dInvCbrt",
                  .reference = reference,
                  .ranges = doubles,
                  .bounds = {.la = 3.6, .ha = 0.56, .ep = 1.1e-10},
                  .listed = {
                      {{0}, {INFINITY}, PUX_STATUS_SINGULARITY},
                      {{-0.0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                      {{INFINITY}, {0}},
                      {{-INFINITY}, {-0.0}},
                      {{NAN}, {NAN}},
                      {{-8}, {-0.5}, PUX_STATUS_OK, true},
                      {{0x1p-1074}, {0x1p+358}},
                      {{-0xfp-1074}, {-0x1.9f362f1a4ec23p+356}},
                      {.x = {-0x1p-1074}, .y = {-INFINITY}, .status = PUX_STATUS_SINGULARITY, .flushing = true},
                  }});
}

TEST(CubeRoot, Pow2o3) {
  // Squaring first drops the sign, so negative arguments have positive results. Real needs far
  // more range than double for this: 1.79e308 squared is about 3.2e616.
  auto reference = [](Real x) { return cbrt(x * x); };
  // The square of 2^-149 is 2^-298, far below the smallest float, though the result, about 1.587 *
  // 2^-100, is a normal one. A kernel that squared in float would return 0 there.
  verify<float>({.name = "sPow2o3",
                 .reference = reference,
                 .ranges = floats,
                 .bounds = {.la = 2.1, .ha = 0.53, .ep = 1.02e-4},
                 .listed = {
                     {{-0.0f}, {0}},
                     {{-INFINITY}, {INFINITY}},
                     {{NAN}, {NAN}},
                     {{-27}, {9}, PUX_STATUS_OK, true},
                     {{-0x1p-149f}, {0x1.965feap-100f}},
                     {{0xfp-149f}, {0x1.34f4e4p-97f}},
                     {.x = {-0x1p-149f}, .y = {0}, .flushing = true},
                 }});
  // The largest double is just under 2^1024, so its result is near 2^(2048/3), or 1.587 * 2^682,
  // well within range although the square is not. At the other end 2^-1074 gives exactly 2^-716,
  // and 0 under flushing.
  verify<double>({.name = "dPow2o3",
                  .reference = reference,
                  .ranges = doubles,
                  .bounds = {.la = 1.7, .ha = 0.54, .ep = 1.7e-9},
                  .listed = {
                      {{-0.0}, {0}},
                      {{-INFINITY}, {INFINITY}},
                      {{NAN}, {NAN}},
                      {{-27}, {9}, PUX_STATUS_OK, true},
                      {{0x1.fffffffffffffp+1023}, {0x1.965fea53d6e3cp+682}, PUX_STATUS_OK, true},
                      {{-0x1p-1074}, {0x1p-716}},
                      {{0xfp-1074}, {0x1.8542cc28a9d61p-714}},
                      {.x = {-0x1p-1074}, .y = {0}, .flushing = true},
                  }});
}

}  // namespace
