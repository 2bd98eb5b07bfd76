// e^x - 1 in both precisions. x = N ln 2/2^bits + r, so it's 2^(N/2^bits) e^r - 1.
#include "vector_math/exports.h"
#include "vector_math/kernels/exponential/exponential.h"

namespace {

// What differs between the precisions.
template <class T> struct Numbers;

template <> struct Numbers<float> {
  static constexpr char name[] = "vsExpm1";
  static constexpr float largest = 0x1.62e42ep+6f;  // above it e^x overflows
  static constexpr float common = 0x1.5a92d6p+6f;   // up to here scale() serves
  static constexpr float shifter = to_integer_f;
  static constexpr auto quick_exp = rare_exp_f;

  static constexpr int bits = 6;
  static constexpr float per_ln2 = 0x1.715476p+6f;                            // 2^bits/ln 2
  static constexpr float ln2_head = 0x1.63p-7f, ln2_rest = -0x1.bd0106p-19f;  // ln 2/2^bits
  static constexpr auto& powers = exp2f_64_short;
  static constexpr i32 short_head = ~0xfff;  // a number with these bits times such a power is exact
  static F8 curve(F8 r) { return polynomial(r, 0x1.55557ep-3f, 0x1.00001ep-1f); }  // (e^r - 1 - r)/r^2

  static constexpr int bits_ep = 5;
  static constexpr float per_ln2_ep = 0x1.715476p+5f, ln2_ep = 0x1.62e43p-6f;
  static F8 power_ep(I8 n) { return shuffled<32>(exp2f_32, n); }
  static F8 curve_ep(F8) { return all(0x1.00001ep-1f); }
};

template <> struct Numbers<double> {
  static constexpr char name[] = "vdExpm1";
  static constexpr double largest = 0x1.62e42fefa39efp+9;
  static constexpr double common = 0x1.61da04cbafe43p+9;
  static constexpr double shifter = to_integer;
  static constexpr auto quick_exp = rare_exp;

  static constexpr int bits = 7;
  static constexpr double per_ln2 = 0x1.71547652b82fep+7;
  static constexpr double ln2_head = 0x1.62e42fef8p-8, ln2_rest = 0x1.1cf79abc9e3b4p-43;
  static constexpr auto& powers = exp2_128_short;
  static constexpr i64 short_head = ~0x7ffffff;
  static D4 curve(D4 r) { return fma(r * r, polynomial(r, 0x1.1111168877f38p-7, 0x1.55555c2a9c0f3p-5), curve_ep(r)); }

  static constexpr int bits_ep = 7;
  static constexpr double per_ln2_ep = per_ln2, ln2_ep = 0x1.62e42fefa39efp-8;
  static D4 power_ep(L4 n) { return pick(exp2_128, n & 127); }
  static D4 curve_ep(D4 r) { return polynomial(r, 0x1.555555555541dp-3, 0x1.ffffffffffe5cp-2); }
};

// The vector paths leave NaN, infinities and large numbers, for which e^x is computed as `exp` does.
template <class T, auto exp> struct Expm1 : Unary<T> {
  static constexpr auto& name = Numbers<T>::name;
  static Mask<T> rare_lanes(Register<T> x) { return ~(abs(x) <= Numbers<T>::common); }

  int rare(T x, T& y) const {
    if (x < 0) return y = -1, PUX_STATUS_OK;
    if (!std::isfinite(x)) return y = x * x, PUX_STATUS_OK;
    if (x > Numbers<T>::largest) return y = INFINITY, PUX_STATUS_OVERFLOW;
    return y = T(exp(x)), PUX_STATUS_OK;  // the 1 is lost in it
  }
};

template <class T> struct Reduced {
  Register<T> n, near;            // N, and x less N times the first part of ln 2/2^bits
  Register<T> power, power_rest;  // 2^(N/2^bits), the first part short
};
template <class T> inline Reduced<T> reduced(Register<T> x) {
  using F = Numbers<T>;
  Register<T> t = x * F::per_ln2 + F::shifter, n = t - F::shifter;
  Mask<T> steps = Mask<T>(t);
  auto [head, rest] = rows(F::powers, steps & ((1 << F::bits) - 1));
  return {n, fma(-n, all(F::ln2_head), x), scale<F::bits>(head, steps), rest * scale<F::bits>(all(T(1)), steps)};
}

// Largest errors found: 0.56 ulp in float, 0.61 in double.
template <class T> struct Expm1HA : Expm1<T, rare_exp> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    using F = Numbers<T>;
    using V = Register<T>;
    auto [n, near, power, power_rest] = reduced<T>(x);
    V off = n * F::ln2_rest, r = near - off;
    V head = V(Mask<T>(near) & (F::short_head | (near == x)));  // e^r - 1 = head + rest
    V rest = fma(r * r, F::curve(r), (near - head) - off);

    // (power - 1) + power * head, each step with what its rounding loses, and then the small products
    V less = power - 1, product = power * head, sum = less + product;
    V back = less - power, lost = (power - (less - back)) - (back + 1);
    V small = fma(rest, power, product + (less - sum)) + fma(power_rest, rest + head, power_rest + lost);
    y = with_sign(sum + small, x);
    return this->rare_lanes(x);
  }
};

// Largest errors found: 2.5 ulp in float, 3.0 in double.
template <class T> struct Expm1LA : Expm1<T, Numbers<T>::quick_exp> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    auto [n, near, power, power_rest] = reduced<T>(x);
    Register<T> r = fma(-n, all(Numbers<T>::ln2_rest), near), less = (power - 1) + power_rest;
    y = with_sign(fma(less + 1, fma(r * r, Numbers<T>::curve(r), r), less), x);
    return this->rare_lanes(x);
  }
};

// Largest relative errors: 2.4e-5 in float, 8.3e-10 in double.
template <class T> struct Expm1EP : Expm1<T, Numbers<T>::quick_exp> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    using F = Numbers<T>;
    Register<T> t = x * F::per_ln2_ep + F::shifter, r = fma(F::shifter - t, all(F::ln2_ep), x);
    Register<T> power = scale<F::bits_ep>(F::power_ep(Mask<T>(t)), Mask<T>(t));
    y = with_sign(fma(power, fma(r * r, F::curve_ep(r), r), power - 1), x);
    return this->rare_lanes(x);
  }
};

}  // namespace

PUX_UNARY(sExpm1, L9LAynn, Expm1LA<float>)
PUX_UNARY(sExpm1, L9HAynn, Expm1HA<float>)
PUX_UNARY(sExpm1, L9EPnnn, Expm1EP<float>)
PUX_RECORD(s, Expm1, L9LAynn, L9HAynn, L9EPnnn, 3.304, 4.798, 2.931)

PUX_UNARY(dExpm1, L9LAynn, Expm1LA<double>)
PUX_UNARY(dExpm1, L9HAynn, Expm1HA<double>)
PUX_UNARY(dExpm1, L9EPnnn, Expm1EP<double>)
PUX_RECORD(d, Expm1, L9LAynn, L9HAynn, L9EPnnn, 5.288, 8.075, 3.85)
