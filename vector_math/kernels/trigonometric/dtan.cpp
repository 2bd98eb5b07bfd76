// tan x in double precision.
#include "dtan_tables.h"
#include "vector_math/exports.h"
#include "vector_math/kernels/trigonometric/dtan_fields.h"
#include "vector_math/kernels/trigonometric/tangent.h"

namespace {

struct Tan : Unary<double> {
  static constexpr char name[] = "vdTan";
  int rare(double x, double& y) const { return without_angle(x, y); }
  static constexpr bool has_slow_lanes = true;
};

// Largest error found: 0.53 ulp at 0x1.9ff5d12c26eebp-4.
struct TanHA : Tan {
  L4 lanes(D4 x, D4& y) const {
    L4 small = abs(x) <= small_angle_limit;
    y = tangent_of_small(only(small, x), {pi<double> / 16, 0x1.1a62633p-57, 0x1.45c06e0e68948p-89});
    return ~small;
  }
  L4 slow_lanes(D4 x, D4& y) const {
    y = tangent_of_large(x);
    return infinite_or_nan(x);
  }
};

// The other accuracies, with tan r = p/q for |r| up to pi/4 from a function of r and r^2.
template <int parts, Ratio<D4> rational(D4, D4)> struct RationalTan : Tan {
  static constexpr double limit = 128000;  // what the parts of pi lack grows with n

  // |x| = n pi/2 + r, by so many parts of pi.
  L4 lanes(D4 x, D4& y) const {
    auto [quarters, n] = nearest_integer(abs(x), 2 * inverse_pi<double>);
    D4 r = minus_multiple_of_pi<parts, 2>(abs(x), n);
    auto [p, q] = rational(r, r * r);
    auto [top, bottom] = after_quarters(quarters, p, q);
    y = negated_by(sign_if_odd(quarters) ^ sign_bit(x), top / bottom);
    return ~(abs(x) <= limit);
  }

  // x = j pi/256 + r, and tan x = w/(d - r) + c0 + c1 r + ... + c7 r^7 with the fields of step j.
  L4 slow_lanes(D4 x, D4& y) const {
    using enum TangentField;
    auto [steps, head, rest] = reduce_large(x);
    D4 r = head + rest, square = r * r;
    FourRows j(L4(steps) & 255);
    auto field = [&](TangentField f) { return pick(vdtan_data[int(f)], j); };

    // 1/(d - r) = estimate (1 + (1 + e^2)(e + e^2))
    D4 distance = field(pole_distance) - r, estimate = _mm256_cvtps_pd(_mm_rcp_ps(_mm256_cvtpd_ps(distance)));
    D4 e = fma(-distance, estimate, all(1.0));
    D4 inverse = fma(fma(e * e, estimate, estimate), fma(e, e, e), estimate);

    // The large terms, and the others over r by Estrin's scheme.
    D4 large = fma(field(pole_weight), inverse, fma(field(c1_lead), r, field(c0)));
    D4 lower = fma(fma(field(c4), r, field(c3)), square, fma(field(c2), r, field(c1_rest)));
    D4 upper = fma(field(c7), square, fma(field(c6), r, field(c5)));
    y = fma(fma(square * square, upper, lower), r, large);
    return infinite_or_nan(x);
  }
};

// Largest error found: 3.52 ulp at 0x1.db87ed0fac9fep+17.
inline Ratio<D4> rational_la(D4 r, D4 square) {
  return {fma(square * polynomial(square, -0x1.f637dce2a38p-18, 0x1.6fc6fdce5d301p-9, -0x1.06b97be36d389p-3), r, r),
          polynomial(square, -0x1.b525b03bc92a6p-13, 0x1.7e7b68ac28a56p-6, -0x1.d8b213470beeep-2, 1.0)};
}
using TanLA = RationalTan<3, rational_la>;

// Largest relative error found: 2.5e-11 at 0x1.67e57cdd4dc54p+15.
inline Ratio<D4> rational_ep(D4 r, D4 square) {
  return {r * polynomial(square, 0x1.45c936ed9193ap-10, -0x1.079ff5bf6a4dfp-3, 0x1.27e949512aa02p+0),
          polynomial(square, 0x1.2e825cc67d22p-6, -0x1.072e2e400ec37p-1, 0x1.27e949510e8dep+0)};
}
using TanEP = RationalTan<2, rational_ep>;

}  // namespace

PUX_UNARY(dTan, L9LAynn, TanLA)
PUX_UNARY(dTan, L9HAynn, TanHA)
PUX_UNARY(dTan, L9EPnnn, TanEP)
PUX_RECORD(d, Tan, L9LAynn, L9HAynn, L9EPnnn, 4.617, 11.0, 4.051)
