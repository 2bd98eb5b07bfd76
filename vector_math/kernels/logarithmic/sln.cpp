// ln x in single precision: a polynomial in x's significand and ln 2 times its exponent.
#include <cfloat>

#include "vector_math/exports.h"
#include "vector_math/kernels/logarithmic/scalar_logarithm.h"

namespace {

struct Ln : Unary<float> {
  static constexpr char name[] = "vsLn";
  static constexpr auto plateaus = negative_numbers<float>;
  int rare(float x, float& y) const { return any_logarithm(x, y, rare_ln); }

  // As not_positive_normal(), but a quiet NaN raises no flag. One binade up, infinities and NaNs turn negative.
  static I8 rare_lanes(F8 x) { return I8(U8(x) + pattern(FLT_MIN)) < i32(2 * pattern(FLT_MIN)); }
};

// (ln(1 + f) - f)/f^2
F8 series_ha(F8 f) {
  return polynomial(f, -0x1.08059p-3f, 0x1.1e66bap-3f, -0x1.f3113cp-4f, 0x1.1ed718p-3f, -0x1.559dccp-3f, 0x1.99d028p-3f,
                    -0x1.fffefp-3f, 0x1.555506p-2f, -0.5f);
}

// Largest error found: 0.94 ulp at 0x1.559d2ep+1.
struct LnHA : Ln {
  I8 lanes(F8 x, F8& y) const {
    y = polynomial_ln<series_ha>(x);
    return rare_lanes(x);
  }
};

// With ln 2 in one part.
template <F8 series(F8 f)> struct LnOfOnePart : Ln {
  I8 lanes(F8 x, F8& y) const {
    auto [exponent, f] = centred(x);
    y = fma(exponent, all(ln2<float>), fma(f * series(f), f, f));
    return rare_lanes(x);
  }
};
using LnLA = LnOfOnePart<ln_series_of_degree_6>;  // largest error found: 3.94 ulp at 0x1.c3dff4p-1
using LnEP = LnOfOnePart<ln_series_ep>;           // largest relative error found: 1.5e-4 at 0x1.555556p+0

}  // namespace

PUX_UNARY(sLn, L9LAynn, LnLA)
PUX_UNARY(sLn, L9HAynn, LnHA)
PUX_UNARY(sLn, L9EPnnn, LnEP)
PUX_RECORD(s, Ln, L9LAynn, L9HAynn, L9EPnnn, 1.258, 1.593, 0.997)
