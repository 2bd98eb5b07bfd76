// The Bessel functions of the first kind of orders 0 and 1.
//
// Largest errors found:
//   sJ0: 0.54 ulp at 0x1.f833p-3
//   sJ1: 0.519 ulp at 0x1.f21d5ap-3
//   dJ0: 1.55 ulp at 0x1.4b892bf9b907ep+12
//   dJ1: 1.54 ulp at 0x1.47fbc71d03ae3p+18
// Next to the zeros beyond 38.5, the units are those of a sixteenth of the amplitude.
#include "vector_math/exports.h"
#include "vector_math/kernels/bessel/bessel.h"

namespace {

// Next to 0, floats take the ascending series in their own precision, and very near fewer of its terms.
constexpr float series_below = 0.25f, short_series_below = 0x1p-8f;

// J0(x) = 1 - z/4 + z^2/64 - ... for z = x^2
inline F8 j0_series(F8 x) {
  constexpr float one_below = 0x1p-14f;  // where powers could underflow, and the result is 1 anyway
  x = max(x, all(one_below));
  F8 z = x * x, z2 = z * z;
  F8 y = fma(z2, polynomial(z2, 0x1.c68ae6p-18f, 0x1p-6f), z * polynomial(z2, -0x1.c71c5cp-12f, -0.25f)) + 1;
  return x < short_series_below ? polynomial(z, 0x1.fffff2p-7f, -0.25f, 1.0f) : y;
}

// J1(x) = h + h (-z/2 + z^2/12 - ...) for h = x/2 and z = h^2
inline F8 j1_series(F8 x) {
  constexpr float twelfth = 0x1.555556p-4f;
  F8 h = 0.5f * x, z = h * h, z2 = z * z;
  F8 series = (0x1.6a933ap-12f * z2 + twelfth) * z2 + (-0x1.c71b8p-8f * z2 - 0.5f) * z;
  return h + (x < short_series_below ? (twelfth * z - 0.5f) * z : series) * h;
}

template <class T, int n> struct J : Unary<T> {
  static constexpr bool keeps_nans = false;  // signaling ones stay so
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    auto rare = beyond(x, std::numeric_limits<T>::max());
    Register<T> size = rare ? all(T(1)) : abs(x);
    y = via_double(first_kind<n>, size);
    if constexpr (sizeof(T) == 4)
      if (auto small = size < series_below; bits(small)) y = small ? (n ? j1_series : j0_series)(only(small, size)) : y;
    if (n == 1) y = times_sign(y, x);
    return rare;
  }

  // A NaN stays as it is, but loses its sign in J0 of doubles.
  void rare(T x, T& y) const {
    y = std::isinf(x) ? std::copysign(T(0), x) : x;
    if (n == 0 && (std::isinf(x) || sizeof(T) == 8)) y = std::abs(y);
  }
};
template <class T> using J0 = J<T, 0>;
template <class T> using J1 = J<T, 1>;

}  // namespace

PUX_UNARY(sJ0, L9HAynn, J0<float>)
PUX_RECORD(s, J0, L9HAynn, L9HAynn, L9HAynn, 1.0, 1.0, 1.0)
PUX_UNARY(sJ1, EXHAynn, J1<float>)
PUX_RECORD(s, J1, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
PUX_UNARY(dJ0, EXHAynn, J0<double>)
PUX_RECORD(d, J0, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
PUX_UNARY(dJ1, EXHAynn, J1<double>)
PUX_RECORD(d, J1, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
