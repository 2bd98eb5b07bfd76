// The tangent of degrees.
#include "vector_math/kernels/trigonometric/tangent.h"
#include "vector_math/kernels/trigonometric_degrees/degrees.h"

namespace {

// From the nearest of tangent_at()'s steps, and a function that gives tan(b + r + r_rest) from tan b, r and r_rest.
template <class T, Register<T> of_sum(Pair<Register<T>>, Register<T>, Register<T>)> struct Tand : Unary<T> {
  using V = Register<T>;
  static constexpr const char* name = sizeof(T) == 4 ? "vsTand" : "vdTand";
  static constexpr bool even = false;
  static constexpr T limit = few_turns<T>;
  static constexpr bool caps_size = true;

  static V of_small(V a) {
    constexpr int half_turn_bit = tangent_step_bits<T>, sign_position = 8 * sizeof(T) - 1;
    auto [steps, r, r_rest] = in_steps<2 << half_turn_bit>(a);
    Pair<V> nearest = tangent_at(Mask<T>(steps));

    // 0, 90, 180 and 270 degrees give +0, +infinity, -0 and -infinity: the sign is the bit that counts half turns. The
    // bit after it, for quarter turns, lands within the pattern of infinity.
    Mask<T> within_quarter = Mask<T>(steps) << (sign_position - half_turn_bit + 2);
    Mask<T> at_quarter = (within_quarter | Mask<T>(r)) == 0;
    V zero_or_infinity = only(nearest.head == tangent_at_pole<T>, all(std::numeric_limits<T>::infinity()));
    V exact = V(Mask<T>(steps) << (sign_position - half_turn_bit) | Mask<T>(zero_or_infinity));

    V tangent = of_sum(nearest, r, r_rest);
    return at_quarter ? exact : tangent;
  }
  static V of_any(V a) { return of_small(without_most_turns(a)); }
};

// tan(b + r) = (tan b + tan r)/(1 - tan b tan r), without the rests.
template <bool all_terms, class V> V plain_tangent_of_sum(Pair<V> b, V r, V) {
  V square = r * r, t = fma(r * tangent_polynomial<all_terms>(square), square, r);
  return (t + b.head) / fma(-t, b.head, V{} + 1);
}

// Largest errors found: 0.51 ulp at 0x1.6da5bap+7 in float, 0.53 ulp at -0x1.dc4da7b3ff241p+27 in double.
// Tiny results, whose rests underflow, are up to 0.9 ulp off.
template <class T> struct TandHA : OfDegrees<Tand<T, tangent_of_sum>> {
  static constexpr int together = sizeof(T) == 4 ? 2 : 4;
};

// Largest errors found: 3.92 ulp at 0x1.c8432cp+1 in float, 3.63 ulp at 0x1.7aa2e58391473p+16 in double.
template <class T> using TandLA = OfDegrees<Tand<T, plain_tangent_of_sum<true>>>;

// Largest relative errors found: 9.2e-7 at 0x1.5cbbd2p+6 in float, 7.5e-13 at -0x1.dc4da7b4000e6p+27 in double.
template <class T> using TandEP = OfDegrees<Tand<T, plain_tangent_of_sum<false>>>;

}  // namespace

PUX_UNARY(sTand, L9LAynn, TandLA<float>)
PUX_UNARY(sTand, L9HAynn, TandHA<float>)
PUX_UNARY(sTand, L9EPnnn, TandEP<float>)
PUX_RECORD(s, Tand, L9LAynn, L9HAynn, L9EPnnn, 4.248, 6.621, 3.918)
PUX_UNARY(dTand, L9LAynn, TandLA<double>)
PUX_UNARY(dTand, L9HAynn, TandHA<double>)
PUX_UNARY(dTand, L9EPnnn, TandEP<double>)
PUX_RECORD(d, Tand, L9LAynn, L9HAynn, L9EPnnn, 6.92, 12.448, 6.655)
