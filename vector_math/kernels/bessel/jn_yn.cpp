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
  // An argument for lanes that don't count: its results are normal numbers, and quickly found.
  static double idle() { return 0x1p64; }
};

// Of large orders, what lies below this is 0 or infinite.
double least(double n) { return n > 5151 ? 28 * std::floor(n / 32) - 672 : 0; }

// For each 32 orders: below this x, J underflows in double precision. There its result is +0, whatever its sign.
constexpr double function_zeros[] = {
    0,     0,     0,     0,     0.3,   1.4,   3.5,   7,     12,    18.3,  26,    35,    45.2,  56.5,  68.8,
    82,    96,    110.8, 126.2, 142.4, 159.1, 176.4, 194.1, 212.4, 231.1, 250.2, 269.6, 289.5, 309.6, 330.1,
    350.9, 372,   393.3, 414.9, 436.7, 458.7, 481,   503.4, 526.1, 548.9, 571.9, 595.1, 618.4, 641.9, 665.6,
    689.3, 713.3, 737.3, 761.5, 785.8, 810.2, 834.7, 859.4, 884.1, 908,   933,   958,   984,   1009,  1034,
    1060,  1085,  1111,  1136,  1162,  1188,  1214,  1239,  1265,  1292,  1318,  1344,  1370,  1396,  1423,
    1449,  1476,  1502,  1529,  1555,  1582,  1609,  1636,  1662,  1689,  1716,  1743,  1770,  1797,  1824,
    1851,  1879,  1906,  1933,  1960,  1988,  2015,  2042,  2070,  2097,  2125,  2152,  2180,  2207,  2235,
    2263,  2290,  2318,  2346,  2374,  2401,  2429,  2457,  2485,  2513,  2541,  2569,  2597,  2625,  2653,
    2681,  2709,  2737,  2765,  2793,  2821,  2850,  2878,  2906,  2934,  2963,  2991,  3019,  3048,  3076,
    3104,  3133,  3161,  3190,  3218,  3246,  3275,  3303,  3332,  3361,  3389,  3418,  3446,  3475,  3504,
    3532,  3561,  3589,  3618,  3647,  3676,  3704,  3733,  3762,  3791,  3819};
double zero_below(double n) {
  constexpr int last = std::size(function_zeros) - 1;
  double group = std::floor(n / 32);
  return group <= last ? function_zeros[int(group)] : function_zeros[last] + 28 * (group - last);
}

// From here on no term of Hankel's series is larger than 4^4/4!, so their sum loses few digits.
double hankel_from(double n) { return std::max(20 * n + 1000, n * n / 8); }

Wave hankel(double n, D4 x) {
  D4 even{}, odd{}, term = all(1.0);
  for (int k = 1; bits(abs(term) > 0x1p-60); ++k) {
    term = only(abs(term) > 0x1p-60, term);  // a lane that is done doesn't go on with the others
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
  auto by_order_1 = abs(above) > abs(current);
  return start * ((by_order_1 ? j<1>(x) : j<0>(x)) / (by_order_1 ? above : current));
}

// Where the mask is on, f(x). It sees x only there, and `idle` elsewhere.
template <class M, class F> void compute(D4& result, M mask, D4 x, double idle, F f) {
  if (bits(mask)) result = mask ? f(mask ? x : all(idle)) : result;
}

D4 jn(double n, D4 x) {
  if (n == 0) return j<0>(x);
  if (n == 1) return j<1>(x);
  D4 bounded = min(x, all(0x1p32));  // its square stays finite
  auto counts = x >= least(n), small = bounded * bounded < 4 * n, below = x < n, far = x >= hankel_from(n);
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
  D4 result = bits(~counts) ? all(-raise_overflow<double>()) : D4{};
  compute(result, counts & ~far, x, n, [=](D4 x) { return recur(y<0>(x), y<1>(x), n, x); });
  compute(result, far, x, hankel_from(n), [=](D4 x) { return hankel(n, x).second_kind; });
  return result;
}

template <class T> struct Jn : WithScalar<T> {
  static constexpr std::optional<double> fill = {};  // the usual one underflows for high orders

  auto lanes(Register<T> x, Register<T>& y) const {
    Order order(this->b);
    Register<T> a = abs(x);
    auto rare = not_positive_and_finite(a);
    a = rare ? all(T(order.idle())) : a;
    y = through_double([=](D4 x) { return jn(order.n, x); }, a);
    if (order.odd) y = Register<T>(Mask<T>(y) ^ sign_bit(order.negative ? -x : x));
    if constexpr (sizeof(T) == 8) y = only(a >= zero_below(order.n), y);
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
  static constexpr std::optional<double> fill = {};  // the usual one overflows for high orders

  auto lanes(Register<T> x, Register<T>& y) const {
    Order order(this->b);
    auto rare = not_positive_and_finite(x);
    y = through_double([=](D4 x) { return yn(order.n, x); }, rare ? all(T(order.idle())) : x);
    if (order.odd && order.negative) y = -y;
    return rare;
  }
  void rare(T x, T& y) const {
    Order order(this->b);
    y = y_at_special(x);
    if (std::bit_cast<ElementOf<Mask<T>>>(x) > 0 && !std::isnan(x) && order.odd && order.negative) y = -y;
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
