// erfc x and the normal distribution function, which is erfc(-x/sqrt 2)/2, in both precisions. On the side where such a
// function falls to 0, it's value - slope (d + d curve) at a distance d from a point x0 of a table. The other side is
// its mirror image.
#include <cmath>
#include <limits>

#include "vector_math/exports.h"
#include "vector_math/kernels/error/error.h"

namespace {

// d, and what the curve depends on: for erfc that's x0 d and d^2, for the normal distribution half of each.
template <class V> struct Distance { V d, half, turn; };

// What differs between the precisions.
template <class T> struct Numbers;

template <> struct Numbers<float> {
  static constexpr int steps = 64;          // points of the tables from 0 to 1
  static constexpr float scale = 0x1p-64f;  // the tables are so much larger, lest their numbers be subnormal
  static constexpr float least = 0x1p-32f;  // a shorter distance makes no difference

  static F8 fallen(F8 value, F8 slope, F8 d, F8 curve) { return fma(-fma(curve, slope, slope), d, value); }
  static F8 curve_ep(Distance<F8> by) {
    return polynomial(by.turn, -0x1.56c28ep-2f, 0x1.569e06p-1f, -0x1.ffff16p-1f) * by.turn;
  }
  static F8 curve_la(Distance<F8> by) {
    F8 p = polynomial(by.turn, 0x1.114f94p-3f, -0x1.559e44p-2f, 0x1.55554cp-1f, -0x1.fffff8p-1f);
    return fma(by.turn, p, by.d * by.half * polynomial(by.turn, 0x1.00b66cp-1f, -0x1.569db6p-2f));
  }
  // d curve - rest
  static F8 curve_ha(Distance<F8> by, F8 rest) {
    F8 p = polynomial(by.turn, -0x1.6c5faep-5f, 0x1.114528p-3f, -0x1.55554ep-2f, 0x1.55555p-1f);
    F8 q = polynomial(by.turn, -0x1.9a5d02p-2f, 0x1.0088cap-1f, -0x1.555516p-2f);
    return fma(fma(by.turn * by.turn, p, -by.turn), by.d, fma(q * by.half * by.d, by.d, -rest));
  }
};

template <> struct Numbers<double> {
  static constexpr int steps = 128;
  static constexpr double scale = 0x1p-128, least = 0x1p-128;

  static D4 fallen(D4 value, D4 slope, D4 d, D4 curve) { return value - fma(curve, d * slope, d * slope); }
  static D4 curve_ep(Distance<D4> by) {
    D4 p = polynomial(by.turn, -0x1.a1fdd30652ea1p-9, 0x1.a1f05f5094fb6p-7, -0x1.6c15c3da087d4p-5, 0x1.111066671a484p-3,
                      -0x1.555555adc4eap-2, 0x1.555555933bc54p-1);
    D4 q =
        polynomial(by.turn, 0x1.cbc5887df9127p-3, -0x1.9e0a0fbe743d2p-2, 0x1.fff6f976a22c5p-2, -0x1.554ee2f28f34dp-2);
    return fma(by.turn * by.turn, p, fma(all(-0x1.ffffffffeb794p-1), by.turn, by.d * by.half * q));
  }
  static D4 curve_la(Distance<D4> by) {
    D4 square = by.d * by.half;
    D4 p =
        polynomial(by.turn, -0x1.282c89a04c65fp-13, 0x1.72360bac04e7p-11, -0x1.a019f4f234617p-9, 0x1.a019f5aeed25fp-7,
                   -0x1.6c16c16d0642p-5, 0x1.11111111ab082p-3, -0x1.555555555548ap-2, 0x1.55555555554cfp-1);
    D4 q = polynomial(by.turn, -0x1.441df86900a46p-7, 0x1.117abf1fea28cp-5, -0x1.8618412bc79ecp-4, 0x1.c71c4b73b20b6p-3,
                      -0x1.9999999f3d838p-2, 0x1.000000037973p-1);
    D4 r =
        polynomial(by.turn, -0x1.56433674ba5c2p-4, 0x1.256e8e6045cdfp-3, -0x1.5554e249ff4a7p-3, 0x1.9998f9d0729dap-4);
    q = fma(by.turn, q, fma(r, square, all(-0x1.5555555554addp-2)));
    return fma(by.turn * by.turn, p, fma(q, square, -by.turn));
  }
  static D4 curve_ha(Distance<D4> by, D4 rest) {
    D4 square = by.d * by.half;
    D4 p = polynomial(by.turn, 0x1.aec468d02a083p-16, -0x1.282607c399dbfp-13, 0x1.71de30b781626p-11,
                      -0x1.a019f74e3697p-9, 0x1.a01a01a0f4f8cp-7, -0x1.6c16c16cc1d1dp-5, 0x1.111111111108fp-3,
                      -0x1.55555555554d9p-2, 0x1.5555555555555p-1);
    D4 q = polynomial(by.turn, 0x1.4d516d3db4588p-9, -0x1.44103d0fa9378p-7, 0x1.1110ffd4fa97fp-5, -0x1.861848a3ac063p-4,
                      0x1.c71c71cb27ab6p-3, -0x1.9999999d359a6p-2, 0x1.ffffffffff778p-2);
    D4 r = polynomial(by.turn, 0x1.30107685fc1efp-5, -0x1.561b8921c8bc7p-4, 0x1.24921081babfp-3, -0x1.55550d7299c73p-3,
                      0x1.999999b2e0d33p-4);
    D4 s = polynomial(by.turn, 0x1.5766603986421p-5, -0x1.898a47706cfa8p-6);
    q = fma(by.turn, q, fma(fma(square, s, r), square, all(-0x1.5555555555019p-2)));
    return fma(fma(p, by.turn * by.turn, -by.turn), by.d, fma(q, by.d * square, -rest));
  }
};

// `middle` is the result for 0, `last` the last |x| on the falling side whose result isn't 0.
struct ErfcFloat {
  static constexpr char name[] = "vsErfc";
  static constexpr float middle = 1, last = 0x1.41bbf6p+3f;
  static constexpr auto& points = erfcf_64;
};
struct ErfcDouble {
  static constexpr char name[] = "vdErfc";
  static constexpr double middle = 1, last = 0x1.b39dc41e48bfcp+4;
  static constexpr auto& points = erfc_128;
};
struct CdfNormFloat {
  static constexpr char name[] = "vsCdfNorm";
  static constexpr float middle = 0.5f, last = 0x1.c57228p+3f;
  static constexpr auto& points = normalf_64;
};
struct CdfNormDouble {
  static constexpr char name[] = "vdCdfNorm";
  static constexpr double middle = 0.5, last = 0x1.33e21dc3f3bd7p+5;
  static constexpr auto& points = normal_128;
};

template <class F, class T = std::remove_const_t<decltype(F::last)>> struct Falling : Unary<T> {
  using V = Register<T>;
  using M = Mask<T>;
  using Numbers = ::Numbers<T>;
  static constexpr auto& name = F::name;
  static constexpr bool normal = F::middle != 1;

  // What the vector paths leave: NaN, and all from `last` on.
  int rare(T x, T& y) const {
    using Limits = std::numeric_limits<T>;
    if (!std::isfinite(x)) return y = std::isnan(x) ? x * x : 0, PUX_STATUS_OK;
    if (std::abs(x) > F::last) return y = 0, PUX_STATUS_UNDERFLOW;
    return y = x / x * Limits::min() * Limits::epsilon(), PUX_STATUS_OK;  // the least number, unless it's flushed
  }

  // The row of the point next to |x|, of which every `stride`-th counts, and the distance.
  template <int stride = 1> static std::pair<M, Distance<V>> nearest(V x) {
    auto near = near_point<Numbers::steps, stride>(F::points, x);
    V d = max(near.x, all(Numbers::least)) - near.x0, half = normal ? d * T(0.5) : d;
    return {near.row, {d, half, near.x0 * half}};
  }

  // From the result for the falling side, 1/scale too large, to that for x. Returns the lanes that are left.
  static M mirrored(V x, V result, V& y) {
    V falling = normal ? -x : x, middle = all(F::middle);
    y = fma(result, with_sign(all(Numbers::scale), falling), middle - with_sign(middle, falling));
    return ~(falling < F::last);
  }
};

// Largest errors found, for erfc and the normal distribution: 0.89 and 0.84 ulp in float, 0.77 and 0.76 in double.
template <class F> struct FallingHA : Falling<F> {
  using typename Falling<F>::V, typename Falling<F>::M, typename Falling<F>::Numbers;
  M lanes(V x, V& y) const {
    auto [row, by] = this->nearest(x);
    auto [nearest, slope, value, rest] = rows(F::points, row);
    V line = fma(-slope, by.d, value), lost = fma(by.d, slope, -(value - line));
    return this->mirrored(x, line - fma(Numbers::curve_ha(by, rest), slope, lost), y);
  }
};

// Largest errors found: 1.7 and 1.6 ulp in float, 2.0 and 1.7 in double.
template <class F> struct FallingLA : Falling<F> {
  using typename Falling<F>::V, typename Falling<F>::M, typename Falling<F>::Numbers;
  M lanes(V x, V& y) const {
    auto [row, by] = this->nearest(x);
    auto [value, slope, below, rest] = rows(F::points, row);
    return this->mirrored(x, Numbers::fallen(value, slope, by.d, Numbers::curve_la(by)), y);
  }
};

// Largest relative errors: 3.6e-5 and 2.0e-5 in float, 7.7e-10 and 4.8e-10 in double.
template <class F> struct FallingEP : Falling<F> {
  using typename Falling<F>::V, typename Falling<F>::M, typename Falling<F>::Numbers;
  M lanes(V x, V& y) const {
    auto [row, by] = this->template nearest<2>(x);
    auto [value, slope, below, rest] = rows(F::points, row);
    return this->mirrored(x, Numbers::fallen(value, slope, by.d, Numbers::curve_ep(by)), y);
  }
};

}  // namespace

#define FALLING(p, function, F, figure_la, figure_ha, figure_ep) \
  PUX_UNARY(p##function, L9LAynn, FallingLA<F>)                  \
  PUX_UNARY(p##function, L9HAynn, FallingHA<F>)                  \
  PUX_UNARY(p##function, L9EPnnn, FallingEP<F>)                  \
  PUX_RECORD(p, function, L9LAynn, L9HAynn, L9EPnnn, figure_la, figure_ha, figure_ep)

FALLING(s, Erfc, ErfcFloat, 1.6, 2.6, 1.4)
FALLING(d, Erfc, ErfcDouble, 5.5, 7.5, 4.5)
FALLING(s, CdfNorm, CdfNormFloat, 1.7, 2.7, 1.5)
FALLING(d, CdfNorm, CdfNormDouble, 5.6, 7.6, 4.6)
