// erfcx x = e^(x^2) erfc x in both precisions. For x >= 0 it's a polynomial, up to 1 in x and then in 1/x, times 1/x.
// For others it's 2 e^(x^2) - erfcx -x. All that counts is carried in two parts.
#include <iterator>
#include <limits>

#include "vector_math/exports.h"
#include "vector_math/kernels/error/error.h"
#include "vector_math/kernels/exponential/exponential.h"

namespace {

// c + a b
template <class V> Pair<V> sum(V c, V a, V b) {
  V product = a * b, head = c + product, taken = head - c, lost = product - taken;
  return {head, ((product - (taken + lost)) + fma(a, b, -product)) + lost};
}

// A polynomial whose terms are rounded one by one.
template <class V, class T, class... C> V rounded_polynomial(V x, T c, C... lower) {
  V p = all(c);
  ((p = p * x + lower), ...);
  return p;
}

// What differs between the precisions.
template <class T> struct Numbers;

template <> struct Numbers<float> {
  // The centre of 1/x, or of x up to 1, for x up to 1, 2, 4 and beyond; the coefficients, highest power first; and what
  // rounding took from the last two of them.
  alignas(16) static constexpr float curves[14][4] = {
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
  static constexpr I8 interval(F8 x) { return (I8(x) >> 23) - 126; }  // for x from 0.5 to 4
  static F8 pick(int i, I8 interval) { return shuffled<4>(curves[i], interval); }
  static constexpr i32 short_head = ~0xfff;

  // From `far` on it's 1/(x sqrt pi).
  static constexpr float far = 0x1p+64f, inverse_root_pi = 0x1.20dd76p-1f;
  static F8 beyond_far(F8 x, F8 y) {
    F8 rest = fma(-min(x, all(std::numeric_limits<float>::max())), y, all(inverse_root_pi));
    return (rest - 0x1.be5e9ap-25f) * y + y;
  }

  static constexpr float most = 0x1.2c3cbcp+3f;  // up to here -x has a finite result
  static Pair<F8> square_exp(F8 x) {
    F8 square = x * x, t = square * 0x1.715476p+0f + 0x1.8000fep+23f, n = t - 0x1.8000fep+23f;
    F8 head = n * -0x1.62e4p-1f + square, rest = n * -0x1.7f7d1cp-20f + fma(x, x, -square);
    F8 r = head + rest, scale = F8(I8(t) << 23);
    F8 p = rounded_polynomial(r, 0x1.a1d714p-13f, 0x1.6da756p-10f, 0x1.11105cp-7f, 0x1.555464p-5f, 0x1.555556p-3f, 0.5f,
                              1.0f);
    Pair<F8> power = sum(scale, r * scale, p);
    return {power.head, (((head - r) + rest) * p - 0x1.63cdcp-35f) * scale + power.rest};
  }
};

template <> struct Numbers<double> {
  static constexpr auto& curves = erfcx_curves;
  static constexpr L4 interval(D4 x) { return L4(U4(x) >> 52) - 1022; }
  static D4 pick(int i, L4 interval) { return shuffled(curves[i], interval); }
  static constexpr i64 short_head = ~0x7ffffff;

  static constexpr double far = 0x1p+512, inverse_root_pi = 0x1.20dd750429b6dp-1;
  static D4 beyond_far(D4, D4 y) { return y; }

  static constexpr double most = 0x1.aa0f4d2e063cep+4;
  static Pair<D4> square_exp(D4 x) {
    constexpr double to_eighths = 0x1.8p+49;
    D4 square = x * x, t = square * 0x1.71547652b82fep+0 + to_eighths, n = t - to_eighths;
    D4 r = (n * 0x1.8432a1b0e2634p-43 + fma(x, x, -square)) + (n * -0x1.62e42fefa4p-1 + square);
    auto [power, relative] = rows(exp2_64_relative, (L4(t) & 7) * 8);
    D4 p = rounded_polynomial(r, 0x1.a020f2b8eaa16p-13, 0x1.6c1d00ce9b534p-10, 0x1.11111105ba12ep-7,
                              0x1.5555554653266p-5, 0x1.5555555555719p-3, 0x1.0000000000171p-1, 1.0);
    power = scale<3>(power, L4(t));
    return sum(power, p * r + relative, power);
  }
};

// Largest errors found: 0.97 ulp in float, 0.92 in double.
template <class T> struct Erfcx : Unary<T> {
  using V = Register<T>;
  using F = Numbers<T>;

  void lanes(V x, V& y) const {
    V size = abs(x);
    auto near = size < 1, inside = size < F::far;
    V inverse = (inside ? all(T(1)) : all(F::inverse_root_pi)) / size, t = near ? size : inverse;

    auto interval = F::interval(min(max(size, all(T(0.5))), all(T(4))));
    auto c = [&](int i) { return F::pick(i, interval); };
    constexpr int last = std::size(F::curves) - 1;
    V d = t - c(0), d_rest = near ? size - (c(0) + d) : fma(-size, t, all(T(1))) * inverse;
    V cubic = c(1);
    for (int i = 2; i <= last - 5; ++i) cubic = cubic * d + c(i);
    V quadratic = cubic * d + c(last - 4);
    Pair<V> linear_parts = sum(c(last - 3), d, quadratic);
    V linear = linear_parts.rest + linear_parts.head;
    auto [head, rest] = sum(c(last - 2), d, linear);
    rest = (d_rest * linear + ((d_rest * quadratic + (d_rest * cubic * d + c(last - 1))) * d + c(last))) + rest;

    V t_head = V(Mask<T>(t) & F::short_head), t_tail = t - t_head;
    V short_head = V(Mask<T>(head) & F::short_head), tail = head - short_head;
    V product =
        ((rest * t + d_rest * head) + short_head * t_tail + tail * t_head + t_tail * tail) + t_head * short_head;
    y = near ? head + rest : inside ? product : F::beyond_far(size, t);

    if (auto negative = x < 0; bits(negative)) {
      auto [power, power_rest] = F::square_exp(negative ? size : V{});
      V less = near ? head : y, twice = power + power, result = twice - less, back = twice - result;
      V half_rest = power_rest - (near ? rest * T(0.5) : V{});
      result = ((half_rest + half_rest) - (less - ((twice - (result + back)) + back))) + result;
      y = negative ? size > F::most ? all(std::numeric_limits<T>::infinity()) : result : y;
    }
  }
};

}  // namespace

PUX_UNARY(sErfcx, EXHAynn, Erfcx<float>)
PUX_RECORD(s, Erfcx, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
PUX_UNARY(dErfcx, EXHAynn, Erfcx<double>)
PUX_RECORD(d, Erfcx, EXHAynn, EXHAynn, EXHAynn, 1.0, 1.0, 1.0)
