// e^x in double precision.
#pragma once
#include "vector_math/exports.h"
#include "vector_math/kernels/exponential/exponential.h"

inline namespace exponential {

constexpr Limits<double> dexp_limits = {0x1.62e42fefa39efp+9, -0x1.6232bdd7abcd2p+9, -0x1.74910d52d3051p+9};

// Each accuracy splits x into N ln 2/2^bits + r, so that e^x = 2^(N/2^bits) e^r.
struct DExp : Unary<double> {
  static constexpr char name[] = "vdExp";
  static L4 rare_lanes(D4 x) { return ~(abs(x) <= 0x1.6232affffffffp+9); }  // up to here scale() serves
  int rare(double x, double& y) const { return rare_power<rare_exp>(x, y, dexp_limits); }
};

// Largest error found: 0.53 ulp.
struct DExpHA : DExp {
  L4 lanes(D4 x, D4& y) const {
    D4 t = fma(x, all(0x1.71547652b82fep+6), all(to_integer)), n = t - to_integer;
    D4 r = fma(-n, all(0x1.cf79abc9e3b3ap-46), fma(-n, all(0x1.62e42fefap-7), x));
    D4 p = polynomial(r, 0x1.111112d9f549bp-7, 0x1.555573f218b93p-5, 0x1.555555555653ep-3, 0x1.fffffffffdb3bp-2);
    auto [head, rest] = rows(exp2_64, L4(t) & 63);
    y = scale<6>(head + fma(fma(p, r * r, r), head, rest), L4(t));
    return rare_lanes(x);
  }
};

// Largest error found: 3.2 ulp.
struct DExpLA : DExp {
  L4 lanes(D4 x, D4& y) const {
    D4 t = fma(x, all(0x1.71547652b82fep+10), all(to_integer)), n = t - to_integer;
    D4 r = fma(-n, all(0x1.d1cf79abc9e3bp-42), fma(-n, all(0x1.62e42fecp-11), x));
    D4 p = polynomial(r, 0x1.5555555555556p-3, 0x1.0000001ebfbep-1, 1.0, 1.0);
    y = scale<10>(pick(exp2_1024, L4(t) & 1023) * p, L4(t));
    return rare_lanes(x);
  }
};

// Largest relative error: 3.3e-9.
struct DExpEP : DExp {
  L4 lanes(D4 x, D4& y) const {
    D4 t = fma(x, all(0x1.71547652b82fep+7), all(to_integer)), n = t - to_integer;
    D4 r = fma(-n, all(0x1.62e42fefa39efp-8), x);
    y = scale<7>(polynomial(r, 0x1.ffffc2808f7e8p-2, 1.0, 1.0) * pick(exp2_128, L4(t) & 127), L4(t));
    return rare_lanes(x);
  }
};

}  // namespace exponential
