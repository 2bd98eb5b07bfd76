// sin x and cos x in single precision.
#include "vector_math/exports.h"
#include "vector_math/kernels/trigonometric/reduction.h"

namespace {

constexpr float minus_pi[3] = {-0x1.921fb6p+1f, 0x1.777a5cp-24f, 0x1.ee59dap-49f};

// |x| = n pi + r, with n half an odd number for the cosine. Either function is then sin r, up to the sign.
template <bool cosine> struct Wave : Unary<float> {
  static constexpr const char* name = cosine ? "vsCos" : "vsSin";
  int rare(float x, float& y) const { return without_angle(x, y); }

  struct HalfTurns {
    F8 n;
    I8 sign;
  };
  static HalfTurns half_turns(F8 x) {
    F8 ahead = cosine ? abs(x) + 0x1.921fb6p+0f : abs(x), shifted = fma(ahead, all(0x1.45f306p-2f), all(to_integer_f));
    F8 n = shifted - to_integer_f;
    if constexpr (cosine) return {n - 0.5f, odd(shifted)};
    return {n, odd(shifted) ^ sign_bit(x)};
  }

  // Angles of any size: the sine near one of 256 points, where its slope is a power of two and a rest.
  static constexpr bool has_slow_lanes = true;
  I8 slow_lanes(F8 x, F8& y) const {
    auto [steps, r, rest] = reduced(x);
    auto [slope_rest, slope, value, value_rest] = rows(sine_256 + (cosine ? 64 : 0), I8(steps) & 255);
    F8 square = r * r, here = fma(-value, r, slope + slope_rest);
    F8 bend = square * polynomial(square, 0x1.5554f8p-5f, -0.5f);
    F8 small = fma(value, bend, fma(here, rest, value_rest));
    F8 line = fma(slope, r, value), lost = fma(r, slope, value - line);
    F8 sum = fma(r, slope_rest, line), lost_too = fma(slope_rest, r, line - sum);
    F8 curve = square * polynomial(square, 0x1.1110b8p-7f, -0x1.555556p-3f) * r;
    y = sum + (fma(here, curve, lost + lost_too) + small);
    return beyond(x, std::numeric_limits<float>::max());
  }
};

// Largest error found: 0.88 ulp.
template <bool cosine> struct WaveHA : Wave<cosine> {
  I8 lanes(F8 x, F8& y) const {
    auto [n, sign] = this->half_turns(x);
    auto sine = [](D4 x, D4 n) {
      D4 r = fma(n, all(-0x1.68c234c4c6629p-38), fma(n, all(-0x1.921fb5444p+1), x)), square = r * r;
      D4 p = polynomial(square, 0x1.5dbdf0e4c7deep-19, -0x1.9f6ffeea73463p-13, 0x1.110ed3804ca96p-7,
                        -0x1.55554bc836587p-3);
      return fma(square * p, r, r);
    };
    y = F8(I8(narrowed(sine(lower(abs(x)), lower(n)), sine(upper(abs(x)), upper(n)))) ^ sign);
    return beyond(x, 0x1p+19f);
  }
};

// Largest error found: 2.5 ulp. The order of operations, like the coefficients, differs between sine and cosine.
template <bool cosine> struct WaveLA : Wave<cosine> {
  I8 lanes(F8 x, F8& y) const {
    auto [n, sign] = this->half_turns(x);
    F8 r = fma(n, all(minus_pi[2]), fma(n, all(minus_pi[1]), fma(n, all(minus_pi[0]), abs(x)))), square = r * r;
    if constexpr (cosine) {
      F8 p = polynomial(square, 0x1.5d866ap-19f, -0x1.9f6d9ep-13f, 0x1.110ec8p-7f, -0x1.55554cp-3f);
      y = beyond(x, 0x1.fffffep-25f) ? F8(I8(fma(r * square, p, r)) ^ sign) : all(1.0f);
    } else {
      F8 p = polynomial(square, 0x1.5dbdfp-19f, -0x1.9f6ffep-13f, 0x1.110eccp-7f, -0x1.55554cp-3f);
      y = F8(I8(fma(p * square, r, r)) ^ sign);
    }
    return beyond(x, 0x1p+19f);
  }
};

// Largest relative error: 1.9e-4.
template <bool cosine> struct WaveEP : Wave<cosine> {
  I8 lanes(F8 x, F8& y) const {
    auto [n, sign] = this->half_turns(x);
    F8 r = fma(n, all(minus_pi[1]), fma(n, all(minus_pi[0]), abs(x))), square = r * r, line = r * 0x1.fff0f8p-1f;
    if constexpr (cosine) {
      F8 p = polynomial(square, 0x1.f08a48p-8f, -0x1.53ce7ep-3f);
      y = beyond(x, 0x1.fffffep-25f) ? F8(I8(fma(square * r, p, line)) ^ sign) : all(1.0f);
    } else {
      F8 p = polynomial(square, 0x1.f08a48p-8f, -0x1.53ce5ep-3f);
      y = F8(I8(fma(square * p, r, line)) ^ sign);
    }
    return beyond(x, 10000.0f);
  }
};

}  // namespace

PUX_UNARY(sSin, L9LAynn, WaveLA<false>)
PUX_UNARY(sSin, L9HAynn, WaveHA<false>)
PUX_UNARY(sSin, L9EPnnn, WaveEP<false>)
PUX_RECORD(s, Sin, L9LAynn, L9HAynn, L9EPnnn, 1.354, 2.847, 1.203)
PUX_UNARY(sCos, L9LAynn, WaveLA<true>)
PUX_UNARY(sCos, L9HAynn, WaveHA<true>)
PUX_UNARY(sCos, L9EPnnn, WaveEP<true>)
PUX_RECORD(s, Cos, L9LAynn, L9HAynn, L9EPnnn, 1.656, 2.937, 1.444)
