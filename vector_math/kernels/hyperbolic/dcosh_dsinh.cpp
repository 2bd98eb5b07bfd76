// cosh x and sinh x in double precision. For |x| = a + r with a = n ln 2/2^bits,
//   cosh(a + r) = cosh a + cosh a (cosh r - 1) + sinh a sinh r
//   sinh(a + r) = sinh a + sinh a (cosh r - 1) + cosh a sinh r
// where cosh a and sinh a are the sum and the difference of up = e^a/2 and down = e^-a/2, which come from tables.
#include "hyperbolic_tables.h"
#include "vector_math/constants.h"
#include "vector_math/exports.h"
#include "vector_math/kernels/hyperbolic/hyperbolic.h"
#include "vector_math/kernels/hyperbolic/layout.h"

namespace {

constexpr double last_in_lanes = 0x1.61d99ffffffffp+9;  // just below 1021 ln 2, so that `down` is a normal number

// Cody and Waite's reduction. A sum with the shifter rounds |x|/ln 2 to n/2^bits, and has n in its last bits.
template <int bits> constexpr double shifter = to_integer / (1 << bits);
template <int bits> D4 shifted_octaves(D4 x) { return fma(abs(x), all(log2_e<double>), all(shifter<bits>)); }
template <int bits> L4 whole_octaves(D4 shifted) { return L4(U4(shifted) >> bits); }
template <int bits> L4 step_in_octave(L4 n) { return n & ((1 << bits) - 1); }

// Two ways to split ln 2 so that the head's products with n are exact.
constexpr Pair<double> ln2_parts = {0x1.62e42fefap-1, 0x1.cf79abc9e3b3ap-40};
constexpr Pair<double> shorter_ln2_parts = {0x1.62e42fefcp-1, -0x1.c610ca86c3899p-37};

// r = |x| - n ln 2/2^bits
template <int bits> D4 reduced(D4 x, D4 shifted, Pair<double> parts = ln2_parts) {
  D4 octaves = shifted - shifter<bits>;
  return fma(-octaves, all(parts.rest), fma(-octaves, all(parts.head), abs(x)));
}

inline D4 cosh_less_1_la(D4 r2) { return r2 * polynomial(r2, 0x1.55555cf16d299p-5, 0x1.ffffffffffdbdp-2); }

// Largest error found: 0.76 ulp at 0x1.5fffffffa6b0ep-9.
struct CoshHA : Cosh<double> {
  static constexpr int bits = cosh_ha_bits;

  L4 lanes(D4 x, D4& y) const {
    D4 shifted = shifted_octaves<bits>(x), r = reduced<bits>(x, shifted), r2 = r * r;
    L4 octaves = whole_octaves<bits>(shifted);
    auto [up, up_rest, down, down_rest] = rows(vdcosh_data_ha, step_in_octave<bits>(L4(shifted)));
    up = scale<0>(up, octaves);
    up_rest = scale<0>(up_rest, octaves);
    down = scale<0>(down, -octaves);

    D4 cosh_r_less_1 = r2 * polynomial(r2, 0x1.55555acca171dp-5, 0x1.fffffffffff58p-2);
    D4 sinh_r = fma(r2 * polynomial(r2, 0x1.1111121a1cf67p-7, 0x1.55555555555e6p-3), r, r);
    y = (fma(sinh_r, up - down, fma(cosh_r_less_1, up + down, up_rest)) + down) + up;
    return beyond(x, last_in_lanes);
  }
};

// Largest error found: 1.54 ulp at 0x1.1fc939c653096p+3.
struct CoshLA : Cosh<double> {
  static constexpr int bits = cosh_la_bits;

  L4 lanes(D4 x, D4& y) const {
    D4 shifted = shifted_octaves<bits>(x), r = reduced<bits>(x, shifted, shorter_ln2_parts), r2 = r * r;
    auto half_power = [](L4 n) { return scale<bits>(pick(vdcosh_data_la, step_in_octave<bits>(n)), n); };
    D4 up = half_power(L4(shifted)), down = half_power(-L4(shifted));

    D4 cosh_a = up + down, sinh_a = up - down;
    D4 sinh_r = fma(r2 * 0x1.5555570813e14p-3, r, r);
    y = fma(cosh_less_1_la(r2), cosh_a, sinh_a * sinh_r) + cosh_a;
    return beyond(x, last_in_lanes);
  }
};

// Largest error found: 0.88 ulp at 0x1.bd2d5c2efb177p-4.
struct SinhHA : Sinh<double> {
  static constexpr int bits = 4, row_step = 1 << (cosh_ha_bits - bits);  // it takes every eighth row of cosh's table
  static constexpr double last_with_rest = 0x1.4ee33ffffffffp+9;         // about 966 ln 2: 2^-55 down is still normal

  L4 lanes(D4 x, D4& y) const {
    // For n = 1, sinh a and a negative r would cancel. So that step counts as n = 0, and the polynomials reach further.
    D4 shifted = shifted_octaves<bits>(x);
    shifted = shifted == shifter<bits> + 1.0 / (1 << bits) ? all(shifter<bits>) : shifted;
    D4 r = reduced<bits>(x, shifted), r2 = r * r;
    L4 octaves = whole_octaves<bits>(shifted);
    auto [up, up_rest, down, down_rest] = rows(vdcosh_data_ha, step_in_octave<bits>(L4(shifted)) * row_step);
    up = scale<0>(up, octaves);
    up_rest = scale<0>(up_rest, octaves);
    down = scale<0>(down, -octaves);
    down_rest *= scale<0>(all(1.0), -octaves);

    D4 cosh_a = up + down, sinh_a = up - down;
    D4 sinh_a_rest = (up_rest - (down + (sinh_a - up))) - down_rest;
    D4 cosh_r_less_1 = r2 * polynomial(r2, 0x1.a01ac1b806259p-16, 0x1.6c16c1902580bp-10, 0x1.5555555554b4cp-5, 0.5);
    D4 sinh_r = fma(r2 * polynomial(r2, 0x1.a026d06015ec6p-13, 0x1.111110edc6edap-7, 0x1.5555555555ca6p-3), r, r);
    y = with_sign(fma(cosh_a, sinh_r, fma(cosh_r_less_1, sinh_a, sinh_a_rest)) + sinh_a, x);
    return beyond(x, last_with_rest);
  }
};

// Largest error found: 1.90 ulp at 0x1.c77b9fc01de7ep-9.
struct SinhLA : Sinh<double> {
  static constexpr int bits = sinh_la_bits;

  L4 lanes(D4 x, D4& y) const {
    D4 shifted = shifted_octaves<bits>(x), r = reduced<bits>(x, shifted), r2 = r * r;
    L4 octaves = whole_octaves<bits>(shifted);
    // For a = k ln 2 + b, the table has sinh b and h = e^-b/2. Then up = 2^k sinh b + 2^k h and down = 2^-k h, so that
    // nothing cancels for k = 0.
    auto [sinh_b, h] = rows(vdsinh_data, step_in_octave<bits>(L4(shifted)));
    D4 up_start = scale<0>(sinh_b, octaves), up_more = scale<0>(h, octaves), down = scale<0>(h, -octaves);
    D4 sinh_a = up_start + (up_more - down), cosh_a = up_start + (up_more + down);

    D4 sinh_r = fma(r2 * polynomial(r2, 0x1.111115712f425p-7, 0x1.55555555554adp-3), r, r);
    y = with_sign(sinh_a + fma(cosh_a, sinh_r, cosh_less_1_la(r2) * sinh_a), x);
    return beyond(x, last_in_lanes);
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
