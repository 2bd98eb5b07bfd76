// The Bessel functions of the first kind of orders 0 and 1.
#include "vector_math/exports.h"
#include "vector_math/kernels/bessel/bessel.h"

namespace {

// Largest errors found: 0.51 ulp in single precision, 1 ulp in double, but more right at the zeros beyond 38.5.
template <class T, int n> struct J : Unary<T> {
  auto lanes(Register<T> x, Register<T>& y) const {
    Register<T> a = abs(x);
    auto rare = beyond(a, std::numeric_limits<T>::max());
    a = rare ? all(T(1)) : a;
    y = through_double(j<n>, a);
    if constexpr (sizeof(T) == 4)
      if (auto small = a < 0.25f; bits(small)) y = small ? next_to_0(only(small, a)) : y;
    if (n) y = Register<T>(Mask<T>(y) ^ sign_bit(x));
    return rare;
  }
  void rare(T x, T& y) const {
    y = std::isinf(x) ? std::copysign(T(0), x) : x;
    if (n == 0 && (std::isinf(x) || sizeof(T) == 8)) y = std::abs(y);
  }

 private:
  static F8 next_to_0(F8 x) {
    auto nearer = x < 0x1p-8f;
    if (n) {
      F8 half = 0.5f * x, z = half * half, w = z * z;
      F8 near = (0x1.6a933ap-12f * w + 0x1.555556p-4f) * w + (-0x1.c71b8p-8f * w - 0.5f) * z;
      return half + (nearer ? (0x1.555556p-4f * z - 0.5f) * z : near) * half;
    }
    x = max(x, all(0x1p-14f));  // below, the result is 1 too, and powers would underflow
    F8 z = x * x, w = z * z;
    F8 near = fma(w, polynomial(w, 0x1.c68ae6p-18f, 0x1p-6f), z * polynomial(w, -0x1.c71c5cp-12f, -0.25f)) + 1;
    return nearer ? polynomial(z, 0x1.fffff2p-7f, -0.25f, 1.0f) : near;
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
