// 1/sqrt(x).
#include <cfloat>

#include "vector_math/kernels/square_root/square_root.h"

namespace {

// For the positive elements that the vector paths leave.
double rare_inverse_root(double x) {
  // x = 4^k m, and r is an estimate of 1/sqrt(m) with 13 bits, so that its square is exact.
  auto [significand, exponent] = decompose(x);
  int k = exponent >> 1, octave = exponent & 1;
  double m = significand * (1 + octave), grid_point = (1 + std::rint(32 * (significand - 1)) / 32) * (1 + octave);
  double r = std::rint(0x1p+13 / std::sqrt(grid_point)) * 0x1p-13, square = r * r;

  // e = 1 - m r^2 = e_head - e_excess, and 1/sqrt(m) = r (1 + e/2 + e^2 p(e)).
  auto [m_head, m_rest] = veltkamp_split(m);
  double e_head = fma(-square, m_head, 1.0), e_excess = square * m_rest, e = e_head - e_excess;
  double p = polynomial(e, 0x1.91a80bfbf8b2ap-3, 0x1.ad28a9e3226dfp-3, 0x1.ce000c07a3b3ep-3, 0x1.f7fffec1426e4p-3,
                        0x1.17ffffffe2a26p-2, 0x1.400000000138bp-2, 0x1.8000000000001p-2);

  // Of r e/2, the product with the upper half of e_head is exact.
  auto [e_upper, e_lower] = veltkamp_split(e_head);
  double small = fma(e_excess - e_lower, -0.5, e * (e * p));
  auto [sum, lost] = fast_two_sum(r, r * 0.5 * e_upper);
  return times_power_of_two(sum + (r * small + lost), -k);
}

template <class T> struct InvSqrt : Unary<T> {
  static constexpr const char* name = sizeof(T) == 4 ? "vsInvSqrt" : "vdInvSqrt";

  int rare(T x, T& y) const {
    if (std::isless(x, T(0))) {
      y = std::isinf(x) ? raise_invalid<T>() : T(NAN);
      return PUX_STATUS_DOMAIN;
    }
    y = x != 0 && std::isfinite(x) ? T(rare_inverse_root(x)) : 1 / x;
    return x == 0 ? PUX_STATUS_SINGULARITY : PUX_STATUS_OK;
  }
};

// Largest error found: 0.51 ulp at 0x1.f842a4p-1.
struct FloatHA : InvSqrt<float> {
  static constexpr float largest = 0x1p+125f;  // above, the square of the estimate could be flushed

  I8 lanes(F8 x, F8& y) const {
    F8 r = without_last_bits<15>(estimated_inverse_root(x));  // 9 bits, so that its square is exact
    // With e = x r^2 - 1, 1/sqrt(x) = r (1 - e/2 + 3/8 e^2 - 5/16 e^3 + ...).
    F8 e = fma(x, r * r, all(-1.0f));
    y = fma(r, polynomial(e, -0.3125f, 0.375f, -0.5f) * e, r);
    return not_between(x, FLT_MIN, largest);
  }
};

// Newton's step r (3 - x r^2)/2. It serves enhanced performance as well.
// Largest error found: 3.79 ulp at 0x1.058034p-108.
struct FloatLA : InvSqrt<float> {
  I8 lanes(F8 x, F8& y) const {
    F8 r = estimated_inverse_root(x);
    y = -0.5f * r * fma(x * r, r, all(-3.0f));
    return not_between(x, FLT_MIN, FLT_MAX);
  }
};

// It serves low accuracy as well. Largest error found: 0.53 ulp at 0x1.0000e5bc551a1p+0.
struct DoubleHA : InvSqrt<double> {
  static constexpr double least = 0x1p-970;  // from here on, x's last bit is a normal number

  L4 lanes(D4 x, D4& y) const {
    D4 r = inverse_root_seed(x), e = seed_error(x, r);
    y = fma(r, e * inverse_root_series(e), r);
    return not_between(x, least, largest_seeded);
  }
};

// Largest relative error found: 3.1e-11 at 0x1.a2cc5e4d03fa3p+0.
struct DoubleEP : InvSqrt<double> {
  static constexpr double least = 0x1p-1020;  // two binades clear of the subnormal numbers

  L4 lanes(D4 x, D4& y) const {
    D4 r = inverse_root_seed(x);
    y = inverse_root_factor_ep(seed_error(x, r)) * r;
    return not_between(x, least, largest_seeded);
  }
};

}  // namespace

PUX_UNARY(sInvSqrt, L9LAynn, FloatLA)
PUX_UNARY(sInvSqrt, L9HAynn, FloatHA)
PUX_RECORD(s, InvSqrt, L9LAynn, L9HAynn, L9LAynn, 0.613, 0.768, 0.613)

PUX_UNARY(dInvSqrt, L9HAynn, DoubleHA)
PUX_UNARY(dInvSqrt, L9EPnnn, DoubleEP)
PUX_RECORD(d, InvSqrt, L9HAynn, L9HAynn, L9EPnnn, 3.226, 3.226, 2.899)
