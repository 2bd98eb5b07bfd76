// x^(3/2), in both precisions.
#include "square_root_tables.h"
#include "vector_math/exports.h"
#include "vector_math/kernels/square_root/square_root.h"

namespace {

// What differs between the precisions.
template <class T> struct Numbers;

template <> struct Numbers<float> {
  static constexpr char name[] = "vsPow3o2";
  static constexpr float least = 0x1p-68f, most = 0x1p+84f;                 // for the vector paths
  static constexpr float vanishing = 0x1p-101f, largest = 0x1.428a2ep+85f;  // below x^(3/2) is 0, above it's infinite

  static constexpr auto& centres = pow3o2f_centres;
  static constexpr float curve[] = {-0x1.8008cap+0f, 0x1.8006ccp-6f, -0x1p-4f, 0x1.8p-2f, 0x1.8p+0f};
};

template <> struct Numbers<double> {
  static constexpr char name[] = "vdPow3o2";
  static constexpr double least = 0x1p-646, most = 0x1.00000ffffffffp+681;
  static constexpr double vanishing = 0x1.ffp-717, largest = 0x1.965fea53d6e3cp+682;

  static constexpr auto& centres = pow3o2_centres;
  static constexpr double curve[] = {0x1.8c275dde58ddep-9,
                                     -0x1.20126fdb2336dp-8,
                                     0x1.bffffed69dbfdp-8,
                                     -0x1.7fffffa12d892p-7,
                                     0x1.80000000016f2p-6,
                                     -0x1.000000000024ep-4,
                                     0x1.8p-2,
                                     0x1.8p+0};
};

template <class T> struct Pow3o2 : Unary<T> {
  using F = Numbers<T>;
  static constexpr auto& name = F::name;
  static Mask<T> rare_lanes(Register<T> x) { return not_between(x, F::least, F::most); }

  // A positive x is 4^k m, and m is near a centre c: m^(3/2) is c^(3/2) (1 + r curve(r)). The sign is taken from the
  // pattern, since a comparison may take a subnormal for zero.
  int rare(T x, T& y) const {
    if (pattern(x) > pattern(T(-0.0)) && !std::isnan(x)) return y = NAN, PUX_STATUS_DOMAIN;
    if (!std::isgreaterequal(x, F::vanishing) || x > F::largest) return y = x * x, PUX_STATUS_OK;
    auto [m, exponent] = decompose(x);
    T p = 0;
    int step = int(32 * (m - 1));
    T c = T(65 + 2 * step) / 64, r = (m - c) * (1 / c);
    for (T coefficient : F::curve) p = std::fma(p, r, coefficient);
    auto [head, rest] = F::centres[32 * (exponent & 1) + step];
    return y = times_power_of_two(head + std::fma(r * p, head, rest), 3 * (exponent >> 1)), PUX_STATUS_OK;
  }
};

// Largest errors found: 0.71 ulp in float, 0.56 in double.
template <class T> struct HA : Pow3o2<T> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    auto [root, half_inverse] = refined(roots(x));
    y = fma(x, root, fma(-root, root, x) * (x * half_inverse));
    return this->rare_lanes(x);
  }
};

// Largest errors found: 2.8 ulp in float, 2.3 in double.
template <class T> struct LA : Pow3o2<T> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    y = x * refined(roots(x)).root;
    return this->rare_lanes(x);
  }
};

// Largest relative errors: 2.6e-4 in float, 4.4e-11 in double.
template <class T> struct EP : Pow3o2<T> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    y = x * roots(x).root;
    return this->rare_lanes(x);
  }
};

}  // namespace

PUX_UNARY(sPow3o2, L9LAynn, LA<float>)
PUX_UNARY(sPow3o2, L9HAynn, HA<float>)
PUX_UNARY(sPow3o2, L9EPnnn, EP<float>)
PUX_RECORD(s, Pow3o2, L9LAynn, L9HAynn, L9EPnnn, 0.724, 1.088, 0.547)

PUX_UNARY(dPow3o2, L9LAynn, LA<double>)
PUX_UNARY(dPow3o2, L9HAynn, HA<double>)
PUX_UNARY(dPow3o2, L9EPnnn, EP<double>)
PUX_RECORD(d, Pow3o2, L9LAynn, L9HAynn, L9EPnnn, 3.765, 4.676, 3.234)
