// asinh x in both precisions: ln(1 + y) for y = |x| + (sqrt(1 + x^2) - 1).
#include "vector_math/exports.h"
#include "vector_math/kernels/hyperbolic/inverse_hyperbolic.h"

namespace {

// Where sqrt(1 + x^2) is too close to 1, a series in h = x^2/2 takes its place.
inline I8 near_zero(F8 size) { return size <= 0x1p-4f; }
inline L4 near_zero(D4 size) { return size <= 0x1p-9; }
template <class V> V small_series(V h) {
  V square = h * h;
  return 0.5f * fma(h, square, -square);
}

template <class T, Logarithm<T> ln> struct Asinh : Unary<T> {
  void lanes(Register<T> x, Register<T>& result) const {
    using V = Register<T>;
    V size = abs(x), square = size * size, square_rest = fma(size, size, -square), s = square + 1;
    auto [head, rest, error] = root(s, ((1 - s) + square) + square_rest);
    V h = (square_rest + square) * 0.5f;
    V a = near_zero(size) ? h : head - 1,
      b = near_zero(size) ? small_series(h) : fma(head + rest, root_series(error), rest);

    V root_less_1 = a + b, root_rest = b + (a - root_less_1), y = size + root_less_1;
    V log = ln(y, (root_less_1 + (size - y)) + root_rest, size, large(size));
    result = size < std::numeric_limits<float>::infinity() ? with_sign(log, x) : x + x;
  }
};

using FloatLA = Asinh<float, ln_la>;            // largest error found: 2.0 ulp
using FloatHA = Asinh<float, ln_ha<float>>;     // 0.67 ulp
using FloatEP = Asinh<float, ln_ep>;            // largest relative error: 1.4e-4
using DoubleLA = Asinh<double, ln_la>;          // 3.2 ulp
using DoubleHA = Asinh<double, ln_ha<double>>;  // 0.72 ulp
using DoubleEP = Asinh<double, ln_ep>;          // 3.0e-11

}  // namespace

PUX_UNARY(sAsinh, L9LAynn, FloatLA)
PUX_UNARY(sAsinh, L9HAynn, FloatHA)
PUX_UNARY(sAsinh, L9EPnnn, FloatEP)
PUX_RECORD(s, Asinh, L9LAynn, L9HAynn, L9EPnnn, 4.6, 7.3, 4.1)

PUX_UNARY(dAsinh, L9LAynn, DoubleLA)
PUX_UNARY(dAsinh, L9HAynn, DoubleHA)
PUX_UNARY(dAsinh, L9EPnnn, DoubleEP)
PUX_RECORD(d, Asinh, L9LAynn, L9HAynn, L9EPnnn, 14.5, 17.6, 13.1)
