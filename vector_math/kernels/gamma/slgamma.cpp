// ln |gamma(x)| in single precision, computed in double.
#include <bit>
#include <cmath>

#include "vector_math/exports.h"
#include "vector_math/kernels/gamma/gamma.h"

namespace {

using Layout = FloatLogGammaLayout;

// ln gamma(z) for z >= 1: a polynomial, and then Stirling's formula (z - 1/2) ln z + ln(2 pi)/2 - z.
D4 own_lgammaf_pos(D4 z) {
  auto large = z >= Layout::stirling_from;
  L4 quarter = interval_of<Layout::quarters>(z), octave = interval_of<Layout::octaves>(z) + Layout::first_octave_row;
  FourRows row = large ? L4{} : quarter < Layout::first_octave_row ? quarter : octave;
  D4 y = row_polynomial<0, Layout::degree>(log_gammaf_data, row, z - row_entry<Layout::origin>(log_gammaf_data, row));
  if (bits(large)) [[unlikely]]
    y = large ? ((z - 0.5) * ln(z) + half_ln_2pi) - z : y;
  return y;
}

// ln (sin(pi d)/(pi d)) for d up to 1/2.
D4 log_sinc(D4 d) {
  D4 u = d * d;
  return u * polynomial(u, -0x1.58731a486e82p-2, -0x1.4452cc28e15a9p-5, -0x1.86a0d5252e778p-3, -0x1.93e08c9ee284bp-3,
                        -0x1.013f6e1b86c4fp-2, -0x1.5b3f19f7a341fp-2, -0x1.15132555c9eddp-1, -0x1.a51a662480e35p+0);
}

// For a = |x| = n + f, and d the distance to the next whole number, |gamma(x)| is
//   gamma(1 + a)/a                               for x from 0 to 1
//   gamma(2 - f)/(a (a - 1) ... f (1 - f))       for x from -9 to 0
//   1/(gamma(a) a d sin(pi d)/(pi d))            beyond, by Euler's reflection formula
D4 log_gamma(D4 x) {
  constexpr int reflected_from = 9;
  D4 a = abs(x), z = a < 1 ? a + 1 : a, divisor = a < 1 ? a : all(1.0);
  auto negative = x < 0;
  if (!bits(negative)) {
    D4 y = own_lgammaf_pos(z);
    return bits(a < 1) ? y - ln(divisor) : y;
  }
  D4 f = a - floor_of(a), d = min(f, 1 - f), product = (1 - f) * f;
  for (int i = 0; i < reflected_from - 1; ++i) {
    D4 factor = a - i;
    product *= factor >= 1 ? factor : all(1.0);
  }
  auto reflected = x <= -reflected_from, shifted = negative & ~reflected;
  D4 y = own_lgammaf_pos(shifted ? 2 - f : z);
  y = reflected ? -y - log_sinc(d) : y;
  return y - ln(reflected ? a * d : shifted ? product : divisor);
}

// Around these zeros that loses too many bits, and a cubic in the distance serves.
struct Zero {
  double from, at, to, cubic[4];
};
constexpr Zero zeros[] = {
    {-0x1.5fb43a9328a1dp+1,
     -0x1.5fb410a1bd901p+1,
     -0x1.5fb3e6b0527e5p+1,
     {-0x1.4185ac31314ffp+4, 0x1.3267f3c28dfe3p+3, -0x1.ea12da904b194p+0, 0x1.8fb8530ba7689p-53}},
    {-0x1.3a7ff3517a988p+1,
     -0x1.3a7fc9600f86cp+1,
     -0x1.3a7f9f6ea475p+1,
     {0x1.694a6058d9592p+0, 0x1.36eebb003a92bp+2, 0x1.83fe966af536p+0, 0x1.0323b6d1fe86dp-54}},
    {-0x1.fa47bd0d6f455p+1,
     -0x1.fa471547c2fe5p+1,
     -0x1.fa45d8p+1,
     {-0x1.d25359e70c888p+11, 0x1.f76deaea1b8c6p+7, -0x1.4b99d966c5644p+4, -0x1.ddc0336980b58p-52}},
    {-0x1.926105bb50acbp+1,
     -0x1.9260dbc9e59afp+1,
     -0x1.9260b1d87a893p+1,
     {0x1.c11371268da38p+6, 0x1.9d4d2977d2c23p+4, 0x1.f20a65f2fac62p+2, 0x1.e9605e3ae7a62p-50}},
};

// Largest error found: 0.510 ulp at -0x1.6007fp+1.
struct LGamma : Unary<float> {
  static constexpr char name[] = "voDGamma";
  static constexpr float last_finite = 0x1.895f1ap+121f;  // the last x whose result doesn't overflow
  static constexpr float next_to_zero = 0.001f;           // more than any result in the ranges of `zeros`

  I8 lanes(F8 x, F8& y) const {
    F8 finite = finite_or_zero(x);
    auto pole = (finite <= 0) & (finite == floor_of(finite));
    auto rare = pole | (finite > last_finite);
    if (bits(rare)) [[unlikely]]
      x = rare ? all(1.0f) : x;
    y = via_double(log_gamma, x);
    return rare | ((x < 0) & (abs(y) < next_to_zero));
  }

  int rare(float x, float& y) const {
    if (!std::isfinite(x)) {
      y = x * x;
      return PUX_STATUS_OK;
    }
    if (std::bit_cast<i32>(x) > 0) {  // too large, or subnormal where such numbers count as 0
      y = INFINITY;
      return x == 0 ? PUX_STATUS_OK : PUX_STATUS_OVERFLOW;
    }
    if (x == std::floor(x)) {
      y = raise_divide_by_zero<float>();
      return PUX_STATUS_SINGULARITY;
    }
    // Outside these ranges, y stays as lanes() left it.
    for (auto [from, at, to, c] : zeros)
      if (double t = x - at; from < x && x < to) y = float(((c[0] * t + c[1]) * t + c[2]) * t + c[3]);
    return PUX_STATUS_OK;
  }
};

}  // namespace

PUX_UNARY(sLGamma, L9LAynn, LGamma)
PUX_UNARY(sLGamma, L9HAynn, LGamma)
PUX_UNARY(sLGamma, L9EPnnn, LGamma)
PUX_RECORD(s, LGamma, L9LAynn, L9HAynn, L9EPnnn, 48.872, 48.891, 48.867)
