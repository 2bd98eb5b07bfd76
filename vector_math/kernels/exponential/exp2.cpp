// 2^x in both precisions. With x = N/64 + r it's 2^(N/64) 2^r.
#include "vector_math/exports.h"
#include "vector_math/kernels/exponential/exponential.h"

namespace {

// Adding it rounds to N/64, with N in the low bits.
template <class T> constexpr T to_64ths = integer_shifter<T> / 64;

template <class T> struct Constants;

template <> struct Constants<float> {
  static constexpr char name[] = "vsExp2";
  static constexpr ExpLimits<float> limits = {0x1.fffffep+6f, -126, -0x1.2bfffep+7f};
  static constexpr float series[] = {0x1.ebfbf8p-3f, 0x1.62e486p-1f};  // (2^r - 1)/r

  // 2^(N/64) less its whole octaves. The product of two powers that stay in registers takes less time than eight loads.
  // Its rest can be off by 2^-47, but no x tells this from a table of 64 rows: the 22 bits of exp2f_8_rest see to it.
  static Pair<F8> power(I8 steps) {
    F8 a = shuffled<8>(exp2f_8, steps >> 3), a_rest = shuffled<8>(exp2f_8_rest, steps >> 3);
    F8 b = shuffled<8>(exp2f_64, steps), b_rest = shuffled<8>(exp2f_64_rest, steps);
    F8 small = fma(a_rest, b, a * b_rest), head = fma(a, b, small);
    return {head, fma(a, b, -head) + small};
  }
};

template <> struct Constants<double> {
  static constexpr char name[] = "vdExp2";
  static constexpr ExpLimits<double> limits = {0x1.fffffffffffffp+9, -1022, -0x1.0cbffffffffffp+10};
  static constexpr double series[] = {0x1.5d870c4d8440ap-10, 0x1.3b2ad33f8b48bp-7, 0x1.c6b08d7076268p-5,
                                      0x1.ebfbdff82a23ap-3, 0x1.62e42fefa39efp-1};

  static Pair<D4> power(L4 steps) { return rows(exp2_64, steps & 63); }
};

// A subnormal result is rounded a second time.
double rare_exp2(double x) {
  constexpr double shifter = to_64ths<double>;
  double grid_point = (x + shifter) - shifter, r = x - grid_point;
  int n = int(grid_point * 64);
  double p = r * polynomial(r, Constants<double>::series);
  auto [head, relative_rest] = exp2_64_relative[n & 63];
  return times_power_of_two(head + head * (p + relative_rest), n >> 6);
}

// Largest errors found: 0.62 ulp at -0x1.7f104p-7 in float, 0.53 ulp at -0x1.801569dd45507p-6 in double.
template <class T> struct Exp2 : Unary<T> {
  using C = Constants<T>;
  static constexpr auto& name = C::name;
  static constexpr auto plateaus = C::limits.plateaus();

  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    Register<T> shifted = x + to_64ths<T>, r = x - (shifted - to_64ths<T>);
    Mask<T> steps = Mask<T>(shifted);
    // 2^r = 1 + p, times the table's head + rest
    Register<T> p = r * polynomial(r, C::series);
    auto [head, rest] = C::power(steps);
    y = scale<6>(head + fma(head, p, rest), steps);
    return beyond(x, -C::limits.least_normal);
  }
  int rare(T x, T& y) const { return any_exponential<rare_exp2>(x, y, C::limits); }
};

}  // namespace

PUX_ONE_KERNEL(PUX_UNARY, s, Exp2, Exp2<float>, 2.74)
PUX_ONE_KERNEL(PUX_UNARY, d, Exp2, Exp2<double>, 4.049)
