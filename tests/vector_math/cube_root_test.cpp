#include "vector_math/function_test.h"

extern "C" {
void _puxsCbrt(int, const float*, float*);
void _puxdCbrt(int, const double*, double*);
void _puxsInvCbrt(int, const float*, float*);
void _puxdInvCbrt(int, const double*, double*);
void _puxsPow2o3(int, const float*, float*);
void _puxdPow2o3(int, const double*, double*);
}

namespace {

const std::vector<std::array<Range, 1>> floats = {{{{-8, 8}}}, {{{-3.4e38, 3.4e38}}}, {{{-1.17e-38, 1.17e-38}}}};
const std::vector<std::array<Range, 1>> doubles = {{{{-8, 8}}}, {{{-1.79e308, 1.79e308}}}, {{{-2.2e-308, 2.2e-308}}}};

TEST(CubeRoot, Cbrt) {
  auto reference = [](Real x) { return cbrt(x); };
  verify<float>({"sCbrt",
                 reference,
                 floats,
                 {.la = 2.8, .ha = 0.53, .ep = 2.2e-7},
                 {
                     {{0}, {0}},
                     {{-0.0f}, {-0.0f}},
                     {{INFINITY}, {INFINITY}},
                     {{-INFINITY}, {-INFINITY}},
                     {{NAN}, {NAN}},
                     {{1}, {1}},
                     {{-8}, {-2}},
                     {{343}, {7}, PUX_STATUS_OK, true},
                     {{-0x1p-126f}, {-0x1p-42f}},
                     {{0x1p-147f}, {0x1p-49f}},
                     {{-0x1p-149f}, {-0x1.428a3p-50f}},
                 }});
  verify<double>({"dCbrt",
                  reference,
                  doubles,
                  {.la = 1.6, .ha = 0.52, .ep = 2.4e-9},
                  {
                      {{0}, {0}},
                      {{-0.0}, {-0.0}},
                      {{INFINITY}, {INFINITY}},
                      {{-INFINITY}, {-INFINITY}},
                      {{NAN}, {NAN}},
                      {{-8}, {-2}, PUX_STATUS_OK, true},
                      {{0.001}, {0.1}, PUX_STATUS_OK, true},
                      {{0x1p-1074}, {0x1p-358}},
                      {{-0xfp-1074}, {-0x1.3bacd6561ff5ep-357}},
                  }});
}

TEST(CubeRoot, InvCbrt) {
  auto reference = [](Real x) { return 1 / cbrt(x); };
  verify<float>({"sInvCbrt",
                 reference,
                 floats,
                 {.la = 1.7, .ha = 0.52, .ep = 5.4e-5},
                 {
                     {{0}, {INFINITY}, PUX_STATUS_SINGULARITY},
                     {{-0.0f}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                     {{INFINITY}, {0}},
                     {{-INFINITY}, {-0.0f}},
                     {{NAN}, {NAN}},
                     {{-8}, {-0.5f}, PUX_STATUS_OK, true},
                     {{0x1.fffffep+127f}, {0x1.428a3p-43f}, PUX_STATUS_OK, true},
                     {{-0x1p-149f}, {-0x1.965feap+49f}},
                 }});
  verify<double>({"dInvCbrt",
                  reference,
                  doubles,
                  {.la = 3.5, .ha = 0.55, .ep = 1.1e-10},
                  {
                      {{0}, {INFINITY}, PUX_STATUS_SINGULARITY},
                      {{-0.0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                      {{INFINITY}, {0}},
                      {{-INFINITY}, {-0.0}},
                      {{NAN}, {NAN}},
                      {{-8}, {-0.5}, PUX_STATUS_OK, true},
                      {{0x1p-1074}, {0x1p+358}},
                      {{-0xfp-1074}, {-0x1.9f362f1a4ec23p+356}},
                  }});
}

TEST(CubeRoot, Pow2o3) {
  auto reference = [](Real x) { return cbrt(x * x); };
  verify<float>({"sPow2o3",
                 reference,
                 floats,
                 {.la = 2.1, .ha = 0.53, .ep = 1.02e-4},
                 {
                     {{-0.0f}, {0}},
                     {{-INFINITY}, {INFINITY}},
                     {{NAN}, {NAN}},
                     {{-27}, {9}, PUX_STATUS_OK, true},
                     {{-0x1p-149f}, {0x1.965feap-100f}},
                     {{0xfp-149f}, {0x1.34f4e4p-97f}},
                 }});
  verify<double>({"dPow2o3",
                  reference,
                  doubles,
                  {.la = 1.7, .ha = 0.53, .ep = 1.7e-9},
                  {
                      {{-0.0}, {0}},
                      {{-INFINITY}, {INFINITY}},
                      {{NAN}, {NAN}},
                      {{-27}, {9}, PUX_STATUS_OK, true},
                      {{0x1.fffffffffffffp+1023}, {0x1.965fea53d6e3cp+682}, PUX_STATUS_OK, true},
                      {{-0x1p-1074}, {0x1p-716}},
                      {{0xfp-1074}, {0x1.8542cc28a9d61p-714}},
                  }});
}

// Where subnormal numbers count as zeros, they have a zero's powers, but are their own cube roots.
template <class T>
void flushed(void cbrt(int, const T*, T*), void invcbrt(int, const T*, T*), void pow2o3(int, const T*, T*)) {
  T x = -std::numeric_limits<T>::denorm_min(), root, inverse, power;
  qor_pux_kernel_SetMode(PUX_FTZDAZ_ENABLE);
  cbrt(1, &x, &root);
  pow2o3(1, &x, &power);
  qor_pux_kernel_ClearErrStatus();
  invcbrt(1, &x, &inverse);
  int status = qor_pux_kernel_ClearErrStatus();
  qor_pux_kernel_SetMode(PUX_FTZDAZ_DISABLE);
  EXPECT_TRUE(same(root, x) && same(power, T(0)) && same(inverse, T(-INFINITY)));
  EXPECT_EQ(status, PUX_STATUS_SINGULARITY);
}
TEST(CubeRoot, FlushedSubnormals) {
  flushed(_puxsCbrt, _puxsInvCbrt, _puxsPow2o3);
  flushed(_puxdCbrt, _puxdInvCbrt, _puxdPow2o3);
}

}  // namespace
