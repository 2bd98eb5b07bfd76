// ln x in single precision: a polynomial in x's significand and ln 2 times its exponent.
#include "vector_math/exports.h"
#include "vector_math/kernels/logarithmic/logarithmic.h"

namespace {

struct Ln : Unary<float> {
  static constexpr char name[] = "vsLn";
  int rare(float x, float& y) const { return rare_log(x, y, rare_ln); }

  // As not_normal(), but by patterns: a quiet NaN raises no flag here.
  static I8 rare_lanes(F8 x) { return I8(U8(x) + 0x800000) < 0x1000000; }
};

// Largest error found: 0.93 ulp.
struct LnHA : Ln {
  I8 lanes(F8 x, F8& y) const {
    auto [exponent, f] = centred(x);
    F8 p = polynomial(f, -0x1.08059p-3f, 0x1.1e66bap-3f, -0x1.f3113cp-4f, 0x1.1ed718p-3f, -0x1.559dccp-3f,
                      0x1.99d028p-3f, -0x1.fffefp-3f, 0x1.555506p-2f, -0.5f);
    y = fma(exponent, all(0x1.62e4p-1f), fma(exponent, all(0x1.7f7d1cp-20f), fma(f * p, f, f)));
    return rare_lanes(x);
  }
};

// Largest error found: 3.9 ulp.
struct LnLA : Ln {
  I8 lanes(F8 x, F8& y) const {
    auto [exponent, f] = centred(x);
    F8 p = polynomial(f, -0x1.36d444p-3f, 0x1.5b70d6p-3f, -0x1.5126bp-3f, 0x1.95f702p-3f, -0x1.000c3ap-2f,
                      0x1.555dcep-2f, -0.5f);
    y = fma(exponent, all(ln2_f), fma(f * p, f, f));
    return rare_lanes(x);
  }
};

// Largest relative error: 1.4e-4.
struct LnEP : Ln {
  I8 lanes(F8 x, F8& y) const {
    auto [exponent, f] = centred(x);
    y = fma(exponent, all(ln2_f), fma(f * ln_curve_ep(f), f, f));
    return rare_lanes(x);
  }
};

}  // namespace

PUX_UNARY(sLn, L9LAynn, LnLA)
PUX_UNARY(sLn, L9HAynn, LnHA)
PUX_UNARY(sLn, L9EPnnn, LnEP)
PUX_RECORD(s, Ln, L9LAynn, L9HAynn, L9EPnnn, 1.258, 1.593, 0.997)
