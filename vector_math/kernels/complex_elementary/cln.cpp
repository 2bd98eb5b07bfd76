// ln z = ln |z| + i arg z of complex floats.
#include "complex_logarithm_tables.h"
#include "vector_math/kernels/complex_elementary/logarithm_pairs.h"
#include "vector_math/kernels/inverse_trigonometric/satan2.h"

namespace {

constexpr double reach_of_one = 0.03;  // how far from 1 the polynomials in |z|^2 - 1 serve

// ln(1 + d) there, as high accuracy and all rare elements have it.
template <class V> V ln_near_one(V d) {
  return d * polynomial(d, -0x1.002f5040e29d7p-2, 0x1.5584a45eeef6fp-2, -0x1.fffffd7f0886ap-2, 0x1.ffffff513801bp-1);
}

// Of eight elements: |z|^2 in double precision, where the squares are exact, and |z|^2 - 1 with the bits that count
// near 1.
struct Norm {
  D4 value;
  L4 near_one;
  D4 beyond_one;  // 0 unless near one: powers of a large number would overflow
  Norm(D4 x, D4 y)
      : value(fma(x, x, y * y)),
        near_one(abs(value - 1) <= reach_of_one),
        beyond_one(only(near_one, (max(x * x, y * y) - 1) + min(x * x, y * y))) {}
};
struct Norms {
  Norm low, high;
  explicit Norms(Complex<F8> z) : low(lower(z.re), lower(z.im)), high(upper(z.re), upper(z.im)) {}

  // Their exponents and the upper bits of their fractions.
  I8 upper_halves() const { return high_words(L4(low.value), L4(high.value)); }
  // A function of them in double precision.
  template <class Function> F8 each(Function f) const { return narrowed(f(low), f(high)); }
};

// Each accuracy has a logarithm for norms near one and another for all others.
template <class Method> struct Ln : Unary<PuxComplex8> {
  using Environment = MixedEnvironment;

  I8 lanes(Complex<F8> z, Complex<F8>& y) const {
    y.re = size(z);
    return Method::angle(z, y.im);
  }
  // On the axes every accuracy is high. Moduli near 1 are left to rare().
  static constexpr bool has_slow_lanes = true;
  I8 slow_lanes(Complex<F8> z, Complex<F8>& y) const {
    I8 rare = evaluate<ln_on_axis>(y, z);
    return rare | (abs(y.re) < float(reach_of_one));
  }
  void rare(PuxComplex8 z, PuxComplex8& y) const {
    const PuxComplex16 wide = widened(z);
    PuxComplex16 log = qor_pux_kernel_clog_scalar(wide);
    const double a = wide.re * wide.re, b = wide.im * wide.im;
    if (std::islessequal(std::fabs((a + b) - 1), reach_of_one))
      log.re = 0.5 * ln_near_one((std::max(a, b) - 1) + std::min(a, b));
    y = narrowed_to<PuxComplex8>(log);
  }

 private:
  static F8 size(Complex<F8> z) {
    Norms norms(z);
    I8 near_one = low_words(norms.low.near_one, norms.high.near_one);
    return 0.5f * (near_one ? Method::near_one(norms) : Method::any(norms));
  }
};

// ln |z|^2 from a table. The sum of its larger terms is exact.
struct FromTable {
  static F8 any(const Norms& norms) {
    I8 upper = norms.upper_halves();
    auto [log, log_rest, reciprocal, unused] = rows(ln_of_norm_f, ((upper & 0xfe000) + 0x2000) >> 14);
    F8 exponent = to_floating((upper >> 20) - 1023), head = F8((upper & 0xff000) << 3 | I8(all(1.0f)));
    F8 rest = norms.each([](const Norm& norm) {
      auto fraction = [&](i64 bits) { return D4((L4(norm.value) & bits) | L4(all(1.0))); };
      return fraction(0xfffffffffffff) - fraction(0xff00000000000);
    });

    F8 large = fma(head, reciprocal, all(-1.0f)), r = fma(rest, reciprocal, large);
    F8 p = polynomial(r, -0.25f, 0x1.555556p-2f, -0.5f);
    F8 small = fma(rest, reciprocal, fma(p, r * r, fma(exponent, all(0x1.90bfbep-11f), log_rest)));
    return fma(exponent, all(0x1.628p-1f), large + log) + small;
  }
};

struct HA : FromTable {
  using Angle = SAtan2HA;
  static I8 angle(Complex<F8> z, F8& y) {
    I8 rare = Angle().lanes(z.im, z.re, y);
    // Flushing takes the corrections, down to 2^-8 ulp, from a tiny y or y/x.
    I8 tiny = abs(z.im) < 0x1p-94f * max(abs(z.re), all(1.0f));
    return bits(tiny) && ExtendedEnvironment::flushes() ? rare | tiny : rare;
  }
  static F8 near_one(const Norms& norms) {
    return norms.each([](const Norm& norm) { return ln_near_one(norm.beyond_one); });
  }
};

// For the others an angle of 45 degrees starts from 0.
template <class T> I8 low_angle(Complex<F8> z, F8& y) {
  y = T::angle(z.im, z.re, abs(z.im) > abs(z.re));
  return either_outside(z.im, z.re, 0x1p-125f, most);
}

struct LA : FromTable {
  using Angle = SAtan2LA;
  static I8 angle(Complex<F8> z, F8& y) { return low_angle<Angle>(z, y); }
  static F8 near_one(const Norms& norms) {
    F8 d = norms.each([](const Norm& norm) { return norm.beyond_one; });
    return d * polynomial(d, -0x1.002f5p-2f, 0x1.5584a4p-2f, -0x1.fffffep-2f, 1.0f);
  }
};

struct EP {
  using Angle = SAtan2EP;
  static I8 angle(Complex<F8> z, F8& y) { return low_angle<Angle>(z, y); }
  static F8 near_one(const Norms& norms) {
    F8 d = norms.each([](const Norm& norm) { return norm.beyond_one; });
    return d * polynomial(d, -0x1.0013b6p-1f, 0x1.0009dap+0f);
  }
  // From 20 bits of the norm.
  static F8 any(const Norms& norms) {
    I8 upper = norms.upper_halves(), fraction = upper & 0xfffff, carry = (fraction + 0x95f61) & 0x100000;
    F8 exponent = to_floating(I8((U8(upper) + U8(carry)) >> 20) - 1023);
    F8 v = F8((fraction | carry) << 3 ^ I8(all(1.0f))) - 1;
    F8 p = polynomial(v, 0x1.6c4780p-3f, -0x1.172256p-2f, 0x1.589e54p-2f, -0x1.ff59f0p-2f, 0x1.fffb06p-1f);
    return fma(v, p, exponent * 0x1.62e43p-1f);
  }
};

}  // namespace

PUX_UNARY(cLn, L9LAynn, Ln<LA>)
PUX_UNARY(cLn, L9HAynn, Ln<HA>)
PUX_UNARY(cLn, L9EPnnn, Ln<EP>)
PUX_RECORD(c, Ln, L9LAynn, L9HAynn, L9EPnnn, 5.0, 9.0, 4.0)
