// sin x and cos x together, in single precision.
#pragma once
#include "vector_math/exports.h"
#include "vector_math/kernels/trigonometric/reduction.h"
#include "vector_math/two_part.h"

inline namespace trigonometric {

// |x| = n pi/2 + r. Polynomials give sin r and cos r, and the last two bits of n say which is which.
struct SSinCos : TwoResults<float> {
  static constexpr char name[] = "vsSinCos";
  static constexpr bool has_slow_lanes = true;
  int rare(float x, float& sine, float& cosine) const {
    without_angle(x, sine);
    return without_angle(x, cosine);
  }

 protected:
  // Below this, Cody and Waite's reduction serves.
  static constexpr float limit = 0x1p+19f;

  // |x|, but the limit for larger ones, which would overflow. A NaN gives it too, and raises the invalid flag.
  static F8 limited_size(F8 x) { return min(abs(x), all(limit)); }

  // n, in the low bits, and r for four elements in double precision, and for all eight.
  struct Quarters {
    L4 n;
    D4 r;
  };
  struct EightQuarters {
    Quarters low, high;
  };

  // Payne and Hanek's reduction of any finite x, in double precision. The table has a row for every 8 binades: 2/pi
  // without the bits that only count whole turns there.
  static EightQuarters reduce_any(F8 x) {
    auto reduce = [](D4 a, FourRows row) -> Quarters {
      auto [factor, factor_rest] = rows(two_over_pi_by_8, row);
      auto [quarters, lost] = two_product(a, factor);
      D4 shifted = quarters + to_integer, n = shifted - to_integer;
      return {L4(shifted), (quarters - n + fma(a, factor_rest, lost)) * (pi<double> / 2)};
    };
    EightRows row = I8((U8(abs(x)) + (2 << 23)) >> 26);  // (exponent field + 2)/8
    return {reduce(lower(abs(x)), row.low), reduce(upper(abs(x)), row.high)};
  }

  // For n = 0, 1, 2, 3 modulo 4, sin |x| is s, c, -s, -c, and cos x is c, -s, -c, s.
  static void assemble(F8 x, I8 n, F8 s, F8 c, F8& sine, F8& cosine) {
    I8 quarter = sign_if_odd(F8(n)), half = sign_if_odd(F8(U8(n) >> 1));
    sine = negated_by(half ^ sign_bit(x), quarter < 0 ? c : s);
    cosine = negated_by(half ^ quarter, quarter < 0 ? s : c);
  }
};

// All in double precision. Largest error found: 0.56 ulp at 0x1.ff1d7cp-9.
struct SSinCosHA : SSinCos {
  I8 lanes(F8 x, F8& sine, F8& cosine) const {
    F8 a = limited_size(x);
    evaluate(x, {reduce(lower(a)), reduce(upper(a))}, sine, cosine);
    return a == limit;
  }
  I8 slow_lanes(F8 x, F8& sine, F8& cosine) const {
    evaluate(x, reduce_any(x), sine, cosine);
    return infinite_or_nan(x);
  }

 private:
  static Quarters reduce(D4 a) {
    auto [shifted, n] = nearest_integer(a, 2 * inverse_pi<double>);
    return {L4(shifted), fma(n, all(-pi_rest<double> / 2), fma(n, all(-pi<double> / 2), a))};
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
    assemble(x, low_words(low.n, high.n), narrowed(sine_of(low.r), sine_of(high.r)),
             narrowed(cosine_of(low.r), cosine_of(high.r)), sine, cosine);
  }
};

// It also serves for enhanced performance. Largest error found: 2.2 ulp at -0x1.ef38d4p+1.
struct SSinCosLA : SSinCos {
  I8 lanes(F8 x, F8& sine, F8& cosine) const {
    F8 a = limited_size(x);
    auto [shifted, n] = nearest_integer(a, 2 * inverse_pi<float>);
    evaluate(x, I8(shifted), minus_multiple_of_pi<3, 2>(a, n), sine, cosine);
    return a == limit;
  }
  I8 slow_lanes(F8 x, F8& sine, F8& cosine) const {
    auto [low, high] = reduce_any(x);
    evaluate(x, low_words(low.n, high.n), narrowed(low.r, high.r), sine, cosine);
    return infinite_or_nan(x);
  }

 private:
  static void evaluate(F8 x, I8 n, F8 r, F8& sine, F8& cosine) {
    F8 square = r * r;
    F8 p = polynomial(square, -0x1.98fb9cp-13f, 0x1.110606p-7f, -0x1.55554p-3f, -0x1.bd0e1ap-29f);
    F8 c = polynomial(square, -0x1.63f9d6p-10f, 0x1.553ba6p-5f, -0x1.ffff96p-2f, 1.0f);
    assemble(x, n, fma(p, r, r), c, sine, cosine);
  }
};

}  // namespace trigonometric
