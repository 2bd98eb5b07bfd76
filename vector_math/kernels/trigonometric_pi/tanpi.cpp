// tan(pi x). After half a turn the tangent is the same, but its zeros and poles change their signs: x = 0, 1/2, 1 and
// 3/2 give +0, +infinity, -0 and -infinity.
#include "vector_math/exports.h"
#include "vector_math/kernels/trigonometric/tangent.h"

namespace {

template <class T> struct Tanpi : Unary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsTanpi" : "vdTanpi";
  int rare(T x, T& y) const { return without_angle(x, y); }

  // This comparison raises the invalid flag for every NaN.
  static Mask<T> rare_lanes(Register<T> x) { return ~(abs(x) <= std::numeric_limits<T>::max()); }
};

// |x| = whole turns + n/steps_per_unit + r, exactly. n stands in the low bits of `steps`.
template <class V> struct Steps { V steps, r; };
template <int steps_per_unit, class V> Steps<V> in_steps(V x) {
  using T = ElementOf<V>;
  constexpr T shifter = integer_shifter<T> / steps_per_unit;
  V within_turn = fma(rounded<to_nearest>(abs(x) / 2), all(T(-2)), abs(x)), steps = within_turn + shifter;
  return {steps, within_turn - (steps - shifter)};
}

// From the nearest of tangent_at()'s steps.
// Largest errors found: 0.51 ulp at -0x1.fc1afep+0 in float, 0.53 ulp at 0x1.f001581c06288p-1 in double.
// Tiny results, whose rests underflow, are up to 1 ulp off.
template <class T> struct TanpiHA : Tanpi<T> {
  using V = Register<T>;
  Mask<T> lanes(V x, V& y) const {
    constexpr int half_turn_bit = tangent_step_bits<T>, steps_per_quarter = 1 << (half_turn_bit - 1);
    auto [steps, r] = in_steps<2 * steps_per_quarter>(x);
    Pair<V> nearest = tangent_at(Mask<T>(steps));
    auto [radians, lost] = two_product(r, all(pi<T>));
    V tangent = tangent_of_sum(nearest, radians, fma(all(pi_rest<T>), r, lost));

    // At a zero or pole the table has -0 or the lowest number, which a product just beyond -1 makes +0 or infinity. In
    // double precision that overflows for the pole's neighbours too.
    Mask<T> at_quarter = (Mask<T>(r) | (Mask<T>(steps) & (steps_per_quarter - 1))) == 0;
    V exact =
        (sizeof(T) == 4 ? only(at_quarter, nearest.head) : nearest.head) * -(1 + std::numeric_limits<T>::epsilon());
    exact = negated_by(sign_if_odd(V(Mask<T>(steps) >> half_turn_bit)), exact);

    y = times_sign(at_quarter ? exact : tangent, x);
    return this->rare_lanes(x);
  }
};

// |x| = n/2 + r, and tan(pi r) = r p(r^2)/q(r^2), from the coefficients of p and q.
template <class T, const auto& p, const auto& q> struct RationalTanpi : Tanpi<T> {
  using V = Register<T>;
  Mask<T> lanes(V x, V& y) const {
    auto [quarters, r] = in_steps<2>(x);
    auto [top, bottom] = after_quarters(quarters, r * polynomial(r * r, p), polynomial(r * r, q));
    V half_turns = V(Mask<T>(quarters) >> 1);
    y = negated_by(sign_if_odd(r == 0 ? half_turns : quarters) ^ sign_bit(x), top / bottom);
    return this->rare_lanes(x);
  }
};

// Largest error found: 3.18 ulp at 0x1.ffaefap-3.
constexpr float float_la_p[] = {-0x1.7c37ep+1f, 0x1.921faep+1f};
constexpr float float_la_q[] = {0x1.e49ce2p-1f, -0x1.0f10c8p+2f, 0x1.fffff8p-1f};
using FloatLA = RationalTanpi<float, float_la_p, float_la_q>;

// Largest relative error found: 3.9e-5 at 0x1.795be2p+6.
constexpr float float_ep_p[] = {-0x1.135334p+1f, 0x1.921facp+1f};
constexpr float float_ep_q[] = {-0x1.fc543cp+1f, 1};
using FloatEP = RationalTanpi<float, float_ep_p, float_ep_q>;

// Largest error found: 3.60 ulp at -0x1.a3f5497ff9a53p+4.
constexpr double double_la_p[] = {-0x1.bb103d68ee571p-5, 0x1.0c8580fa6b9b9p+0, -0x1.08bb113b2d25ap+2, pi<double>};
constexpr double double_la_q[] = {0x1.3727e6e36b82fp-8, -0x1.336a7eaff7f8ep-2, 0x1.401cce5f3a97bp+1,
                                  -0x1.26d16675186p+2, 1};
using DoubleLA = RationalTanpi<double, double_la_p, double_la_q>;

// Largest relative error found: 1.6e-10 at -0x1.6f3620fd4ef6ap+22.
constexpr double double_ep_p[] = {0x1.53574825d38ep-2, -0x1.ba6a41a1305ecp+1, 0x1.921fb54546c23p+1};
constexpr double double_ep_q[] = {0x1.8f71db651327fp+0, -0x1.18f6cf4345389p+2, 1};
using DoubleEP = RationalTanpi<double, double_ep_p, double_ep_q>;

}  // namespace

PUX_UNARY(sTanpi, L9LAynn, FloatLA)
PUX_UNARY(sTanpi, L9HAynn, TanpiHA<float>)
PUX_UNARY(sTanpi, L9EPnnn, FloatEP)
PUX_RECORD(s, Tanpi, L9LAynn, L9HAynn, L9EPnnn, 2.1, 6.2, 2.0)
PUX_UNARY(dTanpi, L9LAynn, DoubleLA)
PUX_UNARY(dTanpi, L9HAynn, TanpiHA<double>)
PUX_UNARY(dTanpi, L9EPnnn, DoubleEP)
PUX_RECORD(d, Tanpi, L9LAynn, L9HAynn, L9EPnnn, 4.682, 11.643, 4.27)
