#include "vector_math/function_test.h"

namespace {

const std::vector<std::array<Range, 1>> floats = {{{{0, 3.4e38}}}, {{{0.25, 4}}}};
const std::vector<std::array<Range, 1>> doubles = {{{{0, 1.79e308}}}, {{{0.25, 4}}}};

TEST(SquareRoot, Sqrt) {
  auto reference = [](Real x) { return sqrt(x); };
  verify<float>({"sSqrt",
                 reference,
                 floats,
                 {.la = 2.1, .ha = 0.5, .ep = 2.6e-4},
                 {
                     {{0}, {0}},
                     {{-0.0f}, {-0.0f}},
                     {{0x1p-149f}, {0x1.6a09e6p-75f}},
                     {{0x1.fffffep+127f}, {0x1.fffffep+63f}, PUX_STATUS_OK, true},
                     {{-0x1p-149f}, {NAN}, PUX_STATUS_DOMAIN},
                     {{-1}, {NAN}, PUX_STATUS_DOMAIN},
                     {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                     {{INFINITY}, {INFINITY}},
                     {{NAN}, {NAN}},
                 }});
  verify<double>({"dSqrt",
                  reference,
                  doubles,
                  {.la = 2, .ha = 0.53, .ep = 3.1e-11},
                  {
                      {{0}, {0}},
                      {{-0.0}, {-0.0}},
                      {{0x1p-1074}, {0x1p-537}},
                      {{0x1p-1022}, {0x1p-511}, PUX_STATUS_OK, true},
                      {{0x1p+1022}, {0x1p+511}},
                      {{0x1.fffffffffffffp+1023}, {0x1.fffffffffffffp+511}},
                      {{-0x1p-1074}, {NAN}, PUX_STATUS_DOMAIN},
                      {{-1}, {NAN}, PUX_STATUS_DOMAIN},
                      {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                      {{INFINITY}, {INFINITY}},
                      {{NAN}, {NAN}},
                  }});
}

TEST(SquareRoot, InvSqrt) {
  auto reference = [](Real x) { return 1 / sqrt(x); };
  verify<float>({"sInvSqrt",
                 reference,
                 floats,
                 {.la = 2.4, .ha = 0.51, .ep = 2.1e-7},
                 {
                     {{0}, {INFINITY}, PUX_STATUS_SINGULARITY},
                     {{-0.0f}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                     {{0x1p-149f}, {0x1.6a09e6p+74f}},
                     {{0x1p-126f}, {0x1p+63f}, PUX_STATUS_OK, true},
                     {{0x1.fffffep+127f}, {0x1p-64f}, PUX_STATUS_OK, true},
                     {{-0x1p-149f}, {NAN}, PUX_STATUS_DOMAIN},
                     {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                     {{INFINITY}, {0}},
                     {{NAN}, {NAN}},
                 }});
  verify<double>({"dInvSqrt",
                  reference,
                  doubles,
                  {.la = 0.53, .ha = 0.53, .ep = 3.1e-11},
                  {
                      {{0}, {INFINITY}, PUX_STATUS_SINGULARITY},
                      {{-0.0}, {-INFINITY}, PUX_STATUS_SINGULARITY},
                      {{0x1p-1074}, {0x1p+537}},
                      {{0x1p-1073}, {0x1.6a09e667f3bcdp+536}},
                      {{0x1p+1022}, {0x1p-511}},
                      {{0x1.fffffffffffffp+1023}, {0x1p-512}},
                      {{-0x1p-1074}, {NAN}, PUX_STATUS_DOMAIN},
                      {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                      {{INFINITY}, {0}},
                      {{NAN}, {NAN}},
                  }});
}

TEST(SquareRoot, Pow3o2) {
  auto reference = [](Real x) { return x * sqrt(x); };
  verify<float>({"sPow3o2",
                 reference,
                 {{{{0, 4.8e25}}}, {{{0.25, 4}}}},
                 {.la = 2.8, .ha = 0.75, .ep = 2.6e-4},
                 {
                     {{-0.0f}, {0}},
                     {{2.25f}, {3.375f}, PUX_STATUS_OK, true},
                     {{0x1.428a2ep+85f}, {0x1.fffffcp+127f}},
                     {{0x1.428a30p+85f}, {INFINITY}},
                     {{0x1p-84f}, {0x1p-126f}},
                     {{0x1p-90f}, {0x1p-135f}},
                     {{0x1.000002p-100f}, {0x1p-149f}},
                     {{0x1p-100f}, {0}},
                     {{0x1p-149f}, {0}},
                     {{-0x1p-149f}, {NAN}, PUX_STATUS_DOMAIN},
                     {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                     {{INFINITY}, {INFINITY}},
                     {{NAN}, {NAN}},
                 }});
  verify<double>({"dPow3o2",
                  reference,
                  {{{{0, 3.18e205}}}, {{{0.25, 4}}}},
                  {.la = 2.3, .ha = 0.56, .ep = 4.4e-11},
                  {
                      {{-0.0}, {0}},
                      {{2.25}, {3.375}, PUX_STATUS_OK, true},
                      {{0x1.965fea53d6e3cp+682}, {0x1.fffffffffffffp+1023}},
                      {{0x1.965fea53d6e3dp+682}, {INFINITY}},
                      {{0x1p-680}, {0x1p-1020}},
                      {{0x1.ffp-717}, {0x1p-1074}},
                      {{0x1p-1074}, {0}},
                      {{-0x1p-1074}, {NAN}, PUX_STATUS_DOMAIN},
                      {{-INFINITY}, {NAN}, PUX_STATUS_DOMAIN},
                      {{INFINITY}, {INFINITY}},
                      {{NAN}, {NAN}},
                  }});
}

template <class T> std::vector<Listed<T, 2, 1>> hypotenuses(std::vector<Listed<T, 2, 1>> more) {
  const T largest = std::numeric_limits<T>::max(), least = std::numeric_limits<T>::denorm_min();
  more.insert(more.end(), {{{-3, -4}, {5}, PUX_STATUS_OK, true},
                           {{5, 12}, {13}, PUX_STATUS_OK, true},
                           {{T(0.7), 0}, {T(0.7)}, PUX_STATUS_OK, true},
                           {{-0.0, 0}, {0}},
                           {{0, -largest}, {largest}},
                           {{largest, largest}, {INFINITY}},
                           {{least, 0}, {least}},
                           {{3 * least, -4 * least}, {5 * least}},
                           {{-INFINITY, NAN}, {INFINITY}},
                           {{NAN, INFINITY}, {INFINITY}},
                           {{2, -INFINITY}, {INFINITY}},
                           {{NAN, 1}, {NAN}},
                           {{1, NAN}, {NAN}}});
  return more;
}

TEST(SquareRoot, Hypot) {
  auto reference = [](Real a, Real b) { return hypot(a, b); };
  verify<float, 2>({"sHypot",
                    reference,
                    {{{{-2e38, 2e38}, {-2e38, 2e38}}}, {{{-4, 4}, {-4, 4}}}},
                    {.la = 1.2, .ha = 0.64, .ep = 2.6e-4},
                    hypotenuses<float>({})});
  verify<double, 2>({"dHypot",
                     reference,
                     {{{{-1e308, 1e308}, {-1e308, 1e308}}}, {{{-4, 4}, {-4, 4}}}},
                     {.la = 1.2, .ha = 0.86, .ep = 4.4e-11},
                     hypotenuses<double>({{{1e308, 1e308}, {1.4142135623730951e308}}})});
}

// Flushing to zero concerns subnormals only: not the steps between a normal argument and its normal result.
template <class T> void flush(std::string function, T of_least, T of_minus_least, T smallest, T largest) {
  const T least = std::numeric_limits<T>::denorm_min(), step = T(1.0009);
  std::vector<T> x = {least, -least};
  for (T v = smallest; v < 64 * smallest; v *= step) x.push_back(v);
  for (T v = largest; v > largest / 64; v /= step) x.push_back(v);
  auto record = dlsym(RTLD_DEFAULT, ("qor_pux_kernel_" + function + "_ttab").c_str());
  for (auto kernel : static_cast<PuxTTable<void(int, const T*, T*)>*>(record)->kernel) {
    std::vector<T> y(x.size()), flushed(x.size());
    kernel(int(x.size()), x.data(), y.data());
    u32 mode = qor_pux_kernel_SetMode(PUX_FTZDAZ_ENABLE);
    kernel(int(x.size()), x.data(), flushed.data());
    qor_pux_kernel_SetMode(mode);
    EXPECT_TRUE(same(flushed[0], of_least) && same(flushed[1], of_minus_least)) << function;
    for (std::size_t i = 2; i < x.size(); ++i)
      ASSERT_LE(std::abs(flushed[i] / y[i] - 1), std::numeric_limits<T>::epsilon()) << function << " of " << x[i];
  }
}
TEST(SquareRoot, FlushedSubnormals) {
  using F = std::numeric_limits<float>;
  using D = std::numeric_limits<double>;
  flush<float>("sSqrt", F::denorm_min(), -F::denorm_min(), F::min(), F::max());
  flush<double>("dSqrt", D::denorm_min(), -D::denorm_min(), D::min(), 0x1.fffffffffffffp+1021);
  flush<float>("sInvSqrt", INFINITY, -INFINITY, F::min(), F::max());
  flush<double>("dInvSqrt", INFINITY, -INFINITY, D::min(), 0x1.fffffffffffffp+1021);
  flush<float>("sPow3o2", 0, NAN, 0x1.1p-84f, 0x1p+85f);
  flush<double>("dPow3o2", 0, NAN, 0x1.1p-681, 0x1p+682);
}

}  // namespace
