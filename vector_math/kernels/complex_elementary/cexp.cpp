// e^z = e^x (cos y + i sin y) of complex floats.
#include "vector_math/kernels/complex_elementary/exp.h"
#include "vector_math/kernels/exponential/dexp.h"

namespace {

// Up to here the two parts of pi reduce y, and a float counts the half turns well enough.
constexpr float largest_y = 10000;

// e^ir for r = a - n pi, which is at most about pi/2 in size.
Complex<D4> reduced_cis(D4 a, D4 n) {
  constexpr Pair<double> half_turn = {0x1.921fb5444p+1, 0x1.68c234c4c6629p-38};  // n times the head is exact
  D4 r = fma(-n, all(half_turn.rest), fma(-n, all(half_turn.head), a));

  // sin v = v + v^3 P(v^2)
  auto sine = [](D4 v) {
    D4 square = v * v;
    D4 p =
        polynomial(square, 0x1.5dbdf0e4c7deep-19, -0x1.9f6ffeea73463p-13, 0x1.110ed3804ca96p-7, -0x1.55554bc836587p-3);
    return fma(square * p, v, v);
  };
  // cos r = sin(pi/2 - |r|)
  return {sine(pi<double> / 2 - abs(r)), sine(r)};
}

// e^iy in double precision, taken to a result by finish(e^iy, x), and rounded. With |y| = n pi + r, e^i|y| is
// (-1)^n e^ir; the signs come last.
Complex<F8> from_cis(Complex<F8> z, auto finish) {
  F8 a = abs(z.im);
  auto [shifted, n] = nearest_integer(a, inverse_pi<float>);
  Complex<D4> low = finish(reduced_cis(lower(a), lower(n)), lower(z.re));
  Complex<D4> high = finish(reduced_cis(upper(a), upper(n)), upper(z.re));
  F8 sign = F8(sign_if_odd(shifted));
  return {times_sign(narrowed(low.re, high.re), sign), times_sign(times_sign(narrowed(low.im, high.im), sign), z.im)};
}

template <class Method> struct CExp : ComplexExp<PuxComplex8> {
  // Phases beyond largest_y, and results that vanish. The other rare lanes keep what lanes() gives.
  static constexpr bool has_slow_lanes = true;
  I8 slow_lanes(Complex<F8> z, Complex<F8>& y) const {
    I8 rare = Method().lanes(z, y);
    return try_pairs(beyond(finite_or_zero(z.im), largest_y) | below(z.re, -105), rare, z, y);
  }
  int rare(PuxComplex8 z, PuxComplex8& y) const { return ComplexExp::rare(as_read(z), y); }
};

// Largest error found: 0.61 ulp, but 0.86 at the angle 0x1.f9cbe2p+7, which is 4.2e-9 from a multiple of pi/2.
struct CExpHA : CExp<CExpHA> {
  static constexpr float largest_x = 0x1.6232aep+9f;         // up to this size e^x is a normal double
  static constexpr float largest_finite_x = 0x1.62e42ep+6f;  // up to here it's a float

  I8 lanes(Complex<F8> z, Complex<F8>& y) const {
    I8 rare = beyond(z.re, largest_x) | beyond(z.im, largest_y);
    y = from_cis(harmless(z, rare), [](Complex<D4> cis, D4 x) -> Complex<D4> {
      D4 modulus;
      DExpLA().lanes(x, modulus);
      return {modulus * cis.re, modulus * cis.im};
    });
    return rare | (I8(z.re) > I8(all(largest_finite_x)));
  }
  // What the doubles of lanes() can hold is right already, and only lacks its status.
  int rare(PuxComplex8 z, PuxComplex8& y) const {
    if (std::islessequal(std::fabs(z.re), largest_x) && std::islessequal(std::fabs(z.im), largest_y))
      return overflow_status(y, as_read(z));
    return CExp::rare(z, y);
  }
};

// e^x in single precision. Largest error found: 2.2 ulp.
struct CExpLA : CExp<CExpLA> {
  static constexpr float largest_x = 0x1.5d589ep+6f;  // up to this size e^x is a normal float

  I8 lanes(Complex<F8> z, Complex<F8>& y) const {
    I8 rare = beyond(z.re, largest_x) | beyond(z.im, largest_y);
    z = harmless(z, rare);

    // x = n ln 2/128 + r
    constexpr Pair<float> step = {0x1.63p-8f, -0x1.bd0106p-20f};
    auto [shifted, n] = nearest_integer(z.re, 128 * log2_e<float>);
    F8 r = fma(-n, all(step.rest), fma(-n, all(step.head), z.re));

    // e^x = 2^(n/128) (1 + r + r^2/2)
    auto [head, rest] = rows(exp2f_128, I8(shifted) & 127);
    F8 modulus = scale<7>(head + fma(head, fma(r * r, all(0.5f), r), rest), I8(shifted));

    auto [cos, sin] = from_cis(z, [](Complex<D4> cis, D4) { return cis; });
    y = {modulus * cos, modulus * sin};
    return rare;
  }
};

}  // namespace

PUX_UNARY(cExp, L9LAynn, CExpLA)
PUX_UNARY(cExp, L9HAynn, CExpHA)
PUX_RECORD(c, Exp, L9LAynn, L9HAynn, L9LAynn, 6.0, 8.0, 6.0)
