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
  if (std::isnan(x) || std::isnan(y)) return std::isnan(y) ? y : x;
  const auto [small, large] = std::minmax({std::fabs(x), std::fabs(y)});
  const Square p(large), q(small);
  const long double sum = p.value + q.value;
  if (std::fabs(sum - 1) > 0.03) return qor_pux_kernel_logl_scalar(sum);
  const long double added = sum - p.value, error = (p.value - (sum - added)) + (q.value - added);
  return qor_pux_kernel_log1pl_scalar((sum - 1) + ((p.error + q.error) + error));
}

// a b, with each of the four products rounded.
template <class C> C times(C a, C b) { return {a.re * b.re - a.im * b.im, a.re * b.im + a.im * b.re}; }

}  // namespace

PuxComplex16 qor_pux_kernel_clog_scalar(PuxComplex16 z) {
  const auto [x, y] = extended(z);
  return rounded(0.5L * log_of_norm(x, y), std::isnan(x) ? x : std::isnan(y) ? y : qor_pux_kernel_atan2l_scalar(y, x));
}

PuxComplex16 qor_pux_kernel_clog10_scalar(PuxComplex16 z) {
  const auto [x, y] = extended(z);
  if (x == 0 && y == 0) raise_divide_by_zero<double>();
  const long double angle = std::isnan(y) ? y : std::isnan(x) ? x : qor_pux_kernel_atan2l_scalar(y, x);
  return rounded((0.5L * log_of_norm(x, y)) * std::numbers::log10e_v<long double>,
                 angle * std::numbers::log10e_v<long double>);
}

// exp(b ln a).
PuxComplex16 qor_pux_kernel_cpow_scalar(PuxComplex16 a, PuxComplex16 b) {
  return qor_pux_kernel_cexp_scalar(times(b, qor_pux_kernel_clog_scalar(a)));
}

namespace {

Unrounded log10_in_pairs(Complex<D4> z) {
  const Pair<D4> factor = {all(0x1.bcb7b1526e50ep-2), all(0x1.95355baaafad3p-57)};
  auto [size, angle, rare] = ln(z);
  return {size * factor, angle * factor, rare};
}

// The logarithm and its product with the exponent are rounded like those of the scalar routine.
Unrounded pow_in_pairs(Complex<D4> a, Complex<D4> b) {
  Complex<D4> log;
  L4 rare = round_checked(ln(a), log) | extreme(b);
  Complex<D4> product = times(harmless(b, rare), log);
  rare |= beyond_exponentials(product);
  auto [x, y] = harmless(product, rare);
  auto [sin, cos] = sin_cos(y);
  Pair<D4> power = exp(x);
  return {power * cos, power * sin, rare};
}

template <class T> struct Pow : PerElement<Binary<T>> {
  static constexpr const char* name = sizeof(T) == 8 ? "vcPow" : "vzPow";
  Mask<T> lanes(Register<T> a, Register<T> b, Register<T>& y) const { return evaluate<pow_in_pairs>(y, a, b); }
  int rare(T a, T b, T& y) const {
    y = narrowed_to<T>(qor_pux_kernel_cpow_scalar(widened(a), widened(b)));
    return overflow_status(y, a, b);
  }
};

// The same exponent for all elements.
template <class T> struct Powx : PerElement<WithScalar<T>> {
  static constexpr const char* name = sizeof(T) == 8 ? "vcPowx" : "vzPowx";
  Mask<T> lanes(Register<T> a, Register<T>& y) const {
    return Pow<T>().lanes(a, {all(this->b.re), all(this->b.im)}, y);
  }
  int rare(T a, T& y) const { return Pow<T>().rare(a, this->b, y); }
};

}  // namespace

PUX_PER_ELEMENT(Log10, Silent, qor_pux_kernel_clog10_scalar, log10_in_pairs, 500.0)

PUX_BINARY(cPow, EXHAynn, Extended<Pow<PuxComplex8>>)
PUX_RECORD(c, Pow, EXHAynn, EXHAynn, EXHAynn, 900.0, 900.0, 900.0)
PUX_BINARY(zPow, EXHAynn, Extended<Pow<PuxComplex16>>)
PUX_RECORD(z, Pow, EXHAynn, EXHAynn, EXHAynn, 900.0, 900.0, 900.0)

PUX_SCALAR(cPowx, EXHAynn, Extended<Powx<PuxComplex8>>)
PUX_RECORD(c, Powx, EXHAynn, EXHAynn, EXHAynn, 900.0, 900.0, 900.0)
PUX_SCALAR(zPowx, EXHAynn, Extended<Powx<PuxComplex16>>)
PUX_RECORD(z, Powx, EXHAynn, EXHAynn, EXHAynn, 900.0, 900.0, 900.0)
