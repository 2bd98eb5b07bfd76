// sin x and cos x together, in single precision.
#pragma once
#include "vector_math/exports.h"
#include "vector_math/kernels/trigonometric/reduction.h"

inline namespace trigonometric {

// Four |x| as quarter turns, whose number stands in the low bits of `count`, and a rest in radians.
struct Quarters {
  L4 count;
  D4 rest;
};
struct EightQuarters {
  Quarters low, high;
};

struct SSinCos : TwoResults<float> {
  static constexpr char name[] = "vsSinCos";
  static I8 rare_lanes(F8 x) { return beyond(x, std::numeric_limits<float>::max()); }
  int rare(float x, float& sine, float& cosine) const {
    int status = without_angle(x, sine);
    return cosine = sine, status;
  }

  // Any finite x. The table has a row for every 8 binades: 2/pi without the bits that only count whole turns there.
  static EightQuarters any_size(F8 x) {
    auto quarters = [](D4 x, FourRows row) -> Quarters {
      auto [head, rest] = rows(two_over_pi_by_8, row);
      D4 product = x * head, lost = fma(x, rest, fma(head, x, -product)), count = product + to_integer;
      return {L4(count), (product - (count - to_integer) + lost) * 0x1.921fb54442d18p+0};
    };
    EightRows row = I8((U8(abs(x)) + 0x1000000) >> 26);
    return {quarters(lower(abs(x)), row.low), quarters(upper(abs(x)), row.high)};
  }

  // The results for the rest become those for x.
  static void assemble(F8 x, I8 count, F8 s, F8 c, F8& sine, F8& cosine) {
    I8 swap = odd(F8(count)), half_turn = odd(F8(U8(count) >> 1));
    sine = F8(I8(_mm256_blendv_ps(s, c, F8(swap))) ^ half_turn ^ sign_bit(x));
    cosine = F8(I8(_mm256_blendv_ps(c, s, F8(swap))) ^ half_turn ^ swap);
  }
};

// Largest error found: 0.56 ulp.
struct SSinCosHA : SSinCos {
  I8 lanes(F8 x, F8& sine, F8& cosine) const {
    F8 a = min(abs(x), all(0x1p+19f));  // larger ones would overflow; a NaN raises invalid
    evaluate(x, {below_limit(lower(a)), below_limit(upper(a))}, sine, cosine);
    return a == 0x1p+19f;
  }
  static constexpr bool has_slow_lanes = true;
  I8 slow_lanes(F8 x, F8& sine, F8& cosine) const {
    evaluate(x, any_size(x), sine, cosine);
    return rare_lanes(x);
  }

 private:
  static Quarters below_limit(D4 x) {
    D4 count = fma(x, all(0x1.45f306dc9c883p-1), all(to_integer)), n = count - to_integer;
    return {L4(count), fma(n, all(-0x1.1a62633145c07p-54), fma(n, all(-0x1.921fb54442d18p+0), x))};
  }
  static D4 sine_of(D4 r) {
    D4 p =
        polynomial(r * r, -0x1.98fb9c157ff94p-13, 0x1.110605167be08p-7, -0x1.55553f43c228bp-3, -0x1.bd0e1aa962554p-29);
    return fma(p, r, r);
  }
  static D4 cosine_of(D4 r) {
    return polynomial(r * r, 0x1.9906ffd58bf6dp-16, -0x1.6c078624df59ap-10, 0x1.55553a875b0c5p-5, -0x1.ffffffbdee95ep-2,
                      0x1.ffffffff97c47p-1);
  }
  static void evaluate(F8 x, const EightQuarters& quarters, F8& sine, F8& cosine) {
    auto [low, high] = quarters;
    assemble(x, low_words(low.count, high.count), narrowed(sine_of(low.rest), sine_of(high.rest)),
             narrowed(cosine_of(low.rest), cosine_of(high.rest)), sine, cosine);
  }
};

// Largest error found: 2.2 ulp. It also serves for enhanced performance.
struct SSinCosLA : SSinCos {
  I8 lanes(F8 x, F8& sine, F8& cosine) const {
    F8 a = min(abs(x), all(0x1p+19f));  // larger ones would overflow; a NaN raises invalid
    F8 count = fma(a, all(0x1.45f306p-1f), all(to_integer_f)), n = count - to_integer_f;
    F8 r = fma(n, all(0x1.ee59dap-50f), fma(n, all(0x1.777a5cp-25f), fma(n, all(-0x1.921fb6p+0f), a)));
    evaluate(x, I8(count), r, sine, cosine);
    return a == 0x1p+19f;
  }
  static constexpr bool has_slow_lanes = true;
  I8 slow_lanes(F8 x, F8& sine, F8& cosine) const {
    auto [low, high] = any_size(x);
    evaluate(x, low_words(low.count, high.count), narrowed(low.rest, high.rest), sine, cosine);
    return rare_lanes(x);
  }

 private:
  static void evaluate(F8 x, I8 count, F8 r, F8& sine, F8& cosine) {
    F8 square = r * r;
    F8 s = polynomial(square, -0x1.98fb9cp-13f, 0x1.110606p-7f, -0x1.55554p-3f, -0x1.bd0e1ap-29f);
    F8 c = polynomial(square, -0x1.63f9d6p-10f, 0x1.553ba6p-5f, -0x1.ffff96p-2f, 1.0f);
    assemble(x, count, fma(s, r, r), c, sine, cosine);
  }
};

}  // namespace trigonometric
