// The greater and the smaller of two elements, by value or by magnitude. A NaN counts as missing.
#include "vector_math/exports.h"

namespace {

// These give their second operand unless the first is greater, or smaller.
F8 greater(F8 a, F8 b) { return _mm256_max_ps(a, b); }
D4 greater(D4 a, D4 b) { return _mm256_max_pd(a, b); }
F8 smaller(F8 a, F8 b) { return _mm256_min_ps(a, b); }
D4 smaller(D4 a, D4 b) { return _mm256_min_pd(a, b); }

// The other element takes a NaN's place; of two, b's remains, made quiet. `<=` reports quiet NaNs too.
template <class V> void fill_in(V& a, V& b) {
  a = a <= a ? a : b * 1;
  b = b <= b ? b : a;
}

template <class T> struct Fmax : Binary<T> {
  void lanes(Register<T> a, Register<T> b, Register<T>& y) const {
    fill_in(a, b);
    y = greater(a, b);
  }
};
template <class T> struct Fmin : Binary<T> {
  void lanes(Register<T> a, Register<T> b, Register<T>& y) const {
    fill_in(a, b);
    y = smaller(a, b);
  }
};
template <class T> struct MaxMag : Binary<T> {
  void lanes(Register<T> a, Register<T> b, Register<T>& y) const {
    fill_in(a, b);
    y = abs(a) == abs(b) ? greater(b, a) : abs(b) < abs(a) ? a : b;
  }
};
template <class T> struct MinMag : Binary<T> {
  void lanes(Register<T> a, Register<T> b, Register<T>& y) const {
    fill_in(a, b);
    y = abs(a) == abs(b) ? smaller(b, a) : abs(a) < abs(b) ? a : b;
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
