// e^x in double precision. Each accuracy splits x into N ln 2/2^bits + r, so that e^x = 2^(N/2^bits) e^r.
#pragma once
#include "vector_math/exports.h"
#include "vector_math/kernels/exponential/exponential.h"

inline namespace exponential {

// Up to this |x|, a little less than 1022 ln 2, the result is normal, so that scale() serves.
constexpr double dexp_vector_limit = 0x1.6232affffffffp+9;

struct DExp : Unary<double> {
  static constexpr char name[] = "vdExp";
  static constexpr ExpLimits<double> limits = {0x1.62e42fefa39efp+9, -0x1.6232bdd7abcd2p+9, -0x1.74910d52d3051p+9};
  static constexpr auto plateaus = limits.plateaus();

  static L4 rare_lanes(D4 x) { return ~(abs(x) <= dexp_vector_limit); }
  int rare(double x, double& y) const { return any_exponential<rare_exp>(x, y, limits); }
};

// Largest error found: 0.53 ulp at 0x1.4fdd004717ba5p-1.
struct DExpHA : DExp {
  L4 lanes(D4 x, D4& y) const {
    auto [n, steps] = nearest_exp_steps(x, 64 * log2_e<double>);
    D4 r = cody_waite_rest(x, n, ln2_by_64);
    // e^r = 1 + r + r^2 p(r), times the table's head + rest
    D4 p = polynomial(r, 0x1.111112d9f549bp-7, 0x1.555573f218b93p-5, 0x1.555555555653ep-3, 0x1.fffffffffdb3bp-2);
    auto [head, rest] = rows(exp2_64, steps & 63);
    y = scale<6>(head + fma(fma(p, r * r, r), head, rest), steps);
    return rare_lanes(x);
  }
};

// Largest error found: 3.21 ulp at 0x1.84178ed16a891p+4.
struct DExpLA : DExp {
  static constexpr Pair<double> ln2_by_1024 = {0x1.62e42fecp-11, 0x1.d1cf79abc9e3bp-42};

  L4 lanes(D4 x, D4& y) const {
    auto [n, steps] = nearest_exp_steps(x, 1024 * log2_e<double>);
    D4 r = cody_waite_rest(x, n, ln2_by_1024);
    D4 exp_r = polynomial(r, 0x1.5555555555556p-3, 0x1.0000001ebfbep-1, 1.0, 1.0);
    y = scale<10>(pick(exp2_1024, steps & 1023) * exp_r, steps);
    return rare_lanes(x);
  }
};

// Largest relative error found: 3.4e-9 at -0x1.620b9429619ccp+9.
struct DExpEP : DExp {
  L4 lanes(D4 x, D4& y) const {
    auto [n, steps] = nearest_exp_steps(x, 128 * log2_e<double>);
    D4 r = fma(-n, all(ln2<double> / 128), x);
    D4 exp_r = polynomial(r, 0x1.ffffc2808f7e8p-2, 1.0, 1.0);
    y = scale<7>(exp_r * pick(exp2_128, steps & 127), steps);
    return rare_lanes(x);
  }
};

}  // namespace exponential
