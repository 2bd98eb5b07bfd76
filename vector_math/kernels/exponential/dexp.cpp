// e^x in double precision.
#include <cmath>

#include "vector_math/exports.h"
#include "vector_math/kernels/exponential/exponential.h"

namespace {

constexpr double largest = 0x1.62e42fefa39efp+9;    // above it e^x overflows,
constexpr double normal = -0x1.6232bdd7abcd2p+9;    // below it it's subnormal,
constexpr double smallest = -0x1.74910d52d3051p+9;  // below this one zero

constexpr double per_ln2 = 0x1.71547652b82fep+6;    // 64/ln 2
constexpr double ln2_head = 0x1.62e42fefap-7;       // ln 2/64 in two parts; the spare bits of the
constexpr double ln2_rest = 0x1.cf79abc9e3b3ap-46;  // first keep its product with N exact

// The elements that the vector paths leave: NaN, infinities, overflow, underflow and what lies close.
int vdexp_cout_rare(double x, double& y) {
  if (!std::isfinite(x)) return y = x < 0 ? 0 : x * x, PUX_STATUS_OK;
  if (x > largest) return y = INFINITY, PUX_STATUS_OVERFLOW;
  if (x < smallest) return y = 0, PUX_STATUS_UNDERFLOW;

  ScaledSum power = rare_exp(x);
  if (x < normal) return y = scaled_subnormal(power.head, power.rest, power.k), PUX_STATUS_UNDERFLOW;
  return y = power, PUX_STATUS_OK;
}

// Each accuracy splits x into N ln 2/2^bits + r, so that e^x = 2^(N/2^bits) e^r.
struct Exp : Unary<double> {
  static constexpr char name[] = "vdExp";
  static L4 rare_lanes(D4 x) { return ~(abs(x) <= 0x1.6232affffffffp+9); }  // up to here scale() serves
  int rare(double x, double& y) const { return vdexp_cout_rare(x, y); }
};

// Largest error found: 0.53 ulp.
struct ExpHA : Exp {
  L4 lanes(D4 x, D4& y) const {
    D4 t = fma(x, all(per_ln2), all(to_integer)), n = t - to_integer;
    D4 r = fma(-n, all(ln2_rest), fma(-n, all(ln2_head), x));
    D4 p = fma(all(0x1.111112d9f549bp-7), r, all(0x1.555573f218b93p-5));
    p = fma(fma(p, r, all(0x1.555555555653ep-3)), r, all(0x1.fffffffffdb3bp-2));
    D4 q = fma(p, r * r, r);  // e^r - 1
    auto [head, rest] = rows(exp2_64, L4(t) & 63);
    y = scale<6>(head + fma(q, head, rest), L4(t));
    return rare_lanes(x);
  }
};

// Largest error found: 3.2 ulp.
struct ExpLA : Exp {
  L4 lanes(D4 x, D4& y) const {
    D4 t = fma(x, all(0x1.71547652b82fep+10), all(to_integer)), n = t - to_integer;
    D4 r = fma(-n, all(0x1.d1cf79abc9e3bp-42), fma(-n, all(0x1.62e42fecp-11), x));
    D4 p = fma(fma(fma(all(0x1.5555555555556p-3), r, all(0x1.0000001ebfbep-1)), r, all(1.0)), r, all(1.0));
    y = scale<10>(pick(exp2_1024, L4(t) & 1023) * p, L4(t));
    return rare_lanes(x);
  }
};

// Largest relative error: 3.3e-9.
struct ExpEP : Exp {
  L4 lanes(D4 x, D4& y) const {
    D4 t = fma(x, all(0x1.71547652b82fep+7), all(to_integer)), n = t - to_integer;
    D4 r = fma(-n, all(0x1.62e42fefa39efp-8), x);
    D4 p = fma(fma(all(0x1.ffffc2808f7e8p-2), r, all(1.0)), r, all(1.0));
    y = scale<7>(p * pick(exp2_128, L4(t) & 127), L4(t));
    return rare_lanes(x);
  }
};

}  // namespace

PUX_UNARY(dExp, L9LAynn, ExpLA)
PUX_UNARY(dExp, L9HAynn, ExpHA)
PUX_UNARY(dExp, L9EPnnn, ExpEP)
PUX_RECORD(d, Exp, L9LAynn, L9HAynn, L9EPnnn, 3.444, 4.628, 3.237)
