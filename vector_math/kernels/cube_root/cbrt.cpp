// The cube root.
#include "vector_math/kernels/cube_root/cube_root.h"

namespace {

// ((1 + r)^(1/3) - 1)/r
template <class T>
constexpr T curve[] = {T(1. / 3),    T(-1. / 9),      T(5. / 81),      T(-10. / 243),
                       T(22. / 729), T(-154. / 6561), T(374. / 19683), T(-935. / 59049)};

template <int terms, class T> Register<T> accurate(Near<T> near) {
  auto [r, head, rest, e] = near;
  return scaled<1>(head * r * series<terms>(r, curve<T>) + rest + head, e);
}

// A number in two parts. When both heads have half the bits, the head of their product is exact.
struct Two {
  double head, rest;
};
Two halved(Two v) {
  double head = leading(v.head, 0x1p27 + 1);
  return {head, v.rest + (v.head - head)};
}
Two operator*(Two a, Two b) {
  return {a.head * b.head, std::fma(b.rest, a.head, std::fma(b.head, a.rest, a.rest * b.rest))};
}

// The root of a positive number. An estimate s of m^(-1/3) leaves t = 1 - s^3 m, with which the root of m is
// s^2 m (1 - t)^(-2/3) = near (1 + t slope).
double rare_root(double x) {
  auto [k, octave, m] = parts(x);
  double s = cbrt_seed[int(32 * (m - 1))], m_head = leading(m, 0x1p43 + 1);
  Two near = {s * s * m_head, s * s * (m - m_head)}, t = halved({std::fma(-near.head, s, 1), -(s * near.rest)});

  double sum = t.head + t.rest, curve = 0;
  for (double c : cbrt_series) curve = std::fma(curve, sum, c);
  curve *= sum;
  constexpr Two first = {0x1.5555555555555p-1, 0x1.5555555555555p-55};  // 2/3
  double slope = first.head + curve;
  Two more = near * halved(t * halved({slope, curve - (slope - first.head) + first.rest}));

  double root = near.head + more.head, lost = more.head - (root - near.head), head = leading(root, 0x1p27 + 1);
  auto [power, power_rest] = cbrt_octave[octave];
  Two y = Two{power, power_rest} * Two{head, near.rest + (more.rest + (lost + (root - head)))};
  return times_power_of_two(y.head + y.rest, k);
}

float rare_root(float x) { return accurate<4>(near_centre(all(x * 0x1p126f), cbrtf_centre))[0] * 0x1p-42f; }

template <class T> struct Cbrt : Unary<T> {
  void rare(T x, T& y) const {
    if (x == 0)
      y = x;  // where subnormals count as zeros, they come out as they are
    else
      y = std::isfinite(x) ? std::copysign(rare_root(std::abs(x)), x) : x + x;
  }
};

// In single precision the processor's estimate of 1/m, cut to 5 bits, takes the place of 1/c. It may be 1, or just
// below 1/2, so the last bit of its exponent picks the row too.
[[gnu::always_inline]] inline Near<float> near_reciprocal(F8 x) {
  Exponent<float> e = exponent<float>(x);
  F8 m = after_one<23, float>(x), inverse = F8(I8(_mm256_rcp_ps(m)) & -0x40000);
  auto [head, rest] = rows(cbrtf_reciprocal, I8(((e.octave << 6) + (U8(inverse) >> 18 & 63)) & 255));
  return {fma(m, inverse, all(-1.0f)), head, rest, e};
}

// Largest error found: 0.53 ulp.
struct FloatHA : Cbrt<float> {
  I8 lanes(F8 x, F8& y) const {
    y = with_sign(accurate<4>(near_reciprocal(x)), x);
    return not_normal<float>(x);
  }
};

// Largest error found: 2.8 ulp. It serves enhanced performance as well.
struct FloatLA : Cbrt<float> {
  I8 lanes(F8 x, F8& y) const {
    auto [r, head, rest, e] = near_reciprocal(x);
    y = with_sign(scaled<1>(r * head * polynomial(r, -0x1.d3488p-4f, 0x1.554c3ep-2f) + head, e), x);
    return not_normal<float>(x);
  }
};

// Largest error found: 0.52 ulp.
struct DoubleHA : Cbrt<double> {
  L4 lanes(D4 x, D4& y) const {
    y = with_sign(accurate<8>(near_centre(x, cbrt_centre)), x);
    return not_normal<double>(x);
  }
};

template <int terms> struct DoubleQuick : Cbrt<double> {
  L4 lanes(D4 x, D4& y) const {
    auto [r, head, rest, e] = near_centre(x, cbrt_centre);
    y = with_sign(scaled<1>(r * head * series<terms>(r, curve<double>) + head, e), x);
    return not_normal<double>(x);
  }
};
using DoubleLA = DoubleQuick<7>;  // largest error found: 1.5 ulp
using DoubleEP = DoubleQuick<3>;  // largest relative error: 2.4e-9

}  // namespace

PUX_UNARY(sCbrt, L9LAynn, FloatLA)
PUX_UNARY(sCbrt, L9HAynn, FloatHA)
PUX_UNARY(sCbrt, L9EPnnn, FloatLA)
PUX_RECORD(s, Cbrt, L9LAynn, L9HAynn, L9EPnnn, 5.274, 5.648, 5.242)

PUX_UNARY(dCbrt, L9LAynn, DoubleLA)
PUX_UNARY(dCbrt, L9HAynn, DoubleHA)
PUX_UNARY(dCbrt, L9EPnnn, DoubleEP)
PUX_RECORD(d, Cbrt, L9LAynn, L9HAynn, L9EPnnn, 7.792, 8.508, 7.22)
