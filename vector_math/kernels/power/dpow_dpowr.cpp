// x^y in double precision, by the rules of pow() and by those of powr().
#include "vector_math/kernels/power/power.h"

namespace {

struct Pow : Binary<double> {
  static constexpr char name[] = "vdPow";
  int rare(double x, double y, double& r) const {
    return rare_pow(x, y, r, PUX_STATUS_OVERFLOW, [](double a, double b) { return scalar_power(a, b).value(); });
  }
};
struct Powr : Binary<double> {
  static constexpr char name[] = "vdPowr";
  int rare(double x, double y, double& r) const { return rare_powr(x, y, r); }
};

// Largest error found: 0.92 ulp.
template <class Rules> struct HA : Rules {
  L4 lanes(D4 x, D4 y, D4& r) const {
    auto [head, f, steps] = precise_product(x, y);
    r = precise_exp2(steps, f);
    return rare_base(x) | beyond(head, 0x1.f3ffeffffffffp+9);
  }
};

// The processor's estimate of 1/m is rounded to 9 bits, c, so that c m = 1 + r exactly.
// Largest error found: 1.6 ulp.
template <class Rules> struct LA : Rules {
  L4 lanes(D4 x, D4 y, D4& result) const {
    constexpr double to_256ths = 0x1.8p+44 + 1023, per_ln2 = 0x1.71547652b82fep+0, per_ln2_rest = 0x1.77a3a2c24613dp-56;
    D4 m = D4((L4(x) & 0xfffffffffffff) | L4(all(1.0)));
    I4 estimate = (I4(_mm_rcp_ps(_mm256_cvtpd_ps(m))) + 0x2000) & -0x4000;
    D4 r = fma(_mm256_cvtps_pd(__m128(estimate)), m, all(-1.0)), r2 = r * r;
    auto [log_head, log_rest] = rows(power_log2_biased, {estimate >> 14, 126 << 9});
    D4 curve = fma(r2, polynomial(r, -0x1.ec1cfbbc5c90cp-3, 0x1.2776da3d26e6ap-2),
                   polynomial(r, -0x1.71547655d37ep-2, 0x1.ec709dc39fb02p-2));
    curve = fma(curve, r, all(-0x1.71547652b82fep-1));
    D4 whole = biased_exponent(x) + log_head, log = fma(all(per_ln2), r, whole);
    D4 lost = fma(all(per_ln2), r, -(log - whole));
    D4 rest = fma(r2, curve, fma(r, all(per_ln2_rest), log_rest) + lost);

    D4 product = y * log, sum = fma(y, rest, product), shifted = sum + to_256ths;
    D4 near = sum - (shifted - to_256ths), f = (fma(y, log, -product) + fma(y, rest, -(sum - product))) + near;
    D4 power = pick(exp2_256, L4(shifted) & 255);
    D4 p = polynomial(near, 0x1.3b2ab930f15f9p-7, 0x1.c6b090da1e0a9p-5);
    p = fma(fma(p, f, all(0x1.ebfbdff82c54dp-3)), f, all(0x1.62e42fefa39b9p-1));
    result = fma(p, power * f, power) * D4(U4(shifted) << 44 & 0xfff0000000000000);
    // For x just below 1 the sum can reach below the normal numbers before the product does.
    return rare_base(x) | beyond(product, 1021.5) | (sum < -1022);
  }
};

// Largest relative error: 1.5e-8.
template <class Rules> struct EP : Rules {
  L4 lanes(D4 x, D4 y, D4& r) const { return linear_power(x, y, r); }
};

}  // namespace

PUX_BINARY(dPow, L9LAynn, LA<Pow>)
PUX_BINARY(dPow, L9HAynn, HA<Pow>)
PUX_BINARY(dPow, L9EPnnn, EP<Pow>)
PUX_RECORD(d, Pow, L9LAynn, L9HAynn, L9EPnnn, 11.068, 18.031, 9.493)

PUX_BINARY(dPowr, L9LAynn, LA<Powr>)
PUX_BINARY(dPowr, L9HAynn, HA<Powr>)
PUX_BINARY(dPowr, L9EPnnn, EP<Powr>)
PUX_RECORD(d, Powr, L9LAynn, L9HAynn, L9EPnnn, 11.068, 18.031, 9.493)
