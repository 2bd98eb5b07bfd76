// The decimal logarithm and powers of complex numbers, and the natural logarithm of a single one.
#include "vector_math/kernels/complex_elementary/exponential_pairs.h"
#include "vector_math/kernels/complex_elementary/logarithm_pairs.h"
#include "vector_math/kernels/complex_elementary/per_element.h"

namespace {

// x^2 and what its rounding loses, by Dekker's product.
Pair<long double> exact_square(long double x) {
  const auto [head, rest] = veltkamp_split<long double, 31>(x);
  const long double square = x * x;
  return {square, ((head * head - square) + (rest + rest) * head) + rest * rest};
}

// ln(x^2 + y^2)
long double log_of_norm(long double x, long double y) {
  if (std::isinf(x) || std::isinf(y)) return infinity;
  if (std::isnan(x) || std::isnan(y)) return std::isnan(y) ? y : x;
  const Pair<long double> p = exact_square(x), q = exact_square(y);
  const auto [norm, lost] = two_sum(p.head, q.head);

  // Where x^2 + y^2 - 1 loses five bits or more, it takes back what the roundings have lost.
  constexpr double cancellation = 0.03;
  if (std::fabs(norm - 1) > cancellation) return qor_pux_kernel_logl_scalar(norm);
  return qor_pux_kernel_log1pl_scalar((norm - 1) + ((p.rest + q.rest) + lost));
}

// arg(x + iy). Of two NaNs it gives y.
long double angle_of(long double x, long double y) {
  return std::isnan(y) ? y : std::isnan(x) ? x : qor_pux_kernel_atan2l_scalar(y, x);
}

// a b, with each of the four products rounded.
template <class C> C times(C a, C b) { return {a.re * b.re - a.im * b.im, a.re * b.im + a.im * b.re}; }

}  // namespace

PuxComplex16 qor_pux_kernel_clog_scalar(PuxComplex16 z) {
  const auto [x, y] = extended(z);
  return rounded(0.5L * log_of_norm(x, y), std::isnan(x) ? x : angle_of(x, y));
}

PuxComplex16 qor_pux_kernel_clog10_scalar(PuxComplex16 z) {
  const auto [x, y] = extended(z);
  if (x == 0 && y == 0) raise_divide_by_zero<double>();
  return rounded((0.5L * log_of_norm(x, y)) * log10_e<long double>, angle_of(x, y) * log10_e<long double>);
}

// exp(b ln a), where the logarithm and the product are doubles: their roundings cost some |b ln a| ulp of the modulus.
PuxComplex16 qor_pux_kernel_cpow_scalar(PuxComplex16 a, PuxComplex16 b) {
  return qor_pux_kernel_cexp_scalar(times(b, qor_pux_kernel_clog_scalar(a)));
}

namespace {

// Largest errors found: 0.5 ulp for floats, 0.514 for doubles. Next to the unit circle, where the real part is below
// 2^-73, that of doubles may be off by 2^-130: the routine loses its last bits.
template <Unrounded ln(Complex<D4>)> Unrounded log10_in_pairs(Complex<D4> z) {
  const Pair<D4> factor = {all(log10_e<double>), all(log10_e_rest<double>)};
  auto [log, angle, rare] = ln(z);
  return {log * factor, angle * factor, rare};
}

// The logarithm and its product with the exponent are rounded like those of the scalar routine.
template <class T, Unrounded ln(Complex<D4>)> Unrounded pow_in_pairs(Complex<D4> a, Complex<D4> b) {
  Complex<D4> log;
  L4 rare = round_checked(ln(a), log) | extreme(b, {0x1p-300, 0x1p+300});
  Unrounded power = exp_of_any_x<T, reduce_small, false>(harmless(times(harmless(b, rare), log), rare));
  power.rare |= rare;
  return power;
}

template <class T> struct Pow : PerElement<Binary<T>> {
  static constexpr const char* name = sizeof(T) == 8 ? "vcPow" : "vzPow";
  Mask<T> lanes(Register<T> a, Register<T> b, Register<T>& y) const {
    return evaluate<pow_in_pairs<decltype(T::re), ln>>(y, a, b);
  }
  static constexpr bool has_slow_lanes = true;
  Mask<T> slow_lanes(Register<T> a, Register<T> b, Register<T>& y) const {
    if (!bits(extreme(a, for_angles))) return ~Mask<T>{};
    return evaluate<pow_in_pairs<decltype(T::re), ln_of_extreme>>(y, a, b);
  }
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
  static constexpr bool has_slow_lanes = true;
  Mask<T> slow_lanes(Register<T> a, Register<T>& y) const {
    return Pow<T>().slow_lanes(a, {all(this->b.re), all(this->b.im)}, y);
  }
  int rare(T a, T& y) const { return Pow<T>().rare(a, this->b, y); }
};

}  // namespace

PUX_PER_ELEMENT(Log10, 500.0, Silent, qor_pux_kernel_clog10_scalar, log10_in_pairs<ln>, log10_in_pairs<ln_of_extreme>)

PUX_BINARY(cPow, EXHAynn, Extended<Pow<PuxComplex8>>)
PUX_RECORD(c, Pow, EXHAynn, EXHAynn, EXHAynn, 900.0, 900.0, 900.0)
PUX_BINARY(zPow, EXHAynn, Extended<Pow<PuxComplex16>>)
PUX_RECORD(z, Pow, EXHAynn, EXHAynn, EXHAynn, 900.0, 900.0, 900.0)

PUX_SCALAR(cPowx, EXHAynn, Extended<Powx<PuxComplex8>>)
PUX_RECORD(c, Powx, EXHAynn, EXHAynn, EXHAynn, 900.0, 900.0, 900.0)
PUX_SCALAR(zPowx, EXHAynn, Extended<Powx<PuxComplex16>>)
PUX_RECORD(z, Powx, EXHAynn, EXHAynn, EXHAynn, 900.0, 900.0, 900.0)
