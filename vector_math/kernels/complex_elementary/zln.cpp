// ln z = ln |z| + i arg z of complex doubles.
#include "complex_logarithm_tables.h"
#include "vector_math/kernels/complex_elementary/logarithm_pairs.h"
#include "vector_math/kernels/inverse_trigonometric/datan2.h"
#include "vector_math/two_part.h"

namespace {

// |z|^2 as the sum of two squares. Their roots are taken apart into numbers of 26 bits, which have exact products.
class Norm {
  struct Parts {
    D4 whole, head, rest;
    explicit Parts(D4 x) : whole(x), head(D4(L4(x) >> 27 << 27)), rest(x - head) {}
  };
  Parts large_, small_;
  D4 heads_ = fma(large_.head, large_.head, small_.head* small_.head);  // the heads' squares, and what rounding took
  D4 heads_rest_ = fma(small_.head, small_.head, fma(large_.head, large_.head, -heads_));

 public:
  explicit Norm(Complex<D4> z) : large_(max(abs(z.re), abs(z.im))), small_(min(abs(z.re), abs(z.im))) {}

  D4 rounded() const { return fma(small_.whole, small_.whole, large_.whole * large_.whole); }

  // In two parts.
  Pair<D4> value() const {
    auto others = [](const Parts& x) { return fma(x.rest, x.whole, x.rest * x.head); };
    D4 of_large = others(large_), first = heads_ + of_large, of_small = others(small_), sum = first + of_small;
    return {sum, heads_rest_ + ((of_large - (first - heads_)) + (of_small - (sum - first)))};
  }

  // Whether it's between 15/16 and 17/16, or nearly so.
  L4 near_one() const {
    D4 x = large_.whole, y = small_.whole;
    return (x > 0x1.5e8add236a58fp-1) & (x <= 0x1.07e0f66afed07p+0) & (abs(fma(y, y, fma(x, x, all(-1.0)))) <= 0.0625);
  }
  // Then this is less one, in two parts.
  Pair<D4> beyond_one() const {
    auto others = [](const Parts& x) -> Pair<D4> {
      Parts rest(x.rest);
      D4 a = 2 * (rest.head * x.head), b = fma(rest.head, rest.head, 2 * (rest.rest * x.head)), sum = a + b;
      return {sum, (b + (a - sum)) + fma(rest.rest, rest.rest, 2 * (rest.rest * rest.head))};
    };
    auto [of_large, of_large_rest] = others(large_);
    auto [of_small, of_small_rest] = others(small_);
    auto [first, first_lost] = two_sum(heads_ - 1, heads_rest_);
    auto [second, second_lost] = two_sum(first, of_large);
    auto [sum, lost] = two_sum(second, of_small);
    return {sum, of_small_rest + (of_large_rest + (lost + (second_lost + first_lost)))};
  }
};

// A positive normal number as 2^exponent fraction.
D4 exponent(D4 x) { return D4(U4(x) >> 52 | U4(all(0x1p52))) - (0x1p52 + 1023); }
D4 fraction(D4 x) { return D4((L4(x) & 0xfffffffffffff) | L4(all(1.0))); }

// Each accuracy has polynomials for the logarithm of a norm, near one and elsewhere.
template <class Method> struct Ln : Unary<PuxComplex16> {
  using Environment = MixedEnvironment;
  using Angle = typename Method::Angle;

  L4 lanes(Complex<D4> z, Complex<D4>& y) const {
    L4 rare = either_outside(z.im, z.re, least, most);
    z = harmless(z, rare);
    Norm norm(z);
    L4 near_one = norm.near_one();
    auto [beyond_one, rest] = norm.beyond_one();
    D4 d = only(near_one, beyond_one);  // powers of a large number would overflow
    y.re = 0.5 * (near_one ? d + fma(d * d, Method::near_one(d), rest) : Method::any(norm));
    Angle().lanes(z.im, z.re, y.im);

    // Flushing takes the second part from a tiny number in two parts. Only then is this product 0.
    return rare | ((near_one ? d : Method::least_in_two_parts(norm, y.im)) * 0x1p-64 == 0);
  }
  // On the axes every accuracy is high.
  static constexpr bool has_slow_lanes = true;
  L4 slow_lanes(Complex<D4> z, Complex<D4>& y) const { return evaluate<ln_on_axis>(y, z); }
  void rare(PuxComplex16 z, PuxComplex16& y) const { y = qor_pux_kernel_clog_scalar(as_read(z)); }

 private:
  static constexpr double least = 0x1p-500, most = 0x1.fffffffffffffp+499;
};

template <D4 curve(D4)> struct FromTable {
  static D4 any(const Norm& norm) {
    auto [value, value_rest] = norm.value();
    D4 m = fraction(value), head = (m + 0x1p21) - 0x1p21;
    D4 scale = D4(U4(all(0x1p1023)) - (U4(value) >> 52 << 52));
    D4 rest = fma(value_rest, scale, m - head);
    auto [log, log_rest, reciprocal, unused] = rows(ln_of_norm, L4(m + (0x1p46 + 1)) & 127);

    D4 large = fma(head, reciprocal, all(-1.0)), r = fma(rest, reciprocal, large), octaves = exponent(value);
    D4 small = fma(rest, reciprocal, fma(octaves, all(0x1.ef35793c7673p-45), log_rest));
    return (fma(octaves, all(0x1.62e42fefa38p-1), log) + large) + fma(curve(r), r * r, small);
  }
};

D4 curve_ha(D4 r) {
  return polynomial(r, -0x1.000b405a2836dp-3, 0x1.249c02481059dp-3, -0x1.555555228b38fp-3, 0x1.9999997b36c81p-3,
                    -0x1.0000000000262p-2, 0x1.5555555555613p-2, -0.5);
}
struct HA : FromTable<curve_ha> {
  using Angle = DAtan2HA;
  static D4 least_in_two_parts(const Norm& norm, D4 angle) { return min(norm.rounded(), abs(angle)); }
  static D4 near_one(D4 d) {
    return polynomial(d, 0x1.7820e9766e2bp-4, -0x1.9d5cf64c0cd03p-4, 0x1.c71826ba0ddf7p-4, -0x1.fffc27495ce53p-4,
                      0x1.24924a446d63p-3, -0x1.555556314a98ep-3, 0x1.9999999955b1dp-3, -0x1.ffffffffd7e87p-3,
                      0x1.5555555555584p-2, -0x1.0000000000008p-1);
  }
};

D4 curve_la(D4 r) {
  return polynomial(r, 0x1.1c14b148dc8dcp-3, -0x1.5538cce361ae5p-3, 0x1.99996a49acec3p-3, -0x1.ffffffd84a062p-3,
                    0x1.555555554daabp-2, -0x1.ffffffffffffp-2);
}
struct LA : FromTable<curve_la> {
  using Angle = DAtan2LA;
  static D4 least_in_two_parts(const Norm& norm, D4) { return norm.rounded(); }
  static D4 near_one(D4 d) {
    return polynomial(d, -0x1.9d43ee94fe2fcp-4, 0x1.cac65688071e1p-4, -0x1.fffc5bb8bc335p-4, 0x1.2490ad3e330cbp-3,
                      -0x1.5555561f1e3e6p-3, 0x1.99999a2d22d18p-3, -0x1.ffffffffdc885p-3, 0x1.555555554c16cp-2,
                      -0x1.0000000000007p-1);
  }
};

struct EP {
  using Angle = DAtan2EP;
  static D4 least_in_two_parts(const Norm&, D4) { return all(1.0); }
  static D4 near_one(D4 d) {
    return polynomial(d, -0x1.570ed54c3decep-3, 0x1.9b52e67c4d001p-3, -0x1.ffff296d2991fp-3, 0x1.5555025388a5ep-2,
                      -0x1.000000065cc63p-1);
  }
  // From the nearest c = 1 + j/256. Some bits are set so that halves between two of them go up.
  static D4 any(const Norm& norm) {
    D4 value = norm.rounded(), m = fraction(value), up = D4(L4(m) | 0x3ff003ff000003ff), c = (up + 0x1p44) - 0x1p44;
    auto [log, reciprocal] = rows(ln_of_norm_ep, L4((U4(value) >> 32 & 0xff800) + 0x800) >> 12);
    D4 r = (m - c) * reciprocal, p = polynomial(r, 0x1.5555856df3d52p-2, -0x1.0000180c4e9adp-1, 0x1.ffffffffff65dp-1);
    return fma(r, p, fma(all(0x1.62e42fefa39efp-1), exponent(value), log));
  }
};

}  // namespace

PUX_UNARY(zLn, L9LAynn, Ln<LA>)
PUX_UNARY(zLn, L9HAynn, Ln<HA>)
PUX_UNARY(zLn, L9EPnnn, Ln<EP>)
PUX_RECORD(z, Ln, L9LAynn, L9HAynn, L9EPnnn, 20.0, 30.0, 14.0)
