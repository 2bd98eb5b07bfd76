// ln |gamma(x)| in single precision, computed in double.
#include "vector_math/exports.h"
#include "vector_math/kernels/gamma/gamma.h"

namespace {

// ln gamma(z) for z >= 1: a polynomial up to 8192, then Stirling's formula.
D4 log_gamma_from_1(D4 z) {
  auto large = z >= 8192;
  L4 quarter = L4(U4(z) >> 50) - 4 * 1023, octave = L4(U4(z) >> 52) - (1023 - 3);
  FourRows row(large ? L4{} : quarter < 4 ? quarter : octave);
  D4 t = z - rows(log_gammaf_curves, row, 12).first, p{};
  for (int column = 0; column < 12; column += 4) {
    auto [a, b, c, d] = rows(log_gammaf_curves, row, column);
    p = fma(fma(fma(fma(p, t, a), t, b), t, c), t, d);
  }
  constexpr double half_ln_2pi = 0x1.d67f1c864beb5p-1;
  if (bits(large)) [[unlikely]]
    p = large ? ((z - 0.5) * ln(z) + half_ln_2pi) - z : p;
  return p;
}

// ln (sin(pi d)/(pi d)) for d up to 1/2.
D4 log_sine(D4 d) {
  D4 u = d * d;
  return u * polynomial(u, -0x1.58731a486e82p-2, -0x1.4452cc28e15a9p-5, -0x1.86a0d5252e778p-3, -0x1.93e08c9ee284bp-3,
                        -0x1.013f6e1b86c4fp-2, -0x1.5b3f19f7a341fp-2, -0x1.15132555c9eddp-1, -0x1.a51a662480e35p+0);
}

// |gamma(x)| is gamma(z)/divisor, for z in reach of the above. For x <= -9 it's 1/(gamma(-x) sin(pi x) x/pi).
D4 log_gamma(D4 x) {
  D4 a = abs(x), z = a < 1 ? a + 1 : a, divisor = a < 1 ? a : all(1.0);
  auto negative = x < 0;
  if (!bits(negative)) {
    D4 result = log_gamma_from_1(z);
    return bits(a < 1) ? result - ln(divisor) : result;
  }
  D4 f = a - rounded<downward | silently>(a), d = min(f, 1 - f), product = (1 - f) * f;
  for (int i = 0; i < 8; ++i) {
    D4 factor = a - i;
    product *= factor >= 1 ? factor : all(1.0);
  }
  auto far = x <= -9, near = negative & ~far;
  D4 result = log_gamma_from_1(near ? 2 - f : z);
  result = far ? -result - log_sine(d) : result;
  return result - ln(far ? a * d : near ? product : divisor);
}

// Near these zeros that loses too much, and a cubic serves.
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

// Largest error found: 0.5 ulp.
struct LGamma : Unary<float> {
  static constexpr char name[] = "voDGamma";

  I8 lanes(F8 x, F8& y) const {
    x = finite_or_0(x);
    auto negative = x < 0;
    auto rare = ~(abs(x) > 0) | ~(x <= 0x1.895f1ap+121f) | (negative & (x == rounded<downward | silently>(x)));
    y = in_double(log_gamma, rare ? all(1.0f) : x);
    return rare | (negative & (abs(y) < 0.001f));
  }

  // y has a result already if x is near a zero.
  int rare(float x, float& y) const {
    if (!std::isfinite(x)) return y = x * x, PUX_STATUS_OK;
    if (std::bit_cast<i32>(x) > 0) return y = INFINITY, x == 0 ? PUX_STATUS_OK : PUX_STATUS_OVERFLOW;
    if (x == std::floor(x)) return y = raise_divide_by_zero<float>(), PUX_STATUS_SINGULARITY;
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
