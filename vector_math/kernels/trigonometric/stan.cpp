// tan x in single precision.
#include "vector_math/exports.h"
#include "vector_math/kernels/trigonometric/tangent.h"

namespace {

struct Tan : Unary<float> {
  static constexpr char name[] = "vsTan";
  int rare(float x, float& y) const { return without_angle(x, y); }

  // Angles of any size, with high accuracy: it costs little beside the reduction, which leaves steps of pi/128. Those
  // beyond the nearest four join the rest.
  static constexpr bool has_slow_lanes = true;
  I8 slow_lanes(F8 x, F8& y) const {
    auto [steps, head, rest] = reduced(x);
    I8 count = I8(steps) & 255, fours = (count + 2 + (I8(head) >> 31)) >> 2;
    F8 few = _mm256_cvtepi32_ps(__m256i(count - (fours << 2)));
    F8 r = fma(few, all(0x1.921fb6p-6f), head), lost = head - fma(-few, all(0x1.921fb6p-6f), r);
    y = tangent_beyond(tangent_at(fours), r, fma(few, all(-0x1.777a5cp-31f), lost) + rest);
    return beyond(x, std::numeric_limits<float>::max());
  }
};

// From the nearest multiple of pi/32. Largest error found: 0.51 ulp.
struct TanHA : Tan {
  static constexpr int together = 2;
  I8 lanes(F8 x, F8& y) const {
    I8 large = beyond(x, 8256.0f);
    x = only(~large, x);  // which would overflow
    F8 steps = fma(x, all(0x1.45f306p+3f), all(to_integer_f)), n = steps - to_integer_f;
    F8 a = fma(n, all(-0x1.921fb4p-4f), x), b = fma(n, all(-0x1.444p-28f), a), r = fma(n, all(-0x1.68c234p-43f), b);
    F8 rest = fma(n, all(-0x1.444p-28f), a - b) + fma(n, all(-0x1.68c234p-43f), b - r);
    y = tangent_beyond(tangent_at(I8(steps)), r, rest);
    return large;
  }
};

// |x| = n pi/2 + r. The tangent is then tan r or -1/tan r, from one quotient of polynomials.
struct Quotient {
  F8 top, bottom;
  I8 sign;
};
template <int parts> Quotient quotient(F8 x) {
  F8 quarters = fma(abs(x), all(0x1.45f306p-1f), all(to_integer_f)), n = quarters - to_integer_f;
  F8 r = fma(n, all(0x1.777a5cp-25f), fma(n, all(-0x1.921fb6p+0f), abs(x)));
  if (parts == 3) r = fma(n, all(0x1.ee59dap-50f), r);
  F8 square = r * r, p = r * polynomial(square, -0x1.886768p-4f, 0x1.fffff8p-1f);
  F8 q = polynomial(square, 0x1.3e66d6p-7f, -0x1.b76f56p-2f, 0x1.fffff8p-1f);
  F8 swap = F8(odd(quarters));
  return {_mm256_blendv_ps(p, q, swap), _mm256_blendv_ps(q, p, swap), odd(quarters) ^ sign_bit(x)};
}

// Largest error found: 3.7 ulp.
struct TanLA : Tan {
  I8 lanes(F8 x, F8& y) const {
    auto [top, bottom, sign] = quotient<3>(x);
    y = F8(I8(top / bottom) ^ sign);
    return beyond(x, 8256.0f);
  }
};

// Largest relative error: 6.7e-5.
struct TanEP : Tan {
  I8 lanes(F8 x, F8& y) const {
    auto [top, bottom, sign] = quotient<2>(x);
    F8 estimate = _mm256_rcp_ps(bottom);
    y = F8(I8(top * (estimate * fma(-bottom, estimate, all(2.0f)))) ^ sign);
    return beyond(x, 8256.0f);
  }
};

}  // namespace

PUX_UNARY(sTan, L9LAynn, TanLA)
PUX_UNARY(sTan, L9HAynn, TanHA)
PUX_UNARY(sTan, L9EPnnn, TanEP)
PUX_RECORD(s, Tan, L9LAynn, L9HAynn, L9EPnnn, 2.056, 6.115, 2.049)
