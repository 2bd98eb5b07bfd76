// x^b with one exponent b for all elements, by the rules of pow().
#include <span>

#include "vector_math/kernels/division/inv.h"
#include "vector_math/kernels/power/power.h"

namespace {

// Another function's kernels, which serve the exponent b.
template <class T> struct OtherFunction {
  T b;
  PuxTTable<void(int, const T*, T*)>& dense;
  PuxTTable<void(int, const T*, int, T*, int)>& strided;

  void run(int slot, int n, Dense<const T> a, Dense<T> r) const { dense.kernel[slot](n, a.base, r.base); }
  void run(int slot, int n, Strided<const T> a, Strided<T> r) const {
    strided.kernel[slot](n, a.base, a.step, r.base, r.step);
  }
};

template <class T> Dense<const T> as_argument(Dense<T> r) { return {r.base}; }
template <class T> Strided<const T> as_argument(Strided<T> r) { return {r.base, r.step}; }

}  // namespace

// clang-format off
#define RECORDS(p, T, function)                                                                                     \
  PUX_EXPORT extern PuxTTable<void(int, const T*, T*)> qor_pux_kernel_##p##function##_ttab;                         \
  PUX_EXPORT extern PuxTTable<void(int, const T*, int, T*, int)> qor_pux_kernel_##p##function##I_ttab;
#define OTHER(b, p, function) {b, qor_pux_kernel_##p##function##_ttab, qor_pux_kernel_##p##function##I_ttab}

#define OTHER_FUNCTIONS(p, T)                                                                                       \
  extern "C" {                                                                                                      \
  RECORDS(p, T, Inv) RECORDS(p, T, Sqrt) RECORDS(p, T, InvSqrt) RECORDS(p, T, Pow3o2)                               \
  RECORDS(p, T, Cbrt) RECORDS(p, T, InvCbrt) RECORDS(p, T, Pow2o3)                                                  \
  }                                                                                                                 \
  static constexpr OtherFunction<T> p##_functions[] = {                                                             \
    OTHER(-1, p, Inv), OTHER(0.5, p, Sqrt), OTHER(-0.5, p, InvSqrt), OTHER(1.5, p, Pow3o2),                         \
    OTHER(T(1. / 3), p, Cbrt), OTHER(T(-1. / 3), p, InvCbrt), OTHER(T(2. / 3), p, Pow2o3)};
OTHER_FUNCTIONS(s, float)
OTHER_FUNCTIONS(d, double)
// clang-format on

namespace {

constexpr auto& functions(float) { return s_functions; }
constexpr auto& functions(double) { return d_functions; }

// x^k for a small whole k, by multiplications.
template <class T> struct WholePower : Unary<T> {
  int k;
  void lanes(Register<T> x, Register<T>& y) const {
    y = k == 0 ? all(T(1)) : x;
    for (int i = 1; i < k; ++i) y = x * y;
  }
};

// x^-k in one pass, with the results and the reports of the function Inv.
template <class Inv, class T = typename Inv::R> struct InversePower : Inv {
  WholePower<T> power;
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    power.lanes(x, x);
    return Inv::lanes(x, y);
  }
  int rare(T x, T& y) const {
    Register<T> whole;
    power.lanes(all(x), whole);
    return Inv::rare(whole[0], y);
  }
};

enum Slot { low_accuracy, high_accuracy, enhanced_performance };

template <class T, Slot slot> struct Powx : WithScalar<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsPowx" : "vdPowx";
  static constexpr std::optional<double> fill = {};  // for some b, any fixed number overflows
  using WithScalar<T>::b;

  // Some exponents have a quicker way. The fewer digits are asked for, the more there are. For x^0 nobody reads x.
  static constexpr bool has_shortcut = true;
  template <template <class> class Array> bool shortcut(int n, Array<const T> a, Array<T> r) const {
    constexpr int roots = slot == enhanced_performance ? 7 : 4;
    for (const OtherFunction<T>& other : std::span(functions(T()), roots))
      if (pattern(b) == pattern(other.b)) return other.run(slot, n, a, r), true;

    constexpr int least = slot == high_accuracy ? 0 : -4, most = slot == high_accuracy ? 2 : 9;
    for (int k = least; k <= most; ++k)
      if (pattern(k == 0 ? std::abs(b) : b) == pattern(T(k))) {
        // With a result step of 0 there is no room for the powers that a second pass would invert.
        if constexpr (std::is_same_v<Array<T>, Strided<T>> && slot != high_accuracy)
          if (k < 0 && r.step == 0) {
            using Inv = std::conditional_t<slot == low_accuracy, InvLA<T>, InvEP<T>>;
            Kernel<InversePower<Inv>, Array>::run(n, {{}, {{}, -k}}, a, r);
            return true;
          }
        Kernel<WholePower<T>, Array>::run(n, {{}, std::abs(k)}, k == 0 ? as_argument(r) : a, r);
        if (k < 0) functions(T())[0].run(slot, n, as_argument(r), r);
        return true;
      }
    return false;
  }

  int rare(T x, T& r) const {
    return rare_pow(x, b, r, PUX_STATUS_OK, [](double a, double y) { return T(scalar_power(a, y).exact_value()); });
  }
};

// Largest error found: 0.92 ulp.
struct DoubleHA : Powx<double, high_accuracy> {
  L4 lanes(D4 x, D4& r) const {
    auto [head, f, steps] = precise_product(x, all(b));
    r = precise_exp2(steps, f);
    return rare_base(x) | beyond(head, 0x1.feffeffffffffp+9);
  }
};

// Largest error found: 1.3 ulp.
struct DoubleLA : Powx<double, low_accuracy> {
  L4 lanes(D4 x, D4& r) const {
    auto [head, f, steps] = precise_product(x, all(b));
    D4 power = pick(exp2_128, steps & 127);
    D4 p = polynomial(f, 0x1.5d87fe78a6731p-10, 0x1.3b2ab6fba4e77p-7, 0x1.c6b08d704a0bfp-5, 0x1.ebfbdff82c58ep-3,
                      0x1.62e42fefa39efp-1);
    r = scale<7>(fma(p, f * power, power), steps);
    return rare_base(x) | beyond(head, 0x1.feffeffffffffp+9);
  }
};

// Largest relative error: 1.5e-8.
struct DoubleEP : Powx<double, enhanced_performance> {
  L4 lanes(D4 x, D4& r) const { return linear_power(x, all(b), r); }
};

// Largest error found: 1.05 ulp.
struct FloatHA : Powx<float, high_accuracy> {
  I8 lanes(F8 x, F8& r) const { return linear_power(x, all(b), r); }
};

// ln x and b ln x as two floats each. A reciprocal of 8 bits and a short head of the significand have exact products.
// Largest error found: 6.2 ulp.
struct FloatLA : Powx<float, low_accuracy> {
  I8 lanes(F8 x, F8& result) const {
    EightRows row = ((I8(x) & 0x7f0000) + 0x10000) >> 17;
    auto [log_head, log_rest, reciprocal, unused] = rows(power_lnf, row);
    F8 exponent = to_floating((I8(x) >> 23) - 127), m = F8((I8(x) & 0x7fffff) | I8(all(1.0f)));
    F8 m_head = F8(I8(m) & -0x4000), near = reciprocal * m_head - 1, m_rest = reciprocal * (m - m_head);
    F8 r = m_rest + near, curve = r * r * polynomial(r, -0.25f, 0x1.555556p-2f, -0.5f);
    F8 head = near + log_head + exponent * 0x1.62ep-1f, rest = exponent * 0x1.0bfbe8p-15f + log_rest + curve;
    I8 near_one = (x > 0.9921875f) & (x < 1.015625f);  // there the head has room for more
    head += F8(I8(m_rest) & near_one), rest += F8(I8(m_rest) & ~near_one);
    F8 log = rest + head, shift = log * 4097, log_high = (log + shift) - shift, log_low = rest + (head - log_high);

    Halves<float> y(b);
    F8 z = y.high * log_high, z_rest = fma(all(y.high), log_low, fma(all(y.low), log_high, y.low * log_low));
    F8 shifted = fma(z, all(0x1.715476p+0f), all(to_integer_f)), n = shifted - to_integer_f;
    F8 f = fma(-n, all(0x1.7f7d1cp-20f), fma(-n, all(0x1.62e4p-1f), z)) + z_rest;
    F8 p = polynomial(f, 0x1.0fb3fcp-7f, 0x1.570724p-5f, 0x1.555958p-3f, 0x1.fffe68p-2f, 0x1.fffffcp-1f, 1.0f);
    result = scale<0>(p, I8(shifted));
    return rare_base(x) | beyond(z, 0x1.033ep+6f);
  }
};

F8 curve(F8 f) {
  return polynomial(f, 0x1.566a18p-3f, -0x1.84968cp-3f, 0x1.96c58p-3f, -0x1.fe1e1ep-3f, 0x1.555a06p-2f, -0.5f);
}
// Largest relative error: 3.1e-4.
struct FloatEP : Powx<float, enhanced_performance> {
  I8 lanes(F8 x, F8& r) const { return quick_power<curve>(x, all(b), r); }
};

}  // namespace

PUX_SCALAR(sPowx, L9LAynn, FloatLA)
PUX_SCALAR(sPowx, L9HAynn, FloatHA)
PUX_SCALAR(sPowx, L9EPnnn, FloatEP)
PUX_RECORD(s, Powx, L9LAynn, L9HAynn, L9EPnnn, 4.01, 9.75, 2.9)

PUX_SCALAR(dPowx, L9LAynn, DoubleLA)
PUX_SCALAR(dPowx, L9HAynn, DoubleHA)
PUX_SCALAR(dPowx, L9EPnnn, DoubleEP)
PUX_RECORD(d, Powx, L9LAynn, L9HAynn, L9EPnnn, 11.01, 18.01, 9.45)
