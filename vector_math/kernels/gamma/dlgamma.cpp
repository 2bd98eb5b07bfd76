// ln |gamma(x)| in double precision. Sums are carried in two parts.
#include <bit>
#include <cmath>
#include <limits>

#include "vector_math/exports.h"
#include "vector_math/kernels/gamma/extended_gamma.h"

namespace {

using Layout = LogGammaLayout;

// ln gamma(z) for z = 1 + u from 1/2 to 16, as (z - 1)(z - 2) times a smooth function.
Pair<D4> tabulated(D4 z, D4 u) {
  constexpr int within_interval = Format<double>::fraction_bits - Layout::intervals.bits;  // so many of z's last bits
  D4 middle = D4(L4(without_last_bits<within_interval>(z)) | i64(1) << (within_interval - 1)), t = u - (middle - 1);
  FourRows row = interval_of<Layout::intervals>(z);
  D4 value = row_entry<Layout::value>(log_gamma_data, row);
  D4 rest = fma(row_polynomial<0, Layout::value - 1>(log_gamma_data, row, t), t,
                row_entry<Layout::value_rest>(log_gamma_data, row));

  // factor = u (u - 1)
  D4 v = u - 1, v_rest = u - (v + 1);
  auto [factor, factor_rest] = two_product(u, v);
  factor_rest += u * v_rest;

  auto [product, product_rest] = two_product(factor, value);
  return {product, product_rest + fma(factor, rest, factor_rest * value)};
}

// Stirling's series for x >= 16: x (ln x - 1) + (ln 2 pi - ln x)/2 + 1/(12 x) - 1/(360 x^3) + ...
Pair<D4> stirling(D4 x, Pair<D4> ln) {
  D4 inverse = 1 / min(x, all(1 / tiny));  // beyond, the series doesn't count
  D4 series = inverse * polynomial(inverse * inverse, 1.0 / 1188, -1.0 / 1680, 1.0 / 1260, -1.0 / 360, 1.0 / 12);
  auto [product, product_rest] = two_product(x, ln.head - 1);
  auto [sum, sum_rest] = fast_two_sum(product, (half_ln_2pi - 0.5 * ln.head) + series);
  return {sum, sum_rest + (product_rest + (x - 0.5) * ln.rest)};
}

// For positive normal numbers. Each method gets arguments within its reach also in the lanes that it doesn't serve.
Pair<D4> log_gamma(D4 x) {
  constexpr double last_tabulated = std::bit_cast<double>(pattern(Layout::stirling_from) - 1);
  auto small = x < Layout::intervals.first, large = x >= Layout::stirling_from;
  D4 bounded = min(x, all(last_tabulated));
  auto [head, rest] = tabulated(small ? x + 1 : bounded, small ? max(x, all(tiny)) : bounded - 1);
  if (bits(small | large)) {
    Pair<D4> ln = accurate_ln(x);
    // ln gamma(x) = ln gamma(1 + x) - ln x
    D4 difference = head - ln.head, difference_rest = (head - (difference + ln.head)) + (rest - ln.rest);
    auto [asymptotic, asymptotic_rest] = stirling(max(x, all(Layout::stirling_from)), ln);
    head = small ? difference : large ? asymptotic : head;
    rest = small ? difference_rest : large ? asymptotic_rest : rest;
  }
  return {head, rest};
}

// Largest error found: 0.93 ulp at -0x1.5ffffffe0d1d4p+3.
struct LGamma : Unary<double> {
  static constexpr char name[] = "vdLGamma";
  using Environment = MixedEnvironment;

  // The least x whose result overflows, and a power of 2 before it.
  static constexpr double overflow_from = 0x1.754d9278b51a8p+1014, lanes_end = 0x1p+1014;

  L4 lanes(D4 x, D4& y) const {
    x = finite_or_zero(x);
    auto rare = (x < std::numeric_limits<double>::min()) | (x >= lanes_end);
    if (bits(rare) == all_four_lanes) return rare;  // slow_lanes does what's negative
    auto [head, rest] = log_gamma(rare ? all(1.0) : x);
    y = head + rest;
    return rare;
  }

  // ln |gamma(-a)| = -(ln gamma(a) + ln(a |sin(pi a)|/pi))
  static constexpr bool has_slow_lanes = true;
  L4 slow_lanes(D4 x, D4& y) const {
    x = finite_or_zero(x);
    auto rare = (x >= -tiny) | (x == floor_of(x));
    D4 a = rare ? all(1.5) : -x;
    auto [head, rest] = log_gamma(a);
    auto [factor, factor_rest] = reflection_factor(a);
    auto [log, log_rest] = accurate_ln(factor);
    auto [sum, sum_rest] = two_sum(head, log);
    y = -(sum + (sum_rest + (rest + (log_rest + factor_rest / factor))));

    auto cancelled = abs(y) < max(abs(head + rest) / 8, all(1.0 / 16));  // more than three bits are lost
    return rare | cancelled;
  }

  int rare(double x, double& y) const {
    if (!std::isfinite(x)) {
      y = x * x;
    } else if (x >= overflow_from) {
      y = INFINITY;
      return PUX_STATUS_OVERFLOW;
    } else if (std::bit_cast<i64>(x) > 0) {  // huge or subnormal, even if such numbers count as 0
      const long double ln = qor_pux_kernel_logl_scalar(x);
      y = double(x > 1 ? x * (ln - 1) : -ln);
    } else if (x == std::floor(x)) {
      y = raise_divide_by_zero<double>();
      return PUX_STATUS_SINGULARITY;
    } else {
      y = double(of_negative(x));
    }
    return PUX_STATUS_OK;
  }

 private:
  // In extended precision. Where even that loses too many bits, a polynomial around the function's zero serves.
  static long double of_negative(double x) {
    using Z = ZeroLayout;
    constexpr double next_to_zero = 0x1p-7;  // of the result
    constexpr double between_zeros = 0.6;    // of the fraction of -x: the first two zeros are at -2.46 and -2.75

    const long double y = qor_pux_kernel_logl_scalar(std::abs(extended::gamma(x)));
    if (std::abs(y) >= next_to_zero || -x < Z::first_pole || -x > Z::last_pole) return y;
    const int pole = int(-x);
    const auto& row = log_gamma_zeros[2 * (pole - Z::first_pole) + (-x - pole > between_zeros)];
    const long double t = (x - row[Z::head]) - row[Z::rest];
    long double p = 0;
    for (int column = Z::polynomial; column < Z::columns; ++column) p = p * t + row[column];
    return p * t;
  }
};

}  // namespace

PUX_UNARY(dLGamma, EXHAynn, LGamma)
PUX_RECORD(d, LGamma, EXHAynn, EXHAynn, EXHAynn, 110.713, 110.713, 110.713)
