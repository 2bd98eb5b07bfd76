// ln x in double precision.
#include "vector_math/exports.h"
#include "vector_math/kernels/logarithmic/scalar_logarithm.h"

namespace {

struct Ln : Unary<double> {
  static constexpr char name[] = "vdLn";
  static constexpr auto plateaus = negative_numbers<double>;
  int rare(double x, double& y) const { return any_logarithm(x, y, rare_ln); }
};

// Largest error found: 0.75 ulp at 0x1.ff80184338637p-1.
struct LnHA : Ln {
  L4 lanes(D4 x, D4& y) const {
    auto [head, rest] = accurate_ln(x);
    y = head + rest;
    return not_positive_normal(x);
  }
};

template <D4 series(D4 r)> struct LnOfOnePart : Ln {
  L4 lanes(D4 x, D4& y) const {
    y = plain_ln<series>(x);
    return not_positive_normal(x);
  }
};
using LnLA = LnOfOnePart<ln_series>;     // largest error found: 1.59 ulp at 0x1.00e0c15586714p+0
using LnEP = LnOfOnePart<ln_series_ep>;  // largest relative error found: 3.4e-10 at 0x1.ff6fff0000568p-1

}  // namespace

PUX_UNARY(dLn, L9LAynn, LnLA)
PUX_UNARY(dLn, L9HAynn, LnHA)
PUX_UNARY(dLn, L9EPnnn, LnEP)
PUX_RECORD(d, Ln, L9LAynn, L9HAynn, L9EPnnn, 2.5, 3.5, 2.0)
