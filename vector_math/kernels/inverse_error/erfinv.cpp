// erfinv x in both precisions: x erfinv(1 - y)/(1 - y), where y = 1 - |x| is the distance to the pole.
#include <cmath>

#include "vector_math/kernels/inverse_error/inverse_error.h"
#include "vector_math/scalar.h"

namespace {

// x sqrt(pi)/2, which erfinv x is near 0.
float line(float x) { return float(double(x) * 0x1.c5bf891b4ef6bp-1); }

// In double the factor has two parts, and all is 2^256 too large at first. A result below the normal numbers is rounded
// by adding the least of them; its bits are then the end of the sum's, even if the processor flushes such numbers.
double line(double x) {
  auto head = [](double v) { return v * 0x1.800000001p+36 - v * 0x1.8p+36; };  // so short that products are exact
  double large = x * 0x1p+256, large_head = head(large), large_rest = large - large_head;
  double product = large_head * 0x1.c5cp-1, rest = large_rest * 0x1.c5cp-1 + large * -0x1.db92c4255618fp-19;
  double result = product + rest;
  if (std::abs(result) >= 0x1p-766) return result * 0x1p-256;
  double least = std::copysign(0x1p-766, x), top = head(result + least);
  double sum = top + (rest + (product - (top - least)));
  return std::bit_cast<double>(std::bit_cast<u64>(sum) & 0x800fffffffffffff);
}

template <class T> struct ErfInv : Unary<T> {
  using V = Register<T>;
  using M = Mask<T>;
  using Curves = ::Curves<T, false>;
  static constexpr const char* name = sizeof(T) == 8 ? "vdErfInv" : "vsErfInv";
  static constexpr T least = T(sizeof(T) == 8 ? 0x1.00001p-53 : 0x1p-24),
                     last = 1 - std::numeric_limits<T>::epsilon() / 2;

  static V distance(V x) { return 1 - abs(x); }
  static V factor(V x) { return x; }
  static M rare_lanes(V x) { return outside(x, least, last); }

  int rare(T x, T& y) const {
    if (std::isnan(x)) return y = x + x, PUX_STATUS_OK;
    if (std::abs(x) < 1) return y = line(x), PUX_STATUS_OK;
    if (std::abs(x) == 1) return y = x / 0, PUX_STATUS_SINGULARITY;
    return y = sizeof(T) == 8 ? T(NAN) : raise_invalid<T>(), PUX_STATUS_DOMAIN;
  }
};

// Largest errors found: 0.501 ulp in float, 0.503 in double.
template <class T> struct ErfInvHA : ErfInv<T> {
  using typename ErfInv<T>::V, typename ErfInv<T>::M, typename ErfInv<T>::Curves;

  M lanes(V x, V& y) const {
    V distance = 1 - abs(x), lost = (1 - distance) - abs(x);
    M octave = M(distance) & M(all(std::numeric_limits<T>::infinity()));
    Place<T> at = place(Curves::ha, distance);
    at.t = fma(lost, V(2 * M(all(T(1))) - octave), at.t);
    auto [head, rest] = accurate_curve(Curves::ha, at);
    y = fma(x, head, x * rest);
    return this->rare_lanes(x);
  }
};

// This one does all arguments between the poles.
struct DoubleEP : InverseEP<ErfInv<double>> {
  L4 lanes(D4 x, D4& y) const {
    InverseEP::lanes(x, y);
    return abs(x) >= 1;
  }
};

}  // namespace

PUX_UNARY(sErfInv, L9LAynn, InverseLA<ErfInv<float>>)
PUX_UNARY(sErfInv, L9HAynn, ErfInvHA<float>)
PUX_UNARY(sErfInv, L9EPnnn, InverseEP<ErfInv<float>>)
PUX_RECORD(s, ErfInv, L9LAynn, L9HAynn, L9EPnnn, 2.5, 3.5, 1.5)

PUX_UNARY(dErfInv, L9LAynn, InverseLA<ErfInv<double>>)
PUX_UNARY(dErfInv, L9HAynn, ErfInvHA<double>)
PUX_UNARY(dErfInv, L9EPnnn, DoubleEP)
PUX_RECORD(d, ErfInv, L9LAynn, L9HAynn, L9EPnnn, 13.116, 18.596, 5.398)
