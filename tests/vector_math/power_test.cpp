#include "vector_math/function_test.h"

namespace {

Real power(Real x, Real y) { return pow(x, y); }

// Any base and the exponents that go with it, up to overflow and underflow; bases near 1, which leave no digit to
// spare.
template <class T> std::vector<std::array<Range, 2>> ranges() {
  double octaves = std::numeric_limits<T>::max_exponent;
  return {{{{0, 100}, {-octaves / 5, octaves / 5}}},
          {{{0, std::numeric_limits<T>::max()}, {-1.1, 1.1}}},
          {{{0.98, 1.02}, {-octaves * 24, octaves * 24}}}};
}

template <class T> using Elements = std::vector<Listed<T, 2, 1>>;

template <class T> Elements<T> powers(Elements<T> more) {
  using L = std::numeric_limits<T>;
  const T largest = L::max(), least = L::denorm_min(), inf = L::infinity();
  const T all_bits = 2 / L::epsilon() - 1;  // the largest odd number
  more.insert(more.end(), {
                              {{1, NAN}, {1}},
                              {{NAN, -0.0}, {1}},
                              {{NAN, 2}, {NAN}},
                              {{2, NAN}, {NAN}},
                              {{2, 10}, {1024}, PUX_STATUS_OK, true},
                              {{-2, 3}, {-8}},
                              {{-2, 0.5}, {NAN}, PUX_STATUS_DOMAIN},
                              {{-1, all_bits}, {-1}},
                              {{-1, all_bits + 1}, {1}},
                              {{-1, largest}, {1}},
                              {{-1, -inf}, {1}},
                              {{-0.0, -3}, {-inf}, PUX_STATUS_DOMAIN},
                              {{-0.0, -2}, {inf}, PUX_STATUS_DOMAIN},
                              {{0, -inf}, {inf}, PUX_STATUS_DOMAIN},
                              {{-0.0, 3}, {-0.0}},
                              {{-0.0, 0.5}, {0}},
                              {{0.5, inf}, {0}},
                              {{0.5, -inf}, {inf}},
                              {{2, -inf}, {0}},
                              {{-inf, 3}, {-inf}},
                              {{-inf, -3}, {-0.0}},
                              {{-inf, 0.5}, {inf}},
                              {{largest, 1}, {largest}},
                              {{-largest, 2}, {inf}, PUX_STATUS_OVERFLOW},
                              {{2, L::max_exponent * T(1.25)}, {inf}, PUX_STATUS_OVERFLOW},
                              {{2, L::min_exponent - L::digits}, {least}},
                              {{-2, L::min_exponent - L::digits - 40}, {T(L::digits % 2 ? 0.0 : -0.0)}},
                              {{1 + L::epsilon(), L::min()}, {1}},
                          });
  return more;
}

TEST(Power, Pow) {
  verify<float, 2>({"sPow",
                    power,
                    ranges<float>(),
                    {.la = 2.7, .ha = 1.05, .ep = 1.8e-4},
                    powers<float>({{{0x1p-149f, 0.25f}, {0x1.ae89fap-38f}}})});
  // The third is a subnormal result whose exponent is found only with the logarithm's last digits.
  verify<double, 2>({"dPow",
                     power,
                     ranges<double>(),
                     {.la = 1.7, .ha = 0.93, .ep = 1.5e-8},
                     powers<double>({{{0x1p-1074, 0.5}, {0x1p-537}},
                                     {{10, -320}, {1e-320}},
                                     {{0x1.ff890d5a5ae6ap-1, 0x1.7d00fbee9f568p+19}, {0x0.f514acde13979p-1022}}})});
}

template <class T> Elements<T> powers_of_positive() {
  using L = std::numeric_limits<T>;
  const T largest = L::max(), inf = L::infinity();
  return {
      {{-2, 3}, {NAN}, PUX_STATUS_DOMAIN},
      {{-inf, 0}, {NAN}, PUX_STATUS_DOMAIN},
      {{-0.0, NAN}, {NAN}, PUX_STATUS_DOMAIN},
      {{0, NAN}, {NAN}},
      {{0, 0}, {NAN}},
      {{inf, 0}, {NAN}},
      {{1, inf}, {NAN}},
      {{1, NAN}, {NAN}},
      {{NAN, 0}, {NAN}},
      {{3, NAN}, {NAN}},
      {{0, -1}, {inf}},
      {{-0.0, -inf}, {inf}},
      {{-0.0, 3}, {0}},
      {{2, 0}, {1}},
      {{1, largest}, {1}},
      {{0.5, inf}, {0}},
      {{0.5, -inf}, {inf}},
      {{inf, 3}, {inf}},
      {{inf, -3}, {0}},
      {{largest, 1}, {largest}},
      {{2, L::max_exponent * T(1.25)}, {inf}, PUX_STATUS_OVERFLOW},
      {{2, L::min_exponent * T(1.25)}, {0}, PUX_STATUS_UNDERFLOW},
  };
}

TEST(Power, Powr) {
  verify<float, 2>(
      {"sPowr", power, ranges<float>(), {.la = 2.7, .ha = 1.05, .ep = 1.8e-4}, powers_of_positive<float>()});
  Elements<double> listed = powers_of_positive<double>();
  listed.push_back({{2, -1032}, {0x1p-1032}});  // underflow is reported from ten octaves below the normal numbers
  listed.push_back({{2, -1033}, {0x1p-1033}, PUX_STATUS_UNDERFLOW});
  verify<double, 2>({"dPowr", power, ranges<double>(), {.la = 1.7, .ha = 0.93, .ep = 1.5e-8}, listed});
}

// The general way with one exponent for all elements.
template <class T> void one_exponent(std::string name, Bounds bounds) {
  using L = std::numeric_limits<T>;
  const T largest = L::max(), inf = L::infinity();
  auto check = [&](T b, Range range, std::vector<Listed<T, 1, 1>> listed) {
    SCOPED_TRACE(b);
    verify<T>({name, [=](Real x) { return pow(x, Real(b)); }, {{range}}, bounds, listed, b});
  };
  check(T(2.7), {0, 1e13},
        {{{1}, {1}},
         {{0}, {0}},
         {{-0.0}, {0}},
         {{-1}, {NAN}, PUX_STATUS_DOMAIN},
         {{-inf}, {inf}},
         {{NAN}, {NAN}},
         {{largest}, {inf}},
         {{L::denorm_min()}, {0}}});
  check(-11, {0.001, 100},
        {{{-0.0}, {-inf}, PUX_STATUS_DOMAIN}, {{-2}, {-0x1p-11}}, {{L::denorm_min()}, {inf}}, {{-largest}, {-0.0}}});
  check(2800, {0.98, 1.02}, {{{-1}, {1}}, {{0.5}, {0}}, {{2}, {inf}}});  // too much for the idle lanes of a tail
  check(-inf, {0, 2}, {{{1}, {1}}, {{-1}, {1}}, {{0.5}, {inf}}, {{-2}, {0}}, {{0}, {inf}, PUX_STATUS_DOMAIN}});
}
TEST(Power, Powx) {
  one_exponent<float>("sPowx", {.la = 6.2, .ha = 1.05, .ep = 3.1e-4});
  one_exponent<double>("dPowx", {.la = 1.3, .ha = 0.93, .ep = 1.5e-8});
}

// Some exponents hand the call over to another function, or multiply.
template <class T> struct QuickExponents : testing::Test {
  using Dense = PuxTTable<void(int, const T*, T*)>;
  using Strided = PuxTTable<void(int, const T*, int, T*, int)>;
  static constexpr int n = 45;

  template <class Record> Record& record(std::string function) {
    std::string name = "qor_pux_kernel_" + std::string(sizeof(T) == 4 ? "s" : "d") + function + "_ttab";
    return *static_cast<Record*>(dlsym(RTLD_DEFAULT, name.c_str()));
  }

  // Whether Powx, in both forms, gives the bits that stand in `expected`.
  void expect(int slot, T b, const std::vector<T>& x, const std::vector<T>& expected) {
    std::vector<T> r(n), spread(3 * n);
    const T* a = b == 0 ? nullptr : x.data();  // x^0 needs no x
    record<PuxTTable<void(int, const T*, T, T*)>>("Powx").kernel[slot](n, a, b, r.data());
    record<PuxTTable<void(int, const T*, int, T, T*, int)>>("PowxI").kernel[slot](n, a, 1, b, spread.data(), 3);
    for (int i = 0; i < n; ++i)
      ASSERT_TRUE(same(r[i], expected[i]) && same(spread[3 * i], expected[i])) << x[i] << '^' << b << ", slot " << slot;
  }
};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(QuickExponents, Precisions);

TYPED_TEST(QuickExponents, Agree) {
  using T = TypeParam;
  std::vector<T> x(this->n), expected(this->n);
  for (int i = 0; i < this->n; ++i) x[i] = (i - 5) / T(7);
  x[1] = NAN, x[2] = INFINITY;
  for (int slot = 0; slot < 3; ++slot) {
    std::vector<std::pair<T, const char*>> functions = {{-1, "Inv"}, {0.5, "Sqrt"}, {-0.5, "InvSqrt"}, {1.5, "Pow3o2"}};
    if (slot == 2)
      functions.insert(functions.end(), {{T(1. / 3), "Cbrt"}, {T(-1. / 3), "InvCbrt"}, {T(2. / 3), "Pow2o3"}});
    for (auto [b, function] : functions) {
      this->template record<typename TestFixture::Dense>(function).kernel[slot](this->n, x.data(), expected.data());
      this->expect(slot, b, x, expected);
    }
    for (int k = slot == 1 ? 0 : -4; k <= (slot == 1 ? 2 : 9); ++k) {
      if (k == -1) continue;
      for (int i = 0; i < this->n; ++i) {
        expected[i] = 1;
        for (int j = 0; j < std::abs(k); ++j) expected[i] *= x[i];
      }
      if (k < 0)
        this->template record<typename TestFixture::Dense>("Inv").kernel[slot](this->n, expected.data(),
                                                                               expected.data());
      this->expect(slot, k, x, expected);
    }
  }
}

// A subnormal counts as zero if the mode says so, as an exponent too; normal results close to them keep their digits.
TEST(Power, FlushedSubnormals) {
  const double least = 0x1p-1074, inf = INFINITY;
  struct {
    const char* name;
    double x, y, result;
  } cases[] = {{"dPow", least, 2, 0},      {"dPow", -least, -3, -inf}, {"dPow", inf, least, 1},
               {"dPow", -2, least, 1},     {"dPow", 2, -1030, 0},      {"dPowr", least, -2, inf},
               {"dPowr", inf, least, NAN}, {"dPowr", 2, -1030, 0},     {"dPowr", 2, -1021.5, 0x1.6a09e667f3bcdp-1022}};
  u32 mode = qor_pux_kernel_SetMode(PUX_FTZDAZ_ENABLE);
  for (auto c : cases) {
    auto record = dlsym(RTLD_DEFAULT, (std::string("qor_pux_kernel_") + c.name + "_ttab").c_str());
    double r;
    static_cast<PuxTTable<void(int, const double*, const double*, double*)>*>(record)->kernel[1](1, &c.x, &c.y, &r);
    EXPECT_TRUE(same(r, c.result)) << c.name << ' ' << c.x << ' ' << c.y << " gives " << r;
  }
  auto powx = static_cast<PuxTTable<void(int, const double*, double, double*)>*>(
      dlsym(RTLD_DEFAULT, "qor_pux_kernel_dPowx_ttab"));
  for (auto kernel : powx->kernel) {
    double x = 2, r;
    kernel(1, &x, -1020.9999, &r);
    EXPECT_NEAR(r / 0x1.00048af2c3d6cp-1021, 1, 1.5e-8);
  }
  qor_pux_kernel_SetMode(mode);
}

}  // namespace
