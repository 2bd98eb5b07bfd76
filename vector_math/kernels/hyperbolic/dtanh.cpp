// tanh x in double precision: a polynomial for each of 59 ranges of |x|.
#include <cmath>

#include "hyperbolic_tables.h"
#include "vector_math/exports.h"

namespace {

// The coefficients for |x|, and its distance from the centre of their range.
struct Near {
  D4 rest;  // of the first coefficient
  D4 c[11], r;
};
inline Near near(D4 x) {
  D4 size = min(all(20.0), abs(x));  // from here on the result is 1; NaN stays
  FourRows row = (L4(max(size, all(0x1.ep-4))) >> 49) - (L4(all(0x1.ep-4)) >> 49);
  auto [rest, c0, c1, c2] = rows(tanh_8, row);
  auto [c3, c4, c5, c6] = rows(tanh_8, row, 4);
  auto [c7, c8, c9, c10] = rows(tanh_8, row, 8);
  auto at = [&](int lane) { return tanh_8[row.at[lane]][12]; };
  return {rest, {c0, c1, c2, c3, c4, c5, c6, c7, c8, c9, c10}, size + D4{at(0), at(1), at(2), at(3)}};
}
// The polynomial's terms from the given one on.
template <int from> D4 terms(const Near& near) {
  D4 p = near.c[10];
#pragma GCC unroll 10
  for (int k = 9; k >= from; --k) p = fma(p, near.r, near.c[k]);
  return p;
}

// Largest error found: 0.75 ulp.
struct TanhHA : Unary<double> {
  void lanes(D4 x, D4& y) const {
    Near at = near(x);
    D4 r = at.r, curve = fma(r * terms<2>(at), r, at.rest);
    D4 slope = at.c[1] * r, slope_rest = fma(r, at.c[1], -slope);
    D4 sum = slope + at.c[0], back = slope - sum, lost = (at.c[0] + back) + (slope - (sum + back));
    y = with_sign(sum + (lost + (slope_rest + curve)), x);
  }
};

// Largest error found: 2.2 ulp.
struct TanhLA : Unary<double> {
  void lanes(D4 x, D4& y) const { y = with_sign(terms<0>(near(x)), x); }
};

}  // namespace

PUX_UNARY(dTanh, L9LAynn, TanhLA)
PUX_UNARY(dTanh, L9HAynn, TanhHA)
PUX_RECORD(d, Tanh, L9LAynn, L9HAynn, L9LAynn, 7.9, 8.3, 7.9)

// tanh x for NaN and numbers so large that it's 1 or -1.
extern "C" PUX_EXPORT double qor_pux_kernel_dtanh_callout(double x) {
  if (std::isnan(x)) return x + x;
  return std::abs(x) >= 0x1p1023 ? std::copysign(1.0, x) : (1 + x) * x;
}
