// atanh x in both precisions: half of ln(1 + y) for y = 2|x|/(1 - |x|), with x's sign.
#include "vector_math/exports.h"
#include "vector_math/kernels/hyperbolic/inverse_hyperbolic.h"

namespace {

// The processor's estimate of 1/x, and 1/(1 - e) - 1 for its error.
inline F8 inverse(F8 x) { return shortened<12>(_mm256_rcp_ps(x)); }
inline D4 inverse(D4 x) { return shortened<41>(_mm256_cvtps_pd(_mm_rcp_ps(_mm256_cvtpd_ps(x)))); }
inline F8 series(F8 e) { return fma(e, e, e); }
inline D4 series(D4 e) { return fma(fma(e, e, e), fma(e, e, all(1.0)), all(1.0)) * e; }

template <class T, Logarithm<T> ln> struct Atanh : Unary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsAtanh" : "vdAtanh";
  static constexpr T tiny = T(sizeof(T) == 4 ? 0x1p-103 : 0x1p-970);  // below it the function is x, and products vanish

  int rare(T x, T& y) const {
    if (std::isnan(x)) return y = x * x, PUX_STATUS_OK;
    if (std::abs(x) == 1) return y = x / T(0), PUX_STATUS_SINGULARITY;
    return y = undefined<T>(), PUX_STATUS_DOMAIN;
  }

  Mask<T> lanes(Register<T> x, Register<T>& result) const {
    using V = Register<T>;
    V size = abs(x), twice = size + size, cut = shortened<12>(twice), less = 1 - size, less_rest = (1 - less) - size;
    V estimate = inverse(less), error = fma(-estimate, less_rest, fma(-estimate, less, all(T(1)))), e = series(error);
    V head = cut * estimate, off = (twice - cut) * estimate, rest = head * e + fma(off, e, off), y = head + rest;
    V log = ln(y, (head - y) + rest, V{}, Mask<T>{});
    result = (size < tiny ? twice : log) * with_sign(all(T(0.5)), x);
    return ~(size < 1);
  }
};

using FloatLA = Atanh<float, ln_la>;            // largest error found: 2.1 ulp
using FloatHA = Atanh<float, ln_ha<float>>;     // 0.58 ulp
using FloatEP = Atanh<float, ln_ep>;            // largest relative error: 1.5e-4
using DoubleLA = Atanh<double, ln_la>;          // 3.5 ulp
using DoubleHA = Atanh<double, ln_ha<double>>;  // 0.72 ulp
using DoubleEP = Atanh<double, ln_ep>;          // 3.0e-11

}  // namespace

PUX_UNARY(sAtanh, L9LAynn, FloatLA)
PUX_UNARY(sAtanh, L9HAynn, FloatHA)
PUX_UNARY(sAtanh, L9EPnnn, FloatEP)
PUX_RECORD(s, Atanh, L9LAynn, L9HAynn, L9EPnnn, 3.3, 6.1, 2.9)

PUX_UNARY(dAtanh, L9LAynn, DoubleLA)
PUX_UNARY(dAtanh, L9HAynn, DoubleHA)
PUX_UNARY(dAtanh, L9EPnnn, DoubleEP)
PUX_RECORD(d, Atanh, L9LAynn, L9HAynn, L9EPnnn, 11.8, 15.3, 10.3)
