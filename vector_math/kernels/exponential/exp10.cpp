// 10^x in both precisions. With x = N log10(2)/128 + r it's 2^(N/128) 10^r.
#include "vector_math/exports.h"
#include "vector_math/kernels/exponential/exponential.h"

namespace {

constexpr double log2_10 = 0x1.a934f0979a371p+1;

template <class T> struct Constants;

template <> struct Constants<float> {
  static constexpr char name[] = "vsExp10";
  static constexpr ExpLimits<float> limits = {0x1.344134p+5f, -0x1.2f703p+5f, -0x1.693c6ap+5f};
  static constexpr float vector_limit = -limits.least_normal;  // up to this |x| the result is normal: scale() serves

  static constexpr Pair<float> step = {0x1.348p-9f, -0x1.f657bp-20f};  // log10(2)/128
  static constexpr auto& powers = exp2f_128;
  static constexpr float series[] = {0x1.535252p+1f, 0x1.26bb2ep+1f};  // (10^r - 1)/r
};

template <> struct Constants<double> {
  static constexpr char name[] = "vdExp10";
  static constexpr ExpLimits<double> limits = {0x1.34413509f79fep+8, -0x1.33a7146f72a41p+8, -0x1.439b746e36b52p+8};
  static constexpr double vector_limit = 0x1.33a70ffffffffp+8;

  static constexpr Pair<double> step = {0x1.3441350ap-9, -0x1.0c0219dc1da99p-46};
  static constexpr auto& powers = exp2_128_split;
  static constexpr double series[] = {0x1.144c03efafb54p-1, 0x1.2bd767584db59p+0, 0x1.0470591ccea8bp+1,
                                      0x1.53524c73ce8e3p+1, 0x1.26bb1bbb55516p+1};
};

// The same with 64 steps in an octave.
double rare_exp10(double x) {
  constexpr Pair<double> step = {0x1.34413509fp-8, 0x1.e7fbcc47c4acdp-46};
  double n = nearest_by_shifter(x * (64 * log2_10));
  double r = (x - n * step.head) - n * step.rest;
  double p = r * polynomial(r, 0x1.1427c87c70a85p-1, 0x1.2bd77b840f0bfp+0, 0x1.0470591e2bc1p+1, 0x1.53524c73cd20ap+1,
                            0x1.26bb1bbb55515p+1);
  return power_of_steps(int(n), p);
}

// Largest errors found: 0.53 ulp at -0x1.238acp+5 in float, 0.54 ulp at 0x1.33f2672afdf13p+8 in double.
template <class T> struct Exp10 : Unary<T> {
  using C = Constants<T>;
  static constexpr auto& name = C::name;
  static constexpr auto plateaus = C::limits.plateaus();

  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    auto [n, steps] = nearest_exp_steps(x, T(128 * log2_10));
    // 10^r = 1 + p, times the table's head + rest
    Register<T> r = cody_waite_rest(x, n, C::step), p = r * polynomial(r, C::series);
    auto [head, rest] = rows(C::powers, steps & 127);
    y = scale<7>(head + fma(head, p, rest), steps);
    return beyond(x, C::vector_limit);
  }
  int rare(T x, T& y) const { return any_exponential<rare_exp10>(x, y, C::limits); }
};

}  // namespace

PUX_ONE_KERNEL(PUX_UNARY, s, Exp10, Exp10<float>, 2.762)
PUX_ONE_KERNEL(PUX_UNARY, d, Exp10, Exp10<double>, 4.442)
