// Sums of the squares of nu standard Gaussian numbers.
#include "random/distributions/frame.h"

namespace {

// Makes each result of `each` numbers, in the order in which `draw` gives them: r = step(r, number), from r = first.
template <class T, class Draw, class Step>
int fold(int n, T* r, int each, T first, const Draw& draw, const Step& step) {
  constexpr int batch = 1024;
  T numbers[batch];
  int status = KIV_OK;
  if (n > 0) std::fill_n(r, n, first);
  for (int count; n > 0; n -= count, r += count) {
    count = std::min(n, batch / std::max(each, 1));
    status = draw(count * each, numbers);
    if (status < 0) return status;
    for (int i = 0; i < count; ++i)
      for (int j = 0; j < each; ++j) r[i] = step(r[i], numbers[i * each + j]);
  }
  return status;
}

template <class T> int chi_square(StreamState* stream, int n, T* r, int nu) {
  if (nu < 0) return KIV_ERR_BAD_ARGUMENT;
  OwnCallback callback(finite_ln_zero<T>);
  constexpr int largest_product_nu = 16;  // its product of 8 uniform numbers stays well within the range of floats
  if (nu == 1 || nu == 3) {
    auto gaussian = [=](int count, T* z) {
      return by_precision<T>(_kivsRngGaussian, _kivdRngGaussian)(GaussianInverse, stream, count, z, 0, 1);
    };
    return fold(n, r, nu, T(0), gaussian, [](T sum, T z) { return std::fma(z, z, sum); });
  }
  // Twice a gamma number of the shape nu / 2
  if (nu > largest_product_nu || nu % 2)
    return by_precision<T>(_kivsRngGamma, _kivdRngGamma)(KIV_METHOD_DEFAULT, stream, n, r, T(nu) * T(0.5), 0, 2);

  // -2 ln(U1 U2 ...): two squares make one exponential number.
  const int status = fold(
      n, r, nu / 2, T(1), [=](int count, T* u) { return uniform(stream, count, u); },
      [](T product, T u) { return product * u; });
  if (n <= 0 || status < 0) return status;
  pux::Ln<pux::EP>(n, r, r);
  for (int i = 0; i < n; ++i) r[i] *= -2;
  return status;
}

}  // namespace

int _kivsRngChiSquare(int, StreamState* stream, int n, float* r, int nu) { return chi_square(stream, n, r, nu); }
int _kivdRngChiSquare(int, StreamState* stream, int n, double* r, int nu) { return chi_square(stream, n, r, nu); }
