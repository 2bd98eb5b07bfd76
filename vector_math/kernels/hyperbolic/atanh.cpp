// atanh x in both precisions: half of ln(1 + y) for y = 2|x|/(1 - |x|), with x's sign.
#include "vector_math/exports.h"
#include "vector_math/kernels/hyperbolic/inverse_hyperbolic.h"

namespace {

// An estimate of 1/x with 12 bits.
inline F8 short_inverse(F8 x) { return without_last_bits<12>(estimated_inverse(x)); }
inline D4 short_inverse(D4 x) { return without_last_bits<41>(_mm256_cvtps_pd(_mm_rcp_ps(_mm256_cvtpd_ps(x)))); }

// 1/(1 - e) - 1 = e + e^2 + ..., up to e^2 in float and e^5 in double.
inline F8 geometric_series(F8 e) { return fma(e, e, e); }
inline D4 geometric_series(D4 e) { return fma(fma(e, e, e), fma(e, e, all(1.0)), all(1.0)) * e; }

template <class T, Logarithm<T> ln> struct Atanh : Unary<T> {
  using V = Register<T>;
  static constexpr const char* name = sizeof(T) == 4 ? "vsAtanh" : "vdAtanh";

  // Below it the function is x, and the rests of products would be subnormal.
  static constexpr T tiny = std::numeric_limits<T>::min() / std::numeric_limits<T>::epsilon();

  Mask<T> lanes(V x, V& result) const {
    // The numerator 2|x|, with a head whose product with the estimate is exact, and the denominator d = 1 - |x|
    V size = abs(x), twice = size + size, twice_head = without_last_bits<12>(twice);
    V d = 1 - size, d_rest = (1 - d) - size;
    // 1/d = q (1 + c) for an estimate q with the error e = 1 - q d
    V q = short_inverse(d), e = fma(-q, d_rest, fma(-q, d, all(T(1)))), c = geometric_series(e);
    // y = (head + rest)(1 + c)
    V head = twice_head * q, rest = (twice - twice_head) * q;
    auto [y, y_rest] = fast_two_sum(head, head * c + fma(rest, c, rest));

    V log = ln(y, y_rest, V{}, Mask<T>{});
    result = (size < tiny ? twice : log) * with_sign(all(T(0.5)), x);
    return ~(size < 1);
  }

  int rare(T x, T& y) const {
    if (std::isnan(x)) {
      y = x * x;
      return PUX_STATUS_OK;
    }
    if (std::abs(x) == 1) {
      y = std::copysign(raise_divide_by_zero<T>(), x);
      return PUX_STATUS_SINGULARITY;
    }
    y = undefined<T>();
    return PUX_STATUS_DOMAIN;
  }
};

// With the largest errors found, for EP relative ones.
using FloatLA = Atanh<float, ln_la>;            // 2.05 ulp at 0x1.fc292ep-5
using FloatHA = Atanh<float, ln_ha<float>>;     // 0.58 ulp at -0x1.e65ab4p-11
using FloatEP = Atanh<float, ln_ep>;            // 1.5e-4 at 0x1.2492fap-3
using DoubleLA = Atanh<double, ln_la>;          // 3.59 ulp at 0x1.fff9bcf4afb8ep-13
using DoubleHA = Atanh<double, ln_ha<double>>;  // 0.72 ulp at 0x1.ffe3b2a31f1f1p-13
using DoubleEP = Atanh<double, ln_ep>;          // 3.0e-11 at 0x1.ffd004409752p-13

}  // namespace

PUX_UNARY(sAtanh, L9LAynn, FloatLA)
PUX_UNARY(sAtanh, L9HAynn, FloatHA)
PUX_UNARY(sAtanh, L9EPnnn, FloatEP)
PUX_RECORD(s, Atanh, L9LAynn, L9HAynn, L9EPnnn, 3.3, 6.1, 2.9)

PUX_UNARY(dAtanh, L9LAynn, DoubleLA)
PUX_UNARY(dAtanh, L9HAynn, DoubleHA)
PUX_UNARY(dAtanh, L9EPnnn, DoubleEP)
PUX_RECORD(d, Atanh, L9LAynn, L9HAynn, L9EPnnn, 11.8, 15.3, 10.3)
