// atan(x)/pi and atan2(a, b)/pi in double precision.
#include "vector_math/exports.h"
#include "vector_math/kernels/inverse_trigonometric/angle.h"
#include "vector_math/kernels/inverse_trigonometric/datan.h"

namespace {

constexpr double pi = 0x1.921fb54442d18p+1, pi_rest = 0x1.1a62633145c07p-53;

// High accuracy: the angle near one of five, with pi joined to the bottom of the quotient.
struct NearFive {
  D4 angle, quotient;
  L4 tiny;  // the quotient, though positive
};
inline NearFive near_five(D4 a, D4 b) {
  static constexpr OfPlaces heads(0x1.2e4051d9df308p-3, 0.25, 0x1.40574872217afp-2, 0.5);
  static constexpr OfPlaces rests(0x1.995a23db6b8d4p-57, 0, -0x1.03ac36994c04ep-56, 0);
  auto [top, bottom, place] = near_place(a, b);
  D4 head = pi * bottom, rest = fma(all(pi_rest), bottom, fma(all(pi), bottom, -head));
  D4 r = reciprocal<2>(head);
  r = fma(fma(-rest, r, fma(-r, head, all(1.0))), r, r);
  D4 t = top * r, t_rest = r * fma(-t, rest, fma(-t, head, top));

  D4 s = pi * t * (pi * t), s2 = s * s;
  auto [odd, even] = terms(s2);
  return {heads[place] + (t + ((t_rest + rests[place]) + t * (odd * s + even * s2))), t, (t < 0x1p-906) & (top > 0)};
}
inline D4 angle_near_five(D4 a, D4 b) { return near_five(a, b).angle; }

// Where that quotient isn't positive, the angle is computed to more bits. Largest error found: 0.8 ulp.
struct Atan2piHA : Atan2pi<double> {
  L4 lanes(D4 a, D4 b, D4& y) const {
    L4 rare = either_outside(a, b, 0x1p-906, 0x1.fffffffffffffp+960);
    auto [near, quotient, tiny] = near_five(abs(a), abs(b));
    // Steeper points than 2^60 give 1/2 too, but their slope may overflow.
    b = with_sign(max(abs(b), fma(abs(a), all(0x1p-60), all(0x1p-1000))), b);
    y = quotient > 0 ? placed(near, a, b, 1) : with_sign(half_turns(angle(abs(a), b)), a);
    return rare | tiny;
  }
};

// The others: a quotient from the estimate r of an inverse, whose error is e, with two or four terms of e's series.
inline D4 quick_quotient(D4 top, D4 bottom) {
  D4 r = estimated_inverse(bottom), e = bottom * r - 1.0;
  return top * (e * (e - 1.0) * r + r);
}
inline D4 low_accuracy_quotient(D4 top, D4 bottom) {
  D4 r = estimated_inverse(bottom), upper = D4(L4(bottom) & -0x100000000), e = (bottom - upper) * r + (upper * r - 1.0);
  return top * (r + r * (e * (e * (e * (e - 1.0) + 1.0) - 1.0)));
}

inline D4 many_terms(D4 s) {
  return polynomial(s, -0x1.435d571d7fb69p-19, 0x1.ee969b7db1149p-16, -0x1.6798a20dc9977p-13, 0x1.4c3c0c907686fp-11,
                    -0x1.b8ddb0f1cd2c5p-10, 0x1.c3a72776ac84dp-9, -0x1.78ac56b6fecf2p-8, 0x1.0bad5cf20a9edp-7,
                    -0x1.5278cbef8b02ep-7, 0x1.8ca8ee19b9723p-7, -0x1.be48c140df0c8p-7, 0x1.eea5306d0465fp-7,
                    -0x1.124120821ba9dp-6, 0x1.32bc4f824f7c6p-6, -0x1.5bac83a460e3ep-6, 0x1.912af904b4dd1p-6,
                    -0x1.da1baa68634ecp-6, 0x1.21bb94433ed0ap-5, -0x1.7483758df91cfp-5, 0x1.04c26be3af8d5p-4,
                    -0x1.b2995e7b7b5edp-4, 0x1.45f306dc9c883p-2);
}
inline D4 few_terms(D4 s) {
  return ten_terms(s, {0x1.45f306cf77b05p-2, -0x1.b299337e33714p-4, 0x1.04bc92a8107f5p-4, -0x1.73e3559d3a6f6p-5,
                       0x1.1d4b346c946cdp-5, -0x1.b4b49880fa76p-6, 0x1.2bcdb8589ee51p-6, -0x1.4094eca14a044p-7,
                       0x1.bde7db93e8b55p-9, -0x1.2329940f01541p-11});
}

constexpr double least = 0x1p-1020, most = 0x1.fffffffffffffp+992;
constexpr auto low_accuracy = near_two<D4, low_accuracy_quotient, many_terms>;
constexpr auto enhanced_performance = near_two<D4, quick_quotient, few_terms>;

// Largest error found: 0.83 ulp.
struct AtanpiHA : AtanpiFrom<double, angle_near_five, least_corrected<double>, 0x1.fffffffffffffp+1020> {
  static constexpr bool has_slow_lanes = true;
  L4 slow_lanes(D4 x, D4& y) const {
    y = with_sign(with_gradual_underflow(angle_near_five, abs(x), all(1.0)), x);
    return outside(x, 0x1p-994, 0x1.fffffffffffffp+1020) < 0;
  }
};
using AtanpiLA = AtanpiFrom<double, low_accuracy, least, most>;          // 2.9 ulp
using AtanpiEP = AtanpiFrom<double, enhanced_performance, least, most>;  // largest relative error: 2.5e-9

// The quotients correct the larger coordinate and its inverse.
template <D4 angle(D4, D4)> struct Atan2piNearTwo : Atan2piFrom<double, angle, least, most> {
  static L4 fragile(D4 a, D4 b) { return either_outside(a, b, least_corrected<double>, 1 / least_corrected<double>); }
};
using Atan2piLA = FlushSafe<Atan2piNearTwo<low_accuracy>>;          // 3.3 ulp
using Atan2piEP = FlushSafe<Atan2piNearTwo<enhanced_performance>>;  // relative: 2.5e-9

}  // namespace

PUX_UNARY(dAtanpi, L9LAynn, AtanpiLA)
PUX_UNARY(dAtanpi, L9HAynn, AtanpiHA)
PUX_UNARY(dAtanpi, L9EPnnn, AtanpiEP)
PUX_RECORD(d, Atanpi, L9LAynn, L9HAynn, L9EPnnn, 8.1, 15.9, 5.3)

PUX_BINARY(dAtan2pi, L9LAynn, Atan2piLA)
PUX_BINARY(dAtan2pi, L9HAynn, Atan2piHA)
PUX_BINARY(dAtan2pi, L9EPnnn, Atan2piEP)
PUX_RECORD(d, Atan2pi, L9LAynn, L9HAynn, L9EPnnn, 9.6, 35.1, 7.2)
