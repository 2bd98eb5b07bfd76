// The sine and cosine of degrees in single precision.
#include "vector_math/kernels/trigonometric_degrees/degrees.h"

namespace {

using Angles = Degrees<float>;

template <bool cosine> struct Wave : Unary<float> {
  static constexpr const char* name = cosine ? "vsCosd" : "vsSind";
  static constexpr bool even = cosine, clamps = false;
  static constexpr float limit = 16777306;

  // With high accuracy, in double precision. Beyond the limit it serves for all accuracies.
  static F8 accurate(F8 a) {
    auto [n, turned] = Angles::half_turns<cosine>(a);
    auto sine = [](D4 a, D4 n) {
      D4 r = fma(n, all(-180.0), a) * Degrees<double>::degree, square = r * r;
      D4 p = polynomial(square, -0x1.9a6887e356dfp-26, 0x1.717080264d47cp-19, -0x1.a017d9a0553b1p-13,
                        0x1.11110c4a013b4p-7, -0x1.555555476967cp-3);
      return fma(square * p, r, r);
    };
    F8 y = narrowed(sine(lower(a), lower(n)), sine(upper(a), upper(n)));
    return F8(I8(y) ^ turned) + 0.0f;  // no zero is negative
  }
  static F8 any(F8 a) { return accurate(Angles::few_turns(a)); }

  template <class... C> static F8 quick(F8 a, float to_a_degree, C... coefficients) {
    auto [n, turned] = Angles::half_turns<cosine>(a, to_a_degree);
    F8 r = fma(n, all(-180.0f), a) * Angles::degree, square = r * r, p = polynomial(square, coefficients...);
    r = F8(I8(r) ^ turned);
    return fma(square * p, r, r);
  }
};

// Largest error found: 0.501 ulp.
template <bool cosine> struct WaveHA : Wave<cosine> {
  static F8 near(F8 a) { return WaveHA::accurate(a); }
};

// Largest error found: 2.0 ulp.
template <bool cosine> struct WaveLA : Wave<cosine> {
  static F8 near(F8 a) {
    return WaveLA::quick(a, 1 / 180.0f, 0x1.5d8676p-19f, -0x1.9f6d8ap-13f, 0x1.110ecep-7f, -0x1.55554cp-3f);
  }
};

// Largest relative error: 2.2e-4.
template <bool cosine> struct WaveEP : Wave<cosine> {
  static F8 near(F8 a) {
    F8 y = WaveEP::quick(a, cosine ? 0x1.6c16cp-8f : 1 / 180.0f, 0x1.f0634ap-8f, -0x1.53e37cp-3f);
    return cosine ? max(min(y, all(1.0f)), all(-1.0f)) : y;
  }
};

}  // namespace

PUX_UNARY(sSind, L9LAynn, OfDegrees<WaveLA<false>>)
PUX_UNARY(sSind, L9HAynn, OfDegrees<WaveHA<false>>)
PUX_UNARY(sSind, L9EPnnn, OfDegrees<WaveEP<false>>)
PUX_RECORD(s, Sind, L9LAynn, L9HAynn, L9EPnnn, 1.296, 2.728, 1.115)
PUX_UNARY(sCosd, L9LAynn, OfDegrees<WaveLA<true>>)
PUX_UNARY(sCosd, L9HAynn, OfDegrees<WaveHA<true>>)
PUX_UNARY(sCosd, L9EPnnn, OfDegrees<WaveEP<true>>)
PUX_RECORD(s, Cosd, L9LAynn, L9HAynn, L9EPnnn, 1.385, 3.429, 1.158)
