// The Bessel functions of the second kind of orders 0 and 1.
#include "vector_math/exports.h"
#include "vector_math/kernels/bessel/bessel.h"

namespace {

// Largest errors found: 0.5 ulp in single precision, 1 ulp in double, but more right at the zeros beyond 38.5.
template <class T, int n> struct Y : Unary<T> {
  auto lanes(Register<T> x, Register<T>& result) const {
    auto rare = not_positive_and_finite(x);
    result = through_double(y<n>, rare ? all(T(1)) : x);
    return rare;
  }
  void rare(T x, T& result) const { result = y_at_special(x); }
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
