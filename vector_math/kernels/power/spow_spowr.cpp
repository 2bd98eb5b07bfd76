// x^y in single precision, by the rules of pow and by those of powr.
#include "vector_math/kernels/power/out_of_range.h"
#include "vector_math/kernels/power/power.h"

namespace {

struct Pow : Binary<float> {
  static constexpr char name[] = "vsPow";
  static float power(float x, float y) { return scalar_power<float, normalized_product>(x, y).head_scaled(); }
  static constexpr bool has_slow_lanes = true, has_marks = true;
  I8 slow_lanes(I8 rare, F8 x, F8 y, F8& result) const {
    return without_vanishing(rare & everyday_powers<normalized_product<F8>>(x, y, result), x, y, result);
  }
  int rare(float x, float y, float& result) const { return rare_pow(x, y, result, power); }
};

// Largest error found: 1.10 ulp at (0x1.ff701ep-1, 0x1.3427f4p+16). Powr leaves subnormal bases to scalar steps in
// float, which reach 1.69 ulp at (0x1.936ep-131, -0x1.f6b016p-1).
template <class Rules> struct HA : Rules {
  static constexpr int together = 2;  // more would spill
  I8 lanes(F8 x, F8 y, F8& result) const { return plain_power(x, y, result); }
};

// log2 x in two parts. The processor's estimate of 1/x, rounded to 3 bits of fraction, makes x estimate = 1 + r exact.
[[gnu::always_inline]] inline Pair<F8> log2_la(F8 x) {
  constexpr int dropped_bits = Format<float>::fraction_bits - 3;
  constexpr float c = log2_e<float>;
  F8 estimate = without_last_bits<dropped_bits>(F8(U8(estimated_inverse(x)) + (1 << (dropped_bits - 1))));
  I8 row = I8(estimate) >> dropped_bits;
  F8 r = fma(estimate, x, all(-1.0f)), r2 = r * r;

  // log2 x = -log2 estimate + c r - c/2 r^2 + r p(r), where p begins with what the rounding of c has lost.
  F8 p = fma(r2, polynomial(r, 0x1.a8fdbcp-3f, -0x1.eef98ep-3f), polynomial(r, 0x1.2775b8p-2f, -0x1.7153d4p-2f));
  p = fma(fma(p, r, all(0x1.ec709ep-2f)), r2, polynomial(r, -0x1.7384aap-27f, 0x1.4ade2ap-26f));
  auto [linear, linear_lost] = fused_two_sum(shuffled<8>(power_log2f_head, row) - biased_exponent(estimate), all(c), r);
  auto [head, lost] = fused_two_sum(linear, all(-c / 2), r2);
  return {head, fma(r, p, (shuffled<8>(power_log2f_rest, row) + linear_lost) + lost)};
}

// Largest error found: 3.08 ulp at (0x1.e942d4p-1, 0x1.dcfb62p+10).
template <class Rules> struct LA : Rules {
  static constexpr float largest_base = 0x1.8p+125f;  // its estimated reciprocal is safely normal
  static constexpr float limit = 125.5f;              // of |y log2 x|: the result is normal
  // Adding it rounds to N/8, with N in the low bits and above its last 3 a biased exponent.
  static constexpr float to_eighths = to_integer_f / 8 + Format<float>::max_exponent;

  I8 lanes(F8 x, F8 y, F8& result) const {
    // y log2 x = N/8 + f
    auto [log, log_rest] = log2_la(x);
    auto [product, product_lost] = two_product(y, log);
    auto [z, z_lost] = fused_two_sum(product, y, log_rest);
    F8 shifted = z + to_eighths, coarse_f = z - (shifted - to_eighths), f = coarse_f + (z_lost + product_lost);

    // 2^(N/8 + f) = 2^(N/8) (1 + f p(f))
    F8 power = shuffled<8>(exp2f_8, I8(shifted));
    F8 octaves = F8(U8(shifted) << (23 - 3) & pattern(float(INFINITY)));
    F8 p = fma(polynomial(coarse_f, 0x1.c6c0fp-5f, 0x1.ec0f92p-3f), f, all(ln2<float>));
    result = fma(power * f, p, power) * octaves;
    return not_between(x, FLT_MIN, largest_base) | beyond(product, limit);
  }
};

// Largest relative error found: 1.9e-4 at (0x1.556944p+0, -0x1.2e2484p+8).
template <class Rules> struct EP : Rules {
  I8 lanes(F8 x, F8 y, F8& result) const { return polynomial_power<ln_series_of_degree_6>(x, y, result); }
};

}  // namespace

PUX_BINARY(sPow, L9LAynn, LA<Pow>)
PUX_BINARY(sPow, L9HAynn, HA<Pow>)
PUX_BINARY(sPow, L9EPnnn, EP<Pow>)
PUX_RECORD(s, Pow, L9LAynn, L9HAynn, L9EPnnn, 4.079, 9.799, 2.936)

PUX_BINARY(sPowr, L9LAynn, LA<Powr<float>>)
PUX_BINARY(sPowr, L9HAynn, HA<Powr<float>>)
PUX_BINARY(sPowr, L9EPnnn, EP<Powr<float>>)
PUX_RECORD(s, Powr, L9LAynn, L9HAynn, L9EPnnn, 4.078, 9.824, 2.934)
