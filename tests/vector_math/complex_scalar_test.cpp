// The complex functions that exported scalar routines define. Their kernels give the same results and flags, however
// the caller rounds and flushes.
#include <complex>

#include "qor/pux_complex.h"
#include "vector_math/caller.h"
#include "vector_math/samples.h"

namespace {

using Z = PuxComplex16;
constexpr int watched_flags = FE_ALL_EXCEPT & ~FE_INEXACT;

// The caller's settings for floats and doubles, for as long as the object lives.
class Settings {
  unsigned before_ = _mm_getcsr();

 public:
  explicit Settings(unsigned bits) { _mm_setcsr(_MM_MASK_MASK | bits); }
  ~Settings() { _mm_setcsr(before_); }
};
constexpr unsigned flushing = _MM_FLUSH_ZERO_ON | _MM_DENORMALS_ZERO_ON;
constexpr unsigned all_settings[] = {_MM_ROUND_NEAREST, flushing, _MM_ROUND_TOWARD_ZERO | flushing, _MM_ROUND_UP,
                                     _MM_ROUND_DOWN};

// Floats must be equal. Doubles may be neighbours, where the exact value is next to the middle between them.
template <class C> bool agree(C a, C b) {
  auto neighbours = [](auto x, auto y) { return pattern(x) - pattern(y) + 1 <= 2; };
  return same(a, b) || (std::is_same_v<C, Z> && neighbours(a.re, b.re) && neighbours(a.im, b.im));
}

// What a routine gives in the precision of C, and with which flags. A subnormal part counts as an underflow.
template <class C> [[gnu::noipa]] std::pair<C, int> by_routine(auto routine, const auto& x) {
  std::feclearexcept(FE_ALL_EXCEPT);
  const Z wide = std::apply([&](auto... z) { return routine(Z{z.re, z.im}...); }, x);
  const C y = {opaque(PartOf<C>(wide.re)), opaque(PartOf<C>(wide.im))};
  const int flags = std::fetestexcept(watched_flags);
  auto subnormal = [](auto v) { return pattern(std::abs(v)) - 1 < Format<decltype(v)>::fraction_mask; };
  return {y, flags | (any_part(std::array{y}, subnormal) ? FE_UNDERFLOW : 0)};
}

template <class C, int Args> auto arguments() {
  std::vector<std::array<Range, Args>> ranges(3);
  ranges[0].fill({-4, 4});
  ranges[1].fill({-800, 800});
  ranges[2].fill({-0x1p+110, 0x1p+110});
  Sampler<C, Args> sampler(ranges);
  auto x = sampler.in_every_binade();
  for (const auto& more : {sampler.in_ranges(6000), sampler.near_unit_size(2000), sampler.special()})
    x.insert(x.end(), more.begin(), more.end());
  sampler.shuffle(x);
  return x;
}

// A kernel's result is held against the routine's by `close(arguments, got, due)`.
template <class C, int Args>
void compare(const std::string& name, auto routine, auto close, std::optional<C> scalar = {}) {
  static const auto x = arguments<C, Args>();
  Caller<C, Args, 1, C> call(name, scalar);
  for (unsigned bits : all_settings)
    for (Layout layout : {dense_layout, strided_layout}) {
      if (name == "zSqrt" && !layout.dense()) continue;  // that kernel follows the mode
      const Settings settings(bits);
      const auto got = call(x, {HA, false, layout, false}).y;
      std::size_t unequal = 0;
      for (std::size_t i = 0; i < x.size(); ++i) {
        const auto [due, flags] = by_routine<C>(routine, x[i]);
        auto where = [&] {
          return (std::ostringstream() << std::hexfloat << name << " of " << x[i].front() << x[i].back() << " is "
                                       << due << " under settings " << std::hex << bits)
              .str();
        };
        unequal += !same(got[i][0], due);
        ASSERT_TRUE(close(x[i], got[i][0], due)) << where() << ", not " << got[i][0];
        if (!layout.dense()) continue;
        ASSERT_EQ(call(x[i], {HA, false, layout, false}).flags & watched_flags, flags) << where();
      }
      EXPECT_LE(unequal, x.size() / 2000) << name;
    }
}
constexpr auto agreeing = [](const auto&, auto got, auto due) { return agree(got, due); };

TEST(ComplexScalar, KernelsOfOneArgument) {
  const std::pair<std::string, Z (*)(Z)> functions[] = {
      {"Cos", qor_pux_kernel_ccos_scalar},     {"Sin", qor_pux_kernel_csin_scalar},
      {"Tan", qor_pux_kernel_ctan_scalar},     {"Cosh", qor_pux_kernel_ccosh_scalar},
      {"Sinh", qor_pux_kernel_csinh_scalar},   {"Tanh", qor_pux_kernel_ctanh_scalar},
      {"Acos", qor_pux_kernel_cacos_scalar},   {"Asin", qor_pux_kernel_casin_scalar},
      {"Atan", qor_pux_kernel_catan_scalar},   {"Acosh", qor_pux_kernel_cacosh_scalar},
      {"Asinh", qor_pux_kernel_casinh_scalar}, {"Atanh", qor_pux_kernel_catanh_scalar},
      {"Log10", qor_pux_kernel_clog10_scalar},
  };
  for (const auto& [name, routine] : functions) {
    compare<PuxComplex8, 1>("c" + name, routine, agreeing);
    compare<Z, 1>("z" + name, routine, agreeing);
  }
  compare<Z, 1>("zSqrt", qor_pux_kernel_csqrt_scalar, agreeing);
}

// Where ln a is rounded to the other neighbour, a^b moves by some |b ln a| units of its modulus.
template <class C> bool powers_agree(C a, C b, C got, C due) {
  if (agree(got, due)) return true;
  auto wide = [](C z) { return std::complex<long double>(z.re, z.im); };
  const long double units = 2 + 3 * std::abs(wide(b) * std::log(wide(a)));
  return std::is_same_v<C, Z> && std::abs(wide(got) - wide(due)) <= units * 0x1p-52 * std::abs(wide(due));
}

template <class C> void compare_powers(std::string precision) {
  compare<C, 2>(precision + "Pow", qor_pux_kernel_cpow_scalar,
                [](const auto& x, C got, C due) { return powers_agree(x[0], x[1], got, due); });
  const C b = {-1.25, 0.3f};
  compare<C, 1>(
      precision + "Powx",
      [=](Z a) {
        return qor_pux_kernel_cpow_scalar(a, {b.re, b.im});
      },
      [=](const auto& x, C got, C due) { return powers_agree(x[0], b, got, due); }, b);
}

TEST(ComplexScalar, Powers) {
  compare_powers<PuxComplex8>("c");
  compare_powers<Z>("z");
}

// Its lanes have a method of their own. They flush subnormal results if the caller does.
TEST(ComplexScalar, DenseExponential) {
  const auto x = arguments<Z, 1>();
  Caller<Z, 1, 1, Z> call("zExp", {});
  for (unsigned bits : all_settings) {
    const Settings settings(bits);
    const auto got = call(x, {HA}).y;
    for (std::size_t i = 0; i < x.size(); ++i) {
      Z due = qor_pux_kernel_cexp_scalar(x[i][0]), y = got[i][0];
      if (bits & flushing && y.im == 0 && (due.im == 0 || x[i][0].im == 0)) y.im = due.im;
      ASSERT_TRUE(agree(y, due)) << std::hexfloat << x[i][0] << " under settings " << std::hex << bits;
    }
  }
}

// Only the settings of the vector unit are the caller's.
TEST(ComplexScalar, ExtendedPrecisionRoundsToNearest) {
  const PuxComplex8 x = {1, 1};
  const Z wide = {1, 1};
  PuxComplex8 y;
  Z nearest, upward;
  _puxzSin(1, &wide, &nearest);
  std::fesetround(FE_UPWARD);
  _puxzSin(1, &wide, &upward);
  std::fesetround(FE_TOWARDZERO);
  _puxcSin(1, &x, &y);
  std::fesetround(FE_TONEAREST);
  EXPECT_TRUE(same(upward, nearest));
  EXPECT_EQ(y.re, 1.29845750f);
}

// Arguments that the routines must not take for zeros, though the vector unit does.
TEST(ComplexScalar, SubnormalPartsCountUnderFlushing) {
  for (auto routine : {qor_pux_kernel_cexp_scalar, qor_pux_kernel_clog_scalar, qor_pux_kernel_csqrt_scalar,
                       qor_pux_kernel_ccosh_scalar, qor_pux_kernel_csinh_scalar, qor_pux_kernel_ctanh_scalar,
                       qor_pux_kernel_cacos_scalar, qor_pux_kernel_casinh_scalar, qor_pux_kernel_catanh_scalar})
    for (double other : {0.0, 1.0, 700.0, -0x1p-1060})
      for (Z z : {Z{-0x1p-1070, other}, Z{other, 0x1p-1070}}) {
        const Z due = routine(z);
        const Settings settings(flushing);
        EXPECT_TRUE(same(routine(z), due)) << std::hexfloat << z;
      }
}

}  // namespace
