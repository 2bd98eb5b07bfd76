// e^x in single precision.
#include "vector_math/exports.h"
#include "vector_math/kernels/exponential/exponential.h"

namespace {

constexpr Limits<float> limits = {0x1.62e42ep+6f, -0x1.5d589ep+6f, -0x1.9fe368p+6f};

// Each accuracy splits x into N ln 2/2^bits + r, so that e^x = 2^(N/2^bits) e^r.
struct Exp : Unary<float> {
  static constexpr char name[] = "vsExp";
  static I8 rare_lanes(F8 x) { return beyond(x, -limits.normal); }
  int rare(float x, float& y) const { return rare_power<rare_exp_f>(x, y, limits); }
};

// Largest error found: 0.75 ulp.
struct ExpHA : Exp {
  int rare(float x, float& y) const { return rare_power<rare_exp>(x, y, limits); }
  I8 lanes(F8 x, F8& y) const {
    F8 t = fma(x, all(0x1.715476p+2f), all(to_integer_f)), n = t - to_integer_f;
    F8 r = fma(-n, all(0x1.0bfbe8p-17f), fma(-n, all(0x1.62ep-3f), x));
    F8 p = polynomial(r, 0x1.557624p-5f, 0x1.557624p-3f, 0x1.fffffep-2f);
    F8 power = shuffled<4>(exp2f_4, I8(t)), relative = shuffled<4>(exp2f_4_relative, I8(t));
    y = scale<2>(fma(r + fma(p, r * r, relative), power, power), I8(t));
    return rare_lanes(x);
  }
};

// Largest error found: 2.6 ulp.
struct ExpLA : Exp {
  I8 lanes(F8 x, F8& y) const {
    F8 t = fma(x, all(0x1.715476p+0f), all(to_integer_f)), n = t - to_integer_f;
    F8 r = fma(-n, all(0x1.7f7d1cp-20f), fma(-n, all(0x1.62e4p-1f), x));
    F8 p = polynomial(r, 0x1.0fb3fcp-7f, 0x1.570724p-5f, 0x1.555958p-3f, 0x1.fffe68p-2f, 0x1.fffffcp-1f, 1.0f);
    y = scale<0>(p, I8(t));
    return rare_lanes(x);
  }
};

// Largest relative error: 1.5e-4.
struct ExpEP : Exp {
  I8 lanes(F8 x, F8& y) const {
    F8 t = fma(x, all(0x1.715476p+0f), all(to_integer_f)), n = t - to_integer_f;
    F8 r = fma(-n, all(0x1.62e43p-1f), x);
    y = scale<0>(polynomial(r, 0x1.52c758p-3f, 0x1.01e5acp-1f, 0x1.0007bcp+0f, 1.0f), I8(t));
    return rare_lanes(x);
  }
};

}  // namespace

PUX_UNARY(sExp, L9LAynn, ExpLA)
PUX_UNARY(sExp, L9HAynn, ExpHA)
PUX_UNARY(sExp, L9EPnnn, ExpEP)
PUX_RECORD(s, Exp, L9LAynn, L9HAynn, L9EPnnn, 1.046, 1.241, 0.795)
