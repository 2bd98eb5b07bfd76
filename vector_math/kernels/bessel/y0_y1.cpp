// The Bessel functions of the second kind of orders 0 and 1.
//
// Largest errors found:
//   sY0: 0.5 ulp at 0x1.042222p+5
//   sY1: 0.5 ulp at 0x1.4c510cp-46
//   dY0: 1.53 ulp at 0x1.5420687ec684cp+14
//   dY1: 1.54 ulp at 0x1.49f209709ef5ep+18
// Next to the zeros beyond 38.5, the units are those of a sixteenth of the amplitude.
#include "vector_math/exports.h"
#include "vector_math/kernels/bessel/bessel.h"

namespace {

template <class T, int n> struct Y : Unary<T> {
  static constexpr bool keeps_nans = false;  // signaling ones stay so
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    auto rare = not_positive_and_finite(x);
    y = via_double(second_kind<n>, rare ? all(T(1)) : x);
    return rare;
  }
  void rare(T x, T& y) const { y = special_y(x); }
};
template <class T> using Y0 = Y<T, 0>;
template <class T> using Y1 = Y<T, 1>;

}  // namespace

PUX_UNARY(sY0, EXHAynn, Y0<float>)
PUX_RECORD(s, Y0, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
PUX_UNARY(sY1, EXHAynn, Y1<float>)
PUX_RECORD(s, Y1, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
PUX_UNARY(dY0, EXHAynn, Y0<double>)
PUX_RECORD(d, Y0, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
PUX_UNARY(dY1, EXHAynn, Y1<double>)
PUX_RECORD(d, Y1, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
