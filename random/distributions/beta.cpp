// Beta numbers, by rejection or from a uniform number's power, as the shapes p and q allow.
#include "random/distributions/box_muller.h"
#include "random/distributions/marsaglia_tsang.h"
#include "random/distributions/rejection.h"

namespace {

// Atkinson and Whittaker: below a point t the candidate follows x^(p-1), above it (1-x)^(q-1), and the other factor
// decides. `rho` is the chance to be below.
template <class T> struct Switching {
  T p, q;
  T t, rho = 0;
  T ln_above = 0, ln_below = 0;  // of 1 - t, where it counts, and of t
  T below = 0, above = 0;        // the factors of the candidates' powers

  void set_factors() {
    T factor[2] = {rho, 1 - rho};
    pux::Ln<pux::HA>(2, factor, factor);
    factor[0] *= -1 / p;
    factor[1] *= -1 / q;
    pux::Exp<pux::HA>(2, factor, factor);
    below = t * factor[0];
    above = (1 - t) * factor[1];
  }

  // Both shapes below 1.
  static Switching both_low(T p, T q) {
    T root[2] = {p * (1 - p), q * (1 - q)};
    pux::Sqrt<pux::HA>(2, root, root);
    Switching s{p, q, root[0] / (root[0] + root[1])};
    const T tq = s.t * q;
    s.rho = T(double(tq) / std::fma(1 - double(s.t), double(p), double(tq)));
    s.set_factors();
    T ln[2] = {1 - s.t, s.t};
    pux::Ln(2, ln, ln);
    s.ln_above = ln[0];
    s.ln_below = ln[1];
    return s;
  }

  // p below 1, q above.
  static Switching p_low(T p, T q) {
    Switching s{p, q, (1 - p) / (q + (1 - p))};
    T power = 1 - s.t;  // to the power of q
    pux::Ln<pux::HA>(1, &power, &power);
    power *= q;
    pux::Exp<pux::HA>(1, &power, &power);
    s.rho = q * s.t / std::fma(p, power, q * s.t);
    s.set_factors();
    pux::Ln<sizeof(T) == 4 ? pux::HA : pux::EP>(1, &s.t, &s.ln_below);
    return s;
  }

  int operator()(int pairs, const T* u, T* accepted) const {
    const T inverse_p = 1 / p, inverse_q = 1 / q;
    auto lower = [&](int n, T* x, T* test) {
      T ln[most_pairs];
      pux::Ln(n, test, test);
      raise(n, x, inverse_p);
      for (int i = 0; i < n; ++i) {
        x[i] *= below;
        ln[i] = 1 - x[i];
      }
      pux::Ln(n, ln, ln);
      for (int i = 0; i < n; ++i) test[i] = std::fma(ln[i] - ln_above, 1 - q, test[i]);
    };
    auto upper = [&](int n, T* x, T* test) {
      T ln[most_pairs];
      pux::Ln(n, test, test);
      for (int i = 0; i < n; ++i) x[i] = 1 - x[i];
      raise(n, x, inverse_q);
      for (int i = 0; i < n; ++i) x[i] = std::fma(-above, x[i], T(1));
      pux::Ln(n, x, ln);
      for (int i = 0; i < n; ++i) test[i] = std::fma(ln[i] - ln_below, 1 - p, test[i]);
    };
    return take_either(
        pairs, u, accepted, [&](T u1) { return u1 <= rho; }, lower, upper);
  }
};

// Johnk: powers x and y of two uniform numbers give x / (x + y), unless their sum is above 1.
template <class T> struct Johnk {
  T p, q;

  int operator()(int pairs, T* u, T* accepted) const {
    const T inverse_p = 1 / p, inverse_q = 1 / q;
    pux::Ln(2 * pairs, u, u);
    for (int i = 0; i < pairs; ++i) {
      u[2 * i] *= inverse_p;
      u[2 * i + 1] *= inverse_q;
    }
    pux::Exp(2 * pairs, u, u);
    int count = 0;
    for (int i = 0; i < pairs; ++i) {
      const T x = u[2 * i], sum = x + u[2 * i + 1];
      add_if((0 < sum) & (sum <= 1), x / sum, accepted, count);
    }
    return count;
  }
};

// Cheng: the candidate's odds, x / (1 - x), are p/q e^v with a logistic v.
template <class T> struct Cheng {
  T p, q, alpha = p + q, lambda, gamma, c;

  Cheng(T p, T q) : p(p), q(q) {
    lambda = (2 - alpha) / std::fma(-q, 2 * p, alpha);
    pux::Sqrt<pux::HA>(1, &lambda, &lambda);
    gamma = p + 1 / lambda;
    pux::Ln<pux::HA>(1, &alpha, &c);
    c = std::fma(alpha, c, T(-1.3862943611198906));  // - ln 4
  }

  int operator()(int pairs, T* u, T* accepted) const {
    T v[most_pairs], power[most_pairs], ln[most_pairs];
    for (int i = 0; i < pairs; ++i) v[i] = 1 - u[2 * i];
    pux::Ln(2 * pairs, u, u);
    pux::Ln(pairs, v, v);
    for (int i = 0; i < pairs; ++i) v[i] = lambda * (u[2 * i] - v[i]);
    pux::Exp(pairs, v, power);
    for (int i = 0; i < pairs; ++i) ln[i] = std::fma(power[i], p, q);
    pux::Ln(pairs, ln, ln);
    int count = 0;
    for (int i = 0; i < pairs; ++i) {
      const T ln_u = std::fma(T(2), u[2 * i], u[2 * i + 1]);
      const T test = c + std::fma(gamma, v[i], -std::fma(alpha, ln[i], ln_u));
      const T odds = p * power[i];
      add_if(test >= 0, odds / (odds + q), accepted, count);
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
    if (std::min(p_, q_) < 1) raise(groups, boost, 1 / std::min(p_, q_));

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
    return accept_some<batch, uses>(stream, n, r, [this](int groups, const T* u, T* x) { return take(groups, u, x); });
  }
};

template <class T> int power(StreamState* stream, int n, T* r, T exponent) {
  const int status = uniform(stream, n, r);
  if (status >= 0) raise(n, r, exponent);
  return status;
}

// Of the two ways for shapes below 1, is Johnk's the quicker one?
template <class T> bool suits_johnk(T p, T q) {
  return !(std::fma(p * p, T(0.8522552176537243), q + T(-0.9562409713408151)) > 0);
}

template <class T> int beta_numbers(int method, StreamState* stream, int n, T* r, T p, T q, T a, T beta) {
  DistributionFrame frame(finite_ln_zero<T>);
  bool mirrored = false;  // r holds 1 - x
  int status;
  if (GammaRatio<T>::is_needed(p, q)) {
    status = GammaRatio<T>(p, q)(stream, n, r);
  } else if (p < 1 && q < 1 && suits_johnk(p, q)) {
    status = accept_some(stream, n, r, Johnk<T>{p, q});
  } else if (p < 1 && q < 1) {
    status = accept_some(stream, n, r, Switching<T>::both_low(p, q));
  } else if (p < 1 && q > 1) {
    status = accept_some(stream, n, r, Switching<T>::p_low(p, q));
  } else if (p > 1 && q < 1) {
    mirrored = true;
    status = accept_some(stream, n, r, Switching<T>::p_low(q, p));
  } else if (p > 1 && q > 1) {
    status = accept_some(stream, n, r, Cheng<T>(p, q));
  } else if (p == 1) {
    mirrored = true;
    status = power(stream, n, r, 1 / q);
  } else if (q == 1) {
    status = power(stream, n, r, 1 / p);
  } else {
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
