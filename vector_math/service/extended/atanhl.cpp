// The inverse hyperbolic tangent.
#include "vector_math/service/extended/inverse_hyperbolic.h"

using namespace extended;

namespace {

constexpr NearZero near_zero = {
    -18,
    -12,
    0x1.5555555562255556p-2L,
    {0x1.55555555555502c8p-2L, 0x1.99999b50e2bfc8dcp-3L},
    {0x1.555555555555554cp-2L, 0x1.9999999999be2914p-3L, 0x1.2492490b0cca518ep-3L, 0x1.c72b015f85cec54ap-4L}};

// The first two entries are what 1/3 and 1/5 leave after the short heads 0x1.554p-2 and 0x1.998p-3
// that odd_series gets below, so a change to either head must change its entry too.
constexpr long double series[] = {0x1.55555555555550bap-14L, 0x1.9999999999b22462p-15L, 0x1.2492492492474d12p-3L,
                                  0x1.c71c71c71ede57aep-4L,  0x1.745d1744d821f7a2p-4L,  0x1.3b13b17c40263672p-4L,
                                  0x1.111105913ece7944p-4L,  0x1.e1e4ab3c384f58b8p-5L,  0x1.aeed16dde4f26768p-5L,
                                  0x1.8969b16fb15806b6p-5L,  0x1.45e6066d068e95e4p-5L,  0x1.e33f82604a0b934ep-5L};

// ln((1 + a)/(1 - a)), with all parts to about twice the working precision.
long double log_of_quotient(long double a) {
  const long double up = leading<16>(1 + a), up_rest = (1 - up) + a;
  const long double down = leading<16>(1 - a), down_rest = (1 - down) - a, whole = down + down_rest;
  const Split r = split<16>(1 / whole);
  // The product of the two short heads is exact, so this is the residue 1 - (1 - a) r, which the
  // next line turns into a Newton correction. For a = 1/2, r is 2, the residue 0 and the result ln
  // 3, which the caller halves.
  const long double error = (1 - down * r.head) - (whole * r.rest + down_rest * r.head);
  const long double r_rest = r.rest + error * r.whole;
  return log_of_sum(up * r.head, r_rest * (up + up_rest) + up_rest * r.head);
}

}  // namespace

[[gnu::flatten]] long double qor_pux_kernel_atanhl_scalar(long double x) {
  // Infinities and NaNs come here too, as their exponent field is the largest, so the branches
  // below see |x| < 1.
  if (exponent(x) >= 0) {
    if (!unit(x)) return invalid(x);
    return sign(x) / opaque(0.0);  // in double precision, whose status word gets the flag
  }
  if (exponent(x) < -7) return odd(x, near_zero);
  if (exponent(x) < -2) return odd_series(split<12>(x), {0x1.554p-2f, 0x1.998p-3f}, series);
  return log_of_quotient(magnitude(x)) * (sign(x) / 2);
}
