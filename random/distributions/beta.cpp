// Beta numbers, of the density x^(p-1) (1-x)^(q-1) / B(p, q). The shapes p and q choose the method.
#include "random/distributions/box_muller.h"
#include "random/distributions/marsaglia_tsang.h"
#include "random/distributions/rejection.h"

namespace {

// The switching algorithms of Atkinson and Whittaker. Left of a point t the hat follows x^(p-1), right of it
// (1-x)^(q-1), and the density's other factor decides on the candidate. Each pair (U1, U2) makes one.
template <class T> struct Switching {
  T p, q;
  T t, rho = 0;                 // the chance of the left piece
  T ln_1_less_t = 0, ln_t = 0;  // where the other factor is largest, on the left and on the right
  T c_left = 0, c_right = 0;

  // c_left = t rho^(-1/p), and c_right = (1 - t) (1 - rho)^(-1/q)
  void set_scales() {
    T power[2] = {rho, 1 - rho};
    pux::Ln<pux::HA>(2, power, power);
    power[0] *= -1 / p;
    power[1] *= -1 / q;
    pux::Exp<pux::HA>(2, power, power);
    c_left = t * power[0];
    c_right = (1 - t) * power[1];
  }

  int operator()(int pairs, const T* u, T* accepted) const {
    const T inverse_p = 1 / p, inverse_q = 1 / q;
    // x = c_left U1^(1/p), accepted if ln U2 <= (q - 1) (ln(1 - x) - ln(1 - t))
    auto left = [&](int n, T* x, T* test) {
      T ln[max_pairs];
      pux::Ln(n, test, test);
      take_powers(n, x, inverse_p);
      for (int i = 0; i < n; ++i) {
        x[i] *= c_left;
        ln[i] = 1 - x[i];
      }
      pux::Ln(n, ln, ln);
      for (int i = 0; i < n; ++i) test[i] = std::fma(ln[i] - ln_1_less_t, 1 - q, test[i]);
    };
    // x = 1 - c_right (1 - U1)^(1/q), accepted if ln U2 <= (p - 1) (ln x - ln t)
    auto right = [&](int n, T* x, T* test) {
      T ln[max_pairs];
      pux::Ln(n, test, test);
      for (int i = 0; i < n; ++i) x[i] = 1 - x[i];
      take_powers(n, x, inverse_q);
      for (int i = 0; i < n; ++i) x[i] = std::fma(-c_right, x[i], T(1));
      pux::Ln(n, x, ln);
      for (int i = 0; i < n; ++i) test[i] = std::fma(ln[i] - ln_t, 1 - p, test[i]);
    };
    auto is_left = [&](T u1) { return u1 <= rho; };
    return accept_from_two_pieces(pairs, u, accepted, is_left, left, right);
  }
};

template <class T> struct Johnk;

// For two shapes below 1: t = sqrt(p (1-p)) / (sqrt(p (1-p)) + sqrt(q (1-q))), and rho = t q / (t q + (1 - t) p).
template <class T> int atkinson_whittaker(StreamState* stream, int n, T* r, T p, T q) {
  T root[2] = {p * (1 - p), q * (1 - q)};
  pux::Sqrt<pux::HA>(2, root, root);
  Switching<T> hat{p, q, root[0] / (root[0] + root[1])};
  const T tq = hat.t * q;
  hat.rho = T(double(tq) / std::fma(1 - double(hat.t), double(p), double(tq)));
  hat.set_scales();
  // c_left overflows for floats of the shapes 3e-6 and 0.96, where nearly all numbers are 0.
  if (!std::isfinite(hat.c_left)) return draw_by_rejection(stream, n, r, Johnk<T>{p, q});
  T ln[2] = {1 - hat.t, hat.t};
  pux::Ln(2, ln, ln);
  hat.ln_1_less_t = ln[0];
  hat.ln_t = ln[1];
  return draw_by_rejection(stream, n, r, hat);
}

// Atkinson's, for p < 1 < q: t = (1 - p) / (q + 1 - p), and rho = q t / (q t + p (1 - t)^q). On the left the other
// factor is largest at 0, so that ln_1_less_t stays 0.
template <class T> int _Atkinson2(StreamState* stream, int n, T* r, T p, T q) {
  Switching<T> hat{p, q, (1 - p) / (q + (1 - p))};
  T power = 1 - hat.t;
  pux::Ln<pux::HA>(1, &power, &power);
  power *= q;
  pux::Exp<pux::HA>(1, &power, &power);
  hat.rho = q * hat.t / std::fma(p, power, q * hat.t);
  hat.set_scales();
  pux::Ln<sizeof(T) == 4 ? pux::HA : pux::EP>(1, &hat.t, &hat.ln_t);
  return draw_by_rejection(stream, n, r, hat);
}

// Johnk's algorithm: with x = U1^(1/p) and y = U2^(1/q), x / (x + y) is accepted if x + y <= 1.
template <class T> struct Johnk {
  T p, q;

  // For two shapes below 1, the switching algorithm serves above the parabola q = c0 - c2 p^2, and this one below it.
  static bool suits(T p, T q) {
    constexpr T c0 = T(0.9562409713408151), c2 = T(0.8522552176537243);
    return !(std::fma(p * p, c2, q - c0) > 0);
  }

  int operator()(int pairs, T* u, T* accepted) const {
    const T inverse_p = 1 / p, inverse_q = 1 / q;
    pux::Ln(2 * pairs, u, u);
    for (int i = 0; i < pairs; ++i) {
      u[2 * i] *= inverse_p;
      u[2 * i + 1] *= inverse_q;
    }
    take_exponentials(2 * pairs, u);
    int count = 0;
    for (int i = 0; i < pairs; ++i) {
      const T x = u[2 * i], sum = x + u[2 * i + 1];
      add_if((0 < sum) & (sum <= 1), x / sum, accepted, count);
    }
    return count;
  }
};

// Cheng's algorithm BB without its squeezes, for two shapes above 1. With the logistic V = lambda ln(U1 / (1 - U1)) and
// W = p e^V, it accepts W / (W + q) if alpha ln(alpha / (W + q)) + gamma V - ln 4 >= ln(U1^2 U2).
template <class T> struct ChengBB {
  T p, q, alpha = p + q, lambda, gamma, c;

  ChengBB(T p, T q) : p(p), q(q) {
    // lambda = sqrt((alpha - 2) / (2 p q - alpha))
    lambda = (2 - alpha) / std::fma(-q, 2 * p, alpha);
    pux::Sqrt<pux::HA>(1, &lambda, &lambda);
    gamma = p + 1 / lambda;
    // c = alpha ln alpha - ln 4
    pux::Ln<pux::HA>(1, &alpha, &c);
    c = std::fma(alpha, c, -2 * std::numbers::ln2_v<T>);
  }

  int operator()(int pairs, T* u, T* accepted) const {
    T v[max_pairs], exp_v[max_pairs], ln_sum[max_pairs];
    for (int i = 0; i < pairs; ++i) v[i] = 1 - u[2 * i];
    pux::Ln(2 * pairs, u, u);
    pux::Ln(pairs, v, v);
    for (int i = 0; i < pairs; ++i) v[i] = lambda * (u[2 * i] - v[i]);
    pux::Exp(pairs, v, exp_v);
    for (int i = 0; i < pairs; ++i) ln_sum[i] = std::fma(exp_v[i], p, q);
    pux::Ln(pairs, ln_sum, ln_sum);
    int count = 0;
    for (int i = 0; i < pairs; ++i) {
      const T ln_u = std::fma(T(2), u[2 * i], u[2 * i + 1]);
      const T test = c + std::fma(gamma, v[i], -std::fma(alpha, ln_sum[i], ln_u));
      const T w = p * exp_v[i];
      add_if(test >= 0, w / (w + q), accepted, count);
    }
    return count;
  }
};

// X / (X + Y), with gamma numbers X and Y of the shapes p and q, in double precision. Each group of uniform numbers
// makes one candidate for both, so that the sequence doesn't depend on how it is cut into calls. At most one shape is
// below 1; its number is one of the shape + 1, times U^(1 / shape).
template <class T> class GammaRatio {
  enum Use { Radius, Angle, TestOfX, TestOfY, Boost, uses };  // of a group's numbers
  static constexpr int batch = 256;

  double p_, q_;
  MarsagliaTsang<double> x_method_{p_ < 1 ? p_ + 1 : p_}, y_method_{q_ < 1 ? q_ + 1 : q_};

  int take(int groups, const T* u, T* accepted) const {
    double radius[batch], sines[batch], cosines[batch], boost[batch];
    for (int i = 0; i < groups; ++i) {
      radius[i] = u[uses * i + Radius];
      cosines[i] = u[uses * i + Angle] * two_pi<double>;
      boost[i] = u[uses * i + Boost];
    }
    pux::SinCos(groups, cosines, sines, cosines);
    radii(groups, radius);
    if (std::min(p_, q_) < 1) take_powers(groups, boost, 1 / std::min(p_, q_));

    int count = 0;
    for (int i = 0; i < groups; ++i) {
      const double gx = radius[i] * sines[i], vx = x_method_.cube(gx);
      const double gy = radius[i] * cosines[i], vy = y_method_.cube(gy);
      if (!x_method_.accepts(gx, u[uses * i + TestOfX], vx, x_method_.squeeze(gx))) continue;
      if (!y_method_.accepts(gy, u[uses * i + TestOfY], vy, y_method_.squeeze(gy))) continue;
      // Halved, so that their sum is finite.
      const double x = x_method_.value(vx / 2) * (p_ < 1 ? boost[i] : 1);
      const double y = y_method_.value(vy / 2) * (q_ < 1 ? boost[i] : 1);
      accepted[count++] = T(x / (x + y));
    }
    return count;
  }

 public:
  GammaRatio(T p, T q) : p_(p), q_(q) {}

  // The other methods' tests subtract terms that grow with the larger shape, and their rounding errors bend the law.
  static bool is_needed(T p, T q) {
    constexpr T large_shape = sizeof(T) == 4 ? 0x1p15 : 0x1p24;
    return p > 0 && q > 0 && std::max(p, q) >= large_shape && std::isfinite(std::max(p, q));
  }

  int operator()(StreamState* stream, int n, T* r) const {
    OwnCallback callback(finite_ln_zero<double>);
    return draw_by_rejection<batch, uses>(stream, n, r,
                                          [this](int groups, const T* u, T* x) { return take(groups, u, x); });
  }
};

// For the shapes p and 1: U^(1/p).
template <class T> int by_inversion(StreamState* stream, int n, T* r, T p) {
  const int status = uniform(stream, n, r);
  if (status >= 0) take_powers(n, r, 1 / p);
  return status;
}

template <class T> int beta_numbers(int method, StreamState* stream, int n, T* r, T p, T q, T a, T beta) {
  DistributionFrame frame(finite_ln_zero<T>);
  bool mirrored = false;  // r holds 1 - x, which has the shapes q and p
  int status;
  if (GammaRatio<T>::is_needed(p, q)) {
    status = GammaRatio<T>(p, q)(stream, n, r);
  } else if (p < 1 && q < 1 && Johnk<T>::suits(p, q)) {
    status = draw_by_rejection(stream, n, r, Johnk<T>{p, q});
  } else if (p < 1 && q < 1) {
    status = atkinson_whittaker(stream, n, r, p, q);
  } else if (p < 1 && q > 1) {
    status = _Atkinson2(stream, n, r, p, q);
  } else if (p > 1 && q < 1) {
    mirrored = true;
    status = _Atkinson2(stream, n, r, q, p);
  } else if (p > 1 && q > 1) {
    status = draw_by_rejection(stream, n, r, ChengBB<T>(p, q));
  } else if (p == 1) {
    mirrored = true;
    status = by_inversion(stream, n, r, q);
  } else if (q == 1) {
    status = by_inversion(stream, n, r, p);
  } else {  // a shape is NaN
    return by_precision<T>(_kivsRngUniform, _kivdRngUniform)(method, stream, n, r, a, a + beta);
  }
  if (status < 0) return status;

  if (mirrored)
    for (int i = 0; i < n; ++i) r[i] = 1 - r[i];
  scale(n, r, beta, a, method);
  if (method & KIV_ACCURATE_BIT)
    for (int i = 0; i < n; ++i) r[i] = std::min(r[i], a + beta);
  return status;
}

}  // namespace

int _kivsRngBeta(int method, StreamState* stream, int n, float* r, float p, float q, float a, float beta) {
  return beta_numbers(method, stream, n, r, p, q, a, beta);
}
int _kivdRngBeta(int method, StreamState* stream, int n, double* r, double p, double q, double a, double beta) {
  return beta_numbers(method, stream, n, r, p, q, a, beta);
}
