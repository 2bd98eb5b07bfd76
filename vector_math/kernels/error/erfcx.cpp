// erfcx x = e^(x^2) erfc x in both precisions. With a polynomial Q for each of four intervals of |x|, it's
//   Q(x)                      for x from 0 to 1
//   Q(1/x)/x                  for x up to 2, up to 4, and beyond
//   2 e^(x^2) - erfcx(-x)     for x < 0
// All that counts is carried in two parts.
#include <limits>
#include <numbers>

#include "vector_math/constants.h"
#include "vector_math/exports.h"
#include "vector_math/kernels/error/error.h"
#include "vector_math/kernels/exponential/exponential.h"
#include "vector_math/piecewise.h"
#include "vector_math/two_part.h"

namespace {

// c + a b in two parts, for a c whose exponent is at least the product's.
template <class V> Pair<V> plus_product(V c, V a, V b) {
  auto [product, product_rest] = two_product(a, b);
  V sum = c + product, taken = sum - c, lost = product - taken;
  return {sum, ((product - (taken + lost)) + product_rest) + lost};
}

alignas(16) constexpr float vserfcx_data[ErfcxLayout<float>::rows][4] = {
    {0x1p-1f, 0x1.8p-1f, 0x1p-2f, 0},
    {0x1.153116p-10f, 0x1.1291bcp-6f, -0x1.285a1ap-1f, 0x1.d58f74p+2f},
    {-0x1.5fbeeep-9f, -0x1.2a1e58p-6f, 0x1.da7dbep-1f, -0x1.78126ep+3f},
    {0x1.836944p-8f, 0x1.6a53cp-7f, -0x1.ff087p-2f, 0x1.ab0d5ep+2f},
    {-0x1.c4e87ep-7f, 0x1.6625dp-11f, -0x1.2465cep-3f, -0x1.dcd4cp-2f},
    {0x1.f78972p-6f, -0x1.28c98p-6f, 0x1.ab24f8p-2f, -0x1.02af0ep+0f},
    {-0x1.060d3p-4f, 0x1.34b7fep-5f, -0x1.17d6b2p-2f, -0x1.984d6cp-9f},
    {0x1.fc99acp-4f, -0x1.9d6a66p-5f, -0x1.cbb704p-6f, 0x1.b16d8ep-2f},
    {-0x1.c6ad4ep-3f, 0x1.4a150ap-5f, 0x1.c18f96p-3f, -0x1.8e828p-19f},
    {0x1.6ff862p-2f, 0x1.3cfedcp-6f, -0x1.57a048p-3f, -0x1.20dd72p-2f},
    {-0x1.067f26p-1f, -0x1.5a472p-3f, -0x1.e9413p-4f, -0x1.d4345p-34f},
    {0x1.3b3bc4p-1f, 0x1.df6a78p-2f, 0x1.18932cp-1f, 0x1.20dd76p-1f},
    {-0x1.87953ep-27f, -0x1.675d7ep-28f, 0x1.5c07f2p-30f, -0x1.13a4b8p-59f},
    {-0x1.b5fc26p-28f, 0x1.23ac32p-27f, -0x1.ee374ep-30f, -0x1.f7ad2ep-26f},
};

// What differs between the precisions:
//   entry()               a row of the table, in each lane's interval
//   spare_bits            without which the product of two numbers is exact
//   asymptotic_from       from where x^2 overflows, and erfcx x is y = 1/(x sqrt pi)
//   refined_asymptote()   that y, once it's rounded
//   last_negative         the last |x| for which a negative x has a finite result
//   exp_of_square()       e^(x^2) in two parts
template <class T> struct Precision;

template <> struct Precision<float> {
  static F8 entry(int row, I8 interval) { return shuffled<4>(vserfcx_data[row], interval); }
  static constexpr int spare_bits = 12;
  static constexpr float asymptotic_from = 0x1p+64f, last_negative = 0x1.2c3cbcp+3f;

  static F8 refined_asymptote(F8 x, F8 y) {
    constexpr float excess = 0x1.be5e9ap-25f;  // the float 1/sqrt(pi) is too large by this share
    F8 residual = fma(-min(x, all(std::numeric_limits<float>::max())), y, all(std::numbers::inv_sqrtpi_v<float>));
    return (residual - excess) * y + y;
  }

  static Pair<F8> exp_of_square(F8 x) {
    constexpr float shifter = to_integer_f + Format<float>::max_exponent;  // sums end in the exponent field of 2^n
    constexpr Pair<float> ln2_parts = {0x1.62e4p-1f, 0x1.7f7d1cp-20f};     // the head's products with n are exact
    constexpr float constant_rest = -0x1.63cdcp-35f;                       // the polynomial for e^r starts at 1 + this
    // x^2 = n ln 2 + r
    auto [square, square_rest] = two_product(x, x);
    F8 shifted = square * log2_e<float> + shifter, n = shifted - shifter;
    F8 head = n * -ln2_parts.head + square, rest = n * -ln2_parts.rest + square_rest;
    auto [r, r_rest] = fast_two_sum(head, rest);
    // 2^n (1 + r p(r))
    F8 power = F8(I8(shifted) << Format<float>::fraction_bits);
    F8 p = unfused_polynomial(r, 0x1.a1d714p-13f, 0x1.6da756p-10f, 0x1.11105cp-7f, 0x1.555464p-5f, 0x1.555556p-3f, 0.5f,
                              1.0f);
    auto [y, y_rest] = plus_product(power, r * power, p);
    return {y, (r_rest * p + constant_rest) * power + y_rest};
  }
};

template <> struct Precision<double> {
  static D4 entry(int row, L4 interval) { return shuffled(vderfcx_data[row], interval); }
  static constexpr int spare_bits = 27;
  static constexpr double asymptotic_from = 0x1p+512, last_negative = 0x1.aa0f4d2e063cep+4;

  static D4 refined_asymptote(D4, D4 y) { return y; }

  static Pair<D4> exp_of_square(D4 x) {
    constexpr double shifter = to_integer / 8;
    constexpr Pair<double> ln2_parts = {0x1.62e42fefa4p-1, -0x1.8432a1b0e2634p-43};
    // x^2 = n ln 2 + r for a multiple n of 1/8
    auto [square, square_rest] = two_product(x, x);
    D4 shifted = square * log2_e<double> + shifter, n = shifted - shifter;
    D4 r = (n * -ln2_parts.rest + square_rest) + (n * -ln2_parts.head + square);
    // 2^n (1 + r p(r)), where 2^n = power (1 + relative_rest)
    auto [power, relative_rest] = rows(exp2_64_relative, (L4(shifted) & 7) * 8);
    D4 p = unfused_polynomial(r, 0x1.a020f2b8eaa16p-13, 0x1.6c1d00ce9b534p-10, 0x1.11111105ba12ep-7,
                              0x1.5555554653266p-5, 0x1.5555555555719p-3, 0x1.0000000000171p-1, 1.0);
    power = scale<3>(power, L4(shifted));
    return plus_product(power, p * r + relative_rest, power);
  }
};

// Largest errors found: 0.97 ulp at 0x1.0d1df6p+124 in float, 1.03 ulp at 0x1.fe98954b92f8dp-1 in double.
template <class T> struct Erfcx : Unary<T> {
  using V = Register<T>;
  using P = Precision<T>;
  using Layout = ErfcxLayout<T>;

  void lanes(V x, V& y) const {
    V size = abs(x);
    auto below_1 = size < 1, by_polynomial = size < P::asymptotic_from;
    V inverse = (by_polynomial ? all(T(1)) : all(std::numbers::inv_sqrtpi_v<T>)) / size, t = below_1 ? size : inverse;

    // Q's argument is d = t - centre.
    auto interval = interval_of<Intervals{0, 0.5}>(min(max(size, all(T(0.5))), all(T(4))));
    V centre = P::entry(Layout::centre, interval), d = t - centre;
    V d_rest = below_1 ? size - (centre + d) : fma(-size, t, all(T(1))) * inverse;
    Pair<V> q = polynomial_q(interval, d, d_rest);
    y = below_1 ? q.head + q.rest : by_polynomial ? product(q, t, d_rest) : P::refined_asymptote(size, t);

    if (auto negative = x < 0; bits(negative)) {
      V reflection = reflected(only(negative, size), below_1 ? q.head : y, only(below_1, q.rest * T(0.5)));
      y = negative ? size > P::last_negative ? all(std::numeric_limits<T>::infinity()) : reflection : y;
    }
  }

 private:
  // Q(d + d_rest) by Horner's scheme, whose last two steps are compensated. from_k has the terms from d^k on, over d^k.
  static Pair<V> polynomial_q(Mask<T> interval, V d, V d_rest) {
    auto q = [&](int power) { return P::entry(Layout::coefficient(power), interval); };
    auto q_rest = [&](int power) { return P::entry(Layout::rest(power), interval); };
    V from_3 = q(Layout::degree);
    for (int power = Layout::degree - 1; power >= 3; --power) from_3 = from_3 * d + q(power);
    V from_2 = from_3 * d + q(2);
    Pair<V> parts = plus_product(q(1), d, from_2);
    V from_1 = parts.rest + parts.head;
    auto [head, rest] = plus_product(q(0), d, from_1);
    // d_rest Q'(d), and the coefficients' rests
    V small_terms = d_rest * from_1 + ((d_rest * from_2 + (d_rest * from_3 * d + q_rest(1))) * d + q_rest(0));
    return {head, small_terms + rest};
  }

  // q (t + t_rest), by Dekker's product of halves.
  static V product(Pair<V> q, V t, V t_rest) {
    V t_high = without_last_bits<P::spare_bits>(t), t_low = t - t_high;
    V q_high = without_last_bits<P::spare_bits>(q.head), q_low = q.head - q_high;
    return ((q.rest * t + t_rest * q.head) + q_high * t_low + q_low * t_high + t_low * q_low) + t_high * q_high;
  }

  // 2 e^(x^2) - erfcx |x|, where the latter is head + 2 half_rest.
  static V reflected(V size, V head, V half_rest) {
    auto [power, power_rest] = P::exp_of_square(size);
    V twice = power + power, difference = twice - head, taken = twice - difference;
    V excess = head - ((twice - (difference + taken)) + taken);
    V half_of_rests = power_rest - half_rest;
    return ((half_of_rests + half_of_rests) - excess) + difference;
  }
};

}  // namespace

PUX_UNARY(sErfcx, EXHAynn, Erfcx<float>)
PUX_RECORD(s, Erfcx, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
PUX_UNARY(dErfcx, EXHAynn, Erfcx<double>)
PUX_RECORD(d, Erfcx, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
