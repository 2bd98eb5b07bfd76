// The hyperbolic tangent.
#include "vector_math/service/extended/exponential.h"

using namespace extended;

namespace {

// Computes tanh x from |x| and puts the sign back at the end. Below 2^-7 a short series around
// zero is used, up to 1/2 a longer one with its leading terms in two parts, and up to 32 the form
// 1 - 2/(e^2a + 1). From 32 on the result is 1 in magnitude.
constexpr NearZero near_zero = {
    -18,
    -12,
    -0x1.555555554aaaaaaap-2L,
    {-0x1.5555555555551a66p-2L, 0x1.11111041d41db2acp-3L},
    {-0x1.555555555555555p-2L, 0x1.1111111111077be6p-3L, -0x1.ba1ba1a92e24ba8p-5L, 0x1.6648316868a903p-6L}};

// For 2^-7 <= a < 1/2: a + a^3 (-1/3 + ...) + a^5 (2/15 + ...), both with a short head and the rest in the series.
long double from_series(long double a) {
  // As with 1/3 = 0x1.554p-2 + 0x1.5555...p-14, a head and the series entry of the same index make
  // up the coefficient.
  constexpr float heads[] = {-0x1.554p-2f, 0x1.11p-3f};
  constexpr long double series[] = {
      -0x1.55555555555553e2p-14L, 0x1.11111111110f947p-15L,  -0x1.ba1ba1ba1ba1a3a6p-5L,  0x1.664f4882c1092334p-6L,
      -0x1.226e355e6adb902cp-7L,  0x1.d6d3d0e0f9936712p-9L,  -0x1.7da3644888522ea8p-10L, 0x1.355823a81705006p-11L,
      -0x1.f57d5b6210807384p-13L, 0x1.967cb308839817aep-14L, -0x1.496f91d8fc1d72fap-15L, 0x1.0aa6ebd2701017fep-16L,
      -0x1.abfb9fe5a96cc348p-18L, 0x1.492728c0c00b3232p-19L, -0x1.b0c775f2dbbe2e32p-21L, 0x1.5e06a89dad4ccacp-23L};
  const Split v = split<12>(a);
  const long double y = a * a, w = y * y;
  const Split y_parts = {y, v.head * v.head, square(v).rest};
  const long double small = TwoChains::sum(y, w, series) + heads[1] * square(y_parts).rest;
  // The factors are short, so the products carry no rounding error. What head then leaves of large
  // is added to the small terms.
  const long double large = heads[1] * (y_parts.head * y_parts.head) + heads[0] * y_parts.head;
  const long double head = rounded<15>(large);
  return times_one_plus(v, head, (small + heads[0] * y_parts.rest) + (large - head));
}

// For 1/2 <= a < 32: 1 - 2/(e^2a + 1).
long double from_exponential(long double a) {
  const auto reduced = reduce(2 * a);
  const auto& r = reduced.r;
  const auto& row = reduced.row();
  const long double z = r.whole * r.whole, scale = power2(reduced.k());
  const long double more = (odd_terms(r.whole, z) + r.rest) + even_terms(z);
  const long double small = (r.head + more) * row[1] + more * row[0], product = r.head * row[0];
  // From about 4.7 on the quotient is below 2^-12, so its rounding errors hardly count beside 1
  // and a plain division will do.
  if (a >= 0x1.2cccp+2L) return 1 - 2 / ((row[0] + (product + (row[1] + small))) * scale + 1);

  const long double head = rounded<31>(product + row[0]), rest = (row[1] + ((row[0] - head) + product)) + small;
  const long double divisor = head * scale + 1, divisor_rest = rest * scale;
  // Divisor and q.head have about 31 bits, so their product is exact and reciprocal_rest can find
  // what q.head lacks. At a = 0.5 the divisor is 3.718 and the result 1 - 0.538 = 0.462.
  const Split q = split_at<31>(1 / (divisor + divisor_rest));
  return (1 - 2 * q.head) - 2 * reciprocal_rest(divisor, divisor_rest, q);
}

}  // namespace

[[gnu::flatten]] long double qor_pux_kernel_tanhl_scalar(long double x) {
  if (exponent(x) < -7) return odd(x, near_zero);
  // A NaN has the largest exponent too and would otherwise come out as 1 or -1 below.
  if (not_a_number(x)) return x;
  if (exponent(x) >= 5) return infinite(x) ? sign(x) : inexact(sign(x));
  const long double a = magnitude(x);
  return sign(x) * (a < 0.5L ? from_series(a) : from_exponential(a));
}
