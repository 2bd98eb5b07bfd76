// ln x in double precision.
#include "vector_math/exports.h"
#include "vector_math/kernels/logarithmic/logarithmic.h"

namespace {

struct Ln : Unary<double> {
  static constexpr char name[] = "vdLn";
  int rare(double x, double& y) const { return rare_log(x, y, rare_ln); }
};

// Largest error found: 0.74 ulp.
struct LnHA : Ln {
  L4 lanes(D4 x, D4& y) const {
    auto [head, rest] = accurate_ln(x);
    y = head + rest;
    return not_normal(x);
  }
};

// Largest error found: 1.6 ulp.
struct LnLA : Ln {
  L4 lanes(D4 x, D4& y) const {
    auto [row, R, r] = reduced<1.0, 0x1p-10>(x);
    y = centred_exponent(x, R) * ln2 + ((r + r * r * ln_curve(r)) + pick(ln_centred, {row, 512}));
    return not_normal(x);
  }
};

// Largest relative error: 3.3e-10.
struct LnEP : Ln {
  L4 lanes(D4 x, D4& y) const {
    auto [row, R, r] = reduced<1.0, 0x1p-10>(x);
    y = centred_exponent(x, R) * ln2 + ((r + r * r * ln_curve_ep(r)) + pick(ln_centred, {row, 512}));
    return not_normal(x);
  }
};

}  // namespace

PUX_UNARY(dLn, L9LAynn, LnLA)
PUX_UNARY(dLn, L9HAynn, LnHA)
PUX_UNARY(dLn, L9EPnnn, LnEP)
PUX_RECORD(d, Ln, L9LAynn, L9HAynn, L9EPnnn, 2.5, 3.5, 2.0)
