// The modified Bessel functions of the first kind of orders 0 and 1: a polynomial in x^2, for I1 times x; and for
// larger x a polynomial for 2^64 e^-x I(x), times e^x/2^64. As in bessel.h, each method gets arguments within its
// reach.
#include <algorithm>
#include <cmath>

#include "vector_math/exports.h"
#include "vector_math/kernels/bessel/bessel.h"
#include "vector_math/kernels/bessel/modified_series.h"

namespace {

// Horner's scheme in two parts for the n coefficients c(i). The first `plain` steps need no more than heads.
template <int n, int plain = 0, class V, class C> Pair<V> compensated_polynomial(Pair<V> x, C c) {
  Pair<V> p = c(0);
  if (plain) p.rest = V{};
  for (int i = 1; i < plain; ++i) p.head = fma(p.head, x.head, c(i).head);
  for (int i = std::max(plain, 1); i < n; ++i) p = unnormalized_sum(p * x, c(i));
  return p;
}
template <class T> Pair<Register<T>> in_all_lanes(Pair<T> c) { return {all(c.head), all(c.rest)}; }

template <int plain = 0, class V, class T, std::size_t n> Pair<V> in_powers_of_square(V x, const Pair<T> (&c)[n]) {
  return compensated_polynomial<n, plain>(two_product(x, x), [&](int i) { return in_all_lanes(c[i]); });
}

// In powers of x, with the `lower` coefficients up to `seam` and the `upper` ones beyond.
template <std::size_t n>
Pair<F8> in_two_pieces(F8 x, const Pair<float> (&lower)[n], float seam, const Pair<float> (&upper)[n]) {
  I8 in_lower = x <= seam;
  return compensated_polynomial<n>(
      Pair<F8>{x, F8{}}, [&](int i) { return select(in_lower, in_all_lanes(lower[i]), in_all_lanes(upper[i])); });
}

// e^r = 1 + constant_rest + r series(r), for |r| up to ln 2/2.
template <class T> struct Exponential;
template <> struct Exponential<float> {
  static constexpr float shifter = to_integer_f, constant_rest = -0x1.63cdcp-35f;
  static constexpr float series[] = {
      0x1.a1d714p-13f, 0x1.6da756p-10f, 0x1.11105cp-7f, 0x1.555464p-5f, 0x1.555556p-3f, 0.5f, 1.0f};
};
template <> struct Exponential<double> {
  static constexpr double shifter = to_integer, constant_rest = 0;
  static constexpr double series[] = {0x1.ae6449e62ecf6p-26,
                                      0x1.28a27e303b465p-22,
                                      0x1.71de8e64711a9p-19,
                                      0x1.a019a6b2470acp-16,
                                      0x1.a01a01710652fp-13,
                                      0x1.6c16c17f29c89p-10,
                                      0x1.111111111a24ep-7,
                                      0x1.555555555211dp-5,
                                      0x1.555555555553p-3,
                                      0x1.0000000000005p-1,
                                      1.0};
};

// I(x) from 2^64 e^-x I(x). Only the last step can overflow.
template <class V> V times_exponential(V x, Pair<V> scaled) {
  using T = ElementOf<V>;
  using E = Exponential<T>;
  constexpr T shifter = E::shifter + (Format<T>::max_exponent - modified_scale);  // sums end in an exponent field

  // x = n ln 2 + r, and power = 2^(n - 64)
  V shifted = fma(x, all(log2_e<T>), all(shifter)), n = shifted - shifter;
  auto [r, r_rest] = fast_two_sum(fma(-n, all(ln2<T>), x), n * -ln2_rest<T>);
  V power = V(Mask<T>(shifted) << Format<T>::fraction_bits);
  // power e^r = head + rest
  V p = polynomial(r, E::series), power_r = r * power, head = fma(p, power_r, power);
  V rest = fma(fma(p, r_rest, all(E::constant_rest)), power, fma(p, power_r, -(head - power)));
  return fma(head, scaled.head, fma(rest, scaled.head, scaled.rest * head));
}

template <Intervals intervals> D4 by_table(const double (*table)[BesselRow::columns], D4 size) {
  D4 x = max(size, all(intervals.first));
  return times_exponential(x, tabulated(table, interval_of<intervals>(x), x));
}

// The kernel for a function F of order n, which computes its results for |x| up to `last`.
template <class F, int n, class T> struct Modified : Unary<T> {
  static constexpr bool keeps_nans = false;             // I0 clears their sign
  static constexpr T last = sizeof(T) == 4 ? 92 : 714;  // the whole number after the first x that overflows

  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    auto too_large = beyond(x, last);
    y = F::of(only(~too_large, x));
    return too_large | (abs(y) == T(INFINITY));
  }
  int rare(T x, T& y) const {
    y = n == 0 ? std::abs(x) + INFINITY : x + std::copysign(INFINITY, x);  // a NaN becomes quiet
    return std::isfinite(x) ? PUX_STATUS_OVERFLOW : PUX_STATUS_OK;
  }
};

// Largest error found: 1.56 ulp at -0x1.8500000e6f7cbp+0.
struct I0 : Modified<I0, 0, double> {
  static constexpr char name[] = "vdI0";

  static D4 of(D4 x) {
    constexpr double compensated_from = 2;
    D4 size = abs(x), y{};
    auto compensated = size > compensated_from, large = size > i0_intervals.first;
    if (bits(~compensated)) y = polynomial(size * size, i0_to_2);
    if (bits(compensated & ~large)) {
      auto [head, rest] = in_powers_of_square(only(compensated, min(size, all(i0_intervals.first))), i0_series);
      y = compensated ? head + rest : y;
    }
    if (bits(large)) y = large ? by_table<i0_intervals>(bessel_i0, size) : y;
    return y;
  }
};

// Largest error found: 3.14 ulp at -0x1.7bc2356c5b04ap+1.
struct I1 : Modified<I1, 1, double> {
  static constexpr char name[] = "vdI1";

  static D4 of(D4 x) {
    D4 size = abs(x), y{};
    auto large = size > i1_intervals.first;
    if (bits(~large)) y = x * polynomial(size * size, _di1_poly_0_3);
    if (bits(large)) y = large ? with_sign(by_table<i1_intervals>(bessel_i1, size), x) : y;
    return y;
  }
};

// Largest error found: 0.99 ulp at 0x1.be3cd2p+3.
struct FloatI0 : Modified<FloatI0, 0, float> {
  static constexpr char name[] = "vsI0";

  static F8 of(F8 x) {
    constexpr float compensated_from = 1.25f, large_from = 14, seam = 36;
    F8 size = abs(x), bounded = min(size, all(large_from)), y{};
    auto compensated = size > compensated_from, large = size > large_from;
    if (bits(~compensated)) y = in_powers_of_square<std::size(i0f_series)>(bounded, i0f_series).head;
    if (bits(compensated & ~large)) {
      auto [head, rest] = in_powers_of_square<6>(only(compensated, bounded), i0f_series);
      y = compensated ? rest + head : y;
    }
    if (bits(large)) {
      F8 a = max(size, all(large_from));
      y = large ? times_exponential(a, in_two_pieces(a, i0f_from_14, seam, i0f_from_36)) : y;
    }
    return y;
  }
};

// Largest error found: 0.83 ulp at 0x1.c17248p+4.
struct FloatI1 : Modified<FloatI1, 1, float> {
  static constexpr char name[] = "vsI1";

  static F8 of(F8 x) {
    constexpr float all_compensated_from = 8, large_from = 16, seam = 40;
    F8 size = abs(x), bounded = min(size, all(large_from)), y{};
    auto all_compensated = size > all_compensated_from, large = size > large_from;
    auto times_x = [x](Pair<F8> p) { return fma(x, p.head, x * p.rest); };
    if (bits(~all_compensated)) y = times_x(in_powers_of_square<9>(bounded, i1f_series));
    if (bits(all_compensated & ~large))
      y = all_compensated ? times_x(in_powers_of_square(only(all_compensated, bounded), i1f_series)) : y;
    if (bits(large)) {
      F8 a = max(size, all(large_from));
      y = large ? with_sign(times_exponential(a, in_two_pieces(a, i1f_from_16, seam, i1f_from_40)), x) : y;
    }
    return y;
  }
};

}  // namespace

PUX_UNARY(sI0, EXHAynn, FloatI0)
PUX_RECORD(s, I0, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
PUX_UNARY(sI1, EXHAynn, FloatI1)
PUX_RECORD(s, I1, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
PUX_UNARY(dI0, EXHAynn, I0)
PUX_RECORD(d, I0, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
PUX_UNARY(dI1, EXHAynn, I1)
PUX_RECORD(d, I1, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
