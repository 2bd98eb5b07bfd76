// x^y in single precision, by the rules of pow() and by those of powr().
#include "vector_math/kernels/power/power.h"

namespace {

struct Pow : Binary<float> {
  static constexpr char name[] = "vsPow";
  int rare(float x, float y, float& r) const {
    return rare_pow(x, y, r, PUX_STATUS_OVERFLOW, [](float a, float b) { return scalar_power<true>(a, b).value(); });
  }
};
struct Powr : Binary<float> {
  static constexpr char name[] = "vsPowr";
  int rare(float x, float y, float& r) const { return rare_powr(x, y, r); }
};

// Largest error found: 1.05 ulp, for bases near 1 with large exponents.
template <class Rules> struct HA : Rules {
  I8 lanes(F8 x, F8 y, F8& r) const { return linear_power(x, y, r); }
};

// log2 x as two floats. The processor's estimate of 1/x is rounded to 4 bits, c, so that c x = 1 + r exactly.
// Largest error found: 2.7 ulp.
template <class Rules> struct LA : Rules {
  I8 lanes(F8 x, F8 y, F8& result) const {
    constexpr float to_eighths = 0x1.8p+20f + 127, per_ln2 = 0x1.715476p+0f;
    I8 estimate = I8((U8(_mm256_rcp_ps(x)) + 0x80000) & 0xfff00000), row = estimate >> 20;
    F8 r = fma(F8(estimate), x, all(-1.0f)), r2 = r * r;
    F8 curve = fma(r2, polynomial(r, 0x1.a8fdbcp-3f, -0x1.eef98ep-3f), polynomial(r, 0x1.2775b8p-2f, -0x1.7153d4p-2f));
    curve = fma(fma(curve, r, all(0x1.ec709ep-2f)), r2, polynomial(r, -0x1.7384aap-27f, 0x1.4ade2ap-26f));
    F8 whole = shuffled<8>(power_log2f_head, row) - to_floating(estimate >> 23);
    F8 first = fma(all(per_ln2), r, whole), first_lost = fma(r, all(per_ln2), -(first - whole));
    F8 log = fma(all(-per_ln2 / 2), r2, first), log_lost = fma(all(-per_ln2 / 2), r2, -(log - first));
    F8 rest = fma(r, curve, (shuffled<8>(power_log2f_rest, row) + first_lost) + log_lost);

    F8 product = y * log, sum = fma(y, rest, product), shifted = sum + to_eighths;
    F8 near = sum - (shifted - to_eighths);
    F8 f = near + (fma(y, rest, -(sum - product)) + fma(log, y, -product));
    F8 p = fma(polynomial(near, 0x1.c6c0fp-5f, 0x1.ec0f92p-3f), f, all(0x1.62e43p-1f));
    F8 power = shuffled<8>(exp2f_8, I8(shifted));
    result = fma(power * f, p, power) * F8(I8(shifted) << 20 & 0x7f800000);
    return not_between(x, 0x1p-126f, 0x1.8p+125f) | beyond(product, 125.5f);
  }
};

// Largest relative error: 1.8e-4.
F8 curve(F8 f) {
  return polynomial(f, -0x1.36d444p-3f, 0x1.5b70d6p-3f, -0x1.5126bp-3f, 0x1.95f702p-3f, -0x1.000c3ap-2f, 0x1.555dcep-2f,
                    -0.5f);
}
template <class Rules> struct EP : Rules {
  I8 lanes(F8 x, F8 y, F8& r) const { return quick_power<curve>(x, y, r); }
};

}  // namespace

PUX_BINARY(sPow, L9LAynn, LA<Pow>)
PUX_BINARY(sPow, L9HAynn, HA<Pow>)
PUX_BINARY(sPow, L9EPnnn, EP<Pow>)
PUX_RECORD(s, Pow, L9LAynn, L9HAynn, L9EPnnn, 4.079, 9.799, 2.936)

PUX_BINARY(sPowr, L9LAynn, LA<Powr>)
PUX_BINARY(sPowr, L9HAynn, HA<Powr>)
PUX_BINARY(sPowr, L9EPnnn, EP<Powr>)
PUX_RECORD(s, Powr, L9LAynn, L9HAynn, L9EPnnn, 4.078, 9.824, 2.934)
