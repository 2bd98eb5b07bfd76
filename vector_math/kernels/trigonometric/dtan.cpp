// tan x in double precision.
#include "dtan_tables.h"
#include "vector_math/exports.h"
#include "vector_math/kernels/trigonometric/tangent.h"

namespace {

struct Tan : Unary<double> {
  static constexpr char name[] = "vdTan";
  static L4 not_finite(D4 x) { return beyond(x, std::numeric_limits<double>::max()); }
  int rare(double x, double& y) const { return without_angle(x, y); }
};

// From the nearest multiple of pi/16. Largest error found: 0.52 ulp.
struct TanHA : Tan {
  L4 lanes(D4 x, D4& y) const {
    L4 small = abs(x) <= few_steps;
    x = only(small, x);  // the others would overflow
    D4 steps = fma(x, all(0x1.45f306dc9c883p+2), all(to_integer)), n = steps - to_integer;
    D4 first = fma(-n, all(0x1.921fb54442d18p-3), x), second = fma(-n, all(0x1.1a62633p-57), first);
    D4 r = fma(-n, all(0x1.45c06e0e68948p-89), second);
    D4 rest = fma(-n, all(0x1.1a62633p-57), first - second) - fma(n, all(0x1.45c06e0e68948p-89), r - second);
    y = tangent_beyond(tangent_at(L4(steps)), r, rest);
    return ~small;
  }

  // reduced() leaves steps of pi/256. Those beyond the nearest sixteen join the rest.
  static constexpr bool has_slow_lanes = true;
  L4 slow_lanes(D4 x, D4& y) const {
    auto [steps, head, rest] = reduced(x);
    L4 count = L4(steps) & 511, row = (count + 8 + (L4(head) < 0)) >> 4;
    D4 few = D4(count - (row << 4) + L4(all(to_integer))) - to_integer;
    D4 r = fma(few, all(0x1.921fb54442d18p-7), head);
    D4 lost = fma(all(0x1.1a62633145c07p-61), few, head - fma(-few, all(0x1.921fb54442d18p-7), r));
    y = tangent_beyond(tangent_at(row), r, lost + rest);
    return not_finite(x);
  }
};

// The others take tan r or -1/tan r from a quotient of polynomials.
struct Quick : Tan {
  // Angles of any size: a polynomial near one of 256 points, and the inverse of the distance to the pole if that is
  // near.
  static constexpr bool has_slow_lanes = true;
  L4 slow_lanes(D4 x, D4& y) const {
    auto [steps, head, rest] = reduced(x);
    D4 r = head + rest, square = r * r;
    FourRows row(L4(steps) & 255);
    auto field = [&](int i) { return pick(tan_256[i], row); };
    auto pair = [&](int i) { return fma(field(i + 1), r, field(i)); };

    D4 distance = field(0) - r, near = _mm256_cvtps_pd(_mm_rcp_ps(_mm256_cvtpd_ps(distance)));
    D4 off = fma(-distance, near, all(1.0)), off_square = off * off;
    D4 inverse = fma(fma(off_square, near, near), fma(off, off, off), near);
    D4 line = fma(field(1), inverse, fma(field(3), r, field(2)));
    D4 high = fma(square, field(10), pair(8)), curve = fma(square * square, high, fma(pair(6), square, pair(4)));
    y = fma(curve, r, line);
    return not_finite(x);
  }

 protected:
  template <int parts, class Top, class Bottom> static L4 quick(D4 x, D4& y, Top top, Bottom bottom) {
    D4 a = abs(x), turns = fma(a, all(0x1.45f306dc9c883p-1), all(to_integer)), n = to_integer - turns;
    D4 r = plus_pi<parts, 2>(a, n), square = r * r, p = top(r, square), q = bottom(square);
    L4 swap = odd(turns) < 0;
    y = D4(L4((swap ? q : p) / (swap ? p : q)) ^ odd(turns) ^ sign_bit(x));
    return ~(a <= 128000);
  }
};

// Largest error found: 3.4 ulp.
struct TanLA : Quick {
  L4 lanes(D4 x, D4& y) const {
    return quick<3>(
        x, y,
        [](D4 r, D4 square) {
          return fma(square * polynomial(square, -0x1.f637dce2a38p-18, 0x1.6fc6fdce5d301p-9, -0x1.06b97be36d389p-3), r,
                     r);
        },
        [](D4 square) {
          return polynomial(square, -0x1.b525b03bc92a6p-13, 0x1.7e7b68ac28a56p-6, -0x1.d8b213470beeep-2, 1.0);
        });
  }
};

// Largest relative error: 2.3e-11.
struct TanEP : Quick {
  L4 lanes(D4 x, D4& y) const {
    return quick<2>(
        x, y,
        [](D4 r, D4 square) {
          return r * polynomial(square, 0x1.45c936ed9193ap-10, -0x1.079ff5bf6a4dfp-3, 0x1.27e949512aa02p+0);
        },
        [](D4 square) { return polynomial(square, 0x1.2e825cc67d22p-6, -0x1.072e2e400ec37p-1, 0x1.27e949510e8dep+0); });
  }
};

}  // namespace

PUX_UNARY(dTan, L9LAynn, TanLA)
PUX_UNARY(dTan, L9HAynn, TanHA)
PUX_UNARY(dTan, L9EPnnn, TanEP)
PUX_RECORD(d, Tan, L9LAynn, L9HAynn, L9EPnnn, 4.617, 11.0, 4.051)
