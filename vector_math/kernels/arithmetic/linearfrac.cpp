// (scalea a + shifta) / (scaleb b + shiftb) with four scalars.
#include <cmath>

#include "vector_math/exports.h"

namespace {

// Joins a shape, Unary or Binary, with a lambda. The lambda is a data member, but is called just
// like the lanes methods of other kernels.
template <class Shape, class Formula> struct Elementwise : Shape {
  static constexpr std::optional<double> fill = {};  // for some scalars, any fixed number is a pole
  Formula lanes;
};

// An array whose scale is zero isn't read.
template <template <class> class Array, class T>
void linear_frac(int n, Array<const T> a, Array<const T> b, T scalea, T shifta, T scaleb, T shiftb, Array<T> r) {
  using V = Register<T>;
  // The number of arrays passed picks the shape: one gives Unary, two give Binary.
  auto run = [&]<class Formula>(Formula formula, auto... in) {
    using Shape = std::conditional_t<sizeof...(in) == 1, Unary<T>, Binary<T>>;
    Kernel<Elementwise<Shape, Formula>, Array>::elements(n, {{}, formula}, in..., r);
  };
  FpEnvironment environment(sizeof(T) == 4 && FpEnvironment::mode_flushes());  // double precision never flushes
  // The empty asm claims to change all four scalars, so the compiler can't move work on them, such
  // as 1 / shiftb, above the environment's construction.
  asm volatile("" : "+x"(scalea), "+x"(shifta), "+x"(scaleb), "+x"(shiftb));   // no scalar is used before this point

  // This test comes first, so it also serves two zero scales, and a is read then.
  if (scaleb == 0) {
    T reciprocal = 1 / shiftb;
    // Multiplying is cheaper than dividing, but needs a reciprocal of full precision. For shiftb =
    // 2e38f it would be 5e-39, a subnormal number with lost bits, while 1e38f / 2e38f is simply
    // 0.5. A zero shiftb also goes to the division.
    if (std::isnormal(reciprocal))
      run([=](V x, V& y) { y = (x * scalea + shifta) * reciprocal; }, a);
    else
      run([=](V x, V& y) { y = (x * scalea + shifta) / shiftb; }, a);
  } else if (scalea == 0) {
    // The numerator is the same for all elements, so a NaN or infinity in a has no effect.
    run([=](V z, V& y) { y = shifta / (z * scaleb + shiftb); }, b);
  } else {
    run([=](V x, V z, V& y) { y = (x * scalea + shifta) / (z * scaleb + shiftb); }, a, b);
  }
}

}  // namespace

// clang-format off
#define LINEAR_FRAC(p, T, tag, figure)                                                                              \
  PUX_KERNEL(p##LinearFrac, tag,                                                                                    \
    (int n, const T* a, const T* b, T scalea, T shifta, T scaleb, T shiftb, T* r),                                  \
    linear_frac<Dense>(n, {a}, {b}, scalea, shifta, scaleb, shiftb, {r}),                                           \
    (int n, const T* a, int inca, const T* b, int incb, T scalea, T shifta, T scaleb, T shiftb, T* r, int incr),    \
    linear_frac<Strided>(n, {a, inca}, {b, incb}, scalea, shifta, scaleb, shiftb, {r, incr}),                       \
    inca == 1 && incb == 1 && incr == 1, (n, a, b, scalea, shifta, scaleb, shiftb, r))                              \
  PUX_RECORD(p, LinearFrac, tag, tag, tag, figure, figure, figure)
// clang-format on

LINEAR_FRAC(s, float, EXHAynn, 1.554)
LINEAR_FRAC(d, double, H8HAynn, 4.575)
