// Tables for the tangent in double precision.
#include <array>

#include "tables.h"
#include "vector_math/kernels/trigonometric/dtan_fields.h"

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

// The fields of step j, in the order of TangentField.
constexpr int fields = int(TangentField::count);
std::array<Real, fields> near_step(int j) {
  Real angle = pi * j / 256, d = pi / 2 - angle;
  bool has_pole = j >= 64 && j < 192;
  auto g = series(angle, d, has_pole);
  // Economisation: the terms of x^8 and x^9 give way to the lower ones that come nearest to them up to pi/512.
  for (int k : {8, 9}) {
    g[k - 2] += g[k] * pow(pi / 512, 2) * 1.92087;
    g[k - 4] -= g[k] * pow(pi / 512, 4) * 1.11348;
    g[k - 6] += g[k] * pow(pi / 512, 6) * 0.183483;
  }
  Real power = leading(1, g[1]);
  return {d, has_pole, g[0], power, g[1] - power, g[2], g[3], g[4], g[5], g[6], g[7]};
}

int main() {
  Real::set_default_prec(400);
  columns("vdtan_data", fields, [](int field) {
    std::array<Real, 256> column;
    for (int j = 0; j < 256; ++j) column[j] = near_step(j)[field];
    return column;
  });
}
