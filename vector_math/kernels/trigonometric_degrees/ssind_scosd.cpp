// The sine and cosine of degrees in single precision.
#include "vector_math/kernels/trigonometric_degrees/degrees.h"

namespace {

// 2^24 + 90. Further on, the roundings in half_turns_in() would take its rest too far beyond 90 degrees.
constexpr float PUX_SDEG_FAST_LIMIT = 16777306;

// 1/180, and the float before it.
constexpr float PUX_SDEG_RCP180 = 1 / 180.0f, PUX_SDEG_RCP180_DOWN = 0x1.6c16cp-8f;

// In radians, sin r = r + r^3 p(r^2). These are p's coefficients, the highest first.
constexpr double PUX_SDEG_HA_COEFFS[] = {-0x1.9a6887e356dfp-26, 0x1.717080264d47cp-19, -0x1.a017d9a0553b1p-13,
                                         0x1.11110c4a013b4p-7, -0x1.555555476967cp-3};
constexpr float PUX_SDEG_LA_COEFFS[] = {0x1.5d8676p-19f, -0x1.9f6d8ap-13f, 0x1.110ecep-7f, -0x1.55554cp-3f};
constexpr float PUX_SDEG_EP_COEFFS[] = {0x1.f0634ap-8f, -0x1.53e37cp-3f};

template <bool cosine> F8 in_double_precision(F8 a) {
  auto [n, sign] = half_turns_in<cosine>(a, PUX_SDEG_RCP180);
  auto sine_of_rest = [](D4 a, D4 n) {
    D4 r = fma(n, all(-180.0), a) * degree<double>, square = r * r;
    return fma(square * polynomial(square, PUX_SDEG_HA_COEFFS), r, r);
  };
  return negated_by(sign, via_double(sine_of_rest, a, n)) + 0.0f;  // no zero is negative
}

template <bool cosine> F8 in_single_precision(F8 a, float inverse_180, const auto& coefficients) {
  auto [n, sign] = half_turns_in<cosine>(a, inverse_180);
  F8 r = fma(n, all(-180.0f), a) * degree<float>, square = r * r;
  r = negated_by(sign, r);
  return fma(square * polynomial(square, coefficients), r, r);
}

// Beyond the limit, all have high accuracy.
template <bool cosine> struct SindOrCosd : Unary<float> {
  static constexpr const char* name = cosine ? "vsCosd" : "vsSind";
  static constexpr bool even = cosine;
  static constexpr float limit = PUX_SDEG_FAST_LIMIT;
  static constexpr bool caps_size = false;
  static F8 of_any(F8 a) { return in_double_precision<cosine>(without_most_turns(a)); }
};

// Largest error found: 0.501 ulp for sSind at -0x1.6fc2d4p+15.
template <bool cosine> struct HighAccuracy : SindOrCosd<cosine> {
  static F8 of_small(F8 a) { return in_double_precision<cosine>(a); }
};

// Largest error found: 2.03 ulp for sCosd at -0x1.3a3cbp+2.
template <bool cosine> struct LowAccuracy : SindOrCosd<cosine> {
  static F8 of_small(F8 a) { return in_single_precision<cosine>(a, PUX_SDEG_RCP180, PUX_SDEG_LA_COEFFS); }
};

// The cosine is kept from -1 to 1. Largest relative error found: 2.2e-4 for sSind at -0x1.4c3c8cp+15.
template <bool cosine> struct EnhancedPerformance : SindOrCosd<cosine> {
  static F8 of_small(F8 a) {
    F8 y = in_single_precision<cosine>(a, cosine ? PUX_SDEG_RCP180_DOWN : PUX_SDEG_RCP180, PUX_SDEG_EP_COEFFS);
    return cosine ? max(min(y, all(1.0f)), all(-1.0f)) : y;
  }
};

}  // namespace

PUX_UNARY(sSind, L9LAynn, OfDegrees<LowAccuracy<false>>)
PUX_UNARY(sSind, L9HAynn, OfDegrees<HighAccuracy<false>>)
PUX_UNARY(sSind, L9EPnnn, OfDegrees<EnhancedPerformance<false>>)
PUX_RECORD(s, Sind, L9LAynn, L9HAynn, L9EPnnn, 1.296, 2.728, 1.115)
PUX_UNARY(sCosd, L9LAynn, OfDegrees<LowAccuracy<true>>)
PUX_UNARY(sCosd, L9HAynn, OfDegrees<HighAccuracy<true>>)
PUX_UNARY(sCosd, L9EPnnn, OfDegrees<EnhancedPerformance<true>>)
PUX_RECORD(s, Cosd, L9LAynn, L9HAynn, L9EPnnn, 1.385, 3.429, 1.158)
