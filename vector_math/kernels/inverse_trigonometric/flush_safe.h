// Arctangents of tiny numbers under flushing. A quotient's residual, or a coordinate's low part, may be subnormal
// though the arguments and the result are normal. Such lanes are done again without flushing.
#pragma once
#include <limits>

#include "vector_math/kernel.h"
#include "vector_math/kernels/complex_arithmetic/of_parts.h"
#include "vector_math/scalar.h"

inline namespace inverse_trigonometric {

// Below this size a number's corrections, down to 2^-8 of its last place, may be subnormal.
template <class T>
constexpr T least_corrected = power_of_two<T>(Format<T>::min_exponent + std::numeric_limits<T>::digits + 8);

// |a| or |a/b| lies below that, or a coordinate isn't from `least` to `largest` in size.
template <class V, class T> MaskOf<V> tiny_or_outside(V a, V b, T least, T largest) {
  // Patterns are nearly logarithms. The largest quotients wrap round and count as tiny, which does no harm.
  auto ratio = MaskOf<V>(Patterns<T>(abs(a)) - Patterns<T>(abs(b)) - (pattern(least_corrected<T>) - pattern(T(1))));
  return (outside(a, least_corrected<T>, largest) | outside(b, least, largest) | ratio) < 0;
}

// f(x...) as it is without flushing. Only its result is flushed, if the kernel's mode says so.
template <class F, class... V> auto with_gradual_underflow(F f, V... x) {
  auto y = [&] {
    FpEnvironment unflushed(false);
    return opaque(f(opaque(x)...));  // opaque() keeps the computation within this scope
  }();
  return y * opaque(decltype(y){} + 1);
}

// The kernel F of two arguments, made safe. F::fragile(a, b) tells its rare lanes and those that flushing may spoil.
template <class F> struct FlushSafe : F {
  using V = Register<typename F::A>;
  MaskOf<V> lanes(V a, V b, V& y) const {
    F::lanes(a, b, y);
    return F::fragile(a, b);
  }

  static constexpr bool has_slow_lanes = true;
  MaskOf<V> slow_lanes(V a, V b, V& y) const {
    const MaskOf<V> rare = F::lanes(a, b, y);
    MaskOf<V> still_rare = rare;
    if constexpr (F::has_slow_lanes) still_rare &= F::slow_lanes(a, b, y);
    if (bits(F::fragile(a, b) & ~rare)) y = rare ? y : with_gradual_underflow(result_of_lanes, a, b);
    return still_rare;
  }

 private:
  static V result_of_lanes(V a, V b) {
    V y;
    F().lanes(a, b, y);
    return y;
  }
};

// Only calls that flush take the guarded form of a function. It has the same results in the others, but is slow on tiny
// numbers.
template <class Plain, class Guarded> struct GuardedIfFlushing : Guarded {
  static constexpr bool has_shortcut = true;
  template <template <class> class Array, class... T> bool shortcut(int n, Array<T>... arrays) const {
    if (FpEnvironment::mode_flushes()) return false;
    Kernel<Plain, Array>::run(n, {}, arrays...);
    return true;
  }
};
template <class F> using SafeAtan2 = GuardedIfFlushing<F, FlushSafe<F>>;
template <class F> using SafeArg = GuardedIfFlushing<OfParts<F>, OfParts<FlushSafe<F>>>;

}  // namespace inverse_trigonometric
