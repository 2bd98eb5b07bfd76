// x^y in double precision, by the rules of pow and by those of powr.
#include "vector_math/kernels/power/out_of_range.h"
#include "vector_math/kernels/power/power.h"

namespace {

struct Pow : Binary<double> {
  static constexpr char name[] = "vdPow";
  static double power(double x, double y) { return scalar_power(x, y).head_scaled(); }
  static constexpr bool has_slow_lanes = true, has_marks = true;
  L4 slow_lanes(L4 rare, D4 x, D4 y, D4& result) const {
    return without_vanishing(rare & everyday_powers<product_of_halves<D4>>(x, y, result), x, y, result);
  }
  int rare(double x, double y, double& result) const { return rare_pow(x, y, result, power); }
};

// Largest error found: 1.12 ulp at (0x1.001cd11f3894ep+0, 0x1.802b8392672efp+20).
template <class Rules> struct HA : Rules {
  static constexpr double limit = 0x1.f3ffeffffffffp+9;  // of |y log2 x|, below 1000: the result is safely normal

  L4 lanes(D4 x, D4 y, D4& result) const {
    auto [head, f, steps] = accurate_exponent(x, y);
    result = accurate_exp2(steps, f);
    return rare_base(x) | beyond(head, limit);
  }
};

// log2 x in two parts. The processor's estimate of 1/m, rounded to 9 bits of fraction, makes m estimate = 1 + r exact.
[[gnu::always_inline]] inline Pair<D4> log2_la(D4 x) {
  constexpr int dropped_bits = Format<float>::fraction_bits - 9, first_row = pattern(0.5f) >> dropped_bits;
  constexpr Pair<double> c = {log2_e<double>, 0x1.77a3a2c24613dp-56};  // the first coefficient
  D4 m = significand(x);
  I4 row = (I4(_mm_rcp_ps(_mm256_cvtpd_ps(m))) + (1 << (dropped_bits - 1))) >> dropped_bits;
  D4 r = fma(_mm256_cvtps_pd(__m128(row << dropped_bits)), m, all(-1.0)), r2 = r * r;
  auto [log_head, log_rest] = rows(power_log2_biased, {row, first_row});

  // log2 x = (exponent - log2 estimate) + c r + r^2 p(r)
  D4 p = fma(r2, polynomial(r, -0x1.ec1cfbbc5c90cp-3, 0x1.2776da3d26e6ap-2),
             polynomial(r, -0x1.71547655d37ep-2, 0x1.ec709dc39fb02p-2));
  p = fma(p, r, all(-c.head / 2));
  auto [head, lost] = fused_two_sum(biased_exponent(x) + log_head, all(c.head), r);
  return {head, fma(r2, p, fma(r, all(c.rest), log_rest) + lost)};
}

// Largest error found: 2.81 ulp at (0x1.ff9e7d6f49321p-1, 0x1.ce8423db146e4p+19).
template <class Rules> struct LA : Rules {
  static constexpr double limit = 1021.5;  // of |y log2 x|: the result is normal
  // Adding it rounds to N/256, with N in the low bits and above its last 8 a biased exponent.
  static constexpr double to_256ths = to_integer / 256 + Format<double>::max_exponent;

  L4 lanes(D4 x, D4 y, D4& result) const {
    // y log2 x = N/256 + f
    auto [log, log_rest] = log2_la(x);
    auto [product, product_lost] = two_product(y, log);
    auto [z, z_lost] = fused_two_sum(product, y, log_rest);
    D4 shifted = z + to_256ths, coarse_f = z - (shifted - to_256ths), f = (product_lost + z_lost) + coarse_f;

    // 2^(N/256 + f) = 2^(N/256) (1 + f p(f))
    D4 power = pick(exp2_256, L4(shifted) & 255);
    D4 octaves = without_last_bits<52>(D4(U4(shifted) << (52 - 8)));
    D4 p = polynomial(coarse_f, 0x1.3b2ab930f15f9p-7, 0x1.c6b090da1e0a9p-5);
    p = fma(fma(p, f, all(0x1.ebfbdff82c54dp-3)), f, all(0x1.62e42fefa39b9p-1));
    result = fma(p, power * f, power) * octaves;
    // For x just below 1, z can reach below the normal numbers before the product does.
    return rare_base(x) | beyond(product, limit) | (z < Format<double>::min_exponent);
  }
};

// Largest relative error found: 1.5e-8 at (0x1.ff6fff1ae4b9p-1, 0x1.36f7ad6e2e00bp+19).
template <class Rules> struct EP : Rules {
  L4 lanes(D4 x, D4 y, D4& result) const { return plain_power(x, y, result); }
};

}  // namespace

PUX_BINARY(dPow, L9LAynn, LA<Pow>)
PUX_BINARY(dPow, L9HAynn, HA<Pow>)
PUX_BINARY(dPow, L9EPnnn, EP<Pow>)
PUX_RECORD(d, Pow, L9LAynn, L9HAynn, L9EPnnn, 11.068, 18.031, 9.493)

PUX_BINARY(dPowr, L9LAynn, LA<Powr<double>>)
PUX_BINARY(dPowr, L9HAynn, HA<Powr<double>>)
PUX_BINARY(dPowr, L9EPnnn, EP<Powr<double>>)
PUX_RECORD(d, Powr, L9LAynn, L9HAynn, L9EPnnn, 11.068, 18.031, 9.493)
