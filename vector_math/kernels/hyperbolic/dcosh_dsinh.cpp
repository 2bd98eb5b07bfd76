// cosh x and sinh x in double precision. |x| = n ln 2/2^bits + r, and both functions of the first part are sums of two
// powers of 2.
#include "hyperbolic_tables.h"
#include "vector_math/exports.h"
#include "vector_math/kernels/hyperbolic/hyperbolic.h"

namespace {

// From 2^1021 on the powers aren't safe any more.
constexpr double common = 0x1.61d99ffffffffp+9;

struct Cosh : Unary<double> {
  static constexpr char name[] = "vdCosh";
  static L4 rare_lanes(D4 x) { return beyond(x, common); }
  int rare(double x, double& y) const { return rare_cosh(x, y); }
};
struct Sinh : Unary<double> {
  static constexpr char name[] = "vdSinh";
  int rare(double x, double& y) const { return rare_sinh(x, y); }
};

// t has n in its last bits, and r is what remains of |x|.
template <int bits> D4 steps(D4 x) { return fma(abs(x), all(0x1.71547652b82fep+0), all(to_integer / (1 << bits))); }
template <int bits> D4 remainder(D4 x, D4 t, double head = 0x1.62e42fefap-1, double rest = 0x1.cf79abc9e3b3ap-40) {
  D4 n = t - to_integer / (1 << bits);
  return fma(-n, all(rest), fma(-n, all(head), abs(x)));  // ln 2 has two parts
}

// cosh r - 1 for the quicker ones.
inline D4 cosh_less_1(D4 r2) { return r2 * polynomial(r2, 0x1.55555cf16d299p-5, 0x1.ffffffffffdbdp-2); }

// Largest error found: 0.75 ulp.
struct CoshHA : Cosh {
  L4 lanes(D4 x, D4& y) const {
    D4 t = steps<7>(x), r = remainder<7>(x, t), r2 = r * r;
    L4 octaves = L4(U4(t) >> 7);
    auto [up, up_rest, down, down_rest] = rows(half_powers_128, L4(t) & 127);
    up = scale<0>(up, octaves), up_rest = scale<0>(up_rest, octaves), down = scale<0>(down, -octaves);
    D4 cosh_less_1 = r2 * polynomial(r2, 0x1.55555acca171dp-5, 0x1.fffffffffff58p-2);
    D4 sinh = fma(r2 * polynomial(r2, 0x1.1111121a1cf67p-7, 0x1.55555555555e6p-3), r, r);
    y = (fma(sinh, up - down, fma(cosh_less_1, up + down, up_rest)) + down) + up;
    return rare_lanes(x);
  }
};

// Largest error found: 1.5 ulp.
struct CoshLA : Cosh {
  L4 lanes(D4 x, D4& y) const {
    D4 t = steps<8>(x), r = remainder<8>(x, t, 0x1.62e42fefcp-1, -0x1.c610ca86c3899p-37), r2 = r * r;
    auto half_power = [](L4 n) { return scale<8>(pick(exp2_256_half, n & 255), n); };
    D4 up = half_power(L4(t)), down = half_power(-L4(t));
    D4 sum = up + down;
    y = fma(cosh_less_1(r2), sum, (up - down) * fma(r2 * 0x1.5555570813e14p-3, r, r)) + sum;
    return rare_lanes(x);
  }
};

// Largest error found: 0.84 ulp.
struct SinhHA : Sinh {
  L4 lanes(D4 x, D4& y) const {
    constexpr double zero = to_integer / 16, one = zero + 0x1p-4;
    D4 t = steps<4>(x);
    t = t == one ? all(zero) : t;  // there the polynomials reach further
    D4 r = remainder<4>(x, t), r2 = r * r;
    L4 octaves = L4(U4(t) >> 4);
    auto [up, up_rest, down, down_rest] = rows(half_powers_128, (L4(t) & 15) * 8);
    up = scale<0>(up, octaves), up_rest = scale<0>(up_rest, octaves);
    down = scale<0>(down, -octaves), down_rest = down_rest * scale<0>(all(1.0), -octaves);

    D4 cosh = up + down, sinh = up - down, lost = (up_rest - (down + (sinh - up))) - down_rest;
    D4 cosh_less_1 = r2 * polynomial(r2, 0x1.a01ac1b806259p-16, 0x1.6c16c1902580bp-10, 0x1.5555555554b4cp-5, 0.5);
    D4 odd = r2 * polynomial(r2, 0x1.a026d06015ec6p-13, 0x1.111110edc6edap-7, 0x1.5555555555ca6p-3);
    y = with_sign(fma(cosh, fma(odd, r, r), fma(cosh_less_1, sinh, lost)) + sinh, x);
    return beyond(x, 0x1.4ee33ffffffffp+9);
  }
};

// Largest error found: 1.9 ulp.
struct SinhLA : Sinh {
  L4 lanes(D4 x, D4& y) const {
    D4 t = steps<7>(x), r = remainder<7>(x, t), r2 = r * r;
    L4 octaves = L4(U4(t) >> 7);
    auto [start, half] = rows(sinh_128, L4(t) & 127);
    D4 up = scale<0>(half, octaves), down = scale<0>(half, -octaves);
    start = scale<0>(start, octaves);
    D4 sinh = start + (up - down), cosh = start + (up + down);
    D4 sinh_r = fma(r2 * polynomial(r2, 0x1.111115712f425p-7, 0x1.55555555554adp-3), r, r);
    y = with_sign(sinh + fma(cosh, sinh_r, cosh_less_1(r2) * sinh), x);
    return beyond(x, common);
  }
};

}  // namespace

PUX_UNARY(dCosh, L9LAynn, CoshLA)
PUX_UNARY(dCosh, L9HAynn, CoshHA)
PUX_RECORD(d, Cosh, L9LAynn, L9HAynn, L9LAynn, 6.47, 7.2, 6.47)

PUX_UNARY(dSinh, L9LAynn, SinhLA)
PUX_UNARY(dSinh, L9HAynn, SinhHA)
PUX_UNARY(dSinh, L9EPnnn, SinhLA)
PUX_RECORD(d, Sinh, L9LAynn, L9HAynn, L9EPnnn, 6.5, 7.8, 6.4)
