// The chi-square distribution, from the regularized incomplete gamma functions P and Q = 1 - P: chi-square's a is half
// the degrees of freedom, and its x half the value.
#include <algorithm>
#include <cmath>

#include "qor/ss_primitives.h"
#include "random/distributions/vector_functions.h"

namespace {

constexpr double tolerance = 9.999999999999999e-16, least_exponent = -709.7827129;
constexpr double huge = 4503599627185248.0;  // rescales the fraction, and bounds quantiles

double ln(double x) { return pux::Ln<pux::HA>(1, &x, &x), x; }
double exponential(double x) { return pux::Exp<pux::HA>(1, &x, &x), x; }

double upper_gamma(double a, double x);

double lower_gamma(double a, double x) {
  if (x <= 0 || a <= 0) return 0;
  if (x > 1 && x > a) return 1 - upper_gamma(a, x);
  const double exponent = std::fma(a, ln(x), -(__kivdLGamma(a) + x));
  if (exponent < least_exponent) return 0;
  double term = 1, sum = 1, b = a;
  do {
    b += 1;
    term = term * x / b;
    sum += term;
  } while (term / sum > tolerance);
  return sum * exponential(exponent) / a;
}

// By a continued fraction. Its value is the ratio of two numbers, each found from its last two.
double upper_gamma(double a, double x) {
  if (x <= 0 || a <= 0) return 1;
  if (x < 1 || x < a) return 1 - lower_gamma(a, x);
  const double exponent = std::fma(a, ln(x), -(x + __kivdLGamma(a)));
  if (exponent < least_exponent || x == INFINITY) return 0;
  struct Pair {
    double above, below;
  };
  double c = 1 - a, b = 2 - a + x, change;
  Pair before{1, x}, last{x + 1, b * x};
  double fraction = last.above / last.below;
  for (double i = 1;; ++i) {
    c += 1, b += 2;
    const double d = i * c;
    Pair next{std::fma(b, last.above, -(d * before.above)), std::fma(b, last.below, -(d * before.below))};
    change = 1;
    if (next.below != 0) {
      const double value = next.above / next.below;
      change = std::abs((fraction - value) / value);
      fraction = value;
    }
    if (std::abs(next.above) > huge) {
      constexpr double scale = 2.2204460491251566e-16;
      last = {last.above * scale, last.below * scale}, next = {next.above * scale, next.below * scale};
    }
    before = last, last = next;
    if (!(change > tolerance)) return fraction * exponential(exponent);
  }
}

// Half of a quantile: where Q, which falls from 1 to 0, is q. Newton's steps first, then a bracket that shrinks.
class Quantile {
  struct Point {
    double y, Q;
  };
  const double a_, q_;
  Point low_{0, 1}, high_{huge, 0};

  // True when y has become the quantile.
  bool newton(double& y) {
    const double ln_gamma = __kivdLGamma(a_);
    for (int i = 0; i < 10; ++i) {
      if (y > high_.y || y < low_.y) return false;
      const double Q = upper_gamma(a_, y);
      if (high_.Q > Q || Q > low_.Q) return false;
      (q_ > Q ? high_ : low_) = {y, Q};
      const double exponent = std::fma(a_ - 1, ln(y), -(y + ln_gamma));
      if (exponent < least_exponent) return false;
      const double step = (q_ - Q) / exponential(exponent);
      if (std::abs(step / y) < tolerance) return true;
      y -= step;
    }
    return false;
  }

  void find_upper_end(double y) {
    double step = 0.0625;
    for (high_.y = y <= 0 ? 1 : y;; step *= 2) {
      high_.y *= 1 + step;
      high_.Q = upper_gamma(a_, high_.y);
      if (!(q_ <= high_.Q)) return;
    }
  }

  // By false position. Where one end stays for long, steps grow shorter or longer; where it changes, they halve.
  double bracket() {
    constexpr double tolerance = 4.999999999999999e-15;
    const double inverse = 1 / q_;
    double y = 0, f = 0.5;
    for (int i = 0, side = 0; i < 400; ++i) {
      const double width = std::abs((high_.y - low_.y) / (high_.y + low_.y));
      y = std::fma(high_.y - low_.y, f, low_.y);
      const double Q = upper_gamma(a_, y);
      if (width < tolerance || std::abs(Q - q_) * inverse < tolerance || y <= 0) break;
      if (Q < q_) {
        f = side > 0 ? 0.5 : side >= -1 ? (q_ - Q) / (low_.Q - Q) : f / 2;
        side = side > 0 ? -1 : side - 1;
        high_ = {y, Q};
      } else {
        f = side < 0 ? 0.5 : side <= 1 ? (q_ - high_.Q) / (Q - high_.Q) : std::fma(f, 0.5, 0.5);
        side = side < 0 ? 1 : side + 1;
        low_ = {y, Q};
      }
    }
    return y;
  }

 public:
  Quantile(double a, double q) : a_(a), q_(q) {}

  double find(double y) {
    if (newton(y)) return y;
    if (high_.y == huge) find_upper_end(y);
    return bracket();
  }
};

}  // namespace

double __kivdChi2CDF(double nu, double x) { return lower_gamma(0.5 * nu, 0.5 * x); }

double __kivdChi2PDF(double nu, double x) {
  if (!(x > 0)) return 0;
  const double a = 0.5 * nu, ln_x = ln(x), ln_gamma = __kivdLGamma(a);
  const double rest = std::fma(x, -0.5, nu * -0.34657359029999996) - ln_gamma;
  return exponential(std::fma(a - 1, ln_x, rest));
}

double __kivdChi2ICDF(double nu, double p) {
  if (!(p >= 0 && p < 1 && nu > 0 && nu < INFINITY)) return p == 1 ? INFINITY : NAN;  // there's nothing to find
  const double a = 0.5 * nu, q = 1 - p, c = 0.2222222222222222 / nu;
  double e = q, root = c;
  pux::ErfInv<pux::HA>(1, &e, &e);
  pux::Sqrt<pux::HA>(1, &root, &root);
  const double w = std::fma(-e, root, -c) + 1;
  return 2 * Quantile(a, q).find(w * w * (a * w));
}
