// The inverse hyperbolic sine.
#include "vector_math/service/extended/inverse_hyperbolic.h"

using namespace extended;

namespace {

constexpr NearZero near_zero = {
    -18,
    -12,
    -0x1.5555555549d0369ep-3L,
    {-0x1.55555555555503e8p-3L, 0x1.333331f333344c48p-4L},
    {-0x1.5555555555555544p-3L, 0x1.33333333330e6e8p-4L, -0x1.6db6db493a22537cp-5L, 0x1.f1b66874c6e631dp-6L}};

// The first two entries are only what the short heads in the call of odd_series leave of -1/6 and
// 3/40; from the third on, the coefficients are whole.
constexpr long double series[] = {
    -0x1.55555555555549e8p-15L, -0x1.9999999999b42332p-17L, -0x1.6db6db6db6daf9bep-5L,  0x1.f1c71c71c6f4cc18p-6L,
    -0x1.6e8ba2e8b56cacf2p-6L,  0x1.1c4ec4ebe1b162a6p-6L,   -0x1.c999998a7656db5ap-7L,  0x1.7a8786b216729984p-7L,
    -0x1.3fde475bf9ab7364p-7L,  0x1.12eee505f6414bb8p-7L,   -0x1.df3699588d4bad18p-8L,  0x1.a6657e77ee18414ep-8L,
    -0x1.7784e24eaebe67eap-8L,  0x1.4eeda6ff40e572fep-8L,   -0x1.27b2c644dd3a8ep-8L,    0x1.f529353dcfa21706p-9L,
    -0x1.80a1d58b6ec2373ep-9L,  0x1.e6b48dd2b789034p-10L,   -0x1.b478f143dc215dd6p-11L, 0x1.93fadf5f940cb2acp-13L};

// ln(a + sqrt(a^2 + 1)) for a >= 1/2.
long double from_logarithm(long double a) {
  if (a >= 0x1p38L) return log_of<11, minus_log_short>(a, 1);
  if (a < 32) return log_with_root<minus_log_short>(a, 1);

  // sqrt(a^2 + 1) - a equals 1/(a + sqrt(a^2 + 1)), so the argument is 2a plus a small inverse.
  // From 2^11 on, 1/(2a + 1/(2a)) replaces the root.
  const Split w = split<32>(a + a);
  const long double inverse = a < 0x1p11L   ? 1 / (a + qor_pux_kernel_sqrtl_scalar(a * a + 1))
                              : a < 0x1p18L ? 1 / (w.whole + 1 / w.whole)
                                            : 1 / w.whole;
  return log_of_sum<minus_log_short>(w.head, w.rest + inverse);
}

}  // namespace

[[gnu::flatten]] long double qor_pux_kernel_asinhl_scalar(long double x) {
  if (exponent(x) == not_finite) return x;
  // The exponent picks the method: 0.3 has exponent -2 and takes the series, 0.5 has -1 and takes
  // the logarithm.
  if (exponent(x) < -7) return odd(x, near_zero);
  if (exponent(x) < -1) return odd_series(split<11>(x), {-0x1.554p-3f, 0x1.334p-4f}, series);
  // The logarithm gets |x|, since for negative x the sum x + sqrt(x^2 + 1) would cancel; the sign
  // is put back afterwards.
  return from_logarithm(magnitude(x)) * sign(x);
}
