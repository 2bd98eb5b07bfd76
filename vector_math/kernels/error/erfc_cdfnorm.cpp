// erfc x and the normal distribution function, which is erfc(-x/sqrt 2)/2, in both precisions. A table has the tail
// f(|x|), on the side where the function falls to 0; the other side is 2 f(0) - f(|x|). By Taylor's series at the
// nearest point x0, where the slope is -s,
//   f(x0 + d) = f(x0) - s d (1 + c),  c = -u + 2/3 u^2 - k d^2/3 + ... with u = k x0 d
// and k is the factor in the density e^(-k x^2): 1 for erfc, 1/2 for the normal distribution.
#include <cmath>
#include <limits>
#include <utility>

#include "vector_math/exports.h"
#include "vector_math/kernels/error/error.h"

namespace {

template <class V> struct Offset { V d, k_d, u; };

// What differs between the precisions:
//   negligible       an |x| that makes no difference, and takes the place of smaller ones, whose powers could underflow
//   taylor()         f(x0) - s d (1 + c)
//   correction_*()   c, a polynomial in u and k d^2; but for high accuracy c d - rest
template <class T> struct Series;

template <> struct Series<float> {
  static constexpr float negligible = 0x1p-32f;

  static F8 taylor(F8 value, F8 s, F8 d, F8 c) { return fma(-fma(c, s, s), d, value); }
  static F8 correction_ep(Offset<F8> at) {
    return polynomial(at.u, -0x1.56c28ep-2f, 0x1.569e06p-1f, -0x1.ffff16p-1f) * at.u;
  }
  static F8 correction_la(Offset<F8> at) {
    // u p(u) + k d^2 q(u)
    F8 p = polynomial(at.u, 0x1.114f94p-3f, -0x1.559e44p-2f, 0x1.55554cp-1f, -0x1.fffff8p-1f);
    return fma(at.u, p, at.d * at.k_d * polynomial(at.u, 0x1.00b66cp-1f, -0x1.569db6p-2f));
  }
  static F8 correction_ha(Offset<F8> at, F8 rest) {
    // c = -u + u^2 p(u) + k d^2 q(u)
    F8 p = polynomial(at.u, -0x1.6c5faep-5f, 0x1.114528p-3f, -0x1.55554ep-2f, 0x1.55555p-1f);
    F8 q = polynomial(at.u, -0x1.9a5d02p-2f, 0x1.0088cap-1f, -0x1.555516p-2f);
    return fma(fma(at.u * at.u, p, -at.u), at.d, fma(q * at.k_d * at.d, at.d, -rest));
  }
};

template <> struct Series<double> {
  static constexpr double negligible = 0x1p-128;

  static D4 taylor(D4 value, D4 s, D4 d, D4 c) { return value - fma(c, d * s, d * s); }
  static D4 correction_ep(Offset<D4> at) {
    // -u + u^2 p(u) + k d^2 q(u)
    D4 p = polynomial(at.u, -0x1.a1fdd30652ea1p-9, 0x1.a1f05f5094fb6p-7, -0x1.6c15c3da087d4p-5, 0x1.111066671a484p-3,
                      -0x1.555555adc4eap-2, 0x1.555555933bc54p-1);
    D4 q = polynomial(at.u, 0x1.cbc5887df9127p-3, -0x1.9e0a0fbe743d2p-2, 0x1.fff6f976a22c5p-2, -0x1.554ee2f28f34dp-2);
    return fma(at.u * at.u, p, fma(all(-0x1.ffffffffeb794p-1), at.u, at.d * at.k_d * q));
  }
  static D4 correction_la(Offset<D4> at) {
    // -u + u^2 p(u) + k d^2 (-1/3 + u q(u) + k d^2 r(u))
    D4 square = at.d * at.k_d;
    D4 p = polynomial(at.u, -0x1.282c89a04c65fp-13, 0x1.72360bac04e7p-11, -0x1.a019f4f234617p-9, 0x1.a019f5aeed25fp-7,
                      -0x1.6c16c16d0642p-5, 0x1.11111111ab082p-3, -0x1.555555555548ap-2, 0x1.55555555554cfp-1);
    D4 q = polynomial(at.u, -0x1.441df86900a46p-7, 0x1.117abf1fea28cp-5, -0x1.8618412bc79ecp-4, 0x1.c71c4b73b20b6p-3,
                      -0x1.9999999f3d838p-2, 0x1.000000037973p-1);
    D4 r = polynomial(at.u, -0x1.56433674ba5c2p-4, 0x1.256e8e6045cdfp-3, -0x1.5554e249ff4a7p-3, 0x1.9998f9d0729dap-4);
    q = fma(at.u, q, fma(r, square, all(-0x1.5555555554addp-2)));
    return fma(at.u * at.u, p, fma(q, square, -at.u));
  }
  static D4 correction_ha(Offset<D4> at, D4 rest) {
    // c = -u + u^2 p(u) + k d^2 (-1/3 + u q(u) + k d^2 (r(u) + k d^2 s(u)))
    D4 square = at.d * at.k_d;
    D4 p = polynomial(at.u, 0x1.aec468d02a083p-16, -0x1.282607c399dbfp-13, 0x1.71de30b781626p-11, -0x1.a019f74e3697p-9,
                      0x1.a01a01a0f4f8cp-7, -0x1.6c16c16cc1d1dp-5, 0x1.111111111108fp-3, -0x1.55555555554d9p-2,
                      0x1.5555555555555p-1);
    D4 q = polynomial(at.u, 0x1.4d516d3db4588p-9, -0x1.44103d0fa9378p-7, 0x1.1110ffd4fa97fp-5, -0x1.861848a3ac063p-4,
                      0x1.c71c71cb27ab6p-3, -0x1.9999999d359a6p-2, 0x1.ffffffffff778p-2);
    D4 r = polynomial(at.u, 0x1.30107685fc1efp-5, -0x1.561b8921c8bc7p-4, 0x1.24921081babfp-3, -0x1.55550d7299c73p-3,
                      0x1.999999b2e0d33p-4);
    D4 s = polynomial(at.u, 0x1.5766603986421p-5, -0x1.898a47706cfa8p-6);
    q = fma(at.u, q, fma(fma(square, s, r), square, all(-0x1.5555555555019p-2)));
    return fma(fma(p, at.u * at.u, -at.u), at.d, fma(q, at.d * square, -rest));
  }
};

// The functions: f(0), the last |x| whose f doesn't round to 0, and the table.
struct ErfcFloat {
  static constexpr char name[] = "vsErfc";
  static constexpr float at_zero = 1, last = 0x1.41bbf6p+3f;
  static constexpr auto& table = vserfc_data;
};
struct ErfcDouble {
  static constexpr char name[] = "vdErfc";
  static constexpr double at_zero = 1, last = 0x1.b39dc41e48bfcp+4;
  static constexpr auto& table = vderfc_data;
};
struct CdfNormFloat {
  static constexpr char name[] = "vsCdfNorm";
  static constexpr float at_zero = 0.5f, last = 0x1.c57228p+3f;
  static constexpr auto& table = vscdfnorm_data;
};
struct CdfNormDouble {
  static constexpr char name[] = "vdCdfNorm";
  static constexpr double at_zero = 0.5, last = 0x1.33e21dc3f3bd7p+5;
  static constexpr auto& table = vdcdfnorm_data;
};

template <class F, class T = std::remove_const_t<decltype(F::last)>> struct Tail : Unary<T> {
  using V = Register<T>;
  using M = Mask<T>;
  using Series = ::Series<T>;
  static constexpr auto& name = F::name;
  static constexpr bool normal = F::at_zero != 1;

  // Beyond `last`, on the side where the results fall, all are 0.
  static constexpr T first_zero = next_larger(F::last), largest = std::numeric_limits<T>::max();
  static constexpr std::array<Plateau<T>, 1> plateaus = {normal ? Plateau<T>{-first_zero, -largest}
                                                                : Plateau<T>{first_zero, largest}};

  // What the vector paths leave: NaN, and the tail from `last` on.
  int rare(T x, T& y) const {
    using Limits = std::numeric_limits<T>;
    if (!std::isfinite(x)) {
      y = std::isnan(x) ? x * x : 0;
    } else if (std::abs(x) > F::last) {
      y = 0;
      return PUX_STATUS_UNDERFLOW;
    } else {
      y = opaque(Limits::min()) * Limits::epsilon();  // the least number, unless it's flushed
    }
    return PUX_STATUS_OK;
  }

  // The row of the point next to |x|, of which every `stride`-th counts, and the offset from there.
  template <int stride = 1> static std::pair<M, Offset<V>> nearest(V x) {
    auto point = nearest_point<tail_grid<T>, stride>(F::table, x);
    V d = max(point.size, all(Series::negligible)) - point.x0, k_d = normal ? d * T(0.5) : d;
    return {point.row, {d, k_d, point.x0 * k_d}};
  }

  // The result for x from f(|x|), which still has the table's scale. Returns the lanes that are left.
  static M from_tail(V x, V scaled_tail, V& y) {
    V towards_tail = normal ? -x : x, at_zero = all(F::at_zero), unscale = all(power_of_two<T>(-tail_grid<T>.scale));
    // f + 0 on the tail's side, -f + 2 f(0) on the other
    y = fma(scaled_tail, with_sign(unscale, towards_tail), at_zero - with_sign(at_zero, towards_tail));
    return ~(towards_tail < F::last);
  }
};

// Largest errors found:
//   erfc     0.94 ulp at 0x1.263d8ep+3 in float, 0.83 ulp at 0x1.a8cf0ddee1941p+4 in double
//   CdfNorm  0.84 ulp at -0x1.9e7dd8p+3, 0.79 ulp at -0x1.2c372305ad07ap+5
template <class F> struct TailHA : Tail<F> {
  using typename Tail<F>::V, typename Tail<F>::M, typename Tail<F>::Series;
  M lanes(V x, V& y) const {
    auto [row, at] = this->nearest(x);
    auto [value, s, head, rest] = rows(F::table, row);  // f(x0) = head + s rest
    // head - s d = line - excess
    V line = fma(-s, at.d, head), excess = fma(at.d, s, -(head - line));
    return this->from_tail(x, line - fma(Series::correction_ha(at, rest), s, excess), y);
  }
};

// Largest errors found:
//   erfc     1.62 ulp at 0x1.287f3ap+2 in float, 2.21 ulp at 0x1.78afff030112bp+4 in double
//   CdfNorm  1.53 ulp at -0x1.2c3ddap+3, 1.87 ulp at -0x1.0907f4b5b4cf1p+5
template <class F> struct TailLA : Tail<F> {
  using typename Tail<F>::V, typename Tail<F>::M, typename Tail<F>::Series;
  M lanes(V x, V& y) const {
    auto [row, at] = this->nearest(x);
    auto [value, s, head, rest] = rows(F::table, row);
    return this->from_tail(x, Series::taylor(value, s, at.d, Series::correction_la(at)), y);
  }
};

// Largest relative errors found:
//   erfc     2.5e-5 at 0x1.0d7ffep+3 in float, 7.7e-10 at 0x1.45dffefda39ddp+4 in double
//   CdfNorm  1.2e-5 at -0x1.9d7ff8p+3, 3.4e-10 at -0x1.2ccfffffffc86p+5
template <class F> struct TailEP : Tail<F> {
  using typename Tail<F>::V, typename Tail<F>::M, typename Tail<F>::Series;
  M lanes(V x, V& y) const {
    auto [row, at] = this->template nearest<2>(x);
    auto [value, s, head, rest] = rows(F::table, row);
    return this->from_tail(x, Series::taylor(value, s, at.d, Series::correction_ep(at)), y);
  }
};

}  // namespace

#define TAIL(p, function, F, figure_la, figure_ha, figure_ep) \
  PUX_UNARY(p##function, L9LAynn, TailLA<F>)                  \
  PUX_UNARY(p##function, L9HAynn, TailHA<F>)                  \
  PUX_UNARY(p##function, L9EPnnn, TailEP<F>)                  \
  PUX_RECORD(p, function, L9LAynn, L9HAynn, L9EPnnn, figure_la, figure_ha, figure_ep)

TAIL(s, Erfc, ErfcFloat, 1.6, 2.6, 1.4)
TAIL(d, Erfc, ErfcDouble, 5.5, 7.5, 4.5)
TAIL(s, CdfNorm, CdfNormFloat, 1.7, 2.7, 1.5)
TAIL(d, CdfNorm, CdfNormDouble, 5.6, 7.6, 4.6)
