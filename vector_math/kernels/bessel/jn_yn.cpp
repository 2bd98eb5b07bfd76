// The Bessel functions of whole order. Single precision too is computed in double, and rounded once. In double
// precision errors grow with the order: the largest found are 7 ulp up to order 10 and 36 ulp at 300. Beyond x = n
// that's in terms of the wave's size, not of a result near a zero.
#include "vector_math/exports.h"
#include "vector_math/kernels/bessel/bessel.h"

namespace {

// An order without its fraction. None that isn't a 32-bit integer is computed with: it counts as infinite.
struct Order {
  double n;
  bool negative, odd;
  explicit Order(double b) : n(std::abs(std::trunc(b))), negative(b < 0), odd(n / 2 != std::trunc(n / 2)) {
    if (!(n <= 0x1p31)) n = INFINITY, odd = false;
  }
};

// Of large orders, what lies below this is 0 or infinite.
double least(double n) { return n > 5151 ? 28 * std::floor(n / 32) - 672 : 0; }

// From here on Hankel's series has no large terms.
double hankel_from(double n) { return std::max(20 * n + 1000, n * n / 2); }

Wave hankel(double n, D4 x) {
  D4 even{}, odd{}, term = all(1.0);
  for (int k = 1; bits(abs(term) > 0x1p-60); ++k) {
    term *= (4 * n * n - (2 * k - 1) * (2 * k - 1)) / (8 * k) / x;
    (k & 1 ? odd : even) += k & 2 ? -term : term;
  }
  return wave(x, i64(n), even, odd);
}

// From orders 0 and 1 up to n. What has become infinite stays so.
D4 recur(D4 previous, D4 current, double n, D4 x) {
  for (double k = 1; k < n && bits(current > -INFINITY); ++k) {
    D4 next = 2 * k / x * current - previous;
    previous = max(current, all(std::numeric_limits<double>::lowest())), current = next;
  }
  return current;
}

D4 power_series(double n, D4 x) {
  D4 half = x / 2, factor = all(1.0), sum = factor, term = factor, before{};
  for (double k = 1; k <= n && bits(factor > 0); ++k) factor *= half / k;
  for (double k = 1; bits(sum != before); ++k) {
    before = sum;
    term *= -half * half / (k * (n + k));
    sum += term;
  }
  return factor * sum;
}

// From order n down to 0 and 1, where J is known. It begins with J_n/J_(n-1), a continued fraction.
D4 recur_down(double n, D4 x) {
  double b = 2 * n;
  D4 d = all(1 / b), term = x * d, ratio = term, before{};
  while (bits(ratio != before)) {
    before = ratio, b += 2;
    D4 next = 1 / (b - x * x * d);
    term *= x * x * d * next;
    ratio += term, d = next;
  }
  D4 start = all(1.0), above = start, current = 1 / ratio;
  for (double k = n - 1; k > 0; --k) {
    D4 below = 2 * k / x * current - above;
    above = current, current = below;
    if (auto large = abs(current) > 0x1p800; bits(large)) {
      D4 scale = large ? all(0x1p-800) : all(1.0);
      start *= scale, above *= scale, current *= scale;
    }
  }
  return start * (abs(above) > abs(current) ? j<1>(x) / above : j<0>(x) / current);
}

// Where the mask is on, f(x). It sees x only there, and `idle` elsewhere.
template <class M, class F> void compute(D4& result, M mask, D4 x, double idle, F f) {
  if (bits(mask)) result = mask ? f(mask ? x : all(idle)) : result;
}

D4 jn(double n, D4 x) {
  if (n == 0) return j<0>(x);
  if (n == 1) return j<1>(x);
  auto counts = x >= least(n), small = x * x < 4 * n, below = x < n, far = x >= hankel_from(n);
  D4 result{};
  compute(result, counts & small, x, 0, [=](D4 x) { return power_series(n, x); });
  compute(result, counts & below & ~small, x, 0.9 * n, [=](D4 x) { return recur_down(n, x); });
  compute(result, ~below & ~small & ~far, x, n, [=](D4 x) { return recur(j<0>(x), j<1>(x), n, x); });
  compute(result, far, x, hankel_from(n), [=](D4 x) { return hankel(n, x).first_kind; });
  return result;
}

D4 yn(double n, D4 x) {
  if (n == 0) return y<0>(x);
  if (n == 1) return y<1>(x);
  auto counts = x >= least(n), far = x >= hankel_from(n);
  D4 result = all(-double(INFINITY));
  compute(result, counts & ~far, x, n, [=](D4 x) { return recur(y<0>(x), y<1>(x), n, x); });
  compute(result, far, x, hankel_from(n), [=](D4 x) { return hankel(n, x).second_kind; });
  return result;
}

template <class T> struct Jn : WithScalar<T> {
  auto lanes(Register<T> x, Register<T>& y) const {
    Order order(this->b);
    Register<T> a = abs(x);
    auto rare = ~(a > 0) | ~(a <= std::numeric_limits<T>::max());
    y = through_double([=](D4 x) { return jn(order.n, x); }, rare ? all(T(1)) : a);
    if (order.odd) y = Register<T>(Mask<T>(y) ^ sign_bit(order.negative ? -x : x));
    if (sizeof(T) == 8) y += T(0);  // there underflow has no sign
    return rare;
  }
  void rare(T x, T& y) const {
    Order order(this->b);
    if (std::isnan(x))
      y = x;
    else if (x == 0 && order.n == 0)
      y = 1;
    else if (std::isinf(x) && sizeof(T) == 4)
      y = 0;
    else
      y = order.odd && order.negative != std::signbit(x) ? -T(0) : T(0);
  }
};

template <class T> struct Yn : WithScalar<T> {
  auto lanes(Register<T> x, Register<T>& y) const {
    Order order(this->b);
    auto rare = ~(x > 0) | ~(x <= std::numeric_limits<T>::max());
    y = through_double([=](D4 x) { return yn(order.n, x); }, rare ? all(T(1)) : x);
    if (order.odd && order.negative) y = -y;
    return rare;
  }
  void rare(T x, T& y) const {
    Order order(this->b);
    y = y_at_special(x);
    if (y == 0 && order.odd && order.negative) y = -y;
  }
};

}  // namespace

PUX_SCALAR(sJn, EXHAynn, Jn<float>)
PUX_RECORD(s, Jn, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
PUX_SCALAR(sYn, EXHAynn, Yn<float>)
PUX_RECORD(s, Yn, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
PUX_SCALAR(dJn, EXHAynn, Jn<double>)
PUX_RECORD(d, Jn, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
PUX_SCALAR(dYn, EXHAynn, Yn<double>)
PUX_RECORD(d, Yn, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
