/*
 * Checks the power functions Pow, Powr and Powx against a reference in the type Real, and
 * different ways to one result against each other. The accuracy tests hand `verify` a kernel name,
 * a reference, argument ranges, error bounds and a list of special cases with their status and
 * flags; the lists are built by templates that both precisions share. The typed tests call the
 * kernels through their records instead and compare bits between functions, layouts and slots.
 * Some tests change the library's mode, callback or input vector pointer, and must set them back
 * before they end, since later tests start from what they leave.
 */
#include "qor/pux_functions.h"
#include "vector_math/function_test.h"

namespace {

Real power(Real x, Real y) { return pow(x, y); }
// A negative base gives NaN here even where pow has a value, as for (-2)^3 = -8. -0.0 is not below
// 0 and goes on to pow.
Real power_of_positive(Real x, Real y) { return x < 0 ? Real(NAN) : pow(x, y); }

// The vector steps take any base and any exponent. They may raise flags where they leave the result to the scalar ones.
template <class T> int flags_of_vector_steps(T x, T y) {
  using L = std::numeric_limits<T>;
  // The result names the flags to be tolerated. In float the last limit is 125: 2^100 is ordinary
  // and may raise no stray flag, 2^130 is not and may raise both. Zero, negative and subnormal
  // bases fail the first comparison, and a NaN fails whichever one it enters, so they are
  // tolerated as well.
  bool ordinary = x >= L::min() && x < L::max() / 8 && std::abs(y) < L::max() / 8192 &&
                  std::abs(y * std::log2(x)) < L::max_exponent - 3;
  return ordinary ? 0 : FE_OVERFLOW | FE_INVALID;
}
template <class T> int flags_of_pair(const Case<T, 2>& c) { return flags_of_vector_steps(c.x[0], c.x[1]); }

// Any base and the exponents that go with it, up to overflow and underflow; bases near 1, which leave no digit to
// spare.
template <class T> std::vector<std::array<Range, 2>> ranges() {
  // For float this is 128, so the first range takes exponents up to 25.6, and 100^25.6 is about
  // 10^51, well beyond overflow. For double the limits are 1024 and 204.8.
  double octaves = std::numeric_limits<T>::max_exponent;
  std::vector<std::array<Range, 2>> ranges = {{{{0, 100}, {-octaves / 5, octaves / 5}}},
                                              {{{0, std::numeric_limits<T>::max()}, {-1.1, 1.1}}}};
  for (double distance : {0.02, 0.001, 1e-5}) {
    // Keeps the results in range however near to 1 the base is. In float a distance of 0.02 allows
    // exponents up to 3200, and 1.02^3200 is about 2^91; the smaller distances reach about the
    // same power of two with larger exponents.
    double largest = octaves / 2 / distance;
    ranges.push_back({{{1 - distance, 1 + distance}, {-largest, largest}}});
  }
  return ranges;
}

template <class T> using Elements = std::vector<Listed<T, 2, 1>>;

// Takes the cases of one precision by value and appends those that hold for both, written in terms
// of the type's limits.
template <class T> Elements<T> powers(Elements<T> more) {
  using L = std::numeric_limits<T>;
  const T largest = L::max(), least = L::denorm_min(), inf = L::infinity();
  // For float 2^24 - 1 = 16777215. Adding 1 gives an even number, and so does every larger float,
  // which is why -1 to the power of `largest` is 1.
  const T all_bits = 2 / L::epsilon() - 1;  // the largest odd number
  // Several exponents are built to hit a limit exactly. In float min_exponent - digits is -125 -
  // 24 = -149, the exponent of the least subnormal number. 40 below that is -189, which is odd, so
  // -2 underflows to -0.0; in double the same sum is -1114, even, and gives 0.0. Entries marked as
  // flushing have the result that is due when subnormal numbers count as zero.
  more.insert(more.end(),
              {
                  {{1, NAN}, {1}},
                  {{NAN, -0.0}, {1}},
                  {.x = {1, L::signaling_NaN()}, .y = {1}, .raises = FE_INVALID},
                  {.x = {L::signaling_NaN(), 0}, .y = {1}, .raises = FE_INVALID},
                  {{NAN, 2}, {NAN}},
                  {{2, NAN}, {NAN}},
                  {{2, 10}, {1024}, PUX_STATUS_OK, true},
                  {{-2, 3}, {-8}},
                  {.x = {-2, 0.5}, .y = {default_nan}, .status = PUX_STATUS_DOMAIN, .raises = FE_INVALID},
                  {{-NAN, NAN}, {-NAN}},
                  {{NAN, -NAN}, {NAN}},
                  {{-1, all_bits}, {-1}},
                  {{-1, all_bits + 1}, {1}},
                  {{-1, largest}, {1}},
                  {{-1, -inf}, {1}},
                  {.x = {-0.0, -3}, .y = {-inf}, .status = PUX_STATUS_DOMAIN, .raises = FE_DIVBYZERO},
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
                  {{-inf, -0.5}, {0}},
                  {{largest, 1}, {largest}},
                  {.x = {-largest, 2}, .y = {inf}, .status = PUX_STATUS_OVERFLOW, .raises = FE_OVERFLOW},
                  {{2, L::max_exponent * T(1.25)}, {inf}, PUX_STATUS_OVERFLOW},
                  {{2, L::min_exponent - L::digits}, {least}},
                  {.x = {-2, L::min_exponent - 3}, .y = {L::min() / 4}, .raises = FE_UNDERFLOW},  // though it is exact
                  {.x = {2, L::min_exponent - 9}, .y = {0}, .flushing = true},
                  {.x = {least, 2}, .y = {0}, .flushing = true},
                  {.x = {-least, -3}, .y = {-inf}, .status = PUX_STATUS_DOMAIN, .flushing = true},
                  {{-2, L::min_exponent - L::digits - 40}, {T(L::digits % 2 ? 0.0 : -0.0)}},
                  {.x = {1 - L::epsilon(), largest}, .y = {0}, .raises = FE_UNDERFLOW},
                  {{1 + L::epsilon(), L::min()}, {1}},
              });
  return more;
}

TEST(Power, Pow) {
  // The first case of either precision is a root of the least subnormal number, whose result is
  // normal: (2^-149)^0.25 = 2^-37.25 in float and (2^-1074)^0.5 = 2^-537 in double.
  verify<float, 2>({.name = "sPow",
                    .reference = power,
                    .ranges = ranges<float>(),
                    .bounds = {.la = 3.2, .ha = 1.13, .ep = 1.9e-4},
                    .listed = powers<float>({{{0x1p-149f, 0.25f}, {0x1.ae89fap-38f}},
                                             // A flushed exponent is a zero.
                                             {.x = {0, 0x1p-149f}, .y = {1}, .flushing = true},
                                             {.x = {-2, 0x1p-149f}, .y = {1}, .flushing = true}}),
                    .unfitting_flags = flags_of_pair<float>});
  // The third is a subnormal result whose exponent is found only with the logarithm's last digits.
  verify<double, 2>({.name = "dPow",
                     .reference = power,
                     .ranges = ranges<double>(),
                     .bounds = {.la = 2.9, .ha = 1.15, .ep = 1.5e-8},
                     .listed = powers<double>(
                         {{{0x1p-1074, 0.5}, {0x1p-537}},
                          {{10, -320}, {1e-320}},
                          {{0x1.ff890d5a5ae6ap-1, 0x1.7d00fbee9f568p+19}, {0x0.f514acde13979p-1022}},
                          {.x = {2, -1074}, .y = {0x1p-1074}, .raises = FE_UNDERFLOW},
                          // A flushed exponent is still no zero.
                          {.x = {0, 0x1p-1074}, .y = {0}, .flushing = true},
                          {.x = {INFINITY, 0x1p-1074}, .y = {INFINITY}, .flushing = true},
                          {.x = {-2, 0x1p-1074}, .y = {default_nan}, .status = PUX_STATUS_DOMAIN, .flushing = true}}),
                     .unfitting_flags = flags_of_pair<double>});
}

// Small powers are multiplied out, unless a larger or a negative one stands beside them. The bits are the same.
template <class T> void small_powers_agree(const PuxTTable<void(int, const T*, const T*, T*)>& record) {
  // A multiple of 4, so that each group of four elements can get one foreign element below.
  constexpr int n = 3 << 15;
  std::mt19937_64 random;
  std::vector<T> x(n), y(n), expected(n), beside(n);
  for (int i = 0; i < n; ++i) {
    // Negative bases with whole exponents from 1 to 7, so the sign of the result depends on the
    // exponent being odd. The generator keeps its default seed and yields the same sequence in
    // each run.
    x[i] = -std::uniform_real_distribution<T>(0, 8)(random);
    y[i] = T(1 + random() % 7);
  }
  // The first run sees small positive exponents alone. Its results are the expected ones for the
  // second run, so it must come before the foreign elements are put in.
  record.kernel[HA](n, x.data(), y.data(), expected.data());
  const T others[][3] = {{-2, 8, 256}, {-2, -3, -0.125}, {0, 2, 0}};  // base, exponent, power
  for (int i = 0; i < n; i += 4) {
    // Two neighbouring groups of four share a kind: i = 0 and 4 take the larger exponent, 8 and 12
    // the negative one, 16 and 20 the zero base, then it starts over.
    const auto& other = others[i / 8 % 3];
    x[i] = other[0];
    y[i] = other[1];
    // The foreign elements have exact powers, so their expected value is written down and not
    // computed. The other three of each four keep what the first run gave.
    expected[i] = other[2];
  }
  record.kernel[HA](n, x.data(), y.data(), beside.data());
  for (int i = 0; i < n; ++i) ASSERT_EQ(expected[i], beside[i]) << x[i] << '^' << y[i];
}
TEST(Power, SmallPowersAgree) {
  small_powers_agree(qor_pux_kernel_sPow_ttab);
  small_powers_agree(qor_pux_kernel_dPow_ttab);
}

template <class T> Elements<T> powers_of_positive() {
  using L = std::numeric_limits<T>;
  const T largest = L::max(), least = L::denorm_min(), inf = L::infinity();
  // Unlike Pow, this function gives NaN for 0^0, infinity^0, 1^infinity and 1^NaN, and a domain
  // error for a negative base even where the exponent is whole or NaN. The cases with an infinity
  // or a zero base otherwise follow the limit from above: (-0.0)^3 is 0 and not -0.0.
  return {
      {{-2, 3}, {default_nan}, PUX_STATUS_DOMAIN},
      {.x = {-2, NAN}, .y = {default_nan}, .status = PUX_STATUS_DOMAIN, .raises = FE_INVALID},
      {{-inf, 0}, {default_nan}, PUX_STATUS_DOMAIN},
      {{-0.0, NAN}, {default_nan}, PUX_STATUS_DOMAIN},
      {{0, NAN}, {NAN}},
      {{0, 0}, {default_nan}},
      {{inf, 0}, {default_nan}},
      {{1, inf}, {default_nan}},
      {.x = {1, NAN}, .y = {default_nan}, .raises = FE_INVALID},
      {{NAN, 0}, {default_nan}},
      {{NAN, NAN}, {default_nan}},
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
      {.x = {2, L::min_exponent * T(1.25)}, .y = {0}, .status = PUX_STATUS_UNDERFLOW, .raises = FE_UNDERFLOW},
      // Flushing makes no 0^0, and infinity^0 only from above.
      {.x = {0, least}, .y = {0}, .flushing = true},
      {.x = {0, -least}, .y = {inf}, .flushing = true},
      {.x = {inf, -least}, .y = {0}, .flushing = true},
      {.x = {inf, least}, .y = {default_nan}, .flushing = true},
      {.x = {least, 0}, .y = {1}, .flushing = true},
      {.x = {least, -2}, .y = {inf}, .status = PUX_STATUS_DOMAIN, .flushing = true},
  };
}

TEST(Power, Powr) {
  // The wider bound returns 1.7 for those bases at high accuracy and 0 elsewhere, which stands for
  // no widening.
  verify<float, 2>(
      {.name = "sPowr",
       .reference = power_of_positive,
       .ranges = ranges<float>(),
       .bounds = {.la = 3.2, .ha = 1.13, .ep = 1.9e-4},
       .listed = powers_of_positive<float>(),
       // Subnormal bases take scalar steps in float.
       .wider_bound = [](const Case<float, 2>& c) { return c.accuracy == HA && c.x[0] < 0x1p-126f ? 1.7 : 0; },
       .unfitting_flags = flags_of_pair<float>});
  Elements<double> listed = powers_of_positive<double>();
  // Underflow is reported from ten octaves below the normal numbers.
  listed.push_back({.x = {2, -1032}, .y = {0x1p-1032}, .raises = FE_UNDERFLOW});
  listed.push_back({.x = {2, -1030}, .y = {0}, .flushing = true});
  // The least normal number is 2^-1022. The result 2^-1032 lies ten octaves below and raises just
  // the flag; this one, an octave further down, gets the status as well, though it can still be
  // represented.
  listed.push_back({{2, -1033}, {0x1p-1033}, PUX_STATUS_UNDERFLOW});
  verify<double, 2>({.name = "dPowr",
                     .reference = power_of_positive,
                     .ranges = ranges<double>(),
                     .bounds = {.la = 2.9, .ha = 1.15, .ep = 1.5e-8},
                     .listed = listed,
                     .unfitting_flags = flags_of_pair<double>});
}

// The general way with one exponent for all elements.
template <class T> void one_exponent(std::string name, Bounds bounds) {
  using L = std::numeric_limits<T>;
  const T largest = L::max(), inf = L::infinity();
  // Runs `verify` for one exponent. The reference widens b after it was rounded to T, so for 2.7
  // in float both sides use the nearest float and the rounding of the exponent doesn't count as an
  // error.
  auto check = [&](T b, Range range, std::vector<Listed<T, 1, 1>> listed) {
    SCOPED_TRACE(b);
    verify<T>({.name = name,
               .reference = [=](Real x) { return pow(x, Real(b)); },
               .ranges = {{range}},
               .bounds = bounds,
               .listed = listed,
               .scalar = b,
               .unfitting_flags = [=](const Case<T, 1>& c) { return flags_of_vector_steps(c.x[0], b); }});
  };
  // The upper end keeps float in range: (10^13)^2.7 is about 10^35. In these lists overflow and
  // underflow carry no status, in contrast to Pow's; poles and invalid bases do.
  check(T(2.7), {0, 1e13},
        {{{1}, {1}},
         {{0}, {0}},
         {{-0.0}, {0}},
         {{-1}, {default_nan}, PUX_STATUS_DOMAIN},
         {{-inf}, {inf}},
         {{NAN}, {NAN}},
         {{largest}, {inf}},
         {{L::denorm_min()}, {0}}});
  // An odd negative exponent keeps the sign of the base, also for zero and for results that
  // vanish. 0.001^-11 = 10^33 still fits into a float.
  check(-11, {0.001, 100},
        {{{-0.0}, {-inf}, PUX_STATUS_DOMAIN}, {{-2}, {-0x1p-11}}, {{L::denorm_min()}, {inf}}, {{-largest}, {-0.0}}});
  // At the ends of the range the results are about 4 * 10^33 and 10^-34, which float can just hold
  // as normal numbers.
  check(7776, {0.99, 1.01}, {{{-1}, {1}}, {{0.5}, {0}}, {{2}, {inf}}});  // most other bases are out of range
  check(-inf, {0, 2}, {{{1}, {1}}, {{-1}, {1}}, {{0.5}, {inf}}, {{-2}, {0}}, {{0}, {inf}, PUX_STATUS_DOMAIN}});

  // Low accuracy and enhanced performance multiply these out. A negative power is the inverse of the positive one, so
  // where that overflows it's 0 and not a subnormal number.
  for (int k = -4; k <= 9; ++k) {
    SCOPED_TRACE(k);
    // An example in float for the infinite bound: with k = -2 and x = 1.9e19, x^2 is 3.6e38 and
    // overflows, so its inverse is 0, while the true power is the subnormal 2.8e-39.
    verify<T>(
        {.name = name,
         .reference = [=](Real x) { return pow(x, k); },
         .ranges = {{{0, largest}}, {{0.25, 4}}},
         .bounds = bounds,
         .listed = {},
         .scalar = T(k),
         .samples = 5000,
         .errors_only = true,
         .wider_bound = [=](const Case<T, 1>& c) { return k < 0 && std::isinf(T(std::pow(c.x[0], -k))) ? inf : 0; }});
  }
}
TEST(Power, Powx) {
  // One set of bounds serves the general way and the multiplied powers alike. The `la` bounds are
  // wider than those of Pow, the `ha` bounds the same.
  one_exponent<float>("sPowx", {.la = 9.2, .ha = 1.13, .ep = 3.8e-4});
  one_exponent<double>("dPowx", {.la = 6.3, .ha = 1.15, .ep = 1.5e-8});
}

// Some exponents hand the call over to another function, or multiply.
template <class T> struct QuickExponents : testing::Test {
  using Dense = PuxTTable<void(int, const T*, T*)>;
  using Strided = PuxTTable<void(int, const T*, int, T*, int)>;
  // No multiple of 4, 8 or 16, so vectors of those lengths leave a remainder to be handled.
  static constexpr int n = 45;

  // Finds a record by name, such as qor_pux_kernel_sInv_ttab for float and "Inv". The cast from
  // dlsym is unchecked: the caller has to name the record type that fits the function.
  template <class Record> Record& record(std::string function) {
    std::string name = "qor_pux_kernel_" + std::string(sizeof(T) == 4 ? "s" : "d") + function + "_ttab";
    return *static_cast<Record*>(dlsym(RTLD_DEFAULT, name.c_str()));
  }

  // Whether Powx, in all layouts, gives the bits that stand in `expected`.
  void expect(int slot, T b, const std::vector<T>& x, const std::vector<T>& expected) {
    std::vector<T> r(n), spread(3 * n);
    const T* a = b == 0 ? nullptr : x.data();  // x^0 needs no x
    record<PuxTTable<void(int, const T*, T, T*)>>("Powx").kernel[slot](n, a, b, r.data());
    record<PuxTTable<void(int, const T*, int, T, T*, int)>>("PowxI").kernel[slot](n, a, 1, b, spread.data(), 3);
    T last;
    // With result step 0 all n results go to the same place, and the one for the last element must
    // be what remains.
    record<PuxTTable<void(int, const T*, int, T, T*, int)>>("PowxI").kernel[slot](n, a, 1, b, &last, 0);
    EXPECT_TRUE(same(last, expected.back())) << "result step 0, exponent " << b << ", slot " << slot;
    for (int i = 0; i < n; ++i)
      ASSERT_TRUE(same(r[i], expected[i]) && same(spread[3 * i], expected[i])) << x[i] << '^' << b << ", slot " << slot;
  }
};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(QuickExponents, Precisions);

TYPED_TEST(QuickExponents, Agree) {
  using T = TypeParam;
  std::vector<T> x(this->n), expected(this->n);
  // Runs from -5/7 to 39/7 and includes an exact 0 at i = 5 and 1 at i = 12. Elements 1 and 2 are
  // then replaced, so negative, zero, NaN and infinite bases share one call.
  for (int i = 0; i < this->n; ++i) x[i] = (i - 5) / T(7);
  x[1] = NAN;
  x[2] = INFINITY;
  for (int slot = 0; slot < 3; ++slot) {
    std::vector<std::pair<T, const char*>> functions = {{-1, "Inv"}, {0.5, "Sqrt"}, {-0.5, "InvSqrt"}, {1.5, "Pow3o2"}};
    if (slot == 2)
      functions.insert(functions.end(), {{T(1. / 3), "Cbrt"}, {T(-1. / 3), "InvCbrt"}, {T(2. / 3), "Pow2o3"}});
    for (auto [b, function] : functions) {
      this->template record<typename TestFixture::Dense>(function).kernel[slot](this->n, x.data(), expected.data());
      this->expect(slot, b, x, expected);
    }
    // Slot 1 is compared for exponents 0 to 2, the others for -4 to 9. -1 is left out because Inv
    // stands for it in the list above.
    for (int k = slot == 1 ? 0 : -4; k <= (slot == 1 ? 2 : 9); ++k) {
      if (k == -1) continue;
      for (int i = 0; i < this->n; ++i) {
        expected[i] = 1;
        // Multiplies from the left, one factor at a time, since another order could round
        // differently. For k = 0 nothing is multiplied and even NaN gives 1.
        for (int j = 0; j < std::abs(k); ++j) expected[i] *= x[i];
      }
      // Inverts the positive power in place, so that x = 2 and k = -3 go through 8 to 0.125.
      if (k < 0)
        this->template record<typename TestFixture::Dense>("Inv").kernel[slot](this->n, expected.data(),
                                                                               expected.data());
      this->expect(slot, k, x, expected);
    }
  }
}

// x^k may be subnormal where x^-k is normal. Flushing it must make no pole.
TYPED_TEST(QuickExponents, InvertSubnormalPowers) {
  using T = TypeParam;
  const T least_normal = std::numeric_limits<T>::min(), inf = INFINITY;
  for (int k : {2, 3, 4}) {
    // x^k goes from a fifth of the least normal number, whose inverse overflows, to beyond that number.
    std::vector<T> x(this->n), r(this->n);
    // x^k is 0.205 of the least normal number at i = 0 and 1.085 of it at i = 44. The inverse
    // overflows while the factor is below a quarter, up to i = 2 with 0.245; from i = 3 on it is
    // finite. The bases are negative, so an odd k must give -infinity.
    for (int i = 0; i < this->n; ++i) x[i] = -std::pow(least_normal * (0.205L + 0.02L * i), 1.0L / k);
    qor_pux_kernel_SetMode(PUX_FTZDAZ_ENABLE);
    for (int slot : {LA, EP}) {
      this->template record<PuxTTable<void(int, const T*, T, T*)>>("Powx").kernel[slot](this->n, x.data(), -k,
                                                                                        r.data());
      for (int i = 0; i < this->n; ++i) {
        T due = std::pow((long double)x[i], -k);
        if (std::abs(due) == inf)
          EXPECT_EQ(r[i], due);
        else
          EXPECT_NEAR(r[i] / due, 1, slot == LA ? 4 * std::numeric_limits<T>::epsilon() : 4e-4) << x[i] << "^-" << k;
      }
      // The dense results, checked above against the true power, now serve as the expected ones
      // for the strided layout.
      this->expect(slot, -k, x, r);
    }
    qor_pux_kernel_SetMode(PUX_FTZDAZ_DISABLE);
  }
}

// Threads that share a vector name the whole one. Reports then tell the index in it, whatever the way to the result.
TYPED_TEST(QuickExponents, ReportTheIndexInTheWholeVector) {
  using T = TypeParam;
  // Static, because the callback is a lambda without captures and can't reach a local variable
  // otherwise.
  static int index;
  std::vector<T> whole(100, 2), r(10);
  whole[53] = 0;
  qor_pux_kernel_SetErrorCallBack([](PuxErrorContext* report) { return index = report->index, 0; });
  // From here on an index counts from whole[0]. The call gets elements 50 to 59 and finds the zero
  // as its own element 3, so 50 + 3 = 53 is due.
  qor_pux_kernel_SetInterfInputVectorPointer(whole.data());
  for (u32 flushing : {PUX_FTZDAZ_DISABLE, PUX_FTZDAZ_ENABLE})
    for (int k = -4; k < 0; ++k)
      for (int slot = 0; slot < 3; ++slot) {
        qor_pux_kernel_SetMode(PUX_ERRMODE_CALLBACK | flushing);
        // Reset before each call, so that a missing report can't pass with the index of the
        // previous one.
        index = -1;
        this->template record<PuxTTable<void(int, const T*, T, T*)>>("Powx").kernel[slot](10, &whole[50], k, r.data());
        EXPECT_EQ(index, 53) << k << ", slot " << slot << ", flushing " << flushing;
      }
  // The pointer must not outlive `whole`, and the callback not stay for later tests.
  qor_pux_kernel_SetInterfInputVectorPointer(nullptr);
  qor_pux_kernel_SetErrorCallBack(nullptr);
  qor_pux_kernel_SetMode(PUX_FTZDAZ_DISABLE);
}

// Normal results next to the subnormal ones keep their digits when those are flushed.
TEST(Power, PowxFlushesNoStep) {
  qor_pux_kernel_SetMode(PUX_FTZDAZ_ENABLE);
  for (auto kernel : qor_pux_kernel_dPowx_ttab.kernel) {
    double x = 2, r;
    // The result, about 1.00007 * 2^-1021, is less than two octaves above the least normal number.
    // An intermediate value below 2^-1022 would be flushed and take the result's digits with it.
    kernel(1, &x, -1020.9999, &r);
    EXPECT_NEAR(r / 0x1.00048af2c3d6cp-1021, 1, 1.5e-8);
  }
  qor_pux_kernel_SetMode(PUX_FTZDAZ_DISABLE);
}

}  // namespace
