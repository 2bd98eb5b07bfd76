// The inverse hyperbolic cosine.
#include "vector_math/service/extended/inverse_hyperbolic.h"

using namespace extended;

namespace {

// sqrt(2t) to about twice the working precision.
Split root_of_twice(Split t) {
  // Doubling is exact. The rounded root only supplies a 12-bit head; the tail is measured from
  // that head, so the whole is formed again from these two.
  const long double head = 2 * t.head, rest = 2 * t.rest;
  const Split root = split<12>(qor_pux_kernel_sqrtl_scalar(head + rest));
  const long double root_tail = root_rest(head, rest, root);
  return {root.head + root_tail, root.head, root_tail};
}

// acosh(1 + t) = sqrt(2t) (1 - t/12 + 3 t^2/160 ...), for t < 2^-9 and t < 1/4.
long double close_to_one(Split t) {
  constexpr long double series[] = {-0x1.5555555555555556p-4L, 0x1.33333333333323f8p-6L,   -0x1.6db6db6db5469134p-8L,
                                    0x1.f1c71c59d37a7b8ap-10L, -0x1.6e8b3b15602da3bep-11L, 0x1.1b5f02c83fb77a18p-12L};
  const Split root = root_of_twice(t);
  // The correction stays below t/12 < 2^-12 of the root, so root.head is added last and its
  // rounding errors hardly count.
  return root.head + (root.rest + TwoChains::sum(t.whole, t.whole * t.whole, series) * root.whole);
}
long double near_one(Split t) {
  // What these heads lack leads the series: -1/12 is twelfth + 0x1.5555p-17, and 3/160 is second -
  // 0x1.9999p-19, roughly. A head and its coefficient must change together.
  constexpr float twelfth = -0x1.556p-4f, second = 0x1.334p-6f;  // short heads of the first two coefficients
  constexpr long double series[] = {0x1.55555555555577c4p-17L,  -0x1.9999999999dca376p-19L, -0x1.6db6db6db6d92cfep-8L,
                                    0x1.f1c71c71c5996f94p-10L,  -0x1.6e8ba2e86360dbb2p-11L, 0x1.1c4ec4deb6c02cd4p-12L,
                                    -0x1.c999968abfe24cbcp-14L, 0x1.7a87472cf722fa5ap-15L,  -0x1.3fda6a96c1647f0cp-16L,
                                    0x1.12c2a56164f31d9ap-17L,  -0x1.dc52b82b394ee8c2p-19L, 0x1.951e6fb285bb8feap-20L,
                                    -0x1.305bb1fe615e327ap-21L, 0x1.22aa9c589ab510f6p-23L};
  const Split q = square(t);
  const long double small = TwoChains::sum(t.whole, q.whole, series) + second * q.rest + twelfth * t.rest;
  const long double large = second * q.head + twelfth * t.head, head = rounded<11>(large);
  return times_one_plus(root_of_twice(t), head, small + (large - head));
}

// ln(x + sqrt(x^2 - 1)) for x >= 1.25.
long double from_logarithm(long double x) {
  // acosh x = ln 2x - 1/(4x^2) - ..., and from 2^34 on the second term is at most 2^-70.
  if (x >= 0x1p34L) return log_of<11>(x, 1);
  if (x < 32) return log_with_root(x, -1);

  // x - sqrt(x^2 - 1) equals u = 1/(x + sqrt(x^2 - 1)), so the logarithm's argument is 2x - u,
  // without cancellation. As u = 1/(2x - u), larger x need no root: one step from 1/(2x) is
  // enough, and later 1/(2x) itself.
  const Split w = split<32>(x + x);
  const long double inverse = x < 0x1p11L   ? 1 / (x + qor_pux_kernel_sqrtl_scalar((x + 1) * (x - 1)))
                              : x < 0x1p18L ? 1 / (w.whole - 1 / w.whole)
                                            : 1 / w.whole;
  return log_of_sum(w.head, w.rest - inverse);
}

}  // namespace

[[gnu::flatten]] long double qor_pux_kernel_acoshl_scalar(long double x) {
  if (exponent(x) == not_finite) return infinite(x) && !negative(x) ? x : invalid(x);
  if (x < 1) return invalid(x);
  if (x >= 1.25L) return from_logarithm(x);
  // The subtraction is exact for 1 <= x < 1.25. For x = 1 the result is 0 at once, with no root of
  // 0 to refine.
  const Split t = split<12>(x - 1);
  return t.whole == 0 ? 0 : x < 1 + 0x1p-9L ? close_to_one(t) : near_one(t);
}
