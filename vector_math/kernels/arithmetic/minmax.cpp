// The greater and the smaller of two elements, by value or by magnitude. A NaN counts as missing.
#include "vector_math/exports.h"

namespace {

// The other element takes a NaN's place; of two, b's remains, made quiet. `<=` raises the invalid flag for quiet NaNs
// too. Of equal elements, such as zeros of both signs, max() and min() then give their second operand.
template <class V> void replace_nans(V& a, V& b) {
  a = a <= a ? a : b * 1;
  b = b <= b ? b : a;
}

template <class T> struct Fmax : Binary<T> {
  void lanes(Register<T> a, Register<T> b, Register<T>& y) const {
    replace_nans(a, b);
    y = max(a, b);
  }
};
template <class T> struct Fmin : Binary<T> {
  void lanes(Register<T> a, Register<T> b, Register<T>& y) const {
    replace_nans(a, b);
    y = min(a, b);
  }
};
template <class T> struct MaxMag : Binary<T> {
  void lanes(Register<T> a, Register<T> b, Register<T>& y) const {
    replace_nans(a, b);
    y = abs(a) == abs(b) ? max(b, a) : abs(b) < abs(a) ? a : b;
  }
};
template <class T> struct MinMag : Binary<T> {
  void lanes(Register<T> a, Register<T> b, Register<T>& y) const {
    replace_nans(a, b);
    y = abs(a) == abs(b) ? min(b, a) : abs(a) < abs(b) ? a : b;
  }
};

}  // namespace

PUX_ONE_KERNEL(PUX_BINARY, s, Fmax, Fmax<float>, 0.56)
PUX_ONE_KERNEL(PUX_BINARY, d, Fmax, Fmax<double>, 1.018)
PUX_ONE_KERNEL(PUX_BINARY, s, Fmin, Fmin<float>, 0.559)
PUX_ONE_KERNEL(PUX_BINARY, d, Fmin, Fmin<double>, 1.017)
PUX_ONE_KERNEL(PUX_BINARY, s, MaxMag, MaxMag<float>, 0.953)
PUX_ONE_KERNEL(PUX_BINARY, d, MaxMag, MaxMag<double>, 1.965)
PUX_ONE_KERNEL(PUX_BINARY, s, MinMag, MinMag<float>, 0.954)
PUX_ONE_KERNEL(PUX_BINARY, d, MinMag, MinMag<double>, 1.966)
