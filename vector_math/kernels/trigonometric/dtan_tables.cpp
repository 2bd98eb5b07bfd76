// Tables for the tangent in double precision.
#include <array>

#include "tables.h"

const Real pi = mpfr::const_pi(400);

// tan(angle + x) as a power series in x, without the term 1/(d - x) that a pole at the distance d adds to it. What is
// left, g, follows from tan' = 1 + tan^2 as g' = 1 + g^2 + 2 g/(d - x).
std::array<Real, 10> series(const Real& angle, const Real& d, bool has_pole) {
  std::array<Real, 10> g;
  bool at_pole = d == 0;
  g[0] = at_pole ? Real(0) : has_pole ? tan(angle) - 1 / d : tan(angle);
  for (int k = 0; k < 9; ++k) {
    Real sum = k == 0;
    for (int i = 0; i <= k; ++i) sum += g[i] * (has_pole && !at_pole ? g[k - i] + 2 / pow(d, k - i + 1) : g[k - i]);
    g[k + 1] = sum / (at_pole ? k + 3 : k + 1);
  }
  return g;
}

// For steps of pi/256: the distance to the pole, whether the pole has a term of its own, and a polynomial up to x^7, of
// which the second coefficient is a power of two and a rest.
std::array<Real, 11> near_step(int j) {
  Real angle = pi * j / 256, d = pi / 2 - angle;
  bool has_pole = j >= 64 && j < 192;
  auto g = series(angle, d, has_pole);
  for (int k : {8, 9}) {  // these terms join the others by the polynomials that come nearest to them up to pi/512
    g[k - 2] += g[k] * pow(pi / 512, 2) * 1.92087;
    g[k - 4] -= g[k] * pow(pi / 512, 4) * 1.11348;
    g[k - 6] += g[k] * pow(pi / 512, 6) * 0.183483;
  }
  Real power = leading(1, g[1]);
  return {d, has_pole, g[0], power, g[1] - power, g[2], g[3], g[4], g[5], g[6], g[7]};
}

int main() {
  Real::set_default_prec(400);
  columns("tan_256", 11, [](int field) {
    std::array<Real, 256> column;
    for (int j = 0; j < 256; ++j) column[j] = near_step(j)[field];
    return column;
  });
}
