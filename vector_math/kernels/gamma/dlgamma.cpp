// ln |gamma(x)| in double precision. Sums are carried in two parts.
#include "vector_math/exports.h"
#include "vector_math/kernels/gamma/extended_gamma.h"

namespace {

// ln gamma(z) for z = 1 + u from 1/2 to 16, as (z - 1)(z - 2) times a smooth function.
Pair<D4> log_gamma_to_16(D4 z, D4 u) {
  D4 centre = D4((U4(z) & -(u64(1) << 48)) | u64(1) << 47), t = u - (centre - 1), p{};
  FourRows row(L4(U4(z) >> 48) - (1022 << 4));
  for (int column = 0; column < 8; column += 4) {
    auto [a, b, c, d] = rows(log_gamma_curves, row, column);
    p = fma(fma(fma(fma(p, t, a), t, b), t, c), t, d);
  }
  auto [slope, value, value_rest, unused] = rows(log_gamma_curves, row, 8);
  p = fma(fma(p, t, slope), t, value_rest);
  D4 v = u - 1, v_rest = u - (v + 1), factor = u * v, factor_rest = fma(u, v, -factor) + u * v_rest;
  D4 head = factor * value;
  return {head, fma(factor, value, -head) + fma(factor, p, factor_rest * value)};
}

// Stirling's formula for x >= 16.
Pair<D4> log_gamma_from_16(D4 x, Pair<D4> ln) {
  constexpr double half_ln_2pi = 0x1.d67f1c864beb5p-1;
  D4 inverse = 1 / min(x, all(1 / tiny));  // beyond, the series doesn't count
  D4 series = inverse * polynomial(inverse * inverse, 1.0 / 1188, -1.0 / 1680, 1.0 / 1260, -1.0 / 360, 1.0 / 12);
  D4 factor = ln.head - 1, product = x * factor, product_rest = fma(x, factor, -product) + (x - 0.5) * ln.rest;
  D4 more = (half_ln_2pi - 0.5 * ln.head) + series, head = product + more;
  return {head, (more - (head - product)) + product_rest};
}

Pair<D4> log_gamma(D4 x) {
  auto small = x < 0.5, large = x >= 16;
  auto [head, rest] = log_gamma_to_16(small ? x + 1 : min(x, all(0x1.fffffffffffffp+3)),
                                      small ? max(x, all(tiny)) : min(x, all(16.0)) - 1);
  if (bits(small | large)) {
    Pair<D4> ln = accurate_ln(x);
    D4 less = head - ln.head, lost = head - (less + ln.head);  // gamma(x) = gamma(1 + x)/x
    auto [stirling, stirling_rest] = log_gamma_from_16(max(x, all(16.0)), ln);
    head = small ? less : large ? stirling : head;
    rest = small ? lost + (rest - ln.rest) : large ? stirling_rest : rest;
  }
  return {head, rest};
}

// Largest error found: 0.53 ulp, 0.75 for x < 0.
struct LGamma : Unary<double> {
  static constexpr char name[] = "vdLGamma";
  using Environment = MixedEnvironment;

  L4 lanes(D4 x, D4& y) const {
    x = finite_or_0(x);
    auto rare = ~(x >= 0x1p-1022) | ~(x < 0x1p+1014);
    if (bits(rare) == 15) return rare;  // slow_lanes does what's negative
    auto [head, rest] = log_gamma(rare ? all(1.0) : x);
    y = head + rest;
    return rare;
  }

  // For x < 0, gamma(x) = -pi/(a sin(pi a) gamma(a)).
  static constexpr bool has_slow_lanes = true;
  L4 slow_lanes(D4 x, D4& y) const {
    x = finite_or_0(x);
    auto rare = ~(x < -tiny) | (x == rounded<downward | silently>(x));
    D4 a = rare ? all(1.5) : -x;
    auto [head, rest] = log_gamma(a);
    auto [sine, sine_rest] = sine_factor(a);
    auto [more, more_rest] = accurate_ln(sine);
    D4 both = head + more, added = both - head, lost = (head - (both - added)) + (more - added);
    y = -(both + (lost + (rest + (more_rest + sine_rest / sine))));
    return rare | (abs(both) < max(abs(head) * 0.125, all(0.0625)));  // too much is lost
  }

  int rare(double x, double& y) const {
    if (!std::isfinite(x)) return y = x * x, PUX_STATUS_OK;
    if (x >= 0x1.754d9278b51a8p+1014) return y = INFINITY, PUX_STATUS_OVERFLOW;
    if (std::bit_cast<i64>(x) > 0) {  // even if subnormal numbers count as 0
      const long double ln = qor_pux_kernel_logl_scalar(x);
      y = double(x > 1 ? x * (ln - 1) : -ln);
      return PUX_STATUS_OK;
    }
    if (x == std::floor(x)) return y = raise_divide_by_zero<double>(), PUX_STATUS_SINGULARITY;
    return y = double(near_zero(x)), PUX_STATUS_OK;
  }

 private:
  // Around the function's zeros in x < -2.
  static long double near_zero(double x) {
    const long double y = qor_pux_kernel_logl_scalar(std::abs(extended::gamma(x)));
    if (std::abs(y) >= 0x1p-7 || x > -2 || x < -16) return y;
    const double n = std::floor(-x);
    const auto& zero = log_gamma_zeros[2 * int(n) - 4 + (-x - n > 0.6)];
    const long double t = (x - zero[0]) - zero[1];
    long double slope = 0;
    for (int i = 2; i < 13; ++i) slope = slope * t + zero[i];
    return slope * t;
  }
};

}  // namespace

PUX_UNARY(dLGamma, EXHAynn, LGamma)
PUX_RECORD(d, LGamma, EXHAynn, EXHAynn, EXHAynn, 110.713, 110.713, 110.713)
