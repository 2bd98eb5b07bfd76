// atan x, and atan2(a, b), the angle of the point (b, a), in single precision.
#include <cmath>

#include "vector_math/exports.h"
#include "vector_math/kernels/complex_arithmetic/of_parts.h"
#include "vector_math/kernels/inverse_trigonometric/satan2.h"

namespace {

// An infinity becomes the largest number.
inline F8 finite(F8 x) { return F8(I8(x) + (I8(x) == I8(all(INFINITY)))); }

// Largest error found: 0.83 ulp.
struct AtanHA : Unary<float> {
  void lanes(F8 x, F8& y) const {
    y = odd_arctangent(x, [](F8 a) {
      auto [top, bottom, angle] = reduced(a, all(1.0f));
      F8 r = inverse(bottom), t = r * top, rest = r * fma(-bottom, t, top);
      return sum(t, rest + rests[angle], angle);
    });
  }
};

// Largest error found: 2.5 ulp.
struct AtanLA : Unary<float> {
  void lanes(F8 x, F8& y) const {
    I8 up = abs(x) > 1.0f;
    auto [top, bottom] = folded(abs(x), all(1.0f), up);
    F8 t = top / bottom, s = t * t;
    auto [odd, even] = more_terms(s * s);
    y = with_sign(fma(fma(fma(s, even, odd), s, all(1.0f)), t, only(up, all(quarter_turn<float>))), x);
  }
};

// Largest relative error: 2.3e-4.
struct AtanEP : Unary<float> {
  void lanes(F8 x, F8& y) const {
    F8 a = finite(abs(x)), r = reciprocal(a);
    I8 up = a > 1.0f;
    F8 t = up ? -r * fma(-r, a, all(2.0f)) : a;
    y = with_sign(fma(few_terms(t * t), t, only(up, all(quarter_turn<float>))), x);
  }
};

}  // namespace

PUX_UNARY(sAtan, L9LAynn, AtanLA)
PUX_UNARY(sAtan, L9HAynn, AtanHA)
PUX_UNARY(sAtan, L9EPnnn, AtanEP)
PUX_RECORD(s, Atan, L9LAynn, L9HAynn, L9EPnnn, 1.688, 4.666, 1.289)

PUX_BINARY(sAtan2, L9LAynn, SAtan2LA)
PUX_BINARY(sAtan2, L9HAynn, FlushSafe<SAtan2HA>)
PUX_BINARY(sAtan2, L9EPnnn, SAtan2EP)
PUX_RECORD(s, Atan2, L9LAynn, L9HAynn, L9EPnnn, 2.790, 6.432, 2.523)

// arg z
PUX_UNARY(cArg, L9LAynn, OfParts<SAtan2LA>)
PUX_UNARY(cArg, L9HAynn, OfParts<FlushSafe<SAtan2HA>>)
PUX_UNARY(cArg, L9EPnnn, OfParts<SAtan2EP>)
PUX_RECORD(c, Arg, L9LAynn, L9HAynn, L9EPnnn, 2.790, 6.432, 2.523)
