#include "vector_math/function_test.h"

namespace {

constexpr int overflow = PUX_STATUS_OVERFLOW;
constexpr float inf = INFINITY, nan = NAN;

// Digits enough for these functions, and much quicker than more.
Real j0(Real x) { return besselj0(x.setPrecision(100)); }
Real j1(Real x) { return besselj1(x.setPrecision(100)); }
Real y0(Real x) { return bessely0(x.setPrecision(100)); }
Real y1(Real x) { return bessely1(x.setPrecision(100)); }

// The modified functions, by their series, whose terms have one sign.
template <int n> Real modified(Real x) {
  x.setPrecision(100);
  Real sum = 0, term = n ? x / 2 : Real(1), square = x * x / 4;
  for (int k = 1; abs(term) > abs(sum) * 1e-25; ++k) sum += term, term *= square / k / (k + n);
  return sum;
}

// The same bound in ulp for every accuracy.
template <class T>
void check(const char* name, Real (*f)(Real), std::vector<std::array<Range, 1>> ranges, double bound,
           std::vector<Listed<T, 1, 1>> listed) {
  double relative = bound * std::numeric_limits<T>::epsilon();
  verify<T>({.name = name,
             .reference = f,
             .ranges = ranges,
             .bounds = {bound, bound, relative},
             .listed = listed,
             .samples = 6000});
}

TEST(Bessel, J0) {
  check<float>("sJ0", j0, {{{-1, 1}}, {{-40, 40}}, {{-1e38, 1e38}}}, 0.51, {{{0}, {1}}, {{-inf}, {0}}, {{nan}, {nan}}});
  check<double>("dJ0", j0, {{{-1, 1}}, {{-40, 40}}, {{-1e300, 1e300}}}, 1,
                {{{0}, {1}}, {{2.404825557695773}, {-0x1.19b7921f03c8ep-54}}, {{-inf}, {0}}, {{nan}, {nan}}});
}

TEST(Bessel, J1) {
  check<float>("sJ1", j1, {{{-1, 1}}, {{-40, 40}}, {{-1e38, 1e38}}}, 0.51,
               {{{0}, {0}}, {{-0.0f}, {-0.0f}}, {{-inf}, {-0.0f}}, {{inf}, {0}}, {{nan}, {nan}}});
  check<double>("dJ1", j1, {{{-1, 1}}, {{-40, 40}}, {{-1e300, 1e300}}}, 1,
                {{{0}, {0}},
                 {{-0.0}, {-0.0}},
                 {{3.8317059702075125}, {-0x1.1b9c1c3fb286fp-54}},
                 {{-inf}, {-0.0}},
                 {{inf}, {0}},
                 {{nan}, {nan}}});
}

TEST(Bessel, Y0) {
  check<float>("sY0", y0, {{{0, 1}}, {{0, 40}}, {{0, 1e38}}}, 0.51,
               {{{0}, {-inf}}, {{-0.0f}, {-inf}}, {{-1}, {nan}}, {{inf}, {0}}, {{nan}, {nan}}});
  check<double>("dY0", y0, {{{0, 1}}, {{0, 40}}, {{0, 1e300}}}, 1,
                {{{0}, {-inf}},
                 {{-0.0}, {-inf}},
                 {{0x1p-1074}, {-0x1.d9ffc3469e1b3p+8}},
                 {{0.8935769662791675}, {-0x1.af74bfa0f1304p-56}},
                 {{-1}, {nan}},
                 {{inf}, {0}},
                 {{nan}, {nan}}});
}

TEST(Bessel, Y1) {
  check<float>("sY1", y1, {{{0, 1}}, {{0, 40}}, {{0, 1e38}}}, 0.51,
               {{{0}, {-inf}}, {{-0.0f}, {-inf}}, {{-1}, {nan}}, {{inf}, {0}}, {{nan}, {nan}}});
  check<double>("dY1", y1, {{{0, 1}}, {{0, 40}}, {{0, 1e300}}}, 1,
                {{{0}, {-inf}},
                 {{-0.0}, {-inf}},
                 {{1e-309}, {-inf}},
                 {{0x1p-1022}, {-0x1.45f306dc9c883p+1021}},
                 {{2.197141326031017}, {0x1.cf9f8d5e1a475p-56}},
                 {{-1}, {nan}},
                 {{inf}, {0}},
                 {{nan}, {nan}}});
}

TEST(Bessel, I0) {
  check<float>("sI0", modified<0>, {{{-91.9, 91.9}}, {{-20, 20}}}, 0.75,
               {{{0}, {1}},
                {{91.90076446533203f}, {0x1.fffffap+127f}},
                {{91.90077209472656f}, {inf}, overflow},
                {{-93}, {inf}, overflow},
                {{-inf}, {inf}},
                {{nan}, {nan}}});
  check<double>("dI0", modified<0>, {{{-713.98, 713.98}}, {{-20, 20}}}, 1.3,
                {{{0}, {1}},
                 {{713.9869085439682}, {0x1.ffffffffffd74p+1023}},
                 {{713.9869085439683}, {inf}, overflow},
                 {{-715}, {inf}, overflow},
                 {{-inf}, {inf}},
                 {{nan}, {nan}}});
}

TEST(Bessel, I1) {
  check<float>("sI1", modified<1>, {{{-91.9, 91.9}}, {{-20, 20}}}, 0.78,
               {{{0}, {0}},
                {{-0.0f}, {0}},
                {{91.90625762939453f}, {0x1.ffff0ep+127f}},
                {{91.90626525878906f}, {inf}, overflow},
                {{-93}, {-inf}, overflow},
                {{-inf}, {-inf}},
                {{nan}, {nan}}});
  check<double>("dI1", modified<1>, {{{-713.98, 713.98}}, {{-20, 20}}}, 2,
                {{{-0.0}, {-0.0}},
                 {{713.9876098185422}, {0x1.ffffffffffc38p+1023}},
                 {{-713.9876098185423}, {-inf}, overflow},
                 {{715}, {inf}, overflow},
                 {{-inf}, {-inf}},
                 {{nan}, {nan}}});
}

// An order loses its fraction. Below the first zeros all digits count.
template <class T> void order_minus_3(Bounds first_kind, Bounds second_kind) {
  const bool single = sizeof(T) == 4;
  verify<T>(
      {.name = single ? "sJn" : "dJn",
       .reference = [](Real x) { return -besseljn(3, x.setPrecision(100)); },
       .ranges = {{{-6, 6}}},
       .bounds = first_kind,
       .listed = {{{0}, {-T(0)}}, {{-T(0)}, {0}}, {{inf}, {single ? T(0) : -T(0)}}, {{-inf}, {0}}, {{nan}, {nan}}},
       .scalar = T(-3.9)});
  verify<T>({.name = single ? "sYn" : "dYn",
             .reference = [](Real x) { return -besselyn(3, x.setPrecision(100)); },
             .ranges = {{{0.01, 4.3}}},
             .bounds = second_kind,
             .listed = {{{0}, {-inf}},
                        {{-T(0)}, {-inf}},
                        {{-1}, {nan}},
                        {{inf}, {-T(0)}},
                        {{nan}, {nan}},
                        {{std::numeric_limits<T>::min()}, {inf}}},
             .scalar = T(-3.9)});
}
TEST(Bessel, OrderMinus3) {
  order_minus_3<float>({.la = 0.51, .ha = 0.51, .ep = 6e-8}, {.la = 0.51, .ha = 0.51, .ep = 6e-8});
  order_minus_3<double>({.la = 4.2, .ha = 4.2, .ep = 9e-16}, {.la = 6.5, .ha = 6.5, .ep = 9e-16});
}

// Each way of computing, where it begins and ends. Beyond x = n errors are measured against the wave's size.
TEST(Bessel, Orders) {
  auto run = [](const char* record, double n, double x) {
    double r;
    static_cast<PuxTTable<void(int, const double*, double, double*)>*>(dlsym(RTLD_DEFAULT, record))
        ->kernel[1](1, &x, n, &r);
    return r;
  };
  struct {
    double n, x, j, y;
  } cases[] = {
      {2, 2.8, 0.47768549540173644, -0.24766927590029214},
      {2, 2.9, 0.48322705049065495, -0.2038151798516468},
      {2, 1039, -0.0019773004948162231, -0.024674174773499494},
      {2, 1040, 0.019684765416357022, -0.014988177613466174},
      {100, 19, 2.5856336302772514e-61, -1.2539148123956089e+58},
      {100, 21, 4.7020149981143134e-57, -6.924062750096571e+53},
      {100, 99.9, 0.094478321994195313, -0.17026004583972873},
      {100, 100, 0.096366673295861547, -0.1669214114175765},
      {100, 5000, 0.0040797698516356644, -0.010521639806871765},
      {300, 100, 3.5203666218469364e-109, -3.19681593626643e+105},
      {2000, 41000, 0.0039388545353835139, -0.00017675803338586686},
      {5000, 4950, 0.00013011978139779723, -3.480036660005994},
      {5152, 5000, 1.6503391700390942e-13, -1552844235.2904384},
  };
  for (auto [n, x, j, y] : cases) {
    double few = 1e-16 * (10 + n), size = std::hypot(j, y);
    EXPECT_NEAR(run("qor_pux_kernel_dJn_ttab", n, x), j, few * (x < n ? j : size)) << n << ' ' << x;
    EXPECT_NEAR(run("qor_pux_kernel_dYn_ttab", n, x) / y, 1, few * size / std::abs(y)) << n << ' ' << x;
  }
  for (double n : {6000.0, 0x1p40, double(nan)}) {
    EXPECT_EQ(run("qor_pux_kernel_dJn_ttab", n, 1000), 0);
    EXPECT_EQ(run("qor_pux_kernel_dYn_ttab", n, 1000), -inf);
  }
}

}  // namespace
