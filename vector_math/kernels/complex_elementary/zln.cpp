// ln z = ln(x^2 + y^2)/2 + i atan2(y, x) of complex doubles.
#include "complex_logarithm_tables.h"
#include "vector_math/kernels/complex_elementary/logarithm_pairs.h"
#include "vector_math/kernels/inverse_trigonometric/datan2.h"

namespace {

// v = head + rest. Heads have 26 bits, and so have exact products.
struct Split {
  D4 whole, head, rest;
  explicit Split(D4 v) : whole(v), head(without_last_bits<27>(v)), rest(v - head) {}

  // v^2 - head^2 = rest (v + head), rounded.
  D4 square_beyond_head() const { return fma(rest, whole, rest * head); }

  // The same in two parts, from another split of the rest into p + q: 2 p head + (p^2 + 2 q head) + (q^2 + 2 q p).
  Pair<D4> accurate_square_beyond_head() const {
    const Split second(rest);
    D4 p = second.head, q = second.rest;
    auto [sum, lost] = fast_two_sum(2 * (p * head), fma(p, p, 2 * (q * head)));
    return {sum, lost + fma(q, q, 2 * (q * p))};
  }
};

// x^2 + y^2, as a^2 + b^2 with a >= b >= 0.
class Norm {
 public:
  explicit Norm(Complex<D4> z)
      : a_(max(abs(z.re), abs(z.im))),
        b_(min(abs(z.re), abs(z.im))),
        of_heads_(fast_two_sum(a_.head * a_.head, b_.head * b_.head)) {}

  D4 rounded() const { return fma(b_.whole, b_.whole, a_.whole * a_.whole); }

  Pair<D4> in_two_parts() const {
    auto [with_a, first_lost] = fast_two_sum(of_heads_.head, a_.square_beyond_head());
    auto [sum, second_lost] = fast_two_sum(with_a, b_.square_beyond_head());
    return {sum, of_heads_.rest + (first_lost + second_lost)};
  }

  // Whether it's within 1/16 of 1. That takes an a between these bounds.
  L4 near_one() const {
    constexpr double least_a = 0x1.5e8add236a58fp-1, largest_a = 0x1.07e0f66afed07p+0;  // sqrt(15/32), sqrt(17/16)
    D4 a = a_.whole, b = b_.whole;
    return (a > least_a) & (a <= largest_a) & (abs(fma(b, b, fma(a, a, all(-1.0)))) <= 1.0 / 16);
  }

  // Near 1, the norm less 1. The first difference is exact, and the three sums keep what they lose.
  Pair<D4> minus_one() const {
    Pair<D4> of_a = a_.accurate_square_beyond_head(), of_b = b_.accurate_square_beyond_head();
    auto [first, first_lost] = two_sum(of_heads_.head - 1, of_heads_.rest);
    auto [second, second_lost] = two_sum(first, of_a.head);
    auto [sum, third_lost] = two_sum(second, of_b.head);
    return {sum, of_b.rest + (of_a.rest + (third_lost + (second_lost + first_lost)))};
  }

 private:
  Split a_, b_;
  Pair<D4> of_heads_;  // the sum of their squares
};

// The k of a positive normal number 2^k m, m from 1 to 2.
D4 exponent_of(D4 x) {
  return plus_2_to_52(U4(x) >> Format<double>::fraction_bits) - (0x1p52 + Format<double>::max_exponent);
}

// Each accuracy has a method for the angle, and for the logarithms of norms near 1 and far from it.
template <class Method> struct Ln : Unary<PuxComplex16> {
  using Environment = MixedEnvironment;
  static constexpr SizeRange sizes = {0x1p-500, 0x1.fffffffffffffp+499};  // the squares are normal numbers

  // Would flushing take the second part of a number in two parts? It's about as small as this product, which is 0 then.
  static L4 loses_its_rest(D4 head) { return head * 0x1p-64 == 0; }

  L4 lanes(Complex<D4> z, Complex<D4>& y) const {
    L4 rare = either_outside(z.im, z.re, sizes.least, sizes.most);
    z = harmless(z, rare);
    Norm norm(z);

    // ln(1 + d + rest) = d + d^2 Q(d) + rest
    L4 near_one = norm.near_one();
    Pair<D4> minus_one = norm.minus_one();
    D4 d = only(near_one, minus_one.head);  // powers of a large number would overflow
    y.re = 0.5 * (near_one ? d + fma(d * d, Method::Q(d), minus_one.rest) : Method::far_from_one(norm));
    typename Method::Atan2().lanes(z.im, z.re, y.im);

    return rare | loses_its_rest(near_one ? d : Method::least_in_two_parts(norm, y.im));
  }
  // On the axes every accuracy is high.
  static constexpr bool has_slow_lanes = true;
  L4 slow_lanes(Complex<D4> z, Complex<D4>& y) const { return evaluate<ln_on_axis>(y, z); }
  void rare(PuxComplex16 z, PuxComplex16& y) const { y = qor_pux_kernel_clog_scalar(as_read(z)); }
};

// Tang's method. A norm is 2^k m, and a short c near 1/m makes c m = 1 + r: the logarithm is
// k ln 2 - ln c + r + r^2 P(r).
template <D4 P(D4)> D4 from_table(const Norm& norm) {
  auto [value, value_rest] = norm.in_two_parts();
  D4 k = exponent_of(value), m = significand(value);

  // The row is 64 (m - 1), rounded: doubles next to 2^46 are multiples of 1/64.
  auto [log_head, log_rest, c, padding] = rows(vzln_data, L4(m + (0x1p46 + 1)) & 127);

  // m = head + rest, where the head is a multiple of 2^-31: its product with c is exact.
  D4 head = (m + 0x1p21) - 0x1p21;
  D4 two_to_minus_k = D4(U4(all(0x1p1023)) - U4(without_last_bits<Format<double>::fraction_bits>(value)));
  D4 rest = fma(value_rest, two_to_minus_k, m - head);
  D4 r_head = fma(head, c, all(-1.0)), r = fma(rest, c, r_head);

  // The heads of ln 2 and ln c are multiples of 2^-42, so k ln 2 - ln c has an exact head.
  constexpr Pair<double> octave = {0x1.62e42fefa38p-1, 0x1.ef35793c7673p-45};
  D4 small = fma(rest, c, fma(k, all(octave.rest), log_rest));
  return (fma(k, all(octave.head), log_head) + r_head) + fma(P(r), r * r, small);
}

// Largest error found: 0.83 ulp at (0x1.fcc1f516f8acp+8, -0x1.b05b4274d8699p+7).
struct HA {
  using Atan2 = DAtan2HA;
  static D4 P(D4 r) {
    return polynomial(r, -0x1.000b405a2836dp-3, 0x1.249c02481059dp-3, -0x1.555555228b38fp-3, 0x1.9999997b36c81p-3,
                      -0x1.0000000000262p-2, 0x1.5555555555613p-2, -0.5);
  }
  static D4 Q(D4 d) {
    return polynomial(d, 0x1.7820e9766e2bp-4, -0x1.9d5cf64c0cd03p-4, 0x1.c71826ba0ddf7p-4, -0x1.fffc27495ce53p-4,
                      0x1.24924a446d63p-3, -0x1.555556314a98ep-3, 0x1.9999999955b1dp-3, -0x1.ffffffffd7e87p-3,
                      0x1.5555555555584p-2, -0x1.0000000000008p-1);
  }
  static D4 far_from_one(const Norm& norm) { return from_table<P>(norm); }
  static D4 least_in_two_parts(const Norm& norm, D4 angle) { return min(norm.rounded(), abs(angle)); }
};

// Largest error found: 3.41 ulp at (0x1.59801f5329efcp-8, 0x1.07dffc750921bp+0).
struct LA {
  using Atan2 = DAtan2LA;
  static D4 P(D4 r) {
    return polynomial(r, 0x1.1c14b148dc8dcp-3, -0x1.5538cce361ae5p-3, 0x1.99996a49acec3p-3, -0x1.ffffffd84a062p-3,
                      0x1.555555554daabp-2, -0x1.ffffffffffffp-2);
  }
  static D4 Q(D4 d) {
    return polynomial(d, -0x1.9d43ee94fe2fcp-4, 0x1.cac65688071e1p-4, -0x1.fffc5bb8bc335p-4, 0x1.2490ad3e330cbp-3,
                      -0x1.5555561f1e3e6p-3, 0x1.99999a2d22d18p-3, -0x1.ffffffffdc885p-3, 0x1.555555554c16cp-2,
                      -0x1.0000000000007p-1);
  }
  static D4 far_from_one(const Norm& norm) { return from_table<P>(norm); }
  static D4 least_in_two_parts(const Norm& norm, D4) { return norm.rounded(); }
};

// Largest relative error: 2.5e-9 at (0x1.31effffe353bfp+2, 0x1.76cf70dc9c742p-1).
struct EP {
  using Atan2 = DAtan2EP;
  static D4 Q(D4 d) {
    return polynomial(d, -0x1.570ed54c3decep-3, 0x1.9b52e67c4d001p-3, -0x1.ffff296d2991fp-3, 0x1.5555025388a5ep-2,
                      -0x1.000000065cc63p-1);
  }
  static D4 far_from_one(const Norm& norm) {
    // The rounded norm is 2^k m, and m = c (1 + r) with the nearest c = 1 + j/256. Halves go up: for c, which doubles
    // next to 2^44 round, some low bits of m see to that.
    constexpr int below_row = Format<double>::fraction_bits - 8;
    constexpr i64 tie_breaker = 0x3ff000003ff;
    D4 value = norm.rounded(), m = significand(value), c = (D4(L4(m) | tie_breaker) + 0x1p44) - 0x1p44;
    U4 j = ((U4(m) & Format<double>::fraction_mask) + (u64(1) << (below_row - 1))) >> below_row;
    auto [log_c, inverse_c] = rows(vzln_data_ep, L4(j));

    // k ln 2 + ln c + r P(r)
    D4 r = (m - c) * inverse_c, p = polynomial(r, 0x1.5555856df3d52p-2, -0x1.0000180c4e9adp-1, 0x1.ffffffffff65dp-1);
    return fma(r, p, fma(all(ln2<double>), exponent_of(value), log_c));
  }
  static D4 least_in_two_parts(const Norm&, D4) { return all(1.0); }  // it has none
};

}  // namespace

PUX_UNARY(zLn, L9LAynn, Ln<LA>)
PUX_UNARY(zLn, L9HAynn, Ln<HA>)
PUX_UNARY(zLn, L9EPnnn, Ln<EP>)
PUX_RECORD(z, Ln, L9LAynn, L9HAynn, L9EPnnn, 20.0, 30.0, 14.0)
