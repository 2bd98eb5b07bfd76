// tanh x in double precision: for each of 59 intervals of |x| a polynomial c0 + c1 t + ... in the distance t from its
// centre.
#include <cmath>

#include "vector_math/exports.h"
#include "vector_math/kernels/hyperbolic/tanh.h"
#include "vector_math/two_part.h"

namespace {

constexpr int c0_column = dtanh_layout.degree, c1_column = c0_column - 1, c2_column = c0_column - 2;

struct Centred {
  FourRows row;
  D4 t;
};
inline Centred centred(D4 x) {
  auto [size, interval] = tanh_argument<dtanh_layout>(x);  // which keeps a NaN's row inside the table
  FourRows row = interval;
  return {row, size - row_entry<dtanh_centre_column>(vdtanh_data, row)};
}

// Largest error found: 0.76 ulp at 0x1.0026e82a65f39p-4.
struct TanhHA : Unary<double> {
  void lanes(D4 x, D4& y) const {
    auto [row, t] = centred(x);
    // t^2 (c2 + c3 t + ...), and the rest of c0
    D4 p = row_polynomial<0, c2_column>(vdtanh_data, row, t);
    D4 small_terms = fma(t * p, t, row_entry<dtanh_rest_column>(vdtanh_data, row));
    // c0 + c1 t, without error
    auto [linear, linear_rest] = two_product(row_entry<c1_column>(vdtanh_data, row), t);
    auto [sum, sum_rest] = two_sum(linear, row_entry<c0_column>(vdtanh_data, row));
    y = with_sign(sum + (sum_rest + (linear_rest + small_terms)), x);
  }
};

// Largest error found: 2.14 ulp at 0x1.0031d45bef6a3p-2.
struct TanhLA : Unary<double> {
  void lanes(D4 x, D4& y) const {
    auto [row, t] = centred(x);
    y = with_sign(row_polynomial<0, c0_column>(vdtanh_data, row, t), x);
  }
};

}  // namespace

PUX_UNARY(dTanh, L9LAynn, TanhLA)
PUX_UNARY(dTanh, L9HAynn, TanhHA)
PUX_RECORD(d, Tanh, L9LAynn, L9HAynn, L9LAynn, 7.9, 8.3, 7.9)

// tanh x for NaN, for numbers so large that it's 1 or -1, and for those so small that it's x.
double qor_pux_kernel_dtanh_callout(double x) {
  if (std::isnan(x)) return x + x;
  return std::abs(x) >= 0x1p1023 ? std::copysign(1.0, x) : (1 + x) * x;
}
