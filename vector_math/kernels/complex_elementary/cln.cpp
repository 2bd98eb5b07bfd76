// ln z = ln(x^2 + y^2)/2 + i atan2(y, x) of complex floats. The norm x^2 + y^2 is formed in double precision, where the
// squares are exact.
#include "complex_logarithm_tables.h"
#include "vector_math/kernels/complex_elementary/logarithm_pairs.h"
#include "vector_math/kernels/inverse_trigonometric/satan2.h"

namespace {

// A norm 1 + d within this distance of 1 takes a polynomial in d.
constexpr double near_one_reach = 0.03;

// ln(1 + d) = d P(d), as high accuracy and all rare elements have it.
template <class V> V accurate_log1p(V d) {
  return d * polynomial(d, -0x1.002f5040e29d7p-2, 0x1.5584a45eeef6fp-2, -0x1.fffffd7f0886ap-2, 0x1.ffffff513801bp-1);
}

struct Norm {
  D4 value;
  L4 near_one;
  D4 d;  // 0 unless near one: powers of a large number would overflow
  Norm(D4 x, D4 y)
      : value(fma(x, x, y * y)),
        near_one(abs(value - 1) <= near_one_reach),
        d(only(near_one, (max(x * x, y * y) - 1) + min(x * x, y * y))) {}
};

// Those of eight elements.
struct Norms {
  Norm low, high;
  explicit Norms(Complex<F8> z) : low(lower(z.re), lower(z.im)), high(upper(z.re), upper(z.im)) {}

  I8 near_one() const { return low_words(low.near_one, high.near_one); }
  F8 d() const { return narrowed(low.d, high.d); }

  // The upper half of each pattern: the exponent field, and the first 20 bits of the fraction.
  I8 upper_words() const { return high_words(L4(low.value), L4(high.value)); }
};

constexpr int word_fraction_bits = 20;
constexpr i32 word_fraction_mask = (1 << word_fraction_bits) - 1;

// The k of a norm 2^k m.
F8 exponent_in(I8 word) { return to_floating((word >> word_fraction_bits) - Format<double>::max_exponent); }

// The float 1 + fraction/2^20. A carry just above the fraction halves it.
F8 float_with(I8 fraction) {
  return F8(fraction << (Format<float>::fraction_bits - word_fraction_bits) ^ I8(all(1.0f)));
}

// Each accuracy has a method for the angle, and for the logarithms of norms near 1 and far from it.
template <class Method> struct Ln : Unary<PuxComplex8> {
  using Environment = MixedEnvironment;

  I8 lanes(Complex<F8> z, Complex<F8>& y) const {
    Norms norms(z);
    y.re = 0.5f * (norms.near_one() ? Method::near_one(norms) : Method::far_from_one(norms));
    return Method::angle(z, y.im);
  }
  // On the axes every accuracy is high. Norms near 1 are left to rare().
  static constexpr bool has_slow_lanes = true;
  I8 slow_lanes(Complex<F8> z, Complex<F8>& y) const {
    I8 rare = evaluate<ln_on_axis>(y, z);
    return rare | (abs(y.re) < float(near_one_reach));
  }
  void rare(PuxComplex8 z, PuxComplex8& y) const {
    const PuxComplex16 wide = widened(z);
    PuxComplex16 log = qor_pux_kernel_clog_scalar(wide);
    const double a = wide.re * wide.re, b = wide.im * wide.im;
    if (std::islessequal(std::fabs((a + b) - 1), near_one_reach))
      log.re = 0.5 * accurate_log1p((std::max(a, b) - 1) + std::min(a, b));
    y = narrowed_to<PuxComplex8>(log);
  }
};

// Tang's method. A norm is 2^k m, and a short c near 1/m makes c m = 1 + r: the logarithm is
// k ln 2 - ln c + ln(1 + r).
struct FromTable {
  static F8 far_from_one(const Norms& norms) {
    // The row is 64 (m - 1), rounded.
    constexpr int below_row = word_fraction_bits - 6;
    I8 word = norms.upper_words(), fraction = word & word_fraction_mask;
    auto [log_head, log_rest, c, padding] = rows(vcln_data, (fraction + (1 << (below_row - 1))) >> below_row);

    // m = head + rest, with 8 bits of the fraction in the head: its product with c is exact.
    constexpr int head_bits = 8;
    auto rest_of = [](D4 norm) {
      D4 m = significand(norm);
      return m - without_last_bits<Format<double>::fraction_bits - head_bits>(m);
    };
    F8 head = without_last_bits<Format<float>::fraction_bits - head_bits>(float_with(fraction));
    F8 rest = narrowed(rest_of(norms.low.value), rest_of(norms.high.value));
    F8 r_head = fma(head, c, all(-1.0f)), r = fma(rest, c, r_head);

    // ln(1 + r) = r + r^2 P(r) by Taylor's series. The large terms are multiples of 2^-16, and their sum is exact.
    constexpr Pair<float> octave = {0x1.628p-1f, 0x1.90bfbep-11f};  // ln 2
    F8 k = exponent_in(word), p = polynomial(r, -1.0f / 4, 1.0f / 3, -1.0f / 2);
    F8 small = fma(rest, c, fma(p, r * r, fma(k, all(octave.rest), log_rest)));
    return fma(k, all(octave.head), r_head + log_head) + small;
  }
};

// Largest error found: 0.97 ulp at (0x1.b4ec5ep-123, 0x1.4ac8bp-124).
struct HA : FromTable {
  static F8 near_one(const Norms& norms) { return narrowed(accurate_log1p(norms.low.d), accurate_log1p(norms.high.d)); }
  static I8 angle(Complex<F8> z, F8& y) {
    I8 rare = SAtan2HA().lanes(z.im, z.re, y);
    // Flushing takes the corrections from a tiny y or y/x.
    I8 tiny = abs(z.im) < least_corrected<float> * max(abs(z.re), all(1.0f));
    return bits(tiny) && FpEnvironment::flushes() ? rare | tiny : rare;
  }
};

// Unlike the real atan2, the lower accuracies count an angle of 45 degrees from 0, not from a quarter turn.
template <class Atan2> struct QuickAngle {
  static I8 angle(Complex<F8> z, F8& y) {
    y = Atan2::angle(z.im, z.re, abs(z.im) > abs(z.re));
    return either_outside(z.im, z.re);
  }
};

// Largest error found: 3.41 ulp at (0x1.f7b2c6p-118, 0x1.0a1438p-118).
struct LA : FromTable, QuickAngle<SAtan2LA> {
  static F8 near_one(const Norms& norms) {
    F8 d = norms.d();
    return d * polynomial(d, -0x1.002f5p-2f, 0x1.5584a4p-2f, -0x1.fffffep-2f, 1.0f);
  }
};

// Largest relative error: 2.3e-4 at (0x1.f93f26p+2, -0x1.0fc5fcp-8).
struct EP : QuickAngle<SAtan2EP> {
  static F8 near_one(const Norms& norms) {
    F8 d = norms.d();
    return d * polynomial(d, -0x1.0013b6p-1f, 0x1.0009dap+0f);
  }
  static F8 far_from_one(const Norms& norms) {
    // The upper word of a norm is 2^k (1 + f), with 1 + f from 1/sqrt 2 to sqrt 2. From the fraction of sqrt 2 on, a
    // carry adds 1 to the exponent and halves the significand.
    constexpr i32 root_of_two = 0x6a09f, carry_bit = word_fraction_mask + 1;
    I8 word = norms.upper_words(), fraction = word & word_fraction_mask;
    I8 carry = (fraction + (carry_bit - root_of_two)) & carry_bit;
    F8 k = exponent_in(I8(U8(word) + U8(carry))), f = float_with(fraction | carry) - 1;

    // k ln 2 + f P(f)
    F8 p = polynomial(f, 0x1.6c4780p-3f, -0x1.172256p-2f, 0x1.589e54p-2f, -0x1.ff59f0p-2f, 0x1.fffb06p-1f);
    return fma(f, p, k * ln2<float>);
  }
};

}  // namespace

PUX_UNARY(cLn, L9LAynn, Ln<LA>)
PUX_UNARY(cLn, L9HAynn, Ln<HA>)
PUX_UNARY(cLn, L9EPnnn, Ln<EP>)
PUX_RECORD(c, Ln, L9LAynn, L9HAynn, L9EPnnn, 5.0, 9.0, 4.0)
