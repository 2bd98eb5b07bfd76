// The chi-square distribution, from the regularized incomplete gamma functions P and Q = 1 - P: chi-square's a is half
// the degrees of freedom, and its x half the value.
#include <algorithm>
#include <cmath>

#include "qor/ss_primitives.h"
#include "vector_math/functions.h"

namespace {

// The last digits of these constants are part of the results.
constexpr double tolerance = 9.999999999999999e-16;
constexpr double least_exponent = -709.7827129;            // -ln 2^1024
constexpr double scaling_threshold = 4503599627185248.0;   // about 2^52
constexpr double scaling_factor = 2.2204460491251566e-16;  // about 2^-52
constexpr double half_ln_2 = 0.34657359029999996;

double ln(double x) {
  pux::Ln<pux::HA>(1, &x, &x);
  return x;
}
double exponential(double x) {
  pux::Exp<pux::HA>(1, &x, &x);
  return x;
}

double _vdSSQ(double a, double x);

// P(a, x) = x^a e^-x / gamma(a) (1 + x / (a + 1) + x^2 / ((a + 1) (a + 2)) + ...) / a
double _vdSSP(double a, double x) {
  if (x <= 0 || a <= 0) return 0;
  if (x > 1 && x > a) return 1 - _vdSSQ(a, x);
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

// Q(a, x) = x^a e^-x / gamma(a) times Legendre's continued fraction. Its convergents follow from the last two:
//   A_i = (x + 2 i + 2 - a) A_(i-1) - i (i + 1 - a) A_(i-2), and the same for the denominators.
double _vdSSQ(double a, double x) {
  if (x <= 0 || a <= 0) return 1;
  if (x < 1 || x < a) return 1 - _vdSSP(a, x);
  const double exponent = std::fma(a, ln(x), -(x + __kivdLGamma(a)));
  if (exponent < least_exponent || x == INFINITY) return 0;
  struct Convergent {
    double numerator, denominator;
  };
  double c = 1 - a, b = 2 - a + x, change;
  Convergent before{1, x}, last{x + 1, b * x};
  double fraction = last.numerator / last.denominator;
  for (double i = 1;; ++i) {
    c += 1;
    b += 2;
    const double d = i * c;
    Convergent next{std::fma(b, last.numerator, -(d * before.numerator)),
                    std::fma(b, last.denominator, -(d * before.denominator))};
    change = 1;
    if (next.denominator != 0) {
      const double value = next.numerator / next.denominator;
      change = std::abs((fraction - value) / value);
      fraction = value;
    }
    if (std::abs(next.numerator) > scaling_threshold) {
      last = {last.numerator * scaling_factor, last.denominator * scaling_factor};
      next = {next.numerator * scaling_factor, next.denominator * scaling_factor};
    }
    before = last;
    last = next;
    if (!(change > tolerance)) return fraction * exponential(exponent);
  }
}

// Half of a quantile: where Q, which falls from 1 to 0, is q. Newton's steps first, then a bracket that shrinks.
class Quantile {
  struct Point {
    double y, Q;
  };
  static constexpr int most_newton_steps = 10, most_bracket_steps = 400;
  static constexpr double open_end = 4503599627185248.0;  // about 2^52: no step has found an upper end yet
  const double a_, q_;
  Point low_{0, 1}, high_{open_end, 0};

  // True when y has become the quantile.
  bool newton(double& y) {
    const double ln_gamma = __kivdLGamma(a_);
    for (int i = 0; i < most_newton_steps; ++i) {
      if (y > high_.y || y < low_.y) return false;
      const double Q = _vdSSQ(a_, y);
      if (high_.Q > Q || Q > low_.Q) return false;
      (q_ > Q ? high_ : low_) = {y, Q};
      // Q'(y) = -y^(a - 1) e^-y / gamma(a)
      const double exponent = std::fma(a_ - 1, ln(y), -(y + ln_gamma));
      if (exponent < least_exponent) return false;
      const double step = (q_ - Q) / exponential(exponent);
      if (std::abs(step / y) < tolerance) return true;
      y -= step;
    }
    return false;
  }

  // Moves the upper end outward, by growing factors, until the quantile lies below it.
  void find_upper_end(double y) {
    double step = 1.0 / 16;
    for (high_.y = y <= 0 ? 1 : y;; step *= 2) {
      high_.y *= 1 + step;
      high_.Q = _vdSSQ(a_, high_.y);
      if (!(q_ <= high_.Q)) return;
    }
  }

  // Where the bracket is divided next, as a fraction of its width. Regula falsi alone might move the same end for ever,
  // by less and less. With 2 degrees of freedom, where Q = e^-y, the search for y = 0.0001 goes like this:
  //
  //   bracket            fraction
  //   0        1.0625    0.5       halfway at first
  //   0        0.53125   0.99976   regula falsi
  //   0        0.53112   0.99976
  //   0        0.53099   0.49988   the upper end has moved three times: half that fraction, and half again
  //   0        0.26543   0.24994
  //   ...
  //   0.00002  0.00052   0.5       the lower end has moved: halfway again
  class Division {
    enum End { neither, lower, upper } moved_ = neither;
    int in_a_row_ = 0;

    void move(End end, double regula_falsi, double halfway_to_other_end) {
      if (moved_ != neither && moved_ != end) {
        in_a_row_ = 0;
        fraction = 0.5;
      } else {
        fraction = in_a_row_ < 2 ? regula_falsi : halfway_to_other_end;
      }
      moved_ = end;
      ++in_a_row_;
    }

   public:
    double fraction = 0.5;

    void move_lower(double regula_falsi) { move(lower, regula_falsi, std::fma(fraction, 0.5, 0.5)); }
    void move_upper(double regula_falsi) { move(upper, regula_falsi, fraction / 2); }
  };

  double bracket() {
    constexpr double tolerance = 4.999999999999999e-15;
    const double inverse = 1 / q_;
    double y = 0;
    Division division;
    for (int i = 0; i < most_bracket_steps; ++i) {
      const double width = std::abs((high_.y - low_.y) / (high_.y + low_.y));
      y = std::fma(high_.y - low_.y, division.fraction, low_.y);
      const double Q = _vdSSQ(a_, y);
      if (width < tolerance || std::abs(Q - q_) * inverse < tolerance || y <= 0) break;
      if (Q < q_) {
        division.move_upper((q_ - Q) / (low_.Q - Q));
        high_ = {y, Q};
      } else {
        division.move_lower((q_ - high_.Q) / (Q - high_.Q));
        low_ = {y, Q};
      }
    }
    return y;
  }

 public:
  Quantile(double a, double q) : a_(a), q_(q) {}

  double find(double y) {
    if (newton(y)) return y;
    if (high_.y == open_end) find_upper_end(y);
    return bracket();
  }
};

}  // namespace

double __kivdChi2CDF(double nu, double x) { return _vdSSP(0.5 * nu, 0.5 * x); }

double __kivdChi2PDF(double nu, double x) {
  if (!(x > 0)) return 0;
  const double a = 0.5 * nu, ln_x = ln(x), ln_gamma = __kivdLGamma(a);
  // ln f = (a - 1) ln x - x / 2 - a ln 2 - ln gamma(a)
  const double rest = std::fma(x, -0.5, nu * -half_ln_2) - ln_gamma;
  return exponential(std::fma(a - 1, ln_x, rest));
}

double __kivdChi2ICDF(double nu, double p) {
  if (!(p >= 0 && p < 1 && nu > 0 && nu < INFINITY)) return p == 1 ? INFINITY : NAN;  // there's nothing to find
  // The start has the form of Wilson and Hilferty's: a (1 - c - e sqrt(c))^3, with c = 2 / (9 nu) and e = erfinv(q).
  const double a = 0.5 * nu, q = 1 - p, c = (2.0 / 9) / nu;
  double e = q, root = c;
  pux::ErfInv<pux::HA>(1, &e, &e);
  pux::Sqrt<pux::HA>(1, &root, &root);
  const double w = std::fma(-e, root, -c) + 1;
  return 2 * Quantile(a, q).find(w * w * (a * w));
}
