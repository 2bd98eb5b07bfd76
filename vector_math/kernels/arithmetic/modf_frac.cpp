// Modf splits x into an integer and a fraction, each with x's sign; Frac gives the fraction alone.
#include "vector_math/exports.h"

namespace {

template <class T> struct Modf : TwoResults<T> {
  void lanes(Register<T> x, Register<T>& integer, Register<T>& fraction) const {
    integer = rounded<toward_zero>(x);
    fraction = integer == x ? Register<T>(sign_bit(x)) : x - integer;  // infinities count as integers
  }
};
template <class T> struct Frac : Unary<T> {
  void lanes(Register<T> x, Register<T>& y) const {
    Register<T> integer;
    Modf<T>{}.lanes(x, integer, y);
  }
};

}  // namespace

PUX_ONE_KERNEL(PUX_TWO_RESULTS, s, Modf, Modf<float>, 0.618)
PUX_TWO_RESULTS(dModf, L9HAynn, Modf<double>)
PUX_TWO_RESULTS(dModf, L9LAynn, Modf<double>)
PUX_RECORD(d, Modf, L9LAynn, L9HAynn, L9LAynn, 1.125, 1.126, 1.125)

PUX_ONE_KERNEL(PUX_UNARY, s, Frac, Frac<float>, 0.554)
PUX_ONE_KERNEL(PUX_UNARY, d, Frac, Frac<double>, 1.063)
