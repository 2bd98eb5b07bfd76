// 10^x in both precisions. With x = N log10(2)/128 + r it's 2^(N/128) 10^r.
#include "vector_math/exports.h"
#include "vector_math/kernels/exponential/exponential.h"

namespace {

// What differs between the precisions.
template <class T> struct Numbers;

template <> struct Numbers<float> {
  static constexpr char name[] = "vsExp10";
  static constexpr Limits<float> limits = {0x1.344134p+5f, -0x1.2f703p+5f, -0x1.693c6ap+5f};
  static constexpr float common = 0x1.2f703p+5f;  // up to here scale() serves
  static constexpr float shifter = to_integer_f;
  static constexpr float steps = 0x1.a934fp+8f;                                 // 128 log2(10)
  static constexpr float step_head = 0x1.348p-9f, step_rest = -0x1.f657bp-20f;  // its reciprocal
  static constexpr auto& powers = exp2f_128;
  static F8 curve(F8 r) { return r * polynomial(r, 0x1.535252p+1f, 0x1.26bb2ep+1f); }  // 10^r - 1
};

template <> struct Numbers<double> {
  static constexpr char name[] = "vdExp10";
  static constexpr Limits<double> limits = {0x1.34413509f79fep+8, -0x1.33a7146f72a41p+8, -0x1.439b746e36b52p+8};
  static constexpr double common = 0x1.33a70ffffffffp+8;
  static constexpr double shifter = to_integer;
  static constexpr double steps = 0x1.a934f0979a371p+8;
  static constexpr double step_head = 0x1.3441350ap-9, step_rest = -0x1.0c0219dc1da99p-46;
  static constexpr auto& powers = exp2_128_split;
  static D4 curve(D4 r) {
    return r * polynomial(r, 0x1.144c03efafb54p-1, 0x1.2bd767584db59p+0, 0x1.0470591ccea8bp+1, 0x1.53524c73ce8e3p+1,
                          0x1.26bb1bbb55516p+1);
  }
};

// The same with 64 steps in an octave.
double rare_exp10(double x) {
  double n = (x * 0x1.a934f0979a371p+7 + to_integer) - to_integer;
  double r = (x - n * 0x1.34413509fp-8) - n * 0x1.e7fbcc47c4acdp-46;
  D4 p = polynomial(all(r), 0x1.1427c87c70a85p-1, 0x1.2bd77b840f0bfp+0, 0x1.0470591e2bc1p+1, 0x1.53524c73cd20ap+1,
                    0x1.26bb1bbb55515p+1);
  auto [head, relative] = exp2_64_relative[int(n) & 63];
  return scaled(head, head * (r * p[0] + relative), int(n) >> 6);
}

// Largest errors found: 0.52 ulp in float, 0.51 in double.
template <class T> struct Exp10 : Unary<T>, Numbers<T> {
  using F = Numbers<T>;

  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    Register<T> t = fma(x, all(F::steps), all(F::shifter)), n = t - F::shifter;
    Register<T> p = F::curve(fma(-n, all(F::step_rest), fma(-n, all(F::step_head), x)));
    auto [head, rest] = rows(F::powers, Mask<T>(t) & 127);
    y = scale<7>(head + fma(head, p, rest), Mask<T>(t));
    return beyond(x, F::common);
  }
  int rare(T x, T& y) const { return rare_power<rare_exp10>(x, y, F::limits); }
};

}  // namespace

PUX_ONE_KERNEL(PUX_UNARY, s, Exp10, Exp10<float>, 2.762)
PUX_ONE_KERNEL(PUX_UNARY, d, Exp10, Exp10<double>, 4.442)
