// 1/cbrt(x).
#include "vector_math/kernels/cube_root/cube_root.h"

namespace {

template <class T> struct Constants;

template <> struct Constants<float> {
  static constexpr char name[] = "vsInvCbrt";
  static constexpr auto& centres = invcbrtf_centre;
  // ((1 + r)^(-1/3) - 1)/r
  static constexpr float series[] = {-0x1.555556p-2f, 0x1.c71c72p-3f, -0x1.61f9aep-3f, 0x1.26fabcp-3f};
};

template <> struct Constants<double> {
  static constexpr char name[] = "vdInvCbrt";
  static constexpr auto& centres = invcbrt_centre;
  static constexpr double series[] = {-0x1.5555555555555p-2, 0x1.c71c71c71c71cp-3,  -0x1.61f9add3c0ca3p-3,
                                      0x1.26fabb85d0196p-3,  -0x1.ff4c33f90ef5fp-4, 0x1.c67c9dd3d11bbp-4,
                                      -0x1.9b33ca7a65562p-4, 0x1.791d4f50a7b47p-4};
};

// A head of 16 bits, and the rest. Veltkamp's split would round some ties the other way.
Pair<double> split_at_16_bits(double v) {
  double shifted = v * 0x1p37, head = shifted - (shifted - v);
  return {head, v - head};
}

// 1/cbrt(x) for a positive x = 8^k m. An estimate s of 8 bits leaves d = 1 - s^3 m, and 1/cbrt(m) is
// s (1 - d)^(-1/3) = s (1 + d/3 + d^2 p(d)).
double rare_inverse_root(double x) {
  auto [k, octave, significand] = scalar_thirds(x);
  double s = invcbrt_seed[intervals * octave + int(std::rint(intervals * (significand - 1)))], cube = s * s * s;

  // d = d_head - d_excess
  auto [m_head, m_rest] = split_at_16_bits(significand * (1 << octave));
  double d_head = fma(-cube, m_head, 1.0), d_excess = cube * m_rest, d = d_head - d_excess;
  double p = polynomial(d, 0x1.76e1b29541c7ap-4, 0x1.9b8dcfa1cbb4bp-4, 0x1.c67d1021abd48p-4, 0x1.ff4c2cad96dcp-4,
                        0x1.26fabb82a92c1p-3, 0x1.61f9add3d926ep-3, 0x1.c71c71c71c7c6p-3);

  // Of s d/3, the product of the short parts is exact; all other terms are small.
  constexpr Pair<double> third = {0x1.5556p-2, -0x1.555555556eeb1p-19};
  auto [d_upper, d_lower] = split_at_16_bits(d_head);
  double small = fma(third.head, d_lower, fma(-d_excess, third.head, fma(d, third.rest, d * (d * p))));
  auto [sum, lost] = fast_two_sum(s, s * d_upper * third.head);
  return times_power_of_two(sum + (s * small + lost), -k);
}

template <class T> struct InvCbrt : Unary<T> {
  static constexpr auto& name = Constants<T>::name;

  int rare(T x, T& y) const {
    y = x != 0 && std::isfinite(x) ? std::copysign(T(rare_inverse_root(std::abs(x))), x) : 1 / x;
    return x == 0 ? PUX_STATUS_SINGULARITY : PUX_STATUS_OK;
  }
};

// 2^-k (head + rest)(1 + r series(r)). Largest errors found: 0.52 ulp at 0x1.07f7aep-102 in float, 0.55 ulp at
// 0x1.0000020cc402p+0 in double.
template <class T> struct HA : InvCbrt<T> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    auto [r, head, rest, e] = reduced(x, Constants<T>::centres);
    if constexpr (sizeof(T) == 4)
      y = fma(r * head, partial_sum<4>(r, Constants<T>::series), rest) + head;
    else
      y = r * head * partial_sum<8>(r, Constants<T>::series) + rest + head;
    y = with_sign(scaled<-1>(y, e), x);
    return not_normal<T>(x);
  }
};

// Without the table's second part.
template <class T, int terms> struct FromHead : InvCbrt<T> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    auto [r, head, rest, e] = reduced(x, Constants<T>::centres);
    y = with_sign(scaled<-1>(r * head * partial_sum<terms>(r, Constants<T>::series) + head, e), x);
    return not_normal<T>(x);
  }
};
using FloatLA = FromHead<float, 3>;    // largest error found: 1.61 ulp at -0x1.0011c6p+0
using FloatEP = FromHead<float, 1>;    // largest relative error found: 5.4e-5 at 0x1.00000ap-124
using DoubleLA = FromHead<double, 7>;  // largest error found: 3.51 ulp at -0x1.000000714818ep+1003
using DoubleEP = FromHead<double, 4>;  // largest relative error found: 1.1e-10 at -0x1.000000002079cp+991

}  // namespace

PUX_UNARY(sInvCbrt, L9LAynn, FloatLA)
PUX_UNARY(sInvCbrt, L9HAynn, HA<float>)
PUX_UNARY(sInvCbrt, L9EPnnn, FloatEP)
PUX_RECORD(s, InvCbrt, L9LAynn, L9HAynn, L9EPnnn, 5.243, 5.586, 5.166)

PUX_UNARY(dInvCbrt, L9LAynn, DoubleLA)
PUX_UNARY(dInvCbrt, L9HAynn, HA<double>)
PUX_UNARY(dInvCbrt, L9EPnnn, DoubleEP)
PUX_RECORD(d, InvCbrt, L9LAynn, L9HAynn, L9EPnnn, 7.767, 8.471, 7.293)
