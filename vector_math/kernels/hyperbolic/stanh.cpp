// tanh x in single precision.
#include <cmath>

#include "vector_math/exports.h"
#include "vector_math/kernels/hyperbolic/tanh.h"

namespace {

// A polynomial for each of 26 intervals of |x|, evaluated in double precision.
// Largest error found: 0.515 ulp at 0x1.031de8p+2.
struct TanhHA : Unary<float> {
  void lanes(F8 x, F8& y) const {
    auto [size, interval] = tanh_argument<stanh_layout>(x);  // which keeps a NaN's row inside the table
    EightRows row = interval;
    D4 low = row_polynomial<0, stanh_layout.degree>(vstanh_data, row.low, lower(size));
    D4 high = row_polynomial<0, stanh_layout.degree>(vstanh_data, row.high, upper(size));
    y = with_sign(narrowed(low, high), x);
  }
};

// |x| P(x^2)/Q(x^2). Horner's scheme begins in single precision and ends in double.
// Largest error found: 3.82 ulp at 0x1.c1445p+2.
struct TanhLA : Unary<float> {
  static constexpr float one_from = 0x1.008p+3f;  // beyond, 1 is within 4 ulp

  void lanes(F8 x, F8& y) const {
    F8 size = abs(x), square = size * size;
    F8 p_start = polynomial(square, 0x1.ea1p-27f, 0x1.647386p-16f, 0x1.cf2cp-9f);
    F8 q_start = polynomial(square, 0x1.b52446p-21f, 0x1.5f1a24p-12f);
    F8 p = via_double(finished_p, p_start, size), q = via_double(finished_q, q_start, size);
    y = with_sign(size >= one_from ? all(1.0f) : p * size / q, x);
  }

 private:
  static D4 finished_p(D4 p, D4 x) {
    p = fma(p, x * x, all(0x1.12b2ade806e6p-3));
    return fma(p, x * x, all(1.0));
  }
  static D4 finished_q(D4 q, D4 x) {
    q = fma(q, x * x, all(0x1.aa5668f92c8dfp-6));
    q = fma(q, x * x, all(0x1.deaea531ea139p-2));
    return fma(q, x * x, all(0x1.000000341b1a6p+0));
  }
};

// |x| (1 + P(x^2))/Q(x^2). Largest relative error found: 9.1e-5 at 0x1.4p+2.
struct TanhEP : Unary<float> {
  static constexpr float one_from = 5;  // 1 - tanh 5 is that error

  void lanes(F8 x, F8& y) const {
    F8 size = abs(x), square = size * size;
    F8 p = polynomial(square, 0x1.5f91ccp-11f, 0x1.a380cp-4f, -0x1.b3c32ap-15f);
    F8 q = polynomial(square, 0x1.a41508p-7f, 0x1.bde204p-2f, 1.0f);
    y = with_sign(size >= one_from ? all(1.0f) : fma(p, size, size) / q, x);
  }
};

}  // namespace

PUX_UNARY(sTanh, L9LAynn, TanhLA)
PUX_UNARY(sTanh, L9HAynn, TanhHA)
PUX_UNARY(sTanh, L9EPnnn, TanhEP)
PUX_RECORD(s, Tanh, L9LAynn, L9HAynn, L9EPnnn, 2.4, 3.7, 0.66)

// tanh x for NaN and numbers so large that it's 1 or -1.
float qor_pux_kernel_stanh_callout(float x) { return std::isnan(x) ? x + x : std::copysign(1.0f, x); }
