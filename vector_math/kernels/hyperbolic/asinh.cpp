// asinh x in both precisions: ln(1 + y) for y = |x| + w and w = sqrt(1 + x^2) - 1, with x's sign.
#include "vector_math/exports.h"
#include "vector_math/kernels/hyperbolic/inverse_hyperbolic.h"

namespace {

template <class T, Logarithm<T> ln> struct Asinh : Unary<T> {
  using V = Register<T>;
  static constexpr T last_by_series = T(sizeof(T) == 4 ? 0x1p-4 : 0x1p-9);  // up to here the root is too close to 1

  void lanes(V x, V& result) const {
    V size = abs(x);
    auto [square, square_rest] = two_product(size, size);

    // By the root: w = (head - 1) + root_rest
    V s = square + 1, s_rest = ((1 - s) + square) + square_rest;
    auto [head, rest, e] = estimated_root(s, s_rest);
    V root_rest = fma(head + rest, root_series(e), rest);
    // By the series: w = h + (h^3 - h^2)/2 for h = x^2/2
    V h = (square_rest + square) * T(0.5), h2 = h * h, series_rest = T(0.5) * fma(h, h2, -h2);

    auto small = size <= last_by_series;
    auto [w, w_rest] = fast_two_sum(small ? h : head - 1, small ? series_rest : root_rest);
    auto [y, y_rest] = fast_two_sum(size, w);
    V log = ln(y, y_rest + w_rest, size, is_large(size));
    result = size < std::numeric_limits<T>::infinity() ? with_sign(log, x) : x + x;
  }
};

// With the largest errors found, for EP relative ones.
using FloatLA = Asinh<float, ln_la>;            // 2.18 ulp at 0x1.0094a8p-3
using FloatHA = Asinh<float, ln_ha<float>>;     // 0.72 ulp at 0x1.6b7b4ep-4
using FloatEP = Asinh<float, ln_ep>;            // 1.5e-4 at 0x1.2aaabep-2
using DoubleLA = Asinh<double, ln_la>;          // 3.58 ulp at -0x1.ffffd9a3f4415p-12
using DoubleHA = Asinh<double, ln_ha<double>>;  // 0.85 ulp at -0x1.000006960df89p-9
using DoubleEP = Asinh<double, ln_ep>;          // 3.0e-11 at -0x1.ffd0065c70f8ep-12

}  // namespace

PUX_UNARY(sAsinh, L9LAynn, FloatLA)
PUX_UNARY(sAsinh, L9HAynn, FloatHA)
PUX_UNARY(sAsinh, L9EPnnn, FloatEP)
PUX_RECORD(s, Asinh, L9LAynn, L9HAynn, L9EPnnn, 4.6, 7.3, 4.1)

PUX_UNARY(dAsinh, L9LAynn, DoubleLA)
PUX_UNARY(dAsinh, L9HAynn, DoubleHA)
PUX_UNARY(dAsinh, L9EPnnn, DoubleEP)
PUX_RECORD(d, Asinh, L9LAynn, L9HAynn, L9EPnnn, 14.5, 17.6, 13.1)
