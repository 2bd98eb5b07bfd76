// The square root.
#include "vector_math/exports.h"
#include "vector_math/kernels/square_root/square_root.h"

namespace {

template <class T> struct Sqrt : Unary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsSqrt" : "vdSqrt";
  int rare(T x, T& y) const {
    if (std::isless(x, T(0))) return y = NAN, PUX_STATUS_DOMAIN;
    return y = x == 0 ? x : std::sqrt(x), PUX_STATUS_OK;  // subnormals that count as zeros come out as they are
  }
};

// Correctly rounded.
struct FloatHA : Sqrt<float> {
  I8 lanes(F8 x, F8& y) const {
    I8 rare = not_between(x, 0x1p-126f, 0x1.fffffep+127f);
    y = _mm256_sqrt_ps(silent(x, rare));
    return rare;
  }
};

// Largest error: 2.1 ulp.
struct FloatLA : Sqrt<float> {
  I8 lanes(F8 x, F8& y) const {
    I8 rare = not_between(x, 0x1p-102f, 0x1.fffffep+127f);  // below, the correction could be flushed to zero
    x = silent(x, rare);
    y = corrected(x, roots(x));
    return rare;
  }
};

// Largest relative error: 2.6e-4.
struct FloatEP : Sqrt<float> {
  I8 lanes(F8 x, F8& y) const {
    I8 rare = not_between(x, 0x1p-126f, 0x1.fffffep+127f);
    y = roots(silent(x, rare)).root;
    return rare;
  }
};

// In double the root is x times 1/sqrt(x), of which there is an estimate r with error e.
template <D4 root(D4 x, D4 r, D4 e)> struct DoubleSqrt : Sqrt<double> {
  // Below, x times a correction under 1 could be flushed to zero, and above, the square of r.
  static constexpr double least = 0x1.01p-1022, most = 0x1.ffp+1021;

  L4 lanes(D4 x, D4& y) const {
    D4 r = inverse_root(x);
    y = root(x, r, fma(-x, r * r, all(1.0)));
    return not_between(x, least, most);
  }
  int rare(double x, double& y) const {
    if (!std::isnormal(x) || x < 0 || x >= least) return Sqrt::rare(x, y);
    D4 twice;
    lanes(all(4 * x), twice);
    y = twice[0] / 2;
    return PUX_STATUS_OK;
  }
};
D4 ha(D4 x, D4 r, D4 e) { return fma(x, r, r * (e * correction(e)) * x); }
D4 la(D4 x, D4 r, D4 e) { return r * (x * fma(correction(e), e, all(1.0))); }
D4 ep(D4 x, D4 r, D4 e) { return r * (x * quick_correction(e)); }
using DoubleHA = DoubleSqrt<ha>;  // largest error found: 0.53 ulp
using DoubleLA = DoubleSqrt<la>;  // largest error found: 2.0 ulp
using DoubleEP = DoubleSqrt<ep>;  // largest relative error: 3.1e-11

}  // namespace

PUX_UNARY(sSqrt, L9LAynn, FloatLA)
PUX_UNARY(sSqrt, L9HAynn, FloatHA)
PUX_UNARY(sSqrt, L9EPnnn, FloatEP)
PUX_RECORD(s, Sqrt, L9LAynn, L9HAynn, L9EPnnn, 0.619, 0.852, 0.486)

PUX_UNARY(dSqrt, L9LAynn, DoubleLA)
PUX_UNARY(dSqrt, L9HAynn, DoubleHA)
PUX_UNARY(dSqrt, L9EPnnn, DoubleEP)
PUX_RECORD(d, Sqrt, L9LAynn, L9HAynn, L9EPnnn, 3.391, 3.555, 3.046)
