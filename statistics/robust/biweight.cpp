// Rho is the integral of d times the weight. The breakdown point is E[rho] / sup rho, where d^2 has the chi-square
// distribution with p degrees of freedom. Below, F_k is that distribution for k degrees, and f_k its density.
#include "statistics/robust/biweight.h"

#include <cmath>

#include "qor/ss_primitives.h"
#include "vector_math/functions.h"

namespace {

// Of both searches by Newton's method.
constexpr double tolerance = 1e-4, difference_step = 1e-4;
constexpr int most_steps = 100;

// gamma(a)/gamma(b)
double gamma_ratio(double a, double b) {
  double ratio = __kivdLGamma(a) - __kivdLGamma(b);
  pux::Exp<pux::HA>(1, &ratio, &ratio);
  return ratio;
}

// The value of rho from M + c on.
double sup_rho(double M, double c) { return M * M / 2 + c * c / 6 + 8 * M * c / 15; }

// E[rho]. It is made of the moments E[d^j; d^2 <= t] = 2^(j/2) gamma((p + j) / 2) / gamma(p / 2) F_(p+j)(t).
double _vSSTBSMeanRho(double p, double M, double c) {
  auto probability = [=](int j, double square) { return __kivdChi2CDF(p + j, square); };
  const double M2 = M * M, end = (M + c) * (M + c);
  // Below M, rho = d^2 / 2.
  const double below = gamma_ratio(p / 2 + 1, p / 2) * probability(2, M2);
  if (!(c > 0)) return below + M2 / 2 * (1 - probability(0, M2));

  // From M to M + c it is a polynomial in d.
  const double c2 = c * c, c4 = c2 * c2, M4 = M2 * M2;
  const struct {
    int power;
    double factor;
  } terms[] = {{0, M2 / 2 - M2 * (M4 - 5 * M2 * c2 + 15 * c4) / (30 * c4)},
               {2, 0.5 + M4 / (2 * c4) - M2 / c2},
               {3, 4 * M / (3 * c2) - 4 * M * M2 / (3 * c4)},
               {4, 3 * M2 / (2 * c4) - 1 / (2 * c2)},
               {5, -4 * M / (5 * c4)},
               {6, 1 / (6 * c4)}};
  double sum = below;
  for (auto [power, factor] : terms) {
    const double moment = std::exp2(power / 2.0) * gamma_ratio((p + power) / 2, p / 2);
    sum += factor * moment * (probability(power, end) - probability(power, M2));
  }
  return sum + sup_rho(M, c) * (1 - probability(0, end));
}

// The cut c at which hard rejection has the breakdown point r: the zero of
//   f(c) = E[min(d^2, c^2)] - r c^2 = 2 gamma(p/2 + 1) / gamma(p/2) F_(p+2)(c^2) + c^2 (1 - F_p(c^2) - r).
double find_hard_cut(double p, double breakdown) {
  const double ratio = gamma_ratio(p / 2 + 1, p / 2);
  double c = 2 * p;
  for (int i = 0; i < most_steps; ++i) {
    const double c2 = c * c, excess_tail = 1 - __kivdChi2CDF(p, c2) - breakdown;
    const double f = 2 * ratio * __kivdChi2CDF(p + 2, c2) + c2 * excess_tail;
    const double slope =
        2 * c * excess_tail + 4 * c * ratio * __kivdChi2PDF(p + 2, c2) - 2 * c * c2 * __kivdChi2PDF(p, c2);
    const double next = slope == 0 ? -1 : c - f / slope;
    c = next < 0 ? c / 2 : next;
    if (!(std::abs(f) > tolerance)) break;
  }
  return c;
}

}  // namespace

Biweight find_biweight(double p, double breakdown, double alpha) {
  const double hard_cut = find_hard_cut(p, breakdown), end = std::sqrt(__kivdChi2ICDF(p, 1 - alpha));
  const Biweight hard{end, 0};
  if (alpha >= 1 - __kivdChi2CDF(p, hard_cut * hard_cut)) return hard;

  // Along M + c = end, the zero of E[rho] - r sup rho. The slope is minus its derivative by M.
  double M = std::sqrt(p), c = end - M;
  for (int i = 0; i < most_steps; ++i) {
    const double excess = _vSSTBSMeanRho(p, M, c) - breakdown * sup_rho(M, c);
    const double slope =
        (_vSSTBSMeanRho(p, M, c + difference_step) - _vSSTBSMeanRho(p, M + difference_step, c)) / difference_step +
        breakdown * (c / 5 + 7 * M / 15);
    const double next = M + excess / slope;
    M = next <= 0 || next >= end ? (M + end) / 2 : next;
    c = end - M;
    if (!(std::abs(excess) > tolerance)) return {M, c};
  }
  return hard;
}
