// atan x, and atan2(a, b), the angle of the point (b, a), in single precision.
#include "vector_math/exports.h"
#include "vector_math/kernels/complex_arithmetic/of_parts.h"
#include "vector_math/kernels/inverse_trigonometric/satan2.h"

namespace {

// Largest error found: 0.83 ulp at -0x1.8db3c6p+0.
inline F8 accurate_atan(F8 a) {
  auto [top, bottom, breakpoint] = nearest_breakpoint(a, all(1.0f));
  F8 inverse = reciprocal<2>(bottom), t = inverse * top, t_rest = inverse * fma(-bottom, t, top);
  return beyond_breakpoint(breakpoint, t, t_rest + satan_rests[breakpoint]);
}
using AtanHA = AtanOfSize<float, accurate_atan>;

// The terms are those of atan2, in another order. Largest error found: 2.5 ulp.
struct AtanLA : Unary<float> {
  void lanes(F8 x, F8& y) const {
    F8 a = abs(x);
    y = with_sign(from_two_breakpoints<F8, rounded_quotient, plus_atan>(a, all(1.0f), a > 1, pi<float> / 2), x);
  }
  static F8 plus_atan(F8 offset, F8 t) {
    F8 s = t * t;
    auto [odd, even] = atan_terms_la(s * s);
    return fma(fma(fma(s, even, odd), s, all(1.0f)), t, offset);
  }
};

// Largest relative error found: 2.3e-4 at 0x1.6639b6p-1.
using AtanEP = AtanByInverse<float, newton_inverse, plus_satan_ep, std::numeric_limits<float>::max()>;

}  // namespace

PUX_UNARY(sAtan, L9LAynn, AtanLA)
PUX_UNARY(sAtan, L9HAynn, AtanHA)
PUX_UNARY(sAtan, L9EPnnn, AtanEP)
PUX_RECORD(s, Atan, L9LAynn, L9HAynn, L9EPnnn, 1.688, 4.666, 1.289)

PUX_BINARY(sAtan2, L9LAynn, SAtan2LA)
PUX_BINARY(sAtan2, L9HAynn, SafeAtan2<SAtan2HA>)
PUX_BINARY(sAtan2, L9EPnnn, SAtan2EP)
PUX_RECORD(s, Atan2, L9LAynn, L9HAynn, L9EPnnn, 2.790, 6.432, 2.523)

// arg z
PUX_UNARY(cArg, L9LAynn, OfParts<SAtan2LA>)
PUX_UNARY(cArg, L9HAynn, SafeArg<SAtan2HA>)
PUX_UNARY(cArg, L9EPnnn, OfParts<SAtan2EP>)
PUX_RECORD(c, Arg, L9LAynn, L9HAynn, L9EPnnn, 2.790, 6.432, 2.523)
