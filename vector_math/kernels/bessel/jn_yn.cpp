// The Bessel functions of whole order. Single precision too is computed in double, and rounded once. In double
// precision errors grow with the order. Beyond x = n they count by the amplitude, not by a result near a zero.
//
// Largest errors found:
//   order 3:    Jn 7.89 ulp at 0x1.56a6e2832339fp+1, Yn 5.07 ulp at 0x1.67e5b9f7d1ffap-1
//   order 301:  Jn 233 ulp at 0x1.8bc7b4afa3de4p+7, Yn 173 ulp at 0x1.e244990098514p+5
#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>

#include "vector_math/exports.h"
#include "vector_math/kernels/bessel/bessel.h"

namespace {

constexpr double largest_order = 0x1p31;

// An order without its fraction and its sign. None that isn't a 32-bit integer is computed with: it counts as infinite.
struct Order {
  double n = INFINITY;
  bool negative, odd = false;

  explicit Order(double b) : negative(b < 0) {
    if (!(std::abs(b) < largest_order + 1)) return;
    const i64 whole = i64(std::abs(b));
    n = double(whole);
    odd = whole % 2;
  }
};

// Where the methods serve

// For each group of 32 orders: below this x, J underflows in double precision. There its result is +0, whatever its
// sign. After the table, each group adds 28.
constexpr int orders_per_group = 32, bound_per_group = 28;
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
constexpr int last_group = std::size(function_zeros) - 1;

double zero_below(double n) {
  double group = std::floor(n / orders_per_group);
  return group <= last_group ? function_zeros[int(group)]
                             : function_zeros[last_group] + bound_per_group * (group - last_group);
}

// Below this x, J is 0 and Y infinite. It spares only high orders their recurrences, which would take long.
double computed_from(double n) {
  constexpr double at_last_group = 3808;  // where Y of its first order overflows
  double group = std::floor(n / orders_per_group);
  return group <= last_group ? 0 : at_last_group + bound_per_group * (group - last_group);
}

// From n^2/8 on, no term of Hankel's series is larger than 4^4/4!, so their sum loses few digits. From 20 n + 1000 on,
// they become negligible before they grow again.
double hankel_from(double n) { return std::max(20 * n + 1000, n * n / 8); }

// The methods

// P = 1 - t_2 + t_4 - ... and Q = t_1 - t_3 + ..., for t_k = t_(k-1) (4 n^2 - (2k - 1)^2)/(8 k x).
BothKinds hankel(double n, D4 x) {
  constexpr double negligible = 0x1p-60;
  D4 p_less_1{}, q{}, term = all(1.0);
  for (int k = 1; bits(abs(term) > negligible); ++k) {
    term = only(abs(term) > negligible, term);  // a lane that is done doesn't go on with the others
    term *= (4 * n * n - (2 * k - 1) * (2 * k - 1)) / (8 * k) / x;
    (k & 1 ? q : p_less_1) += k & 2 ? -term : term;
  }
  return hankel_form(x, i64(n), p_less_1, q);
}

// f_(k+1) = 2k/x f_k - f_(k-1), from orders 0 and 1 up to n. It's stable for Y, and for J from x = n on. A Y that has
// overflowed stays -infinity, because no infinity is subtracted from it.
D4 forward_recurrence(D4 previous, D4 current, double n, D4 x) {
  for (double k = 1; k < n && bits(current > -INFINITY); ++k) {
    D4 next = 2 * k / x * current - previous;
    previous = max(current, all(std::numeric_limits<double>::lowest()));
    current = next;
  }
  return current;
}

// J_n(x) = h^n/n! (1 - h^2/(1 (n + 1)) + h^4/(1 (n + 1) 2 (n + 2)) - ...) for h = x/2
D4 ascending_series(double n, D4 x) {
  D4 h = x / 2, factor = all(1.0), sum = all(1.0), term = all(1.0), before{};
  for (double k = 1; k <= n && bits(factor > 0); ++k) factor *= h / k;
  for (double k = 1; bits(sum != before); ++k) {
    before = sum;
    term *= -h * h / (k * (n + k));
    sum += term;
  }
  return factor * sum;
}

// J_n/J_(n-1) = x/(2n - x^2/(2(n + 1) - x^2/(2(n + 2) - ...))), by Steed's algorithm.
D4 continued_fraction(double n, D4 x) {
  double b = 2 * n;
  D4 d = all(1 / b), term = x * d, ratio = term, before{};
  while (bits(ratio != before)) {
    before = ratio;
    b += 2;
    D4 next_d = 1 / (b - x * x * d);
    term *= x * x * d * next_d;
    ratio += term;
    d = next_d;
  }
  return ratio;
}

// Miller's method: f_(k-1) = 2k/x f_k - f_(k+1) gives a multiple of J down to orders 1 and 0. The larger of these two
// tells which multiple.
D4 backward_recurrence(double n, D4 x) {
  constexpr double too_large = 0x1p800;  // all are then scaled down, lest they overflow
  D4 f_n = all(1.0), above = f_n, current = 1 / continued_fraction(n, x);
  for (double k = n - 1; k > 0; --k) {
    D4 below = 2 * k / x * current - above;
    above = current;
    current = below;
    if (auto large = abs(current) > too_large; bits(large)) {
      D4 scale = large ? all(1 / too_large) : all(1.0);
      f_n *= scale;
      above *= scale;
      current *= scale;
    }
  }
  auto by_order_1 = abs(above) > abs(current);
  return f_n * ((by_order_1 ? first_kind<1>(x) : first_kind<0>(x)) / (by_order_1 ? above : current));
}

// The functions, for positive finite x. They are too long to be inlined for every register of every kernel.

// Where the mask is on, y = f(x). It sees x only there, and `idle` elsewhere.
template <class F> void compute(D4& y, L4 mask, D4 x, double idle, F f) {
  if (bits(mask)) y = mask ? f(mask ? x : all(idle)) : y;
}

[[gnu::noinline]] D4 jn(double n, D4 x) {
  if (n == 0) return first_kind<0>(x);
  if (n == 1) return first_kind<1>(x);
  D4 bounded = min(x, all(2 * largest_order));  // its square stays finite
  auto computed = x >= computed_from(n), below_order = x < n, asymptotic = x >= hankel_from(n);
  auto small = bounded * bounded < 4 * n;  // the terms of the ascending series fall from the first on

  auto forward = [=](D4 x) { return forward_recurrence(first_kind<0>(x), first_kind<1>(x), n, x); };
  D4 y{};
  compute(y, computed & small, x, 0, [=](D4 x) { return ascending_series(n, x); });
  compute(y, computed & below_order & ~small, x, 0.9 * n, [=](D4 x) { return backward_recurrence(n, x); });
  compute(y, ~below_order & ~small & ~asymptotic, x, n, forward);
  compute(y, asymptotic, x, hankel_from(n), [=](D4 x) { return hankel(n, x).j; });
  return y;
}

[[gnu::noinline]] D4 yn(double n, D4 x) {
  if (n == 0) return second_kind<0>(x);
  if (n == 1) return second_kind<1>(x);
  auto computed = x >= computed_from(n), asymptotic = x >= hankel_from(n);

  auto forward = [=](D4 x) { return forward_recurrence(second_kind<0>(x), second_kind<1>(x), n, x); };
  D4 y = bits(~computed) ? all(-raise_overflow<double>()) : D4{};
  compute(y, computed & ~asymptotic, x, n, forward);
  compute(y, asymptotic, x, hankel_from(n), [=](D4 x) { return hankel(n, x).y; });
  return y;
}

// The kernels. Odd orders turn the sign for a negative order, and in J also for a negative x.

template <class T> struct OfOrder : WithScalar<T> {
  // With high orders, a small x overflows or underflows. So lanes that don't count repeat a live element or take this
  // x, which is within the reach of Hankel's series for every order.
  static constexpr std::optional<double> fill = {};
  static constexpr T idle = 0x1p64;
};

template <class T> struct Jn : OfOrder<T> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    const Order order(this->b);
    auto rare = not_positive_and_finite(abs(x));
    Register<T> size = rare ? all(this->idle) : abs(x);
    y = via_double([=](D4 x) { return jn(order.n, x); }, size);
    if (order.odd) y = times_sign(y, order.negative ? -x : x);
    if constexpr (sizeof(T) == 8) y = only(size >= zero_below(order.n), y);
    return rare;
  }
  void rare(T x, T& y) const {
    const Order order(this->b);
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

template <class T> struct Yn : OfOrder<T> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    const Order order(this->b);
    auto rare = not_positive_and_finite(x);
    y = via_double([=](D4 x) { return yn(order.n, x); }, rare ? all(this->idle) : x);
    if (order.odd && order.negative) y = -y;
    return rare;
  }
  void rare(T x, T& y) const {
    const Order order(this->b);
    const bool positive = pattern(x) > 0 && pattern(x) <= pattern(T(INFINITY));  // also if subnormal numbers count as 0
    y = positive && order.odd && order.negative ? -special_y(x) : special_y(x);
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
