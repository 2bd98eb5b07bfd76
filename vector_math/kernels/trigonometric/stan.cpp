// tan x in single precision.
#include "vector_math/exports.h"
#include "vector_math/kernels/trigonometric/tangent.h"

namespace {

// Cody and Waite's reduction serves up to here: what the parts of pi lack grows with the number of steps.
constexpr float small_limit = 8256;

struct Tan : Unary<float> {
  static constexpr char name[] = "vsTan";
  int rare(float x, float& y) const { return without_angle(x, y); }

  // Larger angles have high accuracy: it costs little beside their reduction.
  static constexpr bool has_slow_lanes = true;
  I8 slow_lanes(F8 x, F8& y) const {
    y = tangent_of_large(x);
    return infinite_or_nan(x);
  }
};

// Largest error found: 0.51 ulp at 0x1.93a54ep-5.
struct TanHA : Tan {
  static constexpr int together = 2;
  I8 lanes(F8 x, F8& y) const {
    I8 large = beyond(x, small_limit);
    y = tangent_of_small(only(~large, x), {0x1.921fb4p-4f, 0x1.444p-28f, 0x1.68c234p-43f});  // pi/32
    return large;
  }
};

// |x| = n pi/2 + r, by so many parts of pi, and tan r = r p(r^2)/q(r^2).
template <int parts, class Divide> I8 rational_tangent(F8 x, F8& y, Divide divide) {
  auto [quarters, n] = nearest_integer(abs(x), 2 * inverse_pi<float>);
  F8 r = minus_multiple_of_pi<parts, 2>(abs(x), n), square = r * r;
  auto [top, bottom] = after_quarters(quarters, r * polynomial(square, -0x1.886768p-4f, 0x1.fffff8p-1f),
                                      polynomial(square, 0x1.3e66d6p-7f, -0x1.b76f56p-2f, 0x1.fffff8p-1f));
  y = negated_by(sign_if_odd(quarters) ^ sign_bit(x), divide(top, bottom));
  return beyond(x, small_limit);
}

// Largest error found: 3.7 ulp.
struct TanLA : Tan {
  I8 lanes(F8 x, F8& y) const {
    return rational_tangent<3>(x, y, [](F8 top, F8 bottom) { return top / bottom; });
  }
};

// Largest relative error found: 6.7e-5.
struct TanEP : Tan {
  I8 lanes(F8 x, F8& y) const {
    return rational_tangent<2>(x, y, [](F8 top, F8 bottom) {
      F8 estimate = estimated_inverse(bottom);
      return top * (estimate * fma(-bottom, estimate, all(2.0f)));  // Newton's step
    });
  }
};

}  // namespace

PUX_UNARY(sTan, L9LAynn, TanLA)
PUX_UNARY(sTan, L9HAynn, TanHA)
PUX_UNARY(sTan, L9EPnnn, TanEP)
PUX_RECORD(s, Tan, L9LAynn, L9HAynn, L9EPnnn, 2.056, 6.115, 2.049)
