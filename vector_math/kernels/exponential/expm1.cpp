// e^x - 1 in both precisions. x = N ln 2/2^bits + r, so with the power P = 2^(N/2^bits) it's (P - 1) + P (e^r - 1).
#include "vector_math/exports.h"
#include "vector_math/kernels/exponential/exponential.h"

namespace {

template <class T> struct Constants;

template <> struct Constants<float> {
  static constexpr char name[] = "vsExpm1";
  static constexpr float largest = 0x1.62e42ep+6f;       // above it e^x overflows
  static constexpr float vector_limit = 0x1.5a92d6p+6f;  // 125 ln 2: up to this |x| the power is normal
  static constexpr auto rare_exp_la = rare_exp_f;

  static constexpr int bits = 6;
  static constexpr Pair<float> step = {0x1.63p-7f, -0x1.bd0106p-19f};  // ln 2/2^bits
  static constexpr auto& powers = exp2f_64_short;
  static constexpr i32 short_bits = ~0xfff;  // a number with these bits times the head of such a power is exact
  static F8 series(F8 r) { return polynomial(r, 0x1.55557ep-3f, 0x1.00001ep-1f); }  // (e^r - 1 - r)/r^2

  static constexpr int bits_ep = 5;
  static F8 power_ep(I8 steps) { return shuffled<32>(exp2f_32, steps); }
  static F8 series_ep(F8) { return all(0x1.00001ep-1f); }
};

template <> struct Constants<double> {
  static constexpr char name[] = "vdExpm1";
  static constexpr double largest = 0x1.62e42fefa39efp+9;
  static constexpr double vector_limit = 0x1.61da04cbafe43p+9;  // 1021 ln 2
  static constexpr auto rare_exp_la = rare_exp;

  static constexpr int bits = 7;
  static constexpr Pair<double> step = {0x1.62e42fef8p-8, 0x1.1cf79abc9e3b4p-43};
  static constexpr auto& powers = exp2_128_short;
  static constexpr i64 short_bits = ~0x7ffffff;
  static D4 series(D4 r) { return fma(r * r, polynomial(r, 0x1.1111168877f38p-7, 0x1.55555c2a9c0f3p-5), series_ep(r)); }

  static constexpr int bits_ep = 7;
  static D4 power_ep(L4 steps) { return pick(exp2_128, steps & 127); }
  static D4 series_ep(D4 r) { return polynomial(r, 0x1.555555555541dp-3, 0x1.ffffffffffe5cp-2); }
};

// The vector paths leave NaNs, infinities and large numbers, where e^x is lost in the 1, or the 1 in what `exp` gives.
template <class T, auto exp> struct Expm1 : Unary<T> {
  static constexpr auto& name = Constants<T>::name;
  static constexpr T infinity = std::numeric_limits<T>::infinity();
  static constexpr std::array<Plateau<T>, 2> plateaus = {
      {{next_larger(Constants<T>::largest), std::numeric_limits<T>::max()}, {-Constants<T>::vector_limit, -infinity}}};
  static Mask<T> rare_lanes(Register<T> x) { return ~(abs(x) <= Constants<T>::vector_limit); }

  int rare(T x, T& y) const {
    if (x < 0) {
      y = -1;
    } else if (!std::isfinite(x)) {
      y = x * x;
    } else if (x <= Constants<T>::largest) {
      y = T(exp(x));
    } else {
      y = INFINITY;
      return PUX_STATUS_OVERFLOW;
    }
    return PUX_STATUS_OK;
  }
};

// Here the product is rounded before the shifter rounds it again.
template <int bits, class V, class T = ElementOf<V>> ExpSteps<V> steps_of(V x) {
  return steps_in(x * (log2_e<T> * (1 << bits)) + integer_shifter<T>);
}

template <class T> struct Reduction {
  Register<T> n, coarse_r;        // N, and x less N times the step's head
  Register<T> power, power_rest;  // P, with a short head
};
template <class T> inline Reduction<T> reduced(Register<T> x) {
  using C = Constants<T>;
  auto [n, steps] = steps_of<C::bits>(x);
  auto [head, rest] = rows(C::powers, steps & ((1 << C::bits) - 1));
  return {n, fma(-n, all(C::step.head), x), scale<C::bits>(head, steps), rest * scale<C::bits>(all(T(1)), steps)};
}

// Largest errors found: 0.56 ulp at 0x1.e67292p-8 in float, 0.62 ulp at -0x1.00099e28704d7p-10 in double.
template <class T> struct Expm1HA : Expm1<T, rare_exp> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    using C = Constants<T>;
    using V = Register<T>;
    auto [n, coarse_r, power, power_rest] = reduced<T>(x);
    V excess = n * C::step.rest, r = coarse_r - excess;

    // e^r - 1 = head + rest. The head's product with the power is exact: it's short, unless the power is 1.
    V head = V(Mask<T>(coarse_r) & (C::short_bits | (coarse_r == x)));
    V rest = fma(r * r, C::series(r), (coarse_r - head) - excess);

    // (power - 1) + power head, each sum with what it loses, and then the small products.
    auto [difference, difference_lost] = two_sum(power, all(T(-1)));
    auto [sum, sum_lost] = fast_two_sum(difference, power * head);
    V small = fma(rest, power, sum_lost) + fma(power_rest, rest + head, power_rest + difference_lost);
    y = with_sign(sum + small, x);
    return this->rare_lanes(x);
  }
};

// Largest errors found: 2.50 ulp at 0x1.601ddap+6 in float, 2.97 ulp at 0x1.82d2ec28e2dc5p-9 in double.
template <class T> struct Expm1LA : Expm1<T, Constants<T>::rare_exp_la> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    using C = Constants<T>;
    auto [n, coarse_r, power, power_rest] = reduced<T>(x);
    Register<T> r = fma(-n, all(C::step.rest), coarse_r), expm1_r = fma(r * r, C::series(r), r);
    Register<T> difference = (power - 1) + power_rest;
    y = with_sign(fma(difference + 1, expm1_r, difference), x);
    return this->rare_lanes(x);
  }
};

// Largest relative errors found: 2.5e-5 at 0x1.62e47ap-7 in float, 8.4e-10 at 0x1.62e43002c546ep-9 in double.
template <class T> struct Expm1EP : Expm1<T, Constants<T>::rare_exp_la> {
  Mask<T> lanes(Register<T> x, Register<T>& y) const {
    using C = Constants<T>;
    auto [n, steps] = steps_of<C::bits_ep>(x);
    Register<T> r = fma(-n, all(ln2<T> / (1 << C::bits_ep)), x), expm1_r = fma(r * r, C::series_ep(r), r);
    Register<T> power = scale<C::bits_ep>(C::power_ep(steps), steps);
    y = with_sign(fma(power, expm1_r, power - 1), x);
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
