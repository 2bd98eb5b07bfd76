// The natural logarithm, of x and of 1 + x.
#include "vector_math/service/extended/logarithm.h"

using namespace extended;

namespace {

// ln(1 + r) = r - r^2/2 + r^3/3 ... for |r| < 1/16; the series starts with what -1/2 and the short head of 1/3 leave.
constexpr float third = 0x1.554p-2f;
long double log_near_one(long double r, const long double (&series)[14]) {
  const Split v = split<12>(r), q = square(v);
  const long double head = third * q.head - v.head / 2;
  // All but the heads is gathered here: the series in r, and the parts of r^2/3 and -r/2 that the
  // split left over. The factor r itself is applied last, by times_one_plus.
  const long double rest = (TwoChains::sum(r, q.whole, series) + third * q.rest) - v.rest / 2;
  return times_one_plus(v, head, rest);
}

constexpr long double log_series[] = {-0x1.3e51d45a5befcc8cp-75L, 0x1.5555555555555b8cp-14L, -0x1.ffffffffffffffd4p-3L,
                                      0x1.999999999999846cp-3L,   -0x1.5555555555571eaap-3L, 0x1.2492492493494188p-3L,
                                      -0x1.fffffffffe146e2ap-4L,  0x1.c71c71bb782ea9ep-4L,   -0x1.9999990207afc0dcp-4L,
                                      0x1.745d3439d023a60ap-4L,   -0x1.5558579c2467163p-4L,  0x1.3b0c445af4c91588p-4L,
                                      -0x1.20668a14a313ac6p-4L,   0x1.b47d6e7e4a137b6ep-5L};
constexpr long double log1p_series[] = {
    -0x1.e6aad7dbe68e7036p-71L, 0x1.5555555555555c16p-14L, -0x1.fffffffffffffb9p-3L,  0x1.99999999999989b6p-3L,
    -0x1.555555555585354cp-3L,  0x1.2492492492bc7b0ap-3L,  -0x1.fffffffe3849dcep-4L,  0x1.c71c71c3ddee51acp-4L,
    -0x1.99999df2af3dc356p-4L,  0x1.745d1daa7ba836f8p-4L,  -0x1.554fa61d6f1e8654p-4L, 0x1.3b0cab2c5d37f06ap-4L,
    -0x1.2859e38e0d431cd2p-4L,  0x1.151a2f107dd7ff5cp-4L};

// ln(1 + x) for 1/16 <= |x|, with 1 + x exact in two parts: the 1 joins the shorter head only where it fits.
long double log_of_one_plus(long double x) {
  if (exponent(x) >= 74) return log_of<31>(x, 0);
  // For x in (-1, -1/2] the sum x + 1 is exact, so one number holds it without a rest.
  if (x <= -0.5L) return log_of<31>(x + 1, 0);
  if (exponent(x) < 32) {
    const Split v = split<16>(x);
    return log_of_sum(v.head + 1, v.rest);
  }
  // From 2^32 to 2^74 a 1 added to the head could make it too long for an exact product with the
  // table's reciprocal, so it goes to the rest.
  const Split v = split<40>(x);
  return log_of_sum(v.head, v.rest + 1);
}

}  // namespace

[[gnu::flatten]] long double qor_pux_kernel_logl_scalar(long double x) {
  if (exponent(x) == not_finite) return infinite(x) && !negative(x) ? x : invalid(x);
  // Tested before the sign, so that -0 gives minus infinity as +0 does.
  if (x == 0) return -__builtin_infl();
  if (negative(x)) return invalid(x);
  // log_of takes the significand as that of a number in [1, 2), which needs its top bit set.
  // Multiplying by 2^75 makes x normal without rounding, and the -75 takes the factor out of the
  // exponent again.
  if (exponent(x) == subnormal) return log_of<31>(x * 0x1p75L, -75);
  // Close to 1 the table's terms would cancel: just below 1, k is -1 and -ln 2 meets a table entry
  // near ln 2. The interval from 0.96875 to about 1.0625 is therefore left to series in x - 1.
  if (x < 0.96875L || x >= 1 + 2049 / 32768.0L) return log_of<31>(x, 0);

  // Exact, as x is within a factor of two of 1; for x = 1 the result is 0.
  const long double r = x - 1;
  if (x < 1 - 0x1p-16L || x >= 1 + 0x1p-15L) return log_near_one(r, log_series);
  const long double z = r * r;
  return r + (z * (-0x1.ffffffff80095d14p-3L * z - 0.5L) +
              ((0x1.999599a4befdf354p-3L * z + 0x1.5555555555582aa4p-2L) * z) * r);
}

[[gnu::flatten]] long double qor_pux_kernel_log1pl_scalar(long double x) {
  constexpr long double series[] = {-0x1.ffffffffffffffcap-2L, 0x1.55555555555554dep-2L, -0x1.0000000d5555554p-2L,
                                    0x1.999999b99a71dbaap-3L};
  const int e = exponent(x);
  if (e == not_finite) return infinite(x) && !negative(x) ? x : invalid(x);
  if (x <= -1) return x == -1 ? -__builtin_infl() : invalid(x);
  if (e >= -4) return log_of_one_plus(x);
  if (e >= -14) return log_near_one(x, log1p_series);
  if (e >= -25) return x + TwoChains::sum(x, x * x, series) * x;
  if (e >= -38) return x + ((0x1.555555555555a222p-2L * x - 0x1.0000000000002p-1L) * x) * x;
  if (e < negligible) return linear_term(x);
  discard(x + x * 0x1p75L);  // inexact, even where the result happens to be exact
  return (x / -2) * x + x;
}
