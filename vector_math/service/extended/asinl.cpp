// The arc sine and arc cosine.
#include "vector_math/service/extended/extended.h"

using namespace extended;

namespace {

constexpr NearZero near_zero = {
    -18,
    -12,
    0x1.555555555f155556p-3L,
    {0x1.5555555555551f36p-3L, 0x1.33333449c57d3ep-4L},
    {0x1.555555555555555p-3L, 0x1.333333333346a246p-4L, 0x1.6db6db53a44cb9fep-5L, 0x1.f1d5a7783ab912fcp-6L}};

// asin v = v + v Q(v^2) below 1/4, and up to 1/2 with more terms. 1/6 and 3/40 have short heads beside the series.
constexpr float sixth = 0x1.554p-3f, three_fortieths = 0x1.334p-4f;
// The two tables aren't interchangeable: this one holds 3/40 whole in its second entry, while
// long_series holds only what three_fortieths leaves of it, -0x1.9999p-17. Both start with the
// remainder of 1/6 beside `sixth`.
constexpr long double short_series[] = {0x1.555555555555548ap-15L, 0x1.3333333333333388p-4L, 0x1.6db6db6db6da8984p-5L,
                                        0x1.f1c71c71c85d731ap-6L,  0x1.6e8ba2e8336ed38cp-6L, 0x1.1c4ec510a47b36cap-6L,
                                        0x1.c9998c7a30b76bdp-7L,   0x1.7a8925f992cd42ccp-7L, 0x1.3fbb56b43dabade4p-7L,
                                        0x1.14ea16be9bdf52f6p-7L,  0x1.bab457d7cf22fe78p-8L, 0x1.32214da78943851p-7L};
constexpr long double long_series[] = {0x1.5555555555554d86p-15L, -0x1.99999999996021bap-17L, 0x1.6db6db6db6d8ccbcp-5L,
                                       0x1.f1c71c71c9251a44p-6L,  0x1.6e8ba2e83f62a8bp-6L,    0x1.1c4ec4ff863c182ap-6L,
                                       0x1.c9999562bed8a7f6p-7L,  0x1.7a87dd814261ac58p-7L,   0x1.3fd9364a0ba25006p-7L,
                                       0x1.1329f09967af91d2p-7L,  0x1.db34c89732edd7e4p-8L,   0x1.c1975e4f1fc30b56p-8L,
                                       0x1.db409a12cbd665aap-9L,  0x1.b36fb1274490aea2p-7L,   -0x1.2b87299636fc74c8p-6L,
                                       0x1.95ae7c45e051e23ep-5L,  -0x1.b4c5f776b4586894p-5L,  0x1.4e135756b82a88b6p-5L};

// asin v = head + product + low, for a v whose head has 12 bits.
struct ArcSine {
  long double head, product, low;
  long double high() const { return head + product; }
};
ArcSine arc_sine(Split v, bool more_terms) {
  const Split y = square(v), w = square(y);
  long double head, rest;
  if (more_terms) {
    const long double sum = sixth * y.head + three_fortieths * w.head;
    rest = (TwoChains::sum(y.whole, w.whole, long_series) + three_fortieths * w.rest) + sixth * y.rest;
    // Cut to 12 bits, head times the 12-bit v.head is exact in 24 bits. The part cut off isn't
    // lost, but goes into rest.
    head = leading<12>(sum);
    rest += sum - head;
  } else {
    rest = TwoChains::sum(y.whole, w.whole, short_series) + sixth * y.rest;
    head = sixth * y.head;
  }
  // This is (v.head + v.rest)(1 + head + rest) multiplied out: the two large terms stay apart, and
  // all small ones are gathered in low.
  return {v.head, head * v.head, (v.whole * rest + head * v.rest) + v.rest};
}

ArcSine arc_sine(long double x) { return arc_sine(split<12>(x), magnitude(x) >= 0.25L); }

// asin sqrt((1 - a)/2), half of acos a, for 1/2 <= a < 1.
ArcSine half_angle(long double a) {
  // 1 - a is exact for a >= 1/2. The root is at most 1/2, within reach of arc_sine: a = 0.875
  // gives z = 1/16 and a root of 1/4, where the longer series begins.
  const Split z = split<32>((1 - a) / 2);
  const Split root = split<12>(qor_pux_kernel_sqrtl_scalar(z.whole));
  const long double rest = root_rest(z.head, z.rest, root), whole = root.head + rest;
  return arc_sine({whole, root.head, rest}, whole >= 0.25L);
}

// pi/2 as a head of 33 bits and the rest.
constexpr double half_pi_head = 0x1.921fb544p+0;
constexpr long double half_pi_rest = 0x1.0b4611a62633145cp-34L;

// n pi/2 - 2 v
long double subtract_twice(int n, const ArcSine& v) {
  // Since n pi/2 is larger than 2v, a - (sum - head) recovers the rounding error of sum. It is
  // added with the small parts, so that only the last addition rounds at full size.
  const long double head = n * half_pi_head, a = v.high() * -2, sum = a + head;
  return sum + ((a - (sum - head)) + (n * half_pi_rest - 2 * v.low));
}

}  // namespace

[[gnu::flatten]] long double qor_pux_kernel_asinl_scalar(long double x) {
  if (exponent(x) >= 0) return unit(x) ? sign(x) * inexact(half_pi) : invalid(x);
  if (exponent(x) < -7) return odd(x, near_zero);
  // asin a = pi/2 - 2 asin sqrt((1 - a)/2), which avoids the slow convergence of the series near
  // 1.
  if (exponent(x) == -1) return sign(x) * subtract_twice(1, half_angle(magnitude(x)));
  const ArcSine v = arc_sine(x);
  return v.high() + v.low;
}

[[gnu::flatten]] long double qor_pux_kernel_acosl_scalar(long double x) {
  if (exponent(x) >= 0) return !unit(x) ? invalid(x) : negative(x) ? 2 * half_pi : 0;
  if (exponent(x) == -1) {
    const ArcSine v = half_angle(magnitude(x));
    // acos(-a) is pi - 2v, but acos a is 2v itself and shrinks to 0 as a nears 1. No large
    // constant hides the rounding error of high() there, so it is recovered from product and head.
    return negative(x) ? subtract_twice(2, v) : 2 * (v.high() + (v.low + (v.product - (v.high() - v.head))));
  }
  if (exponent(x) >= -7) {
    const ArcSine v = arc_sine(x);
    const long double difference = half_pi_head - v.high();
    // The last bracket is the rounding error of `difference`, with its sign reversed.
    return difference + ((half_pi_rest - v.low) - (v.high() + (difference - half_pi_head)));
  }
  if (exponent(x) >= -12) {
    const Split v = split<32>(x);
    // For these exponents, -12 to -8, the bits of the 32-bit v.head end at 2^-43 or above, so the
    // first difference is exact. The correction terms(x) * x is asin x - x.
    return (half_pi_head - v.head) + (half_pi_rest - (near_zero.terms(x) * x + v.rest));
  }
  // The small parts are combined first and half_pi_head is added last, which leaves one rounding
  // at full size. For x = 0 this gives pi/2.
  return (half_pi_rest - (exponent(x) < negligible ? x : x + near_zero.terms(x) * x)) + half_pi_head;
}
