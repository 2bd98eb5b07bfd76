// cosh x and sinh x in single precision.
#include "hyperbolic_tables.h"
#include "vector_math/exports.h"
#include "vector_math/kernels/hyperbolic/hyperbolic.h"

namespace {

struct Cosh : Unary<float> {
  static constexpr char name[] = "vsCosh";
  int rare(float x, float& y) const { return rare_cosh(x, y); }
};
struct Sinh : Unary<float> {
  static constexpr char name[] = "vsSinh";
  int rare(float x, float& y) const { return rare_sinh(x, y); }
};

// |x| = n ln 2 + r; t has n in its last bits.
struct Reduced {
  F8 t, r;
};
inline Reduced reduced(F8 x, float shifter) {
  F8 t = fma(abs(x), all(0x1.715476p+0f), all(shifter)), n = t - shifter;
  return {t, fma(-n, all(0x1.0bfbe8p-15f), fma(-n, all(0x1.62ep-1f), abs(x)))};
}

// In steps of ln 2/16, with a polynomial for each of 256 points. The last 16 serve for larger numbers too.
struct AtPoint {
  I8 row;
  F8 head, rest;  // the function is their sum,
  I8 steps;       // scaled by these
};
inline AtPoint at_point(const float (*table)[4], F8 x) {
  constexpr float sixteenths = to_integer_f / 16;
  auto [t, r] = reduced(x, sixteenths);
  I8 n = I8(t) - I8(all(sixteenths)), row = n < 256 ? n : (n & 15) + 240;
  auto [constant, linear, square, cube] = rows(table, row);
  return {row, square + square, fma(r, fma(r, fma(cube, r, square), linear), constant), n - row};
}
inline I8 rare_from_sixteenths(F8 x) { return beyond(x, 0x1.62cep+6f); }

// Largest error found: 0.57 ulp.
struct CoshHA : Cosh {
  I8 lanes(F8 x, F8& y) const {
    auto [row, head, rest, steps] = at_point(coshf_16, x);
    y = scale<4>(head + rest, steps);
    return rare_from_sixteenths(x);
  }
};

// Largest error found: 0.73 ulp.
struct SinhHA : Sinh {
  I8 lanes(F8 x, F8& y) const {
    auto [row, head, rest, steps] = at_point(sinhf_16, x);
    y = with_sign(scale<4>((row > 31 ? head : abs(x)) + rest, steps), x);
    return rare_from_sixteenths(x);
  }
};

// The others take whole octaves, of which both functions are known, and the small r.
struct Octaves {
  F8 cosh, sinh, r;
};
inline Octaves octaves(F8 x) {
  auto [t, r] = reduced(x, to_integer_f);
  U8 half = U8(all(0.5f)), n = U8(t) << 23;
  F8 up = F8(half + n), down = F8(half - n);
  return {up + down, up - down, r};
}
inline I8 rare_from_octaves(F8 x) { return beyond(x, 0x1.5d589ap+6f); }

// a cosh r + b sinh r.
using Combination = F8(F8 a, F8 b, F8 r);
// Largest errors found: cosh 2.1 ulp, sinh 1.5 ulp.
inline F8 low_accuracy(F8 a, F8 b, F8 r) {
  F8 r2 = r * r;
  F8 sinh = fma(r2 * polynomial(r2, 0x1.1228c2p-7f, 0x1.5554aep-3f), r, r);
  F8 cosh_less_1 = r2 * polynomial(r2, 0x1.6d5146p-10f, 0x1.5554e4p-5f, 0.5f);
  return a + fma(b, sinh, a * cosh_less_1);
}
// Largest relative errors: cosh 3.3e-5, sinh 8.1e-5.
inline F8 enhanced_performance(F8 a, F8 b, F8 r) {
  F8 r2 = r * r;
  F8 odd = polynomial(r2, 0x1.599a5cp-3f, 0x1.fff792p-1f) * b;
  F8 even = polynomial(r2, 0x1.59472ap-5f, 0x1.fff65ep-2f) * a;
  return fma(fma(even, r, odd), r, a);
}

template <Combination combination> struct QuickCosh : Cosh {
  I8 lanes(F8 x, F8& y) const {
    auto [cosh, sinh, r] = octaves(x);
    y = combination(cosh, sinh, r);
    return rare_from_octaves(x);
  }
};
template <Combination combination> struct QuickSinh : Sinh {
  I8 lanes(F8 x, F8& y) const {
    auto [cosh, sinh, r] = octaves(x);
    y = with_sign(combination(sinh, cosh, r), x);
    return rare_from_octaves(x);
  }
};

}  // namespace

PUX_UNARY(sCosh, L9LAynn, QuickCosh<low_accuracy>)
PUX_UNARY(sCosh, L9HAynn, CoshHA)
PUX_UNARY(sCosh, L9EPnnn, QuickCosh<enhanced_performance>)
PUX_RECORD(s, Cosh, L9LAynn, L9HAynn, L9EPnnn, 1.1, 1.95, 0.96)

PUX_UNARY(sSinh, L9LAynn, QuickSinh<low_accuracy>)
PUX_UNARY(sSinh, L9HAynn, SinhHA)
PUX_UNARY(sSinh, L9EPnnn, QuickSinh<enhanced_performance>)
PUX_RECORD(s, Sinh, L9LAynn, L9HAynn, L9EPnnn, 1.28, 2.6, 1.05)
