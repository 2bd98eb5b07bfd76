// atan x, and atan2(a, b), the angle of the point (b, a), in double precision.
#include "angle_tables.h"
#include "vector_math/exports.h"
#include "vector_math/kernels/complex_arithmetic/of_parts.h"
#include "vector_math/kernels/inverse_trigonometric/datan2.h"

namespace {

// 1/x to some 34 bits, for x in the range of floats.
inline D4 rough_inverse(D4 x) { return reciprocal<2>(x, _mm256_cvtps_pd(_mm_rcp_ps(_mm256_cvtpd_ps(x)))); }

// Largest error found: 0.75 ulp at 0x1.600afc3b678bfp-1.
inline D4 accurate_atan(D4 a) {
  DoubleReduction reduction = nearest_breakpoint(a, all(1.0));
  return beyond_breakpoint(reduction, rough_inverse(reduction.bottom), D4{});
}
struct AtanHA : AtanOfSize<double, accurate_atan> {
  static constexpr int together = 6;  // for its long chain of steps
};

// The breakpoints are the multiples of 1/4 below 8, and infinity in place of 8.
// Largest error found: 2.64 ulp at 0x1.000c56953cadp-3.
struct AtanLA : Unary<double> {
  static constexpr int together = 2;
  void lanes(D4 x, D4& y) const {
    // min() gives its second operand for a NaN. Only that keeps a NaN's bits out of the row, which would otherwise lie
    // beyond the table.
    constexpr double to_quarters = to_integer / 4;
    D4 a = abs(x), shifted = min(a, all(8.0)) + to_quarters, c = shifted - to_quarters;

    // t = (a - c)/(1 + c a), or -1/a
    L4 steep = c == 8.0;
    D4 top = steep ? all(-1.0) : a - c, limited = min(all(saturated<double>), a);  // here a NaN stays
    D4 t = top / (steep ? limited : fma(c, limited, all(1.0)));

    // atan t = t + t^3 p(s) for s = t^2, by Estrin's scheme.
    D4 s = t * t;
    D4 p = fma(s * s, polynomial(s, 0x1.2e9b9f5c4fe97p-4, -0x1.74257c46790ccp-4),
               polynomial(s, 0x1.c71bfeff916ap-4, -0x1.249248eef04dap-3));
    p = fma(p, s * s, polynomial(s, 0x1.999999998741ep-3, -0x1.555555555554dp-2));
    y = with_sign(fma(p, t * s, t) + pick(atan_of_quarters, L4(shifted) & 63), x);
  }
};

// Largest relative error found: 2.5e-9 at -0x1.39a64c504d90cp-3.
using AtanEP = AtanByInverse<double, rough_inverse, plus_datan_ep, saturated<double>>;

}  // namespace

PUX_UNARY(dAtan, L9LAynn, AtanLA)
PUX_UNARY(dAtan, L9HAynn, AtanHA)
PUX_UNARY(dAtan, L9EPnnn, AtanEP)
PUX_RECORD(d, Atan, L9LAynn, L9HAynn, L9EPnnn, 6.56, 12.206, 4.927)

PUX_BINARY(dAtan2, L9LAynn, DAtan2LA)
PUX_BINARY(dAtan2, L9HAynn, SafeAtan2<DAtan2HA>)
PUX_BINARY(dAtan2, L9EPnnn, DAtan2EP)
PUX_RECORD(d, Atan2, L9LAynn, L9HAynn, L9EPnnn, 9.2, 17.9, 7.6)

// arg z
PUX_UNARY(zArg, L9LAynn, OfParts<DAtan2LA>)
PUX_UNARY(zArg, L9HAynn, SafeArg<DAtan2HA>)
PUX_UNARY(zArg, L9EPnnn, OfParts<DAtan2EP>)
PUX_RECORD(z, Arg, L9LAynn, L9HAynn, L9EPnnn, 9.2, 17.9, 7.6)
