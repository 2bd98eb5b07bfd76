// 1/cbrt(x).
#include "vector_math/kernels/cube_root/cube_root.h"

namespace {

// What differs between the precisions.
template <class T> struct Numbers;

template <> struct Numbers<float> {
  static constexpr char name[] = "vsInvCbrt";
  static constexpr auto& centres = invcbrtf_centre;
  // ((1 + r)^(-1/3) - 1)/r
  static constexpr float curve[] = {-0x1.555556p-2f, 0x1.c71c72p-3f, -0x1.61f9aep-3f, 0x1.26fabcp-3f};
};

template <> struct Numbers<double> {
  static constexpr char name[] = "vdInvCbrt";
  static constexpr auto& centres = invcbrt_centre;
  static constexpr double curve[] = {-0x1.5555555555555p-2, 0x1.c71c71c71c71cp-3,  -0x1.61f9add3c0ca3p-3,
                                     0x1.26fabb85d0196p-3,  -0x1.ff4c33f90ef5fp-4, 0x1.c67c9dd3d11bbp-4,
                                     -0x1.9b33ca7a65562p-4, 0x1.791d4f50a7b47p-4};
};

// 1/cbrt(x) for a positive x. An estimate s leaves d = 1 - s^3 m, with which the result is s (1 - d)^(-1/3).
double rare_inverse_root(double x) {
  auto [k, octave, m] = parts(x);
  double s = invcbrt_seed[32 * octave + int(std::rint(32 * (m - 1)))];
  m = times_power_of_two(m, octave);

  double cube = s * s * s, m_head = leading(m, 0x1p37);
  double d_head = std::fma(-cube, m_head, 1), lost = cube * (m - m_head), d = d_head - lost, p = 0;
  for (double c : {0x1.76e1b29541c7ap-4, 0x1.9b8dcfa1cbb4bp-4, 0x1.c67d1021abd48p-4, 0x1.ff4c2cad96dcp-4,
                   0x1.26fabb82a92c1p-3, 0x1.61f9add3d926ep-3, 0x1.c71c71c71c7c6p-3})
    p = std::fma(p, d, c);

  constexpr double third = 0x1.5556p-2, third_rest = -0x1.555555556eeb1p-19;
  double d_short = leading(d_head, 0x1p37);
  p = std::fma(third, d_head - d_short, std::fma(-lost, third, std::fma(d, third_rest, d * (d * p))));
  double step = s * d_short * third, sum = s + step;
  return times_power_of_two(sum + (s * p + (step + (s - sum))), -k);
}

template <class T> struct InvCbrt : Unary<T> {
  static constexpr auto& name = Numbers<T>::name;
  int rare(T x, T& y) const {
    if (x == 0) return y = 1 / x, PUX_STATUS_SINGULARITY;
    return y = std::isfinite(x) ? std::copysign(T(rare_inverse_root(std::abs(x))), x) : 1 / x, PUX_STATUS_OK;
  }
};

// Largest errors found: 0.513 and 0.542 ulp.
template <class T> struct HA : InvCbrt<T> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    auto [r, head, rest, e] = near_centre(x, Numbers<T>::centres);
    if constexpr (sizeof(T) == 4)
      y = fma(r * head, series<4>(r, Numbers<T>::curve), rest) + head;
    else
      y = r * head * series<8>(r, Numbers<T>::curve) + rest + head;
    y = with_sign(scaled<-1>(y, e), x);
    return not_normal<T>(x);
  }
};

template <class T, int terms> struct Quick : InvCbrt<T> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    auto [r, head, rest, e] = near_centre(x, Numbers<T>::centres);
    y = with_sign(scaled<-1>(r * head * series<terms>(r, Numbers<T>::curve) + head, e), x);
    return not_normal<T>(x);
  }
};
using FloatLA = Quick<float, 3>;    // largest error found: 1.61 ulp
using FloatEP = Quick<float, 1>;    // largest relative error: 5.3e-5
using DoubleLA = Quick<double, 7>;  // largest error found: 3.48 ulp
using DoubleEP = Quick<double, 4>;  // largest relative error: 1.1e-10

}  // namespace

PUX_UNARY(sInvCbrt, L9LAynn, FloatLA)
PUX_UNARY(sInvCbrt, L9HAynn, HA<float>)
PUX_UNARY(sInvCbrt, L9EPnnn, FloatEP)
PUX_RECORD(s, InvCbrt, L9LAynn, L9HAynn, L9EPnnn, 5.243, 5.586, 5.166)

PUX_UNARY(dInvCbrt, L9LAynn, DoubleLA)
PUX_UNARY(dInvCbrt, L9HAynn, HA<double>)
PUX_UNARY(dInvCbrt, L9EPnnn, DoubleEP)
PUX_RECORD(d, InvCbrt, L9LAynn, L9HAynn, L9EPnnn, 7.767, 8.471, 7.293)
