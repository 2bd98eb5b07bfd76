// atan x, and atan2(a, b), the angle of the point (b, a), in double precision.
#include "angle_tables.h"
#include "vector_math/exports.h"
#include "vector_math/kernels/complex_arithmetic/of_parts.h"
#include "vector_math/kernels/inverse_trigonometric/datan2.h"

namespace {

// |x|, but no more than 2^100, beyond which the arctangent doesn't change.
inline D4 finite(D4 x) { return min(all(0x1p+100), abs(x)); }

// 1/x to 34 bits, for x in the range of floats.
inline D4 inverse(D4 x) { return reciprocal<2>(x, _mm256_cvtps_pd(_mm_rcp_ps(_mm256_cvtpd_ps(x)))); }

// Largest error found: 0.68 ulp.
struct AtanHA : Unary<double> {
  static constexpr int together = 6;
  void lanes(D4 x, D4& y) const {
    y = odd_arctangent(x, [](D4 a) {
      NearPlace near = near_place(a, all(1.0));
      return high_accuracy(near, inverse(near.bottom), D4{});
    });
  }
};

// From the nearest quarter up to 31/4, and from infinity beyond. Largest error found: 2.2 ulp.
struct AtanLA : Unary<double> {
  void lanes(D4 x, D4& y) const {
    constexpr double to_quarters = 0x1.8p+50;
    D4 a = abs(x), shifted = min(a, all(8.0)) + to_quarters, near = shifted - to_quarters;
    L4 up = near == 8.0;
    D4 t = (up ? all(-1.0) : a - near) / (up ? finite(x) : fma(near, finite(x), all(1.0))), s = t * t;
    D4 upper = fma(s * s, fma(all(0x1.2e9b9f5c4fe97p-4), s, all(-0x1.74257c46790ccp-4)),
                   fma(all(0x1.c71bfeff916ap-4), s, all(-0x1.249248eef04dap-3)));
    D4 p = fma(upper, s * s, fma(all(0x1.999999998741ep-3), s, all(-0x1.555555555554dp-2)));
    y = with_sign(fma(p, t * s, t) + pick(atan_of_quarters, L4(shifted) & 63), x);
  }
};

// Largest relative error: 2.5e-9.
struct AtanEP : Unary<double> {
  void lanes(D4 x, D4& y) const {
    D4 a = finite(x);
    L4 up = a > 1.0;
    D4 t = up ? -inverse(a) : a;
    y = with_sign(fma(quick_slope(t * t), t, only(up, all(quarter_turn<double>))), x);
  }
};

}  // namespace

PUX_UNARY(dAtan, L9LAynn, AtanLA)
PUX_UNARY(dAtan, L9HAynn, AtanHA)
PUX_UNARY(dAtan, L9EPnnn, AtanEP)
PUX_RECORD(d, Atan, L9LAynn, L9HAynn, L9EPnnn, 6.56, 12.206, 4.927)

PUX_BINARY(dAtan2, L9LAynn, DAtan2LA)
PUX_BINARY(dAtan2, L9HAynn, FlushSafe<DAtan2HA>)
PUX_BINARY(dAtan2, L9EPnnn, DAtan2EP)
PUX_RECORD(d, Atan2, L9LAynn, L9HAynn, L9EPnnn, 9.2, 17.9, 7.6)

// arg z
PUX_UNARY(zArg, L9LAynn, OfParts<DAtan2LA>)
PUX_UNARY(zArg, L9HAynn, OfParts<FlushSafe<DAtan2HA>>)
PUX_UNARY(zArg, L9EPnnn, OfParts<DAtan2EP>)
PUX_RECORD(z, Arg, L9LAynn, L9HAynn, L9EPnnn, 9.2, 17.9, 7.6)
