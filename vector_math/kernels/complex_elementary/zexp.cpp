// e^z = e^x (cos y + i sin y) of complex doubles.
#include "vector_math/kernels/complex_elementary/exp.h"
#include "vector_math/kernels/complex_elementary/per_element.h"
#include "vector_math/kernels/exponential/dexp.h"

PuxComplex16 qor_pux_kernel_cexp_scalar(PuxComplex16 z) {
  const auto [x, y] = extended(z);
  if (std::isnan(x)) return rounded(x, y == 0 ? y : x);
  if (!std::isfinite(y)) {
    if (x == infinity) return rounded(x, qor_pux_kernel_sinl_scalar(y));
    if (x == -infinity) return rounded(0, std::isnan(y) ? 0 : std::copysign(0, y));
    const double nan = z.im * 0;  // an invalid operation for an infinity
    return {nan, nan};
  }

  const long double modulus = qor_pux_kernel_expl_scalar(saturated(x));
  if (y == 0) return rounded(modulus, y);
  if (x == 0) return rounded(qor_pux_kernel_cosl_scalar(y), qor_pux_kernel_sinl_scalar(y));
  const auto [sin, cos] = sin_cos(y);
  return rounded(modulus * cos, modulus * sin);
}

namespace {

// High accuracy carries e^x, cos y and sin y in two parts, whose heads have 26 bits and so have exact products. None of
// its operations is fused.

// large + small, with a head of 26 bits.
Pair<D4> short_sum(D4 large, D4 small) {
  auto [sum, lost] = fast_two_sum(large, small);
  D4 head = without_last_bits<27>(sum);
  return {head, lost + (sum - head)};
}

// e^x = power_of_two significand
struct ScaledExponential {
  D4 power_of_two;
  Pair<D4> significand;
};
ScaledExponential scaled_exponential(D4 x) {
  // x = (64 k + j) ln 2/64 + r
  constexpr double steps_in_unit = 64 * log2_e<double>;
  D4 shifted = x * steps_in_unit + to_integer, n = shifted - to_integer;
  D4 r = (x - n * ln2_by_64.head) - n * ln2_by_64.rest;

  // e^r - 1 = r + r^2 P(r)
  D4 p = unfused_polynomial(r, 0x1.6c16a1c2a3ffdp-10, 0x1.111123aaf20d3p-7, 0x1.5555555558fccp-5, 0x1.55555555548f8p-3,
                            0.5);
  D4 expm1 = r + r * (r * p);

  // With 2^(j/64) = h (1 + l), e^x = 2^k (h + h (l + (e^r - 1))).
  auto [h, l] = rows(exp2_64_relative, L4(shifted) & 63);
  return {scale<6>(all(1.0), L4(shifted)), short_sum(h, h * (l + expm1))};
}

// a = n pi/32 + r, after Cody and Waite. The products of n with the first two parts of pi/32 are exact.
Angle<D4> in_steps_of_pi_over_32(D4 a) {
  constexpr double step[] = {8 * sine_step[0], 8 * sine_step[1], 8 * sine_step[2]};
  constexpr double steps_in_unit = 32 * inverse_pi<double>;
  D4 shifted = a * steps_in_unit + to_integer, n = shifted - to_integer;
  auto [r, lost] = fast_two_sum(a - n * step[0], -(n * step[1]));
  return {shifted, r, lost - n * step[2]};
}

// The sine some quarter turns after an angle, as a large and a small term. With S and C for the sine and the cosine at
// n pi/32,
//   sin(n pi/32 + r + rest) = (S + C r) + (C - S r) rest + C (sin r - r) + S (cos r - 1).
Pair<D4> sine_after(const Angle<D4>& angle, int quarter_turns) {
  auto [n, r, rest] = angle;

  // The table has eight rows for each step. Its C is a power of two and a remainder, so that C r is nearly exact.
  auto [C_rest, C_power, S, S_rest] = rows(sine_512 + 128 * quarter_turns, L4(n) << 3 & 511);
  D4 C = C_rest + C_power;

  // sin r/r - 1 and cos r - 1, by Taylor's series.
  D4 square = r * r;
  D4 sine_terms = square * unfused_polynomial(square, 1.0 / 362880, -1.0 / 5040, 1.0 / 120, -1.0 / 6);
  D4 cosine_terms = square * unfused_polynomial(square, 1.0 / 40320, -1.0 / 720, 1.0 / 24, -1.0 / 2);

  // S + C r
  auto [partial, first_lost] = fast_two_sum(S, r * C_power);
  auto [large, second_lost] = fast_two_sum(partial, r * C_rest);

  D4 small = ((S_rest + rest * (C - r * S)) + first_lost) + second_lost;
  return {large, (small + r * sine_terms * C) + S * cosine_terms};
}

// a b times a power of two, for a product that may be subnormal. It's rounded only once: of a b's head 21 bits are
// scaled apart, which stay exact far into the subnormal range.
D4 scaled_product(Pair<D4> a, Pair<D4> b, D4 power_of_two) {
  D4 heads = a.head * b.head, leading = without_last_bits<32>(heads);
  D4 rest = (a.head * b.rest + (a.rest * b.head + a.rest * b.rest)) - (leading - heads);

  // Flushing may take the second term from a normal sum.
  if (bits(power_of_two * rest == 0) && FpEnvironment::flushes()) return power_of_two * (leading + rest);
  return power_of_two * leading + power_of_two * rest;
}

// Largest error found: 0.54 ulp, but 1 for an imaginary part that is subnormal or nearly so, and 0.74 for angles that
// are less than 2e-15 from a multiple of pi/2.
struct ZExpHA : ComplexExp<PuxComplex16> {
  // Below 512 the reductions are exact, and e^x 2^-100 is a normal number.
  static constexpr double largest = 0x1.fffffffffffffp+8;

  L4 lanes(Complex<D4> z, Complex<D4>& y) const {
    L4 rare = beyond(z.re, largest) | beyond(z.im, largest);
    z = harmless(z, rare);
    auto [power_of_two, e] = scaled_exponential(z.re);
    Angle<D4> angle = in_steps_of_pi_over_32(abs(z.im));
    Pair<D4> cosine = sine_after(angle, 1), sine = sine_after(angle, 0);

    // The small products are summed first.
    Pair<D4> c = short_sum(cosine.head, cosine.rest);
    y.re = power_of_two * (((e.rest * c.head + e.rest * c.rest) + e.head * c.rest) + e.head * c.head);

    // The sine is magnified, so that both its parts are normal numbers however small y is.
    constexpr double magnification = 0x1p+100;
    Pair<D4> s = short_sum(sine.head * magnification, sine.rest * magnification);
    y.im = times_sign(scaled_product(e, s, power_of_two * (1 / magnification)), z.im);
    return rare;
  }
  // The phases of signals grow without bound.
  static constexpr bool has_slow_lanes = true;
  L4 slow_lanes(Complex<D4> z, Complex<D4>& y) const { return exp_of_any_angle(z, y); }
};

// The dense kernel leaves the NaN of an infinite argument as the routine gives it.
struct DenseZExpHA : ZExpHA {
  int rare(PuxComplex16 z, PuxComplex16& y) const {
    y = qor_pux_kernel_cexp_scalar(z);
    return overflow_status(y, z);
  }
};

// Alone among all kernels, the strided one reports under a name of its own.
struct StridedZExpHA : ZExpHA {
  static constexpr char name[] = "vzExpI";
};

// The products of the real functions' rounded results. Largest error found: 2.1 ulp.
struct ZExpLA : ComplexExp<PuxComplex16> {
  static constexpr double largest_x = 0x1.6232affffffffp+9;  // up to this size e^x is a normal number

  L4 lanes(Complex<D4> z, Complex<D4>& y) const {
    L4 rare = beyond(z.re, largest_x) | beyond(z.im, small_angle_limit);
    z = harmless(z, rare);
    y = from_angle(z, reduce_small(abs(z.im)));
    return rare;
  }
  // Angles of any size, and results that vanish.
  static constexpr bool has_slow_lanes = true;
  L4 slow_lanes(Complex<D4> z, Complex<D4>& y) const {
    L4 rare = beyond(z.re, largest_x) | beyond(z.im, std::numeric_limits<double>::max());
    auto [re, im] = harmless(z, rare);
    y = from_angle({re, im}, reduce_large(abs(im)));
    return try_pairs(below(z.re, vanishing_exponent<double>), rare, z, y);
  }

 private:
  static Complex<D4> from_angle(Complex<D4> z, const Angle<D4>& angle) {
    D4 modulus;
    DExpHA().lanes(z.re, modulus);
    D4 sine = sine_near<Order::unfused>(angle, 0), cosine = sine_near<Order::both>(angle, 1);
    return {modulus * cosine, modulus * times_sign(sine, z.im)};
  }
};

}  // namespace

PUX_UNARY(zExp, L9LAynn, ZExpLA)
PUX_UNARY_FORMS(zExp, L9HAynn, Extended<DenseZExpHA>, StridedZExpHA)
PUX_RECORD(z, Exp, L9LAynn, L9HAynn, L9LAynn, 12.0, 24.0, 12.0)
