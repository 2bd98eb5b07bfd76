// acosh x in both precisions: ln(1 + y) for y = (x - 1) + sqrt(x^2 - 1).
#include "vector_math/exports.h"
#include "vector_math/kernels/hyperbolic/inverse_hyperbolic.h"

namespace {

template <class T> struct Acosh : Unary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsAcosh" : "vdAcosh";
  static constexpr std::optional<double> fill = 2.5;
  static Mask<T> rare_lanes(Register<T> x) { return ~((x > 1) & (x <= std::numeric_limits<T>::max())); }

  int rare(T x, T& y) const {
    if (x < 1) return y = undefined<T>(), PUX_STATUS_DOMAIN;
    return y = x == 1 ? 0 : x * x, PUX_STATUS_OK;
  }
};

// As root_series(), fitted to the errors that occur; and with fewer terms.
inline D4 fitted_series(D4 e) {
  return e * polynomial(e, 0x1.f800025de102fp-3, 0x1.1800013d9d428p-2, 0x1.3fffffffffffap-2, 0x1.7fffffffffffap-2, 0.5);
}
inline F8 short_series(F8 e) { return 0.5f * e; }
inline D4 short_series(D4 e) { return e * polynomial(e, 0.375, 0.5); }
template <class T> using Series = Register<T>(Register<T> e);

template <class T, Series<T> series> struct AcoshHA : Acosh<T> {
  Mask<T> lanes(Register<T> x, Register<T>& result) const {
    using V = Register<T>;
    V square = x * x, square_rest = fma(x, x, -square), s = square - 1;
    auto [head, rest, error] = root(s, square_rest - ((s - square) + 1));
    V a = (x - 1) + head, b = fma(head + rest, series(error), rest), y = a + b;
    result = ln_ha<T>(y, b + (a - y), x, large(x));
    return this->rare_lanes(x);
  }
};

template <class T, Logarithm<T> ln, Series<T> series> struct Quick : Acosh<T> {
  Mask<T> lanes(Register<T> x, Register<T>& result) const {
    using V = Register<T>;
    auto [head, rest, error] = root(fma(x, x, all(T(-1))), V{});
    V near = head + rest;
    result = ln((x - 1) + fma(series(error), near, near), V{}, x, large(x));
    return this->rare_lanes(x);
  }
};

// As ln_la(), with the rest of r.
inline D4 ln_with_rest(D4 y, D4, D4 x, L4 large) {
  auto [r, r_rest, log, octaves] = terms<true>(y, x, large);
  return octaves + (log + (r + fma(r * r, ln_curve(r), r_rest)));
}

using FloatLA = Quick<float, ln_la, root_series>;             // largest error found: 2.9 ulp
using FloatHA = AcoshHA<float, root_series>;                  // 0.90 ulp
using FloatEP = Quick<float, ln_ep, short_series>;            // largest relative error: 1.6e-4
using DoubleLA = Quick<double, ln_with_rest, fitted_series>;  // 3.2 ulp
using DoubleHA = AcoshHA<double, fitted_series>;              // 0.90 ulp
using DoubleEP = Quick<double, ln_ep, short_series>;          // 2.8e-10

}  // namespace

PUX_UNARY(sAcosh, L9LAynn, FloatLA)
PUX_UNARY(sAcosh, L9HAynn, FloatHA)
PUX_UNARY(sAcosh, L9EPnnn, FloatEP)
PUX_RECORD(s, Acosh, L9LAynn, L9HAynn, L9EPnnn, 3.6, 6.7, 2.7)

PUX_UNARY(dAcosh, L9LAynn, DoubleLA)
PUX_UNARY(dAcosh, L9HAynn, DoubleHA)
PUX_UNARY(dAcosh, L9EPnnn, DoubleEP)
PUX_RECORD(d, Acosh, L9LAynn, L9HAynn, L9EPnnn, 14.3, 16.2, 9.6)
