// The exponential integral E1(x), that of e^-t/t from x to infinity, in both precisions:
//   E1(x) = x - x^2/4 + x^3/18 - ... - Euler's constant - ln x     up to 1
//   E1(x) = (1 + P(1/x)/Q(1/x)) e^-x/x                             beyond
// Up to 10, EP takes a rational function of 5 - x for E1(x) + ln x.
#include <cmath>
#include <limits>

#include "vector_math/exports.h"
#include "vector_math/kernels/exponential/exponential.h"
#include "vector_math/kernels/gamma/gamma.h"
#include "vector_math/service/extended/extended.h"

namespace {

constexpr long double euler_gamma = 0x1.2788cfc6fb618f48p-1L;  // rounded down
// Taking x from 0 to 10 about the centre 5 keeps |t| = |5 - x| within 5. Past the end, E1(x) is
// too small beside ln x: at 10 it's 4.2e-6 against 2.3, so the subtraction of ln x already costs
// more than five digits.
constexpr int ep_centre = 5, ep_last = 10;

// The lanes that EP's rational function leaves.
template <class V> MaskOf<V> outside_ep(V x) {
  // The negated comparison also catches NaN, which fails x <= 10. The second one takes subnormal
  // numbers, zeros and negative numbers.
  return ~(x <= ep_last) | (x < std::numeric_limits<ElementOf<V>>::min());
}

// What's not positive and finite.
template <class T> int special_expint1(T x, T& y) {
  // Goes first so that -0 counts as zero too. After the test for x < 0 only +infinity and NaN
  // remain, and x + x hands the NaN on; a positive finite x must not get here, as it would come
  // back doubled.
  if (x == 0) {
    y = INFINITY;
    return PUX_STATUS_SINGULARITY;
  }
  if (x < 0) {
    y = NAN;
    return PUX_STATUS_DOMAIN;
  }
  y = std::isinf(x) ? 0 : x + x;
  return PUX_STATUS_OK;
}

// In extended precision, with coefficients from the lowest power on.
// Largest error found: 0.67 ulp at 0x1.7a7a19ffd30e6p+0.
struct DoubleHA : Unary<double> {
  // Without lanes, rare() has to do the whole range and not just special cases.
  static constexpr bool has_lanes = false;
  static constexpr char name[] = "vdExpInt1";
  using Environment = MixedEnvironment;

  int rare(double x, double& y) const {
    // Written so that NaN fails it as well. +infinity passes and goes to tail().
    if (!(x > 0)) return special_expint1(x, y);
    // The only rounding to double comes last. Results too small for it, as at x = 800, become 0
    // with status OK.
    y = double(x > 1 ? tail(x) : series(x) - qor_pux_kernel_logl_scalar(x));
    return PUX_STATUS_OK;
  }

 private:
  // Odd and even powers have a chain each in z = x^2. The 1 of the term x stands apart from `odd`,
  // which starts at x^3/18. At x = 1 this gives 0.7966 - 0.5772 = 0.2194.
  static long double series(long double x) {
    constexpr double odd[] = {0x1.c71c71c71c71cp-5,  0x1.b4e81b4e81c36p-10, 0x1.db8b6f9253104p-16,
                              0x1.48c5893b925cap-22, 0x1.3903215237733p-29, 0x1.b2a3ca8ff1893p-37,
                              0x1.ce26e726cb476p-45};
    constexpr double even[] = {-0x1p-2,
                               -0x1.555555555551bp-7,
                               -0x1.e573ac902834bp-13,
                               -0x1.a01a01944dddfp-19,
                               -0x1.d96e6d9d8a1d9p-26,
                               -0x1.7e8896151ac4fp-33,
                               -0x1.d39439f83acd3p-41};
    const long double z = x * x;
    return ((extended::chain<0, 1>(z, odd) * z + 1) * x + extended::chain<0, 1>(z, even) * z) - euler_gamma;
  }
  // The quotient is only a correction to 1, close to -1/x for large x: p starts with nearly 0 and
  // then nearly -1, q with 1.
  static long double tail(long double x) {
    constexpr double p[] = {-0x1.3c5e49a197181p-59, -0x1.fffffffffffe2p-1,  -0x1.6a034ff5e4fbbp+5,
                            -0x1.8d3e6652dcf2fp+9,  -0x1.b4dee9a53922ap+12, -0x1.04211d090ffdfp+15,
                            -0x1.537afcb2e248p+16,  -0x1.d6f94799236dap+16, -0x1.422b98586b2f5p+16,
                            -0x1.76637c3343c2cp+14, -0x1.0498d910eba3cp+11};
    constexpr double q[] = {1,
                            0x1.7a034ff5e4eacp+5,
                            0x1.b97ed0519abd7p+9,
                            0x1.09833afd008c5p+13,
                            0x1.676aeae0e4ebp+15,
                            0x1.199a88450522ap+17,
                            0x1.fb7d547f6224cp+17,
                            0x1.faec5f4441079p+17,
                            0x1.043642b0ec655p+17,
                            0x1.da239dc77957ep+14,
                            0x1.0eed35c6511ddp+11,
                            -0x1.96cee510f1b98p+0};
    const long double t = 1 / x, power = qor_pux_kernel_expl_scalar(-x);
    return (extended::chain<0, 1>(t, p) / extended::chain<0, 1>(t, q) + 1) * (t * power);
  }
};

// Largest relative error found: 3.3e-10 at 0x1.3ef593fef3007p+3.
struct DoubleEP : DoubleHA {
  // Lanes that outside_ep() marks fall to the inherited rare(), so they get the accuracy of
  // DoubleHA.
  static constexpr bool has_lanes = true;
  L4 lanes(D4 x, D4& y) const {
    D4 t = ep_centre - x;
    D4 p = polynomial(t, 0x1.722d9d3ae252dp-44, -0x1.8bd1ab870128fp-36, 0x1.e90b74419ac37p-30, -0x1.5d48a5839f0dep-24,
                      0x1.472baf059e74dp-19, -0x1.b3a1e7af364b9p-15, 0x1.9d9d5f7b6e41dp-11, -0x1.17a04b1edf505p-7,
                      0x1.f8c468c8a8959p-5, -0x1.12fc3bcfb7ee4p-2, 0x1.f395e54f2bf7cp-2);
    D4 q = polynomial(t, 0x1.9b07b2c4d1c7p-47, -0x1.38102070724f3p-38, 0x1.cf0762febb099p-32, -0x1.6fb1e235844a8p-26,
                      0x1.7b66b878cfeadp-21, -0x1.120b3bcec7a54p-16, 0x1.1c3244ae613b6p-12, -0x1.a41a980fc060ep-9,
                      0x1.a882e50676088p-6, -0x1.08f43468f4293p-3, 0x1.36304a174a2f1p-2);
    // At x = 5, t is 0 and the last coefficients alone count: 0.48788/0.30292 = 1.61059, less ln 5
    // = 1.60944, leaves 0.00115.
    y = p / q - ln(x);
    return outside_ep(x);
  }
};

// In double precision. Largest error found: 0.66 ulp at 0x1.00011ap+0.
struct FloatHA : Unary<float> {
  static constexpr char name[] = "vsExpInt1";
  // Also keeps exp_of() within reach of scale(), which needs a normal result: e^-128 is about
  // 2^-185, fine in double, while an unbounded x would overrun the exponent field.
  static constexpr float vanishing = 128;  // an x whose result is 0 already

  I8 lanes(F8 x, F8& y) const {
    auto rare = ~(x > 0) | (x == float(INFINITY));
    // With 1 in their place, zeros, negative numbers and NaNs reach neither ln() nor a division.
    if (bits(rare)) [[unlikely]]
      x = rare ? all(1.0f) : x;
    y = via_double(
        [](D4 x) {
          D4 y{};
          if (bits(x <= 1)) y = series(x) - ln(x);
          // Each formula runs only if some lane needs it, but then in all four. So tail() must
          // come second and replace just the lanes above 1, whatever series() left there.
          if (auto above_1 = x > 1; bits(above_1)) y = above_1 ? tail(x) : y;
          return y;
        },
        min(x, all(vanishing)));
    return rare;
  }
  int rare(float x, float& y) const { return special_expint1(x, y); }

 private:
  // Here the highest power comes first, and the last coefficient of `odd`, nearly 1, covers the
  // term x itself.
  static D4 series(D4 x) {
    D4 z = x * x;
    D4 odd = polynomial(z, 0x1.4bc9210789db4p-22, 0x1.db8ef3c767ba5p-16, 0x1.b4e7fb96b3e28p-10, 0x1.c71c720be04dbp-5,
                        0x1.ffffffffd87dbp-1);
    D4 even = polynomial(z, -0x1.a8791531f845p-19, -0x1.e55a9aa1c84fp-13, -0x1.5555710a58ed7p-7, -0x1.ffffffdf10778p-3);
    return fma(z, even, x * odd) - double(euler_gamma);
  }
  static D4 tail(D4 x) {
    D4 t = 1 / x;
    D4 p = polynomial(t, -0x1.51ba88ab21ec6p+3, -0x1.590bb83bbe15ep+4, -0x1.2e963f658be6ep+3, -0x1.ffffafd22c488p-1,
                      -0x1.9cca83531743ap-27);
    D4 q = polynomial(t, -0x1.9e70af99584abp-4, 0x1.805f4ffa35688p+3, 0x1.550077c2523f7p+5, 0x1.33de4fcc4aa27p+5,
                      0x1.6e94c84e21e1p+3, 1.0);
    return (p / q + 1) * (t * exp_of(-x));
  }
  // e^x = 2^(n/128) e^r for x = n ln 2/128 + r
  static D4 exp_of(D4 x) {
    constexpr Pair<double> step = {0x1.62e42fefap-8, 0x1.cf79abc9e3b3ap-47};  // the head's products with n are exact
    // The sum with to_integer holds n in its low bits, which the last line reads as an integer.
    // For x = -1, n = -185 and r = 0.00181; -185 = -2 * 128 + 71, so row 71 is scaled by 2^-2.
    D4 shifted = fma(x, all(128 * log2_e<double>), all(to_integer)), n = shifted - to_integer;
    D4 r = fma(-n, all(step.rest), fma(-n, all(step.head), x));
    D4 p = polynomial(r, 1.0 / 120, 1.0 / 24, 1.0 / 6, 0.5, 1.0, 1.0);
    return scale<7>(p * pick(exp2_128, L4(shifted) & 127), L4(shifted));
  }
};

// Largest relative error found: 1.1e-5 at 0x1.dc0dap-3.
struct FloatEP : FloatHA {
  I8 lanes(F8 x, F8& y) const {
    // t is formed in float: exact from x = 2.5 to 10, and below that off by at most 2^-22, little
    // beside this accuracy.
    y = via_double(
        [](D4 x, D4 t) {
          D4 p = polynomial(t, 0x1.ad42f391a33d6p-24, -0x1.7ccfd0bb6dddp-17, 0x1.76fedc75e80adp-12,
                            -0x1.8cafce99ed60dp-8, 0x1.d85420ccdc04cp-5, -0x1.377375a81db5cp-2, 0x1.3c64cf7f0db03p-1);
          D4 q = polynomial(t, 0x1.0c4a14c96406ap-26, -0x1.669a81a4dc614p-19, 0x1.bb4c671778d93p-14,
                            -0x1.0e4730689b12ap-9, 0x1.7772554ed6242p-6, -0x1.21d5b2875f242p-3, 0x1.88e488bcb6ae1p-2);
          return p / q - ln(x);
        },
        x, ep_centre - x);
    return outside_ep(x);
  }
  static constexpr bool has_slow_lanes = true;
  // Does what outside_ep() marked, such as x = 20, and returns a mask of its own, so that only
  // special cases are left for rare(). The call must be qualified, since lanes() here means the
  // method above.
  I8 slow_lanes(F8 x, F8& y) const { return FloatHA::lanes(x, y); }
};

}  // namespace

// LA has no kernel of its own in either precision: both records name the HA kernel in its place.
PUX_UNARY(dExpInt1, EXHAynn, DoubleHA)
PUX_UNARY(dExpInt1, L9EPnnn, DoubleEP)
PUX_RECORD(d, ExpInt1, EXHAynn, EXHAynn, L9EPnnn, 198.805, 198.805, 10.32)
PUX_UNARY(sExpInt1, L9HAynn, FloatHA)
PUX_UNARY(sExpInt1, L9EPnnn, FloatEP)
PUX_RECORD(s, ExpInt1, L9HAynn, L9HAynn, L9EPnnn, 64.86, 64.86, 8.363)
