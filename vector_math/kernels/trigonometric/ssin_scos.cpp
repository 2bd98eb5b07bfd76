// sin x and cos x in single precision.
#include "vector_math/exports.h"
#include "vector_math/kernels/trigonometric/reduction.h"

namespace {

// half_turns() serves up to here: as 1/pi is rounded, its rests pass pi/2 the further the larger x is.
constexpr float small_limit = 0x1p+19f;

template <bool cosine> struct SinOrCos : Unary<float> {
  static constexpr const char* name = cosine ? "vsCos" : "vsSin";
  int rare(float x, float& y) const { return without_angle(x, y); }

  // |x| = n pi + r, with n half an odd number for the cosine. Either function is then sin r, negated by `sign`.
  struct HalfTurns {
    F8 n;
    I8 sign;
  };
  static HalfTurns half_turns(F8 x) {
    auto [shifted, n] = nearest_integer(cosine ? abs(x) + pi<float> / 2 : abs(x), inverse_pi<float>);
    if constexpr (cosine) return {n - 0.5f, sign_if_odd(shifted)};
    return {n, sign_if_odd(shifted) ^ sign_bit(x)};
  }

  // Below 2^-24 the cosine is 1, which the polynomials in single precision would miss.
  static F8 one_for_tiny(F8 x, F8 y) { return beyond(x, 0x1.fffffep-25f) ? y : all(1.0f); }

  // Angles of any size, in steps of pi/128. With S and C the sine and cosine at the step, and D = C - S r,
  //   sin(step + r + rest) = S + C r + D (sin r - r) + S (cos r - 1) + D rest.
  // S is value + value_rest, and C is slope_power + slope_rest: a power of two and a rest.
  static constexpr bool has_slow_lanes = true;
  I8 slow_lanes(F8 x, F8& y) const {
    auto [steps, r, rest] = reduce_large(x);
    auto [slope_rest, slope_power, value, value_rest] = rows(sine_256 + (cosine ? 64 : 0), I8(steps) & 255);

    F8 square = r * r, derivative = fma(-value, r, slope_power + slope_rest);
    F8 sine_minus_r = square * polynomial(square, 0x1.1110b8p-7f, -0x1.555556p-3f) * r;
    F8 cosine_minus_1 = square * polynomial(square, 0x1.5554f8p-5f, -0.5f);
    F8 small = fma(value, cosine_minus_1, fma(derivative, rest, value_rest));

    // value + C r = sum + first_lost + sum_lost
    F8 first = fma(slope_power, r, value), first_lost = fma(slope_power, r, value - first);
    F8 sum = fma(slope_rest, r, first), sum_lost = fma(slope_rest, r, first - sum);
    y = sum + (fma(derivative, sine_minus_r, first_lost + sum_lost) + small);
    return infinite_or_nan(x);
  }
};

// sin r = r + r^3 p(r^2), in double precision. Largest error found: 0.88 ulp at 0x1.fc0872p+18.
template <bool cosine> struct HighAccuracy : SinOrCos<cosine> {
  I8 lanes(F8 x, F8& y) const {
    auto [n, sign] = this->half_turns(x);
    y = negated_by(sign, via_double(sine_of_rest, abs(x), n));
    return beyond(x, small_limit);
  }
  static D4 sine_of_rest(D4 x, D4 n) {
    constexpr Pair<double> half_turn = {0x1.921fb5444p+1, 0x1.68c234c4c6629p-38};
    D4 r = fma(n, all(-half_turn.rest), fma(n, all(-half_turn.head), x)), square = r * r;
    D4 p =
        polynomial(square, 0x1.5dbdf0e4c7deep-19, -0x1.9f6ffeea73463p-13, 0x1.110ed3804ca96p-7, -0x1.55554bc836587p-3);
    return fma(square * p, r, r);
  }
};

// The same in single precision. The order of operations, like the coefficients, differs between sine and cosine.
// Largest error found: 2.5 ulp.
template <bool cosine> struct LowAccuracy : SinOrCos<cosine> {
  I8 lanes(F8 x, F8& y) const {
    auto [n, sign] = this->half_turns(x);
    F8 r = minus_multiple_of_pi<3>(abs(x), n), square = r * r;
    if constexpr (cosine) {
      F8 p = polynomial(square, 0x1.5d866ap-19f, -0x1.9f6d9ep-13f, 0x1.110ec8p-7f, -0x1.55554cp-3f);
      y = this->one_for_tiny(x, negated_by(sign, fma(r * square, p, r)));
    } else {
      F8 p = polynomial(square, 0x1.5dbdfp-19f, -0x1.9f6ffep-13f, 0x1.110eccp-7f, -0x1.55554cp-3f);
      y = negated_by(sign, fma(p * square, r, r));
    }
    return beyond(x, small_limit);
  }
};

// sin r = c r + r^3 p(r^2). Largest relative error found: 1.9e-4 at 0x1.f9cbe2p+8.
template <bool cosine> struct EnhancedPerformance : SinOrCos<cosine> {
  static constexpr float limit = 10000;  // what two parts of pi lack grows with n
  I8 lanes(F8 x, F8& y) const {
    auto [n, sign] = this->half_turns(x);
    F8 r = minus_multiple_of_pi<2>(abs(x), n), square = r * r, linear = r * 0x1.fff0f8p-1f;
    if constexpr (cosine) {
      F8 p = polynomial(square, 0x1.f08a48p-8f, -0x1.53ce7ep-3f);
      y = this->one_for_tiny(x, negated_by(sign, fma(square * r, p, linear)));
    } else {
      F8 p = polynomial(square, 0x1.f08a48p-8f, -0x1.53ce5ep-3f);
      y = negated_by(sign, fma(square * p, r, linear));
    }
    return beyond(x, limit);
  }
};

}  // namespace

PUX_UNARY(sSin, L9LAynn, LowAccuracy<false>)
PUX_UNARY(sSin, L9HAynn, HighAccuracy<false>)
PUX_UNARY(sSin, L9EPnnn, EnhancedPerformance<false>)
PUX_RECORD(s, Sin, L9LAynn, L9HAynn, L9EPnnn, 1.354, 2.847, 1.203)
PUX_UNARY(sCos, L9LAynn, LowAccuracy<true>)
PUX_UNARY(sCos, L9HAynn, HighAccuracy<true>)
PUX_UNARY(sCos, L9EPnnn, EnhancedPerformance<true>)
PUX_RECORD(s, Cos, L9LAynn, L9HAynn, L9EPnnn, 1.656, 2.937, 1.444)
