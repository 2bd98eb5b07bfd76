// e^x in single precision.
#include "vector_math/kernels/exponential/sexp.h"

#include "vector_math/exports.h"

namespace {

struct Exp : Unary<float> {
  static constexpr char name[] = "vsExp";
  static constexpr ExpLimits<float> limits = {0x1.62e42ep+6f, -0x1.5d589ep+6f, -0x1.9fe368p+6f};
  static constexpr auto plateaus = limits.plateaus();

  static I8 rare_lanes(F8 x) { return beyond(x, -limits.least_normal); }
  int rare(float x, float& y) const { return any_exponential<rare_exp_f>(x, y, limits); }
};

// x = N ln 2/4 + r. Largest error found: 0.75 ulp at -0x1.e887e8p+5.
struct ExpHA : Exp {
  static constexpr Pair<float> ln2_by_4 = {0x1.62ep-3f, 0x1.0bfbe8p-17f};

  I8 lanes(F8 x, F8& y) const {
    auto [n, steps] = nearest_exp_steps(x, 4 * log2_e<float>);
    F8 r = cody_waite_rest(x, n, ln2_by_4);
    // e^r = 1 + r + r^2 p(r), times the table's head (1 + relative_rest)
    F8 p = polynomial(r, 0x1.557624p-5f, 0x1.557624p-3f, 0x1.fffffep-2f);
    F8 head = shuffled<4>(exp2f_4, steps), relative_rest = shuffled<4>(exp2f_4_relative, steps);
    y = scale<2>(fma(r + fma(p, r * r, relative_rest), head, head), steps);
    return rare_lanes(x);
  }
  int rare(float x, float& y) const { return any_exponential<rare_exp>(x, y, limits); }
};

// Largest error found: 2.64 ulp at -0x1.0fb666p+4.
struct ExpLA : Exp {
  I8 lanes(F8 x, F8& y) const {
    auto [n, steps] = nearest_exp_steps(x, log2_e<float>);
    y = scale<0>(reduced_sexp_la(cody_waite_rest(x, n, ln2_by_1)), steps);
    return rare_lanes(x);
  }
};

// Largest relative error found: 1.5e-4 at 0x1.3ab056p+6.
struct ExpEP : Exp {
  I8 lanes(F8 x, F8& y) const {
    y = sexp_ep(x);
    return rare_lanes(x);
  }
};

}  // namespace

PUX_UNARY(sExp, L9LAynn, ExpLA)
PUX_UNARY(sExp, L9HAynn, ExpHA)
PUX_UNARY(sExp, L9EPnnn, ExpEP)
PUX_RECORD(s, Exp, L9LAynn, L9HAynn, L9EPnnn, 1.046, 1.241, 0.795)
