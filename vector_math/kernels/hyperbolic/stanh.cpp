// tanh x in single precision.
#include <cmath>

#include "hyperbolic_tables.h"
#include "vector_math/exports.h"

namespace {

// A polynomial for each of 26 ranges of |x|; its coefficients are doubles, and the results almost always the nearest.
// Largest error found: 0.52 ulp.
struct TanhHA : Unary<float> {
  void lanes(F8 x, F8& y) const {
    F8 size = min(all(10.0f), abs(x));  // from here on the result is 1; NaN stays
    EightRows row = (I8(max(size, all(0x1.cp-4f))) >> 21) - (I8(all(0x1.cp-4f)) >> 21);
    y = with_sign(narrowed(curve(lower(size), row.low), curve(upper(size), row.high)), x);
  }
  static D4 curve(D4 x, FourRows row) {
    auto [c0, c1, c2, c3] = rows(tanhf_4, row);
    auto [c4, c5, c6, none] = rows(tanhf_4, row, 4);
    return fma(fma(fma(fma(fma(fma(c6, x, c5), x, c4), x, c3), x, c2), x, c1), x, c0);
  }
};

// |x| (1 + ...)/(1 + ...) with polynomials in x^2, of which the leading terms need no more than single precision.
// Largest error found: 3.82 ulp.
struct TanhLA : Unary<float> {
  void lanes(F8 x, F8& y) const {
    F8 size = abs(x), square = size * size;
    F8 a = polynomial(square, 0x1.ea1p-27f, 0x1.647386p-16f, 0x1.cf2cp-9f);
    F8 b = polynomial(square, 0x1.b52446p-21f, 0x1.5f1a24p-12f);
    auto above = [](D4 a, D4 x) { return fma(fma(a, x * x, all(0x1.12b2ade806e6p-3)), x * x, all(1.0)); };
    auto below = [](D4 b, D4 x) {
      return fma(fma(fma(b, x * x, all(0x1.aa5668f92c8dfp-6)), x * x, all(0x1.deaea531ea139p-2)), x * x,
                 all(0x1.000000341b1a6p+0));
    };
    F8 top = narrowed(above(lower(a), lower(size)), above(upper(a), upper(size)));
    F8 bottom = narrowed(below(lower(b), lower(size)), below(upper(b), upper(size)));
    y = with_sign(size >= 0x1.008p+3f ? all(1.0f) : top * size / bottom, x);
  }
};

// Largest relative error: 9.1e-5.
struct TanhEP : Unary<float> {
  void lanes(F8 x, F8& y) const {
    F8 size = abs(x), square = size * size;
    F8 top = fma(polynomial(square, 0x1.5f91ccp-11f, 0x1.a380cp-4f, -0x1.b3c32ap-15f), size, size);
    y = with_sign(size >= 5 ? all(1.0f) : top / polynomial(square, 0x1.a41508p-7f, 0x1.bde204p-2f, 1.0f), x);
  }
};

}  // namespace

PUX_UNARY(sTanh, L9LAynn, TanhLA)
PUX_UNARY(sTanh, L9HAynn, TanhHA)
PUX_UNARY(sTanh, L9EPnnn, TanhEP)
PUX_RECORD(s, Tanh, L9LAynn, L9HAynn, L9EPnnn, 2.4, 3.7, 0.66)

// tanh x for NaN and numbers so large that it's 1 or -1.
extern "C" PUX_EXPORT float qor_pux_kernel_stanh_callout(float x) {
  return std::isnan(x) ? x + x : std::copysign(1.0f, x);
}
