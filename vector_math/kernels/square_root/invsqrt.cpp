// 1/sqrt(x).
#include "vector_math/exports.h"
#include "vector_math/kernels/square_root/square_root.h"

namespace {

// For the positive elements that the vector paths leave. An estimate r of 13 bits has an exact square; the error
// e = 1 - m r^2 comes in two parts, and 1/sqrt(m) is r (1 + e/2 + e^2 p(e)).
double rare_inverse_root(double x) {
  auto [m, exponent] = decompose(x);
  double near = 1 + std::rint(32 * (m - 1)) / 32;
  if (exponent % 2 != 0) m *= 2, near *= 2;  // x = 4^k m
  double r = std::rint(0x1p+13 / std::sqrt(near)) * 0x1p-13, square = r * r;

  double m_head = leading_half(m), head = std::fma(-square, m_head, 1), rest = square * (m - m_head);
  double e = head - rest, p = 0;
  for (double c : {0x1.91a80bfbf8b2ap-3, 0x1.ad28a9e3226dfp-3, 0x1.ce000c07a3b3ep-3, 0x1.f7fffec1426e4p-3,
                   0x1.17ffffffe2a26p-2, 0x1.400000000138bp-2, 0x1.8000000000001p-2})
    p = std::fma(p, e, c);
  double exact = leading_half(head), small = std::fma(rest - (head - exact), -0.5, e * (e * p));
  double step = r * 0.5 * exact, sum = r + step, lost = step + (r - sum);
  return times_power_of_two(sum + (r * small + lost), -(exponent >> 1));
}

template <class T> struct InvSqrt : Unary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsInvSqrt" : "vdInvSqrt";
  int rare(T x, T& y) const {
    if (x == 0) return y = 1 / x, PUX_STATUS_SINGULARITY;
    if (std::isless(x, T(0))) return y = std::isinf(x) ? x / x : T(NAN), PUX_STATUS_DOMAIN;
    return y = std::isfinite(x) ? T(rare_inverse_root(x)) : 1 / x, PUX_STATUS_OK;
  }
};

// Largest error: 0.51 ulp.
struct FloatHA : InvSqrt<float> {
  I8 lanes(F8 x, F8& y) const {
    F8 r = F8(I8(inverse_root(x)) & -0x8000);  // 9 bits, so that its square is exact
    F8 e = fma(x, r * r, all(-1.0f));
    y = fma(r, polynomial(e, -0.3125f, 0.375f, -0.5f) * e, r);
    return not_between(x, 0x1p-126f, 0x1p+125f);  // above, the square could be flushed to zero
  }
};

// Largest error: 2.4 ulp.
struct FloatLA : InvSqrt<float> {
  I8 lanes(F8 x, F8& y) const {
    F8 r = inverse_root(x);
    y = -0.5f * r * fma(x * r, r, all(-3.0f));
    return not_between(x, 0x1p-126f, 0x1.fffffep+127f);
  }
};

// Largest error found: 0.53 ulp.
struct DoubleHA : InvSqrt<double> {
  L4 lanes(D4 x, D4& y) const {
    D4 r = inverse_root(x), e = fma(-x, r * r, all(1.0));
    y = fma(r, e * correction(e), r);
    return not_between(x, 0x1p-970, 0x1.ffp+1021);  // above, the square could be flushed to zero
  }
};

// Largest relative error: 3.1e-11.
struct DoubleEP : InvSqrt<double> {
  L4 lanes(D4 x, D4& y) const {
    D4 r = inverse_root(x), e = fma(-x, r * r, all(1.0));
    y = quick_correction(e) * r;
    return not_between(x, 0x1p-1020, 0x1.ffp+1021);
  }
};

}  // namespace

PUX_UNARY(sInvSqrt, L9LAynn, FloatLA)
PUX_UNARY(sInvSqrt, L9HAynn, FloatHA)
PUX_RECORD(s, InvSqrt, L9LAynn, L9HAynn, L9LAynn, 0.613, 0.768, 0.613)

PUX_UNARY(dInvSqrt, L9HAynn, DoubleHA)
PUX_UNARY(dInvSqrt, L9EPnnn, DoubleEP)
PUX_RECORD(d, InvSqrt, L9HAynn, L9HAynn, L9EPnnn, 3.226, 3.226, 2.899)
