// The square root.
#include <cfloat>

#include "vector_math/kernels/square_root/square_root.h"

namespace {

template <class T> struct Sqrt : Unary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsSqrt" : "vdSqrt";
  static constexpr auto plateaus = negative_numbers<T>;

  // Zeros are their own roots.
  static constexpr bool has_slow_lanes = true;
  Mask<T> slow_lanes(Register<T> x, Register<T>& y) const {
    y = x;
    return Mask<T>(abs(x)) != 0;
  }

  int rare(T x, T& y) const {
    if (std::isless(x, T(0))) {
      y = NAN;
      return PUX_STATUS_DOMAIN;
    }
    y = x == 0 ? x : std::sqrt(x);  // subnormals that count as zeros come out as they are
    return PUX_STATUS_OK;
  }
};

// Correctly rounded.
struct FloatHA : Sqrt<float> {
  I8 lanes(F8 x, F8& y) const {
    I8 rare = not_between(x, FLT_MIN, FLT_MAX);
    y = sqrt(silenced(x, rare));
    return rare;
  }
};

// Largest error found: 2.37 ulp at 0x1.050064p-43.
struct FloatLA : Sqrt<float> {
  static constexpr float least = 0x1p-102f;  // below, Newton's residual could be flushed

  I8 lanes(F8 x, F8& y) const {
    I8 rare = not_between(x, least, FLT_MAX);
    x = silenced(x, rare);
    y = newton_root(x, goldschmidt_start(x));
    return rare;
  }
};

// Largest relative error found: 3.3e-4 at 0x1.043ffep-107.
struct FloatEP : Sqrt<float> {
  I8 lanes(F8 x, F8& y) const {
    I8 rare = not_between(x, FLT_MIN, FLT_MAX);
    y = goldschmidt_start(silenced(x, rare)).g;
    return rare;
  }
};

// In double, sqrt(x) = x r (1 - e)^(-1/2) for an estimate r of 1/sqrt(x) with the error e.
template <D4 root(D4 x, D4 r, D4 e), D4 seed(D4 x) = inverse_root_seed> struct DoubleSqrt : Sqrt<double> {
  static constexpr double least = 0x1.01p-1022;  // below, x times a factor under 1 could be flushed

  L4 lanes(D4 x, D4& y) const {
    D4 r = seed(x);
    y = root(x, r, seed_error(x, r));
    return not_between(x, least, largest_seeded);
  }

  // The normal numbers below `least` take the same steps, two binades higher.
  int rare(double x, double& y) const {
    if (!std::isnormal(x) || x < 0 || x >= least) return Sqrt::rare(x, y);
    D4 twice;
    lanes(all(4 * x), twice);
    y = twice[0] / 2;
    return PUX_STATUS_OK;
  }
};
// The estimate for infinities and NaNs is smaller. Its square would be subnormal, which takes ten times as long.
D4 limited_seed(D4 x) { return max(inverse_root_seed(x), all(0x1p-511)); }
D4 root_ha(D4 x, D4 r, D4 e) { return fma(x, r, r * (e * inverse_root_series(e)) * x); }
D4 root_la(D4 x, D4 r, D4 e) { return r * (x * fma(inverse_root_series(e), e, all(1.0))); }
D4 root_ep(D4 x, D4 r, D4 e) { return r * (x * inverse_root_factor_ep(e)); }
using DoubleHA = DoubleSqrt<root_ha, limited_seed>;  // largest error found: 0.53 ulp at 0x1.fd22ef234dadap+411
using DoubleLA = DoubleSqrt<root_la>;                // largest error found: 2.03 ulp at 0x1.ff2389b090e6ap+1019
using DoubleEP = DoubleSqrt<root_ep>;                // largest relative error found: 3.1e-11 at 0x1.e19db5b184065p+1

}  // namespace

PUX_UNARY(sSqrt, L9LAynn, FloatLA)
PUX_UNARY(sSqrt, L9HAynn, FloatHA)
PUX_UNARY(sSqrt, L9EPnnn, FloatEP)
PUX_RECORD(s, Sqrt, L9LAynn, L9HAynn, L9EPnnn, 0.619, 0.852, 0.486)

PUX_UNARY(dSqrt, L9LAynn, DoubleLA)
PUX_UNARY(dSqrt, L9HAynn, DoubleHA)
PUX_UNARY(dSqrt, L9EPnnn, DoubleEP)
PUX_RECORD(d, Sqrt, L9LAynn, L9HAynn, L9EPnnn, 3.391, 3.555, 3.046)
