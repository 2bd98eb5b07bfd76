// The sine and cosine, alone and together.
#include "vector_math/service/extended/reduction.h"

using namespace extended;

namespace {

// Computes sin x and cos x of a long double. Infinities and NaNs go to invalid, |x| < 2^-5 to
// short series around zero, and other x to reduce, which takes the nearest multiple of pi/2 off
// |x| and leaves an r of at most about pi/4. A series in r^2 then gives the sine or cosine of r.
// The octant number decides which of the two is wanted and with what sign, and the sign of x
// reaches the sine alone.
constexpr NearZero sine_near_zero = {
    -19,
    -11,
    -0x1.5555555555108888p-3L,
    {-0x1.5555555555555194p-3L, 0x1.111110e9c09c0c66p-7L},
    {-0x1.5555555555555554p-3L, 0x1.11111111111061ccp-7L, -0x1.a01a019e39c950ap-13L, 0x1.71dc1c257bd5b426p-19L}};
constexpr NearZero cosine_near_zero = {
    -19,
    -11,
    -0x1.ffffffffff54p-2L,
    {-0x1.fffffffffffff2dep-2L, 0x1.5555551088888e7cp-5L},
    {-0x1.fffffffffffffffep-2L, 0x1.555555555553735ap-5L, -0x1.6c16c16982746e66p-10L, 0x1.a017181e8cbb222cp-16L}};

// sin r = r + r P(r^2) or cos r = 1 + P(r^2). The first two coefficients have short heads besides.
struct Series {
  // A head and the entry of c with the same index add up to the full coefficient: -0x1.554p-3 and
  // -0x1.5555...p-15 make -1/6. The heads have at most 11 bits, so a product with another short
  // number needs no rounding.
  float heads[2];
  long double c[9];
};
constexpr Series sine_series = {{-0x1.554p-3f, 0x1.1p-7f},
                                {-0x1.5555555555555556p-15L, 0x1.1111111111111108p-15L, -0x1.a01a01a01a019ff6p-13L,
                                 0x1.71de3a556c72eee2p-19L, -0x1.ae64567f53905bep-26L, 0x1.6124613951c16f3p-33L,
                                 -0x1.ae7f3bf16f439deep-41L, 0x1.95293fda749f14d2p-49L, -0x1.2cf78c767fd20a78p-57L}};
constexpr Series cosine_series = {{-0.5f, 0x1.5p-5f},
                                  {0x1.57d880e280a1935ep-77L, 0x1.555555555555554ap-11L, -0x1.6c16c16c16c16bbap-10L,
                                   0x1.a01a01a01a00ddb8p-16L, -0x1.27e4fb7788fcba1p-22L, 0x1.1eed8efdf81f8594p-29L,
                                   -0x1.939747421c6dfc4p-37L, 0x1.ae7b068e586a6c14p-45L, -0x1.651bf7374b0d3e0ap-53L}};

template <class Order> Split polynomial(const Series& series, Split z) {
  const Split w = square(z);
  const long double small =
      Order::sum(z.whole, w.whole, series.c) + series.heads[1] * w.rest + series.heads[0] * z.rest;
  // The products of the short parts are kept apart from small, so that the bits that whole rounds
  // away can be recovered below as (large - head) + small.
  const long double large = series.heads[0] * z.head + series.heads[1] * w.head;
  const long double whole = large + small, head = leading<11>(whole);
  return {whole, head, (large - head) + small};
}

template <class Order> long double sine(Split r) {
  const Split p = polynomial<Order>(sine_series, square(r));
  return times_one_plus(r, p.head, p.rest);
}

template <class Order> long double cosine(Split r) {
  const Split p = polynomial<Order>(cosine_series, square(r));
  // Near a multiple of pi/2, r is tiny and 1 + p.head drops low bits. As |p.head| < 1, the
  // difference from 1 gives them back, and they join p.rest before the last addition.
  const long double sum = 1 + p.head, error = (1 - sum) + p.head;
  return sum + (p.rest + error);
}

// The signs after n octants, of an angle and of its cosine.
double sine_sign(u32 octants) { return signs[((octants + 1) >> 2) & 1]; }
// With octants = 1, x lies between pi/4 and pi/2 and r = x - pi/2 is not positive. cos x = -sin r,
// and (1 + 3) >> 2 = 1 picks the minus. Three low bits of octants are enough here.
double cosine_sign(u32 octants) { return signs[((octants + 3) >> 2) & 1]; }
bool swapped(u32 octants) { return (octants + 1) & 2; }

}  // namespace

[[gnu::flatten]] long double qor_pux_kernel_sinl_scalar(long double x) {
  if (exponent(x) == not_finite) return invalid(x);
  if (exponent(x) < -5) return odd(x, sine_near_zero);
  // For x = 2.5, octants is 3 and r = 2.5 - pi = -0.64. Nothing is swapped, and the sine's sign is
  // minus, as (3 + 1) >> 2 is odd: -sin(-0.64) = 0.598.
  const auto [octants, r] = reduce<12>(magnitude(x));
  return (swapped(octants) ? cosine<TwoChains>(r) : sine<TwoChains>(r)) * (sign(x) * sine_sign(octants));
}

[[gnu::flatten]] long double qor_pux_kernel_cosl_scalar(long double x) {
  if (exponent(x) == not_finite) return invalid(x);
  if (exponent(x) < negligible) return 1;
  if (exponent(x) < -5) return 1 + cosine_near_zero.terms(x);
  const auto [octants, r] = reduce<12>(magnitude(x));
  return (swapped(octants) ? sine<TwoChains>(r) : cosine<TwoChains>(r)) * cosine_sign(octants);
}

[[gnu::flatten]] void qor_pux_kernel_sincosl_scalar(long double x, long double* s, long double* c) {
  if (exponent(x) == not_finite) {
    *s = *c = invalid(x);
  } else if (exponent(x) < -5) {
    *s = odd<Horner>(x, sine_near_zero);
    *c = exponent(x) < negligible ? 1 : 1 + cosine_near_zero.terms<Horner>(x);
  } else {
    const auto [octants, r] = reduce<12>(magnitude(x));
    const long double of_r[] = {sine<Horner>(r), cosine<Horner>(r)};
    *s = of_r[swapped(octants)] * (sign(x) * sine_sign(octants));
    *c = of_r[!swapped(octants)] * cosine_sign(octants);
  }
}
