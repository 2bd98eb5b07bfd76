// 2^x in both precisions. With x = N/64 + r it's 2^(N/64) 2^r.
#include "vector_math/exports.h"
#include "vector_math/kernels/exponential/exponential.h"

namespace {

// What differs between the precisions.
template <class T> struct Numbers;

template <> struct Numbers<float> {
  static constexpr char name[] = "vsExp2";
  static constexpr Limits<float> limits = {0x1.fffffep+6f, -126, -0x1.2bfffep+7f};
  static constexpr float to_step = to_integer_f / 64;  // adding it rounds to N/64, with N in the low bits

  // 2^(N/64) less its whole octaves. The product of two powers that stay in registers takes less time than eight loads.
  // Its rest can be off by 2^-47, but no x tells this from a table of 64 rows: the 22 bits of exp2f_8_rest see to it.
  static Pair<F8> power(I8 N) {
    F8 a = shuffled<8>(exp2f_8, N >> 3), a_rest = shuffled<8>(exp2f_8_rest, N >> 3);
    F8 b = shuffled<8>(exp2f_64, N), b_rest = shuffled<8>(exp2f_64_rest, N);
    F8 small = fma(a_rest, b, a * b_rest), head = fma(a, b, small);
    return {head, fma(a, b, -head) + small};
  }
  static F8 curve(F8 r) { return r * polynomial(r, 0x1.ebfbf8p-3f, 0x1.62e486p-1f); }  // 2^r - 1
};

template <> struct Numbers<double> {
  static constexpr char name[] = "vdExp2";
  static constexpr Limits<double> limits = {0x1.fffffffffffffp+9, -1022, -0x1.0cbffffffffffp+10};
  static constexpr double to_step = to_integer / 64;

  static Pair<D4> power(L4 N) { return rows(exp2_64, N & 63); }
  static D4 curve(D4 r) {
    return r * polynomial(r, 0x1.5d870c4d8440ap-10, 0x1.3b2ad33f8b48bp-7, 0x1.c6b08d7076268p-5, 0x1.ebfbdff82a23ap-3,
                          0x1.62e42fefa39efp-1);
  }
};

double rare_exp2(double x) {
  using F = Numbers<double>;
  double t = x + F::to_step, whole = t - F::to_step;
  int n = int(whole * 64);
  auto [head, relative] = exp2_64_relative[n & 63];
  return times_power_of_two(head + head * (F::curve(all(x - whole))[0] + relative), n >> 6);
}

// Largest errors found: 0.61 ulp in float, 0.52 in double.
template <class T> struct Exp2 : Unary<T>, Numbers<T> {
  using F = Numbers<T>;

  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    Register<T> t = x + F::to_step, p = F::curve(x - (t - F::to_step));
    auto [head, rest] = F::power(Mask<T>(t));
    y = scale<6>(head + fma(head, p, rest), Mask<T>(t));
    return beyond(x, -F::limits.normal);
  }
  int rare(T x, T& y) const { return rare_power<rare_exp2>(x, y, F::limits); }
};

}  // namespace

PUX_ONE_KERNEL(PUX_UNARY, s, Exp2, Exp2<float>, 2.74)
PUX_ONE_KERNEL(PUX_UNARY, d, Exp2, Exp2<double>, 4.049)
