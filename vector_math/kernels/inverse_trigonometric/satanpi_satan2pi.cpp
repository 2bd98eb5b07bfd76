// atan(x)/pi and atan2(a, b)/pi in single precision.
#include "vector_math/exports.h"
#include "vector_math/kernels/inverse_trigonometric/satan.h"
#include "vector_math/two_part.h"

namespace {

// top/bottom from the estimate r of 1/bottom. With p = r bottom = 1 - e, the inverse is r (1 + e^2)(1 + e).
inline D4 refined_quotient(D4 top, D4 bottom, D4 r) {
  D4 p = r * bottom, one_plus_e = 2.0 - p;
  return top * ((p * p + (one_plus_e - p)) * one_plus_e * r);
}

// Eight doubles as floats in two parts. The heads are cut short or rounded.
template <bool cut> Pair<F8> in_two_parts(D4 low, D4 high) {
  constexpr int spare_bits = Format<double>::fraction_bits - Format<float>::fraction_bits;
  if constexpr (cut) {
    D4 low_head = without_last_bits<spare_bits>(low), high_head = without_last_bits<spare_bits>(high);
    return {narrowed(low_head, high_head), narrowed(low - low_head, high - high_head)};
  }
  F8 head = narrowed(low, high);
  return {head, narrowed(low - lower(head), high - upper(head))};
}

// High accuracy, from five breakpoints: atan(c)/pi + u + u p, with u = t/pi and p = atan(t)/t - 1.
template <bool cut> F8 from_five_breakpoints(F8 a, F8 b) {
  // atan(c)/pi in two parts.
  static constexpr FloatPerBreakpoint heads(0, 0x1.2e4052p-3f, 0.25f, 0x1.68dfd8p-2f, 0.5f);
  static constexpr FloatPerBreakpoint rests(0, -0x1.31067cp-30f, 0, -0x1.d9df3p-27f, 0);
  auto [top, bottom, breakpoint] = nearest_breakpoint(a, b);

  // t and u come from double precision.
  F8 r = estimated_inverse(bottom);
  D4 low = refined_quotient(lower(top), lower(bottom), lower(r));
  D4 high = refined_quotient(upper(top), upper(bottom), upper(r));
  F8 t = narrowed(low, high);
  auto [u, u_rest] = in_two_parts<cut>(low * inverse_pi<double>, high * inverse_pi<double>);

  F8 s = t * t, s2 = s * s;
  auto [odd, even] = atan_terms(s2);
  auto [sum, lost] = fast_two_sum(heads[breakpoint], u);
  return sum + (lost + fma(s * odd + s2 * even, u, u_rest + rests[breakpoint]));
}

// The others, from two. One of Newton's steps, without fused operations, gives the quotient.
inline F8 unfused_quotient(F8 top, F8 bottom) {
  F8 r = estimated_inverse(bottom);
  return top * (r * (2.0f - r * bottom));
}

// atan(t)/(pi t) for s = t^2 up to 1.
inline F8 ratio_la(F8 s) {
  return polynomial(s, 0x1.c5b7eap-11f, -0x1.44ddb4p-8f, 0x1.b5648cp-7f, -0x1.843d7cp-6f, 0x1.14cae8p-5f,
                    -0x1.7236c8p-5f, 0x1.04a774p-4f, -0x1.b29866p-4f, inverse_pi<float>);
}
inline F8 ratio_ep(F8 s) {
  F8 s2 = s * s;
  return fma(s, polynomial(s2, -0x1.c5fdap-7f, -0x1.a8649ap-4f), polynomial(s2, 0x1.930f9ap-5f, 0x1.45e046p-2f));
}

// Largest error found: 0.76 ulp at -0x1.809d08p-2.
// Tiny results, whose rests underflow, are up to 1 ulp off.
using AtanpiHA = AtanpiFrom<float, from_five_breakpoints<true>>;

// Largest error found: 3.3 ulp at -0x1.9151d2p-8.
using AtanpiLA = AtanpiFrom<float, half_turns_from_two_breakpoints<F8, unfused_quotient, ratio_la>>;

// Largest relative error found: 2.3e-4 at -0x1.0706c8p-10.
using AtanpiEP = AtanpiFrom<float, half_turns_from_two_breakpoints<F8, unfused_quotient, ratio_ep>>;

// From 2^-103 on, a coordinate's last place is a normal number.
// Largest error found: 0.84 ulp at (0x1.3dae9ap+69, -0x1.8a2b38p+68).
using Atan2piHA = Atan2piFrom<float, from_five_breakpoints<false>, 0x1p-103f>;

// Largest error found: 2.95 ulp at (-0x1.671cd2p-8, 0x1.699846p-8).
using Atan2piLA = Atan2piFrom<float, half_turns_from_two_breakpoints<F8, rounded_quotient, ratio_la>>;

// Largest relative error found: 2.3e-4 at (-0x1.f6387ap-1, 0x1.7932a6p+95).
using Atan2piEP = Atan2piFrom<float, half_turns_from_two_breakpoints<F8, unfused_quotient, ratio_ep>>;

}  // namespace

PUX_UNARY(sAtanpi, L9LAynn, AtanpiLA)
PUX_UNARY(sAtanpi, L9HAynn, AtanpiHA)
PUX_UNARY(sAtanpi, L9EPnnn, AtanpiEP)
PUX_RECORD(s, Atanpi, L9LAynn, L9HAynn, L9EPnnn, 2.279, 7.290, 1.853)

PUX_BINARY(sAtan2pi, L9LAynn, Atan2piLA)
PUX_BINARY(sAtan2pi, L9HAynn, Atan2piHA)
PUX_BINARY(sAtan2pi, L9EPnnn, Atan2piEP)
PUX_RECORD(s, Atan2pi, L9LAynn, L9HAynn, L9EPnnn, 2.796, 8.886, 2.506)
