#include "vector_math/function_test.h"

namespace {

Real normal(Real x) { return erfc(-x / sqrt(Real(2))) / 2; }

Real erfcx(Real x) {
  if (x < 1e4) return exp(x * x) * erfc(x);
  Real half = 1 / (2 * x * x);  // where MPFR's erfc underflows, its series serves
  return (1 - half * (1 - 3 * half)) / (x * sqrt(mpfr::const_pi()));
}

TEST(Erf, Float) {
  verify<float>({"sErf",
                 [](Real x) { return erf(x); },
                 {{{-5, 5}}, {{-1, 1}}, {{-0.03, 0.03}}},
                 {.la = 2, .ha = 0.75, .ep = 3e-4},
                 {
                     {{0}, {0}},
                     {{-0.0f}, {-0.0f}},
                     {{0x64p-149f}, {0x71p-149f}},
                     {{INFINITY}, {1}},
                     {{-INFINITY}, {-1}},
                     {{NAN}, {NAN}},
                     {{0x1.f7p+1f}, {1}},
                     {{-0x1p+100f}, {-1}},
                 }});
}

TEST(Erf, Double) {
  verify<double>({"dErf",
                  [](Real x) { return erf(x); },
                  {{{-7, 7}}, {{-1, 1}}, {{-0.06, 0.06}}},
                  {.la = 2.5, .ha = 0.77, .ep = 5e-11},
                  {
                      {{0}, {0}},
                      {{-0.0}, {-0.0}},
                      {{1e-300}, {1.1283791670955126e-300}},
                      {{0x64p-1074}, {0x71p-1074}},
                      {{INFINITY}, {1}},
                      {{-INFINITY}, {-1}},
                      {{NAN}, {NAN}},
                      {{-1}, {-0x1.af767a741088bp-1}},
                      {{0x1.7f8p+2}, {1}},
                  }});
}

TEST(Erfc, Float) {
  verify<float>({"sErfc",
                 [](Real x) { return erfc(x); },
                 {{{-4, 10.05}}, {{-1, 1}}},
                 {.la = 1.7, .ha = 0.9, .ep = 4e-5},
                 {
                     {{0}, {1}},
                     {{-0.0f}, {1}},
                     {{-0x1p-140f}, {1}},
                     {{0.5f}, {0x1.eb0214p-2f}},
                     {{-INFINITY}, {2}},
                     {{INFINITY}, {0}},
                     {{NAN}, {NAN}},
                     {{10}, {0x1p-149f}},
                     {{0x1.41bbf6p+3f}, {0x1p-149f}},  // the last that doesn't round to 0
                     {{0x1.41bbf8p+3f}, {0}, PUX_STATUS_UNDERFLOW},
                     {{0x1.fffffep+127f}, {0}, PUX_STATUS_UNDERFLOW},
                 }});
}

TEST(Erfc, Double) {
  verify<double>({"dErfc",
                  [](Real x) { return erfc(x); },
                  {{{-6, 27.22}}, {{-1, 1}}},
                  {.la = 2, .ha = 0.78, .ep = 8e-10},
                  {
                      {{0}, {1}},
                      {{-0.0}, {1}},
                      {{0.5}, {0x1.eb02147ce245cp-2}},
                      {{-INFINITY}, {2}},
                      {{INFINITY}, {0}},
                      {{NAN}, {NAN}},
                      {{0x1.b39dc41e48bfcp+4}, {0x1p-1074}},
                      {{0x1.b39dc41e48bfdp+4}, {0}, PUX_STATUS_UNDERFLOW},
                      {{0x1.fffffffffffffp+1023}, {0}, PUX_STATUS_UNDERFLOW},
                  }});
}

TEST(CdfNorm, Float) {
  verify<float>({"sCdfNorm",
                 normal,
                 {{{-14.17, 6}}, {{-1, 1}}},
                 {.la = 1.6, .ha = 0.85, .ep = 2e-5},
                 {
                     {{0}, {0.5}},
                     {{-0.0f}, {0.5}},
                     {{-2}, {0x1.74bcf8p-6f}},
                     {{INFINITY}, {1}},
                     {{-INFINITY}, {0}},
                     {{NAN}, {NAN}},
                     {{-0x1.c57228p+3f}, {0x1p-149f}},
                     {{-0x1.c5722ap+3f}, {0}, PUX_STATUS_UNDERFLOW},
                     {{-0x1.fffffep+127f}, {0}, PUX_STATUS_UNDERFLOW},
                 }});
}

TEST(CdfNorm, Double) {
  verify<double>({"dCdfNorm",
                  normal,
                  {{{-38.48, 9}}, {{-1, 1}}},
                  {.la = 1.8, .ha = 0.77, .ep = 5e-10},
                  {
                      {{0}, {0.5}},
                      {{-0.0}, {0.5}},
                      {{-2}, {0x1.74bcf82c9d860p-6}},
                      {{INFINITY}, {1}},
                      {{-INFINITY}, {0}},
                      {{NAN}, {NAN}},
                      {{-0x1.33e21dc3f3bd7p+5}, {0x1p-1074}},
                      {{-0x1.33e21dc3f3bd8p+5}, {0}, PUX_STATUS_UNDERFLOW},
                      {{-0x1.fffffffffffffp+1023}, {0}, PUX_STATUS_UNDERFLOW},
                  }});
}

template <class T> bool underflows(const char* kernel, T x) {
  T y;
  auto erf = reinterpret_cast<void (*)(int, const T*, T*)>(dlsym(RTLD_DEFAULT, kernel));
  unsigned before = _mm_getcsr();
  _mm_setcsr(before & ~0x3f);
  erf(1, &x, &y);
  unsigned after = _mm_getcsr();
  _mm_setcsr(before);
  return after & _MM_EXCEPT_UNDERFLOW;
}

TEST(Erf, RaisesNoUnderflowForSmallNormalResults) {
  EXPECT_FALSE(underflows("_puxsErf_21", 1e-30f) || underflows("_puxsErf_HA", 1e-30f));
  for (const char* kernel : {"_puxdErf_50", "_puxdErf_HA", "_puxdErf_26"}) EXPECT_FALSE(underflows(kernel, 1e-300));
}

// The least result is rounded to, so it goes where subnormal numbers are flushed, and still nothing is reported.
TEST(CdfNorm, FlushesTheLeastResult) {
  qor_pux_kernel_SetMode(PUX_FTZDAZ_ENABLE);
  qor_pux_kernel_SetErrStatus(PUX_STATUS_OK);
  double x = -0x1.33e21dc3f3bd7p+5, y = 1;
  auto record =
      static_cast<PuxTTable<void(int, const double*, double*)>*>(dlsym(RTLD_DEFAULT, "qor_pux_kernel_dCdfNorm_ttab"));
  record->kernel[1](1, &x, &y);
  qor_pux_kernel_SetMode(PUX_FTZDAZ_DISABLE);
  EXPECT_EQ(pattern(y), 0u);
  EXPECT_EQ(qor_pux_kernel_GetErrStatus(), PUX_STATUS_OK);
}

TEST(Erfcx, Float) {
  verify<float>({"sErfcx",
                 erfcx,
                 {{{-9.38, 20}}, {{-1, 5}}, {{0, 3e38}}},
                 {.la = 0.98, .ha = 0.98, .ep = 1e-7},
                 {
                     {{0}, {1}},
                     {{-0.0f}, {1}},
                     {{-0x1p-149f}, {1}},
                     {{0.5f}, {0x1.3b3bc4p-1f}},
                     {{-8}, {0x1.425982p+93f}},
                     {{-0x1.2c3cbcp+3f}, {0x1.ffffbcp+127f}},
                     {{-0x1.2c3cbep+3f}, {INFINITY}},
                     {{INFINITY}, {0}},
                     {{-INFINITY}, {INFINITY}},
                     {{NAN}, {NAN}},
                 }});
}

TEST(Erfcx, Double) {
  verify<double>({"dErfcx",
                  erfcx,
                  {{{-26.6287, 50}}, {{-1, 5}}, {{0, 1.7e308}}},
                  {.la = 0.93, .ha = 0.93, .ep = 2e-16},
                  {
                      {{0}, {1}},
                      {{-0.0}, {1}},
                      {{-0x1p-1074}, {1}},
                      {{0.5}, {0x1.3b3bc3c98b0f3p-1}},
                      {{0x1p+512}, {0x1.20dd750429b6dp-513}},
                      {{0x1.fffffffffffffp+1023}, {3.138408733985445e-309}},
                      {{-0x1.aa0f4d2e063cfp+4}, {INFINITY}},
                      {{INFINITY}, {0}},
                      {{-INFINITY}, {INFINITY}},
                      {{NAN}, {NAN}},
                  }});
}

}  // namespace
