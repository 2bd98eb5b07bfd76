// The tangent of degrees.
#include "vector_math/kernels/trigonometric/tangent.h"
#include "vector_math/kernels/trigonometric_degrees/degrees.h"

namespace {

// tan(b + r) from tan b and both parts of r.
template <class T> using OfSum = Register<T>(decltype(tangent_at(Mask<T>())) b, Register<T> r, Register<T> r_rest);

template <class T, OfSum<T> of_sum> struct Tand : Unary<T> {
  using V = Register<T>;
  using Bits = Mask<T>;
  static constexpr bool single = sizeof(T) == 4, even = false, clamps = true;
  static constexpr const char* name = single ? "vsTand" : "vdTand";
  static constexpr T limit = Degrees<T>::few;

  static V near(V a) {
    constexpr int half_turn = single ? 5 : 4, unused = 8 * sizeof(T) - half_turn;  // bits of the number of steps
    constexpr T pole = -std::numeric_limits<T>::max(), infinity = std::numeric_limits<T>::infinity();
    auto [steps, r, r_rest] = Degrees<T>::template steps<2 << half_turn>(a);
    auto nearest = tangent_at(Bits(steps));
    V tangent = of_sum(nearest, r, r_rest);

    // A zero or pole itself has the sign of the half turn.
    Bits beside = Bits(steps) << (unused + 1) | Bits(r);
    Bits exact = Bits(steps) << (unused - 1) | (nearest.head == pole ? Bits(all(infinity)) : Bits{});
    return beside == 0 ? V(exact) : tangent;
  }
  static V any(V a) { return near(Degrees<T>::few_turns(a)); }
};

// Without the rests. Largest error found: 3.6 ulp; without the highest term too, relatively 9e-7 and 7.5e-13.
template <bool whole, class Pair, class V> V quick(Pair b, V r, V) {
  V square = r * r, t = fma(r * tangent_curve<whole>(square), square, r);
  return (t + b.head) / fma(-t, b.head, V{} + 1);
}

// Largest error found: 0.52 ulp, and 0.9 for tiny results in single precision, whose rests are lost.
template <class T> struct TandHA : OfDegrees<Tand<T, tangent_beyond>> {
  static constexpr int together = sizeof(T) == 4 ? 2 : 4;
};
template <class T> using TandLA = OfDegrees<Tand<T, quick<true>>>;
template <class T> using TandEP = OfDegrees<Tand<T, quick<false>>>;

}  // namespace

PUX_UNARY(sTand, L9LAynn, TandLA<float>)
PUX_UNARY(sTand, L9HAynn, TandHA<float>)
PUX_UNARY(sTand, L9EPnnn, TandEP<float>)
PUX_RECORD(s, Tand, L9LAynn, L9HAynn, L9EPnnn, 4.248, 6.621, 3.918)
PUX_UNARY(dTand, L9LAynn, TandLA<double>)
PUX_UNARY(dTand, L9HAynn, TandHA<double>)
PUX_UNARY(dTand, L9EPnnn, TandEP<double>)
PUX_RECORD(d, Tand, L9LAynn, L9HAynn, L9EPnnn, 6.92, 12.448, 6.655)
