// Numbers in two parts, the second of which is what rounding takes from the first. Functions whose results come in such
// pairs agree with their scalar routines, which compute in extended precision: all floats were equal in tests, and of a
// million doubles at most 400.
#pragma once
#include "vector_math/estimates.h"
#include "vector_math/kernel.h"
#include "vector_math/kernels/complex_elementary/complex_scalar.h"
#include "vector_math/kernels/inverse_trigonometric/angle.h"

inline namespace complex_elementary {

inline Pair<D4> operator*(Pair<D4> a, double power_of_two) { return {a.head * power_of_two, a.rest * power_of_two}; }

inline Pair<D4> root(Pair<D4> a) {
  D4 r = sqrt(a.head);
  return {r, only(r != 0, (fma(-r, r, a.head) + a.rest) * 0.5 * estimated_inverse(r))};
}
// A function of z from that of iz.
template <Complex<Pair<D4>> function(Complex<D4>)> Complex<Pair<D4>> turned(Complex<D4> z) {
  auto [re, im] = function({-z.im, z.re});
  return {im, -re};
}

// x, but a NaN beyond a limit.
inline D4 up_to(double limit, D4 x) { return x <= limit ? x : all(double(NAN)); }

// Rounds a pair, and tells the lanes where it's so near the middle between two numbers that the scalar routine may
// decide for the other one. NaNs and very small numbers, whose second parts are incomplete, are among them.
inline L4 settle(Pair<D4> x, D4& y) {
  y = x.head == 0 ? x.head : x.head + x.rest;  // which leaves a zero its sign
  D4 lost = x.rest - (y - x.head);
  L4 tiny = (abs(y) < 0x1p-900) & (y != 0);
  return L4(fma(lost, all(1 + 0x1p-8), y) != y) | tiny;
}

// Rounds the results that `function` gives in pairs for elements of either precision.
template <class T, class Function, class... Z> Mask<T> settle_each(Function function, Register<T>& y, const Z&... z) {
  auto settled = [&](Complex<D4>& y, auto... z) {
    auto [re, im] = function(z...);
    return settle(re, y.re) | settle(im, y.im);
  };
  if constexpr (sizeof(T) == 16) {
    return settled(y, z...);
  } else {
    Complex<D4> low, high;
    L4 rare_low = settled(low, Complex<D4>{lower(z.re), lower(z.im)}...);
    L4 rare_high = settled(high, Complex<D4>{upper(z.re), upper(z.im)}...);
    y = {narrowed(low.re, high.re), narrowed(low.im, high.im)};
    constexpr float most = std::numeric_limits<float>::max();
    return low_words(rare_low, rare_high) | beyond(y.re, most) | beyond(y.im, most);
  }
}

// For functions that do so: a lane in doubt doesn't cost the work on others.
template <class Kind> struct InPairs : Kind {
  using Environment = MixedEnvironment;
  static constexpr int together = 1;
};

// Such a function of one argument, with the scalar routine for what remains. It gives NaNs where it can't do an
// element.
template <class T, PuxComplex16 scalar(PuxComplex16), Complex<Pair<D4>> function(Complex<D4>)>
struct FromPairs : InPairs<Unary<T>> {
  Mask<T> lanes(Register<T> z, Register<T>& y) const { return settle_each<T>(function, y, z); }
  int rare(T z, T& y) const { return take(scalar(widened(z)), y), status(y, z); }
};

}  // namespace complex_elementary

// The kernels of such a function, which serve every accuracy.
#define PUX_FROM_PAIRS(function, scalar, pairs, figure)              \
  PUX_FROM_PAIRS_OF(c, PuxComplex8, function, scalar, pairs, figure) \
  PUX_FROM_PAIRS_OF(z, PuxComplex16, function, scalar, pairs, figure)
#define PUX_FROM_PAIRS_OF(p, T, function, scalar, pairs, figure) \
  struct p##function : FromPairs<T, scalar, pairs> {             \
    static constexpr char name[] = "v" #p #function;             \
  };                                                             \
  PUX_UNARY(p##function, EXHAynn, p##function)                   \
  PUX_RECORD(p, function, EXHAynn, EXHAynn, EXHAynn, figure, figure, figure)
