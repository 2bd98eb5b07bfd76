// atan(x)/pi and atan2(a, b)/pi in single precision.
#include "vector_math/exports.h"
#include "vector_math/kernels/inverse_trigonometric/satan.h"

namespace {

constexpr double inverse_pi = 0x1.45f306dc9c883p-2;

// a/b for the processor's estimate r of 1/b.
inline D4 quotient(D4 a, D4 b, D4 r) {
  D4 product = r * b, next = 2.0 - product;
  return a * ((product * product + (next - product)) * next * r);
}

// High accuracy: the angle near one of five, with the quotient over pi in two parts. The head is rounded, or cut.
template <bool cut> F8 near_five(F8 a, F8 b) {
  static constexpr OfAngles heads(0, 0x1.2e4052p-3f, 0.25f, 0x1.68dfd8p-2f, 0.5f);
  static constexpr OfAngles rests(0, -0x1.31067cp-30f, 0, -0x1.d9df3p-27f, 0);
  auto [top, bottom, angle] = reduced(a, b);
  F8 r = reciprocal(bottom);
  D4 low = quotient(lower(top), lower(bottom), lower(r)), high = quotient(upper(top), upper(bottom), upper(r));
  F8 t = narrowed(low, high);
  low *= inverse_pi, high *= inverse_pi;
  auto leading = [](D4 v) { return D4(L4(v) & -0x20000000); };
  F8 head = cut ? narrowed(leading(low), leading(high)) : narrowed(low, high);
  F8 rest = cut ? narrowed(low - leading(low), high - leading(high)) : narrowed(low - lower(head), high - upper(head));

  F8 s = t * t, s2 = s * s, start = heads[angle], whole = head + start, lost = head - (whole - start);
  auto [odd, even] = terms(s2);
  return whole + (lost + fma(s * odd + s2 * even, head, rest + rests[angle]));
}

// The others.
inline F8 quick_quotient(F8 top, F8 bottom) {
  F8 r = reciprocal(bottom);
  return top * (r * (2.0f - r * bottom));
}
inline F8 exact_quotient(F8 top, F8 bottom) { return top / bottom; }

inline F8 nine_terms(F8 s) {
  return polynomial(s, 0x1.c5b7eap-11f, -0x1.44ddb4p-8f, 0x1.b5648cp-7f, -0x1.843d7cp-6f, 0x1.14cae8p-5f,
                    -0x1.7236c8p-5f, 0x1.04a774p-4f, -0x1.b29866p-4f, 0x1.45f306p-2f);
}
inline F8 four_terms(F8 s) {
  F8 s2 = s * s;
  return fma(s, fma(s2, all(-0x1.c5fdap-7f), all(-0x1.a8649ap-4f)), fma(s2, all(0x1.930f9ap-5f), all(0x1.45e046p-2f)));
}

template <F8 angle(F8, F8)> using Atanpi = AtanpiFrom<float, angle, 0x1p-125f, most>;
template <F8 angle(F8, F8), float least = 0x1p-125f> using Atan2piOf = Atan2piFrom<float, angle, least, most>;

using AtanpiHA = Atanpi<near_five<true>>;                           // largest error found: 0.76 ulp
using AtanpiLA = Atanpi<near_two<F8, quick_quotient, nine_terms>>;  // 3.3 ulp
using AtanpiEP = Atanpi<near_two<F8, quick_quotient, four_terms>>;  // largest relative error: 2.3e-4

using Atan2piHA = Atan2piOf<near_five<false>, 0x1p-103f>;               // 0.84 ulp
using Atan2piLA = Atan2piOf<near_two<F8, exact_quotient, nine_terms>>;  // 2.8 ulp
using Atan2piEP = Atan2piOf<near_two<F8, quick_quotient, four_terms>>;  // relative: 2.3e-4

}  // namespace

PUX_UNARY(sAtanpi, L9LAynn, AtanpiLA)
PUX_UNARY(sAtanpi, L9HAynn, AtanpiHA)
PUX_UNARY(sAtanpi, L9EPnnn, AtanpiEP)
PUX_RECORD(s, Atanpi, L9LAynn, L9HAynn, L9EPnnn, 2.279, 7.290, 1.853)

PUX_BINARY(sAtan2pi, L9LAynn, Atan2piLA)
PUX_BINARY(sAtan2pi, L9HAynn, Atan2piHA)
PUX_BINARY(sAtan2pi, L9EPnnn, Atan2piEP)
PUX_RECORD(s, Atan2pi, L9LAynn, L9HAynn, L9EPnnn, 2.796, 8.886, 2.506)
