// The exponential.
#include "vector_math/service/extended/exponential.h"

using namespace extended;

namespace {

// e^x for 2^-18 <= |x| < 2^-5, where 1 + x must keep what it loses.
long double exp_near_zero(long double x) {
  constexpr long double short_series[] = {0x1.fffffffffffffd28p-2L, 0x1.5555555555555216p-3L, 0x1.55555582d82d85dcp-5L,
                                          0x1.111111381381385p-7L};
  constexpr long double long_series[] = {0.5L,
                                         0x1.5555555555555556p-3L,
                                         0x1.555555555555e948p-5L,
                                         0x1.111111111111a504p-7L,
                                         0x1.6c16c16aa4e1e462p-10L,
                                         0x1.a01a019e50b4aa42p-13L,
                                         0x1.a01c516ba2868cd6p-16L,
                                         0x1.71e05454b977a8f4p-19L};
  const long double y = x * x;
  const long double more = exponent(x) < -11 ? x * TwoChains::sum(x, y, short_series)
                                             : y * chain<0, 2>(y, long_series) + y * chain<1, 2>(y, long_series) * x;
  const long double sum = 1 + x;
  return sum + ((x - (sum - 1)) + more);
}

// Where e^x overflows, becomes subnormal and vanishes.
constexpr long double overflow_from = 0x1.62e42fefa39ef358p+13L, subnormal_below = -0x1.62d918ce2421d65ep+13L,
                      zero_from = -0x1.6441888ed38403dp+13L;

// For results that may lie beyond the range of 2^k: the scaling is done in two steps.
long double scale(CompensatedSum y, int n, int k, long double x) {
  constexpr long double steps[] = {0x1p8192L, 0x1p-8192L};
  const long double last = steps[x < 0], first = power2(x < 0 ? k + 8192 : k - 8192);
  const long double v = y.high + y.low;
  constexpr int least_steps_in_parts = -16393 * 256 - 127;  // smaller results are scaled in one piece
  if (x >= subnormal_below || n < least_steps_in_parts) return (v * first) * last;

  // A subnormal result: its leading bits are scaled exactly, so that only the sum is rounded.
  const long double shifter = v * 6144, top = (v + shifter) - shifter;
  const long double rest = y.low + (y.high - top);
  return (top * first) * last + (rest * first) * last;
}

}  // namespace

[[gnu::flatten]] long double qor_pux_kernel_expl_scalar(long double x) {
  const int e = exponent(x);
  if (e < -67) return 1 + x;
  if (e < -26) return 1 + (x + 0x1.0000000000000002p-1L * x * x);
  if (e < -18) return 1 + (x + (0x1.5555555556666666p-3L * x + 0x1.0000000000aaaaaap-1L) * x * x);
  if (e < -5) return exp_near_zero(x);
  if (e >= 6) {
    if (e == not_finite) return infinite(x) && negative(x) ? 0 : x;
    if (x >= overflow_from) return __builtin_infl();
    if (x <= zero_from) return 0;
  }

  const auto reduced = reduce(x, rounded<31>);
  const auto& r = reduced.r;
  const long double z = r.whole * r.whole;
  const long double p = z / 2 + (((exp_series[1] + exp_series[3] * z) * z) * z + odd_terms(r.whole, z));
  const CompensatedSum y = power(reduced.row(), r.head, r.rest + p);
  return e < 6 ? (y.high + y.low) * power2(reduced.k()) : scale(y, reduced.n, reduced.k(), x);
}
