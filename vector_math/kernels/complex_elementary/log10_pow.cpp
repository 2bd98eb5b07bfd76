// The logarithms of single complex numbers, and powers.
#include "vector_math/kernels/complex_elementary/exponential_pairs.h"
#include "vector_math/kernels/complex_elementary/logarithm_pairs.h"

namespace {

// x^2 without its rounding error, and this error.
struct Square {
  long double value, error;
  explicit Square(long double x) : value(x * x) {
    const long double shifted = x * 0x1.00000001p+33L, head = shifted - (shifted - x), rest = x - head;
    error = ((head * head - value) + (rest + rest) * head) + rest * rest;
  }
};

// ln(x^2 + y^2). Where this is small, so is x^2 + y^2 - 1, and all its bits are needed.
long double log_of_norm(long double x, long double y) {
  if (std::isinf(x) || std::isinf(y)) return infinity;
  const auto [small, large] = std::minmax({std::fabs(x), std::fabs(y)});
  const Square p(large), q(small);
  const long double sum = p.value + q.value;
  if (!(std::fabs(sum - 1) <= 0.03)) return qor_pux_kernel_logl_scalar(sum);
  const long double added = sum - p.value, error = (p.value - (sum - added)) + (q.value - added);
  return qor_pux_kernel_log1pl_scalar((sum - 1) + ((p.error + q.error) + error));
}

}  // namespace

PuxComplex16 qor_pux_kernel_clog_scalar(PuxComplex16 z) {
  return rounded(0.5L * log_of_norm(z.re, z.im), qor_pux_kernel_atan2l_scalar(z.im, z.re));
}

PuxComplex16 qor_pux_kernel_clog10_scalar(PuxComplex16 z) {
  constexpr long double log10_e = 0x1.bcb7b1526e50e32ap-2L;
  return rounded((0.5L * log_of_norm(z.re, z.im)) * log10_e, qor_pux_kernel_atan2l_scalar(z.im, z.re) * log10_e);
}

// exp(b ln a).
PuxComplex16 qor_pux_kernel_cpow_scalar(PuxComplex16 a, PuxComplex16 b) {
  auto [size, angle] = qor_pux_kernel_clog_scalar(a);
  return qor_pux_kernel_cexp_scalar({b.re * size - b.im * angle, b.re * angle + b.im * size});
}

namespace {

Complex<Pair<D4>> log10_in_pairs(Complex<D4> z) {
  const Pair<D4> log10_e = {all(0x1.bcb7b1526e50ep-2), all(0x1.95355baaafad3p-57)};
  auto [size, angle] = ln(z);
  return {size * log10_e, angle * log10_e};
}

// The logarithm and the product with the exponent are rounded like those of the scalar routine.
Complex<Pair<D4>> pow_in_pairs(Complex<D4> a, Complex<D4> b) {
  auto [size_pair, angle_pair] = ln(a);
  D4 size, angle;
  L4 rare = settle(size_pair, size) | settle(angle_pair, angle);
  auto [sin, cos] = sin_cos(b.re * angle + b.im * size);
  Pair<D4> power = exp(rare ? all(double(NAN)) : b.re * size - b.im * angle);
  return {power * cos, power * sin};
}

template <class T> struct Pow : InPairs<Binary<T>> {
  static constexpr const char* name = sizeof(T) == 8 ? "vcPow" : "vzPow";
  Mask<T> lanes(Register<T> a, Register<T> b, Register<T>& y) const { return settle_each<T>(pow_in_pairs, y, a, b); }
  int rare(T a, T b, T& y) const {
    return take(qor_pux_kernel_cpow_scalar(widened(a), widened(b)), y), status(y, a, b);
  }
};

// The same exponent for all elements.
template <class T> struct Powx : InPairs<WithScalar<T>> {
  static constexpr const char* name = sizeof(T) == 8 ? "vcPowx" : "vzPowx";
  Mask<T> lanes(Register<T> a, Register<T>& y) const {
    return Pow<T>().lanes(a, {all(this->b.re), all(this->b.im)}, y);
  }
  int rare(T a, T& y) const { return Pow<T>().rare(a, this->b, y); }
};

}  // namespace

PUX_FROM_PAIRS(Log10, qor_pux_kernel_clog10_scalar, log10_in_pairs, 500.0)

PUX_BINARY(cPow, EXHAynn, Pow<PuxComplex8>)
PUX_RECORD(c, Pow, EXHAynn, EXHAynn, EXHAynn, 900.0, 900.0, 900.0)
PUX_BINARY(zPow, EXHAynn, Pow<PuxComplex16>)
PUX_RECORD(z, Pow, EXHAynn, EXHAynn, EXHAynn, 900.0, 900.0, 900.0)

PUX_SCALAR(cPowx, EXHAynn, Powx<PuxComplex8>)
PUX_RECORD(c, Powx, EXHAynn, EXHAynn, EXHAynn, 900.0, 900.0, 900.0)
PUX_SCALAR(zPowx, EXHAynn, Powx<PuxComplex16>)
PUX_RECORD(z, Powx, EXHAynn, EXHAynn, EXHAynn, 900.0, 900.0, 900.0)
