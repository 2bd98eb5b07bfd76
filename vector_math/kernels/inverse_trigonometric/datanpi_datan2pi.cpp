// atan(x)/pi and atan2(a, b)/pi in double precision.
#include "vector_math/exports.h"
#include "vector_math/kernels/inverse_trigonometric/angle.h"
#include "vector_math/kernels/inverse_trigonometric/datan.h"
#include "vector_math/kernels/inverse_trigonometric/flush_safe.h"

namespace {

// High accuracy, from five breakpoints: atan(c)/pi + u + u p, with u = t/pi and p = atan(t)/t - 1.
struct AngleAndQuotient {
  D4 angle, u;
};
inline AngleAndQuotient beyond_breakpoint(const DoubleReduction& reduction) {
  // atan(c)/pi in two parts.
  static constexpr DoublePerBreakpoint heads(0x1.2e4051d9df308p-3, 0.25, 0x1.40574872217afp-2, 0.5);
  static constexpr DoublePerBreakpoint rests(0x1.995a23db6b8d4p-57, 0, -0x1.03ac36994c04ep-56, 0);
  auto [top, bottom, breakpoint] = reduction;

  // pi bottom = d + d_rest. One more of Newton's steps gives its inverse, and top over it is u + u_rest.
  auto [d, lost] = two_product(all(pi<double>), bottom);
  D4 d_rest = fma(all(pi_rest<double>), bottom, lost), inverse = reciprocal<2>(d);
  inverse = fma(fma(-d_rest, inverse, fma(-inverse, d, all(1.0))), inverse, inverse);
  D4 u = top * inverse, u_rest = inverse * fma(-u, d_rest, fma(-u, d, top));

  D4 t = pi<double> * u, s = t * t, s2 = s * s;
  auto [odd, even] = atan_terms(s2);
  return {heads[breakpoint] + (u + ((u_rest + rests[breakpoint]) + u * (odd * s + even * s2))), u};
}
inline D4 from_five_breakpoints(D4 a, D4 b) { return beyond_breakpoint(nearest_breakpoint(a, b)).angle; }

// The lanes do sizes from 2^-994, and as far as pi x and its inverse are normal numbers.
// Largest error found: 0.92 ulp at 0x1.a67f590d660f4p-2.
constexpr double least_of_atanpi = 0x1p-994, largest_of_atanpi = 0x1.fffffffffffffp+1020;
struct AtanpiHA : AtanpiFrom<double, from_five_breakpoints, least_corrected<double>, largest_of_atanpi> {
  static constexpr bool has_slow_lanes = true;
  L4 slow_lanes(D4 x, D4& y) const {
    y = with_sign(with_gradual_underflow(from_five_breakpoints, abs(x), all(1.0)), x);
    return outside(x, least_of_atanpi, largest_of_atanpi) < 0;
  }
};

// Two methods share the work: beyond_breakpoint() where the slope lies above its breakpoint's, so that u is positive,
// and arctangent() elsewhere. Neighbouring lanes often differ in that, so each lane computes both and takes one.
// Largest error found: 0.96 ulp at (-0x1.b9f2012d2584bp-9, 0x1.0f3184774d41bp-7).
struct Atan2piHA : Atan2pi<double> {
  // For coordinates, and for u. Within these no rest that counts is subnormal.
  static constexpr double least = 0x1p-906, largest = 0x1.fffffffffffffp+960;
  static constexpr int together = 2;  // more would spill

  L4 lanes(D4 a, D4 b, D4& y) const {
    // Points steeper than 2^60 give 1/2 too, but their slope may overflow; and no x may be 0.
    D4 x = max(abs(b), fma(abs(a), all(0x1p-60), all(0x1p-1000)));
    D4 by_table = with_sign(in_half_turns(on_side_of(b, arctangent(abs(a), x))), a);

    DoubleReduction reduction = nearest_breakpoint(abs(a), abs(b));
    auto [size, u] = beyond_breakpoint(reduction);
    y = u > 0 ? in_quadrant(size, a, b, 1) : by_table;
    return either_outside(a, b, least, largest) | ((u < least) & (reduction.top > 0));
  }
};

// The others, from two breakpoints. With an estimate r = (1 + e)/bottom, the inverse is r (1 - e + e^2 - ...).
inline D4 quotient_ep(D4 top, D4 bottom) {
  D4 r = estimated_inverse(bottom), e = bottom * r - 1.0;
  return top * (e * (e - 1.0) * r + r);
}
inline D4 quotient_la(D4 top, D4 bottom) {
  D4 r = estimated_inverse(bottom), head = without_last_bits<32>(bottom);  // head r is exact
  D4 e = (bottom - head) * r + (head * r - 1.0);
  return top * (r + r * (e * (e * (e * (e - 1.0) + 1.0) - 1.0)));
}

// atan(t)/(pi t) for s = t^2 up to 1.
inline D4 ratio_la(D4 s) {
  return polynomial(s, -0x1.435d571d7fb69p-19, 0x1.ee969b7db1149p-16, -0x1.6798a20dc9977p-13, 0x1.4c3c0c907686fp-11,
                    -0x1.b8ddb0f1cd2c5p-10, 0x1.c3a72776ac84dp-9, -0x1.78ac56b6fecf2p-8, 0x1.0bad5cf20a9edp-7,
                    -0x1.5278cbef8b02ep-7, 0x1.8ca8ee19b9723p-7, -0x1.be48c140df0c8p-7, 0x1.eea5306d0465fp-7,
                    -0x1.124120821ba9dp-6, 0x1.32bc4f824f7c6p-6, -0x1.5bac83a460e3ep-6, 0x1.912af904b4dd1p-6,
                    -0x1.da1baa68634ecp-6, 0x1.21bb94433ed0ap-5, -0x1.7483758df91cfp-5, 0x1.04c26be3af8d5p-4,
                    -0x1.b2995e7b7b5edp-4, inverse_pi<double>);
}
inline D4 ratio_ep(D4 s) {
  return ten_terms(s, {0x1.45f306cf77b05p-2, -0x1.b299337e33714p-4, 0x1.04bc92a8107f5p-4, -0x1.73e3559d3a6f6p-5,
                       0x1.1d4b346c946cdp-5, -0x1.b4b49880fa76p-6, 0x1.2bcdb8589ee51p-6, -0x1.4094eca14a044p-7,
                       0x1.bde7db93e8b55p-9, -0x1.2329940f01541p-11});
}

constexpr auto low_accuracy = half_turns_from_two_breakpoints<D4, quotient_la, ratio_la>;
constexpr auto enhanced_performance = half_turns_from_two_breakpoints<D4, quotient_ep, ratio_ep>;

// Flushing may take the low part of a tiny bottom, or the correction of a huge one's inverse.
template <Formula<D4> angle> struct FragileAtan2pi : Atan2piFrom<double, angle> {
  static L4 fragile(D4 a, D4 b) { return either_outside(a, b, least_corrected<double>, 1 / least_corrected<double>); }
};

// Largest error found: 3.05 ulp at -0x1.ffc77f45e944dp-1.
using AtanpiLA = AtanpiFrom<double, low_accuracy>;

// Largest relative error found: 2.5e-9 at 0x1.4381800f3e44fp-22.
using AtanpiEP = AtanpiFrom<double, enhanced_performance>;

// Largest error found: 4.01 ulp at (0x1.fe23d80d1f7cfp+9, 0x1.fe23dde88eae1p+9).
using Atan2piLA = SafeAtan2<FragileAtan2pi<low_accuracy>>;

// Largest relative error found: 2.5e-9 at (0x1.2a626d7b4bep-1, 0x1.e67e78e817cdp+1).
using Atan2piEP = SafeAtan2<FragileAtan2pi<enhanced_performance>>;

}  // namespace

PUX_UNARY(dAtanpi, L9LAynn, AtanpiLA)
PUX_UNARY(dAtanpi, L9HAynn, AtanpiHA)
PUX_UNARY(dAtanpi, L9EPnnn, AtanpiEP)
PUX_RECORD(d, Atanpi, L9LAynn, L9HAynn, L9EPnnn, 8.1, 15.9, 5.3)

PUX_BINARY(dAtan2pi, L9LAynn, Atan2piLA)
PUX_BINARY(dAtan2pi, L9HAynn, Atan2piHA)
PUX_BINARY(dAtan2pi, L9EPnnn, Atan2piEP)
PUX_RECORD(d, Atan2pi, L9LAynn, L9HAynn, L9EPnnn, 9.6, 35.1, 7.2)
