// acosh x in both precisions: ln(1 + y) for y = (x - 1) + sqrt(x^2 - 1).
#include "vector_math/exports.h"
#include "vector_math/kernels/hyperbolic/inverse_hyperbolic.h"

namespace {

template <class T> struct Acosh : Unary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsAcosh" : "vdAcosh";
  static constexpr std::optional<double> fill = 2.5;
  static constexpr std::array<Plateau<T>, 2> plateaus = {
      {{0, 1 - std::numeric_limits<T>::epsilon() / 2}, {-T(0), -std::numeric_limits<T>::infinity()}}};
  static Mask<T> rare_lanes(Register<T> x) { return ~((x > 1) & (x <= std::numeric_limits<T>::max())); }

  int rare(T x, T& y) const {
    if (x < 1) {
      y = undefined<T>();
      return PUX_STATUS_DOMAIN;
    }
    y = x == 1 ? 0 : x * x;  // infinity stays, and a NaN becomes quiet
    return PUX_STATUS_OK;
  }
};

// 1/sqrt(1 - e) - 1, as root_series(): fitted to the e that occur; and with fewer terms.
template <class T> using RootSeries = Register<T>(Register<T> e);
inline D4 fitted_series(D4 e) {
  return e * polynomial(e, 0x1.f800025de102fp-3, 0x1.1800013d9d428p-2, 0x1.3fffffffffffap-2, 0x1.7fffffffffffap-2, 0.5);
}
inline F8 short_series(F8 e) { return 0.5f * e; }
inline D4 short_series(D4 e) { return e * polynomial(e, 0.375, 0.5); }

// High accuracy carries x^2 - 1 and y in two parts.
template <class T, RootSeries<T> series> struct AcoshHA : Acosh<T> {
  Mask<T> lanes(Register<T> x, Register<T>& result) const {
    using V = Register<T>;
    auto [square, square_rest] = two_product(x, x);
    V s = square - 1, s_rest = square_rest - ((s - square) + 1);
    // sqrt(s) = head + root_rest
    auto [head, rest, e] = estimated_root(s, s_rest);
    V root_rest = fma(head + rest, series(e), rest);
    auto [y, y_rest] = fast_two_sum((x - 1) + head, root_rest);
    result = ln_ha<T>(y, y_rest, x, is_large(x));
    return this->rare_lanes(x);
  }
};

template <class T, Logarithm<T> ln, RootSeries<T> series> struct PlainAcosh : Acosh<T> {
  Mask<T> lanes(Register<T> x, Register<T>& result) const {
    using V = Register<T>;
    auto [head, rest, e] = estimated_root(fma(x, x, all(T(-1))), V{});
    V estimate = head + rest, root = fma(series(e), estimate, estimate);
    result = ln((x - 1) + root, V{}, x, is_large(x));
    return this->rare_lanes(x);
  }
};

// As ln_la(), with the rest of r.
inline D4 ln_with_rest(D4 y, D4, D4 x, L4 large) {
  auto [of_exponent, of_table, r, r_rest] = log_terms(short_sum<double>(y), y, x, large);
  return of_exponent + (of_table + (r + fma(r * r, ln_series(r), r_rest)));
}

// With the largest errors found, for EP relative ones.
using FloatLA = PlainAcosh<float, ln_la, root_series>;             // 2.81 ulp at 0x1.01cf7ep+0
using FloatHA = AcoshHA<float, root_series>;                       // 0.91 ulp at 0x1.4d9b92p+1
using FloatEP = PlainAcosh<float, ln_ep, short_series>;            // 1.6e-4 at 0x1.05d6f4p+0
using DoubleLA = PlainAcosh<double, ln_with_rest, fitted_series>;  // 3.74 ulp at 0x1.0020007709a3p+0
using DoubleHA = AcoshHA<double, fitted_series>;                   // 0.91 ulp at 0x1.4cdbc61c496f5p+1
using DoubleEP = PlainAcosh<double, ln_ep, short_series>;          // 3.2e-10 at 0x1.0000000000105p+0

}  // namespace

PUX_UNARY(sAcosh, L9LAynn, FloatLA)
PUX_UNARY(sAcosh, L9HAynn, FloatHA)
PUX_UNARY(sAcosh, L9EPnnn, FloatEP)
PUX_RECORD(s, Acosh, L9LAynn, L9HAynn, L9EPnnn, 3.6, 6.7, 2.7)

PUX_UNARY(dAcosh, L9LAynn, DoubleLA)
PUX_UNARY(dAcosh, L9HAynn, DoubleHA)
PUX_UNARY(dAcosh, L9EPnnn, DoubleEP)
PUX_RECORD(d, Acosh, L9LAynn, L9HAynn, L9EPnnn, 14.3, 16.2, 9.6)
