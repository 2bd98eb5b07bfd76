// cosh x and sinh x in single precision.
#include "hyperbolic_tables.h"
#include "vector_math/constants.h"
#include "vector_math/exports.h"
#include "vector_math/kernels/hyperbolic/hyperbolic.h"
#include "vector_math/kernels/hyperbolic/layout.h"

namespace {

// |x| = n ln 2/2^bits + r, by Cody and Waite's reduction.
template <int bits> struct Reduction {
  static constexpr float shifter = to_integer_f / (1 << bits);
  static constexpr Pair<float> ln2_parts = {0x1.62ep-1f, 0x1.0bfbe8p-15f};  // the head's products with n are exact

  explicit Reduction(F8 x) {
    shifted = fma(abs(x), all(log2_e<float>), all(shifter));
    F8 octaves = shifted - shifter;
    r = fma(-octaves, all(ln2_parts.rest), fma(-octaves, all(ln2_parts.head), abs(x)));
  }

  F8 shifted;  // has n in its last bits
  F8 r;
};

// High accuracy takes steps of ln 2/16, and has a cubic in r for each of the first 256. Beyond, e^-x doesn't count any
// more, so each further octave doubles the last 16 rows.
struct Cubic {
  I8 row;
  F8 head, rest;   // their sum is the row's value
  I8 extra_steps;  // n - row, whole octaves
};
inline Cubic cubic(const float (*table)[4], F8 x) {
  constexpr int octave = 1 << cubic_bits;
  Reduction<cubic_bits> reduction(x);
  F8 r = reduction.r;
  I8 n = I8(reduction.shifted) - I8(all(reduction.shifter));
  I8 row = n < cubic_rows ? n : (n & (octave - 1)) + (cubic_rows - octave);
  // 2 c2 + (c0 + c1 r + c2 r^2 + c3 r^3)
  auto [c0, c1, c2, c3] = rows(table, row);
  return {row, c2 + c2, fma(r, fma(r, fma(c3, r, c2), c1), c0), n - row};
}
constexpr float last_by_cubic = 0x1.62cep+6f;  // the last x with fewer than 128 octaves

// Largest error found: 0.58 ulp at 0x1.7365fp+5.
struct CoshHA : Cosh<float> {
  I8 lanes(F8 x, F8& y) const {
    auto [row, head, rest, extra_steps] = cubic(vscosh_data, x);
    y = scale<cubic_bits>(head + rest, extra_steps);
    return beyond(x, last_by_cubic);
  }
};

// Largest error found: 0.72 ulp at 0x1.4913d8p+0.
struct SinhHA : Sinh<float> {
  I8 lanes(F8 x, F8& y) const {
    auto [row, head, rest, extra_steps] = cubic(vssinh_data, x);
    head = row >= sinh_rows_less_x ? head : abs(x);
    y = with_sign(scale<cubic_bits>(head + rest, extra_steps), x);
    return beyond(x, last_by_cubic);
  }
};

// The other accuracies take whole octaves, a = n ln 2, and the addition theorems:
//   cosh(a + r) = cosh a cosh r + sinh a sinh r
//   sinh(a + r) = sinh a cosh r + cosh a sinh r
struct Octaves {
  F8 cosh_a, sinh_a, r;
};
inline Octaves octaves(F8 x) {
  Reduction<0> reduction(x);
  // e^a/2 = 2^(n - 1) and e^-a/2 = 2^(-n - 1)
  U8 half = U8(all(0.5f)), n = U8(reduction.shifted) << Format<float>::fraction_bits;
  F8 up = F8(half + n), down = F8(half - n);
  return {up + down, up - down, reduction.r};
}
constexpr float last_by_octaves = 0x1.5d589ap+6f;  // just below 126 ln 2, so that -n - 1 fits the exponent field

// u cosh r + v sinh r
using AdditionTheorem = F8(F8 u, F8 v, F8 r);

// Largest errors found: cosh 2.08 ulp at 0x1.006244p+3, sinh 1.55 ulp at 0x1.864f1cp-2.
inline F8 low_accuracy(F8 u, F8 v, F8 r) {
  F8 r2 = r * r;
  F8 sinh_r = fma(r2 * polynomial(r2, 0x1.1228c2p-7f, 0x1.5554aep-3f), r, r);
  F8 cosh_r_less_1 = r2 * polynomial(r2, 0x1.6d5146p-10f, 0x1.5554e4p-5f, 0.5f);
  return u + fma(v, sinh_r, u * cosh_r_less_1);
}

// Largest relative errors found: cosh 3.3e-5 at 0x1.fe290ep+2, sinh 8.1e-5 at 0x1.62fb3p-2.
inline F8 enhanced_performance(F8 u, F8 v, F8 r) {
  // u + r (v (sinh r)/r + r u (cosh r - 1)/r^2)
  F8 r2 = r * r;
  F8 odd = polynomial(r2, 0x1.599a5cp-3f, 0x1.fff792p-1f) * v;
  F8 even = polynomial(r2, 0x1.59472ap-5f, 0x1.fff65ep-2f) * u;
  return fma(fma(even, r, odd), r, u);
}

template <AdditionTheorem sum> struct CoshByOctaves : Cosh<float> {
  I8 lanes(F8 x, F8& y) const {
    auto [cosh_a, sinh_a, r] = octaves(x);
    y = sum(cosh_a, sinh_a, r);
    return beyond(x, last_by_octaves);
  }
};
template <AdditionTheorem sum> struct SinhByOctaves : Sinh<float> {
  I8 lanes(F8 x, F8& y) const {
    auto [cosh_a, sinh_a, r] = octaves(x);
    y = with_sign(sum(sinh_a, cosh_a, r), x);
    return beyond(x, last_by_octaves);
  }
};

}  // namespace

PUX_UNARY(sCosh, L9LAynn, CoshByOctaves<low_accuracy>)
PUX_UNARY(sCosh, L9HAynn, CoshHA)
PUX_UNARY(sCosh, L9EPnnn, CoshByOctaves<enhanced_performance>)
PUX_RECORD(s, Cosh, L9LAynn, L9HAynn, L9EPnnn, 1.1, 1.95, 0.96)

PUX_UNARY(sSinh, L9LAynn, SinhByOctaves<low_accuracy>)
PUX_UNARY(sSinh, L9HAynn, SinhHA)
PUX_UNARY(sSinh, L9EPnnn, SinhByOctaves<enhanced_performance>)
PUX_RECORD(s, Sinh, L9LAynn, L9HAynn, L9EPnnn, 1.28, 2.6, 1.05)
