// tan(pi x).
#include "vector_math/exports.h"
#include "vector_math/kernels/arithmetic/arithmetic.h"
#include "vector_math/kernels/trigonometric/tangent.h"

namespace {

template <class T> struct Tanpi : Unary<T> {
  using V = Register<T>;
  using Bits = Mask<T>;
  static constexpr bool single = sizeof(T) == 4;
  static constexpr const char* name = single ? "vsTanpi" : "vdTanpi";
  static Bits not_finite(V x) { return ~(abs(x) <= std::numeric_limits<T>::max()); }
  int rare(T x, T& y) const { return without_angle(x, y); }

  // |x| without whole turns, as steps of a part of half a turn, whose number stands in the low bits, and a rest. After
  // half a turn the tangent is the same, but its zeros and poles change their signs.
  struct Steps {
    V count, rest;
  };
  static Steps steps(V x, int parts) {
    T to_steps = T(single ? to_integer_f : to_integer) / T(parts);
    V a = abs(x), within = fma(rounded<to_nearest>(a / 2), all(T(-2)), a), count = within + to_steps;
    return {count, within - (count - to_steps)};
  }

  // tan r or -1/tan r, from a quotient of polynomials.
  template <class Top, class Bottom> static Bits quick(V x, V& y, Top top, Bottom bottom) {
    auto [quarters, r] = steps(x, 2);
    V square = r * r, p = r * top(square), q = bottom(square);
    Bits swap = odd(quarters) < 0, negated = odd(r == 0 ? V(Bits(quarters) >> 1) : quarters);
    y = V(Bits((swap ? q : p) / (swap ? p : q)) ^ negated ^ sign_bit(x));
    return not_finite(x);
  }
};

// Largest error found: 0.88 ulp in single, 0.52 ulp in double precision.
template <class T> struct TanpiHA : Tanpi<T> {
  using typename Tanpi<T>::V, typename Tanpi<T>::Bits;
  Bits lanes(V x, V& y) const {
    constexpr int half_turn = this->single ? 5 : 4, parts = 1 << half_turn;
    constexpr T pi = T(0x1.921fb54442d18p+1), pi_rest = T(this->single ? -0x1.777a5cp-24 : 0x1.1a62633145c07p-53);
    auto [steps, rest] = this->steps(x, parts);
    auto nearest = tangent_at(Bits(steps));
    V r = rest * pi, tangent = tangent_beyond(nearest, r, fma(all(pi_rest), rest, fma(rest, all(pi), -r)));

    // A zero or pole itself, for which the table has -0 and the lowest number.
    // The product overflows; in double precision it does so for the pole's neighbours too.
    Bits beside = Bits(rest) | (Bits(steps) & (parts / 2 - 1));
    V exact =
        (this->single ? only(beside == 0, nearest.head) : nearest.head) * -(1 + std::numeric_limits<T>::epsilon());
    exact = V(Bits(exact) ^ odd(V(Bits(steps) >> half_turn)));
    y = V(Bits(beside == 0 ? exact : tangent) ^ sign_bit(x));
    return this->not_finite(x);
  }
};

// Largest error found: 2.9 ulp.
struct FloatLA : Tanpi<float> {
  I8 lanes(F8 x, F8& y) const {
    return quick(
        x, y, [](F8 square) { return polynomial(square, -0x1.7c37ep+1f, 0x1.921faep+1f); },
        [](F8 square) { return polynomial(square, 0x1.e49ce2p-1f, -0x1.0f10c8p+2f, 0x1.fffff8p-1f); });
  }
};

// Largest relative error: 3.9e-5.
struct FloatEP : Tanpi<float> {
  I8 lanes(F8 x, F8& y) const {
    return quick(
        x, y, [](F8 square) { return polynomial(square, -0x1.135334p+1f, 0x1.921facp+1f); },
        [](F8 square) { return polynomial(square, -0x1.fc543cp+1f, 1.0f); });
  }
};

// Largest error found: 2.9 ulp.
struct DoubleLA : Tanpi<double> {
  L4 lanes(D4 x, D4& y) const {
    return quick(
        x, y,
        [](D4 square) {
          return polynomial(square, -0x1.bb103d68ee571p-5, 0x1.0c8580fa6b9b9p+0, -0x1.08bb113b2d25ap+2,
                            0x1.921fb54442d18p+1);
        },
        [](D4 square) {
          return polynomial(square, 0x1.3727e6e36b82fp-8, -0x1.336a7eaff7f8ep-2, 0x1.401cce5f3a97bp+1,
                            -0x1.26d16675186p+2, 1.0);
        });
  }
};

// Largest relative error: 1.6e-10.
struct DoubleEP : Tanpi<double> {
  L4 lanes(D4 x, D4& y) const {
    return quick(
        x, y,
        [](D4 square) { return polynomial(square, 0x1.53574825d38ep-2, -0x1.ba6a41a1305ecp+1, 0x1.921fb54546c23p+1); },
        [](D4 square) { return polynomial(square, 0x1.8f71db651327fp+0, -0x1.18f6cf4345389p+2, 1.0); });
  }
};

}  // namespace

PUX_UNARY(sTanpi, L9LAynn, FloatLA)
PUX_UNARY(sTanpi, L9HAynn, TanpiHA<float>)
PUX_UNARY(sTanpi, L9EPnnn, FloatEP)
PUX_RECORD(s, Tanpi, L9LAynn, L9HAynn, L9EPnnn, 2.1, 6.2, 2.0)
PUX_UNARY(dTanpi, L9LAynn, DoubleLA)
PUX_UNARY(dTanpi, L9HAynn, TanpiHA<double>)
PUX_UNARY(dTanpi, L9EPnnn, DoubleEP)
PUX_RECORD(d, Tanpi, L9LAynn, L9HAynn, L9EPnnn, 4.682, 11.643, 4.27)
