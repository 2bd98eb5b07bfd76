// erfcinv y/(1 - y) as polynomials, each for a small part of an octave of y. They crowd towards the pole at 0, so that
// no logarithm is needed. The normal distribution's inverse has the same, times sqrt 2.
#include <limits>
#include <string>
#include <vector>

#include "tables.h"

Real half_root_pi() { return sqrt(mpfr::const_pi()) / 2; }

Real erfcinv(const Real& y) {
  Real z = sqrt(-log(y)), step = 1;
  while (abs(step) > 1e-40) z += step = (erfc(z) - y) * exp(z * z) * half_root_pi();
  return z;
}

// erfcinv y for y = centre + unit t in powers of t, lowest first, or the same for -ln y. Its slope g in t has the slope
// g (2 z g - decay).
struct Series {
  static constexpr int terms = 40;
  std::array<Real, terms> z;

  Series(const Real& centre, const Real& unit, bool logarithmic) {
    const Real y = logarithmic ? exp(-centre) : centre, decay = logarithmic ? unit : Real(0);
    std::array<Real, terms> g, h;
    z[0] = erfcinv(y);
    g[0] = unit * half_root_pi() * exp(z[0] * z[0]) * (logarithmic ? y : Real(-1));
    for (int n = 0; n + 1 < terms; ++n) {
      z[n + 1] = g[n] / (n + 1);
      h[n] = n ? Real(0) : -decay;
      Real slope = 0;
      for (int k = 0; k <= n; ++k) h[n] += 2 * z[k] * g[n - k];
      for (int k = 0; k <= n; ++k) slope += h[k] * g[n - k];
      g[n + 1] = slope / (n + 1);
    }
  }
  Real operator()(const Real& t) const {
    Real sum = 0;
    for (int k = terms; k-- > 0;) sum = sum * t + z[k];
    return sum;
  }
};

// Rows have the number that the end of y's exponent and the first bits behind it make, so every pattern has one. That
// of y = 1 holds the limit there. Arguments closer to it than 2^-32 don't count for the row before.
template <class T, int parts, int degree> std::vector<std::array<Real, degree + 1>> curves() {
  constexpr int octaves = sizeof(T) == 8 ? 64 : 32, one = (octaves - 1) * parts;
  std::vector<std::array<Real, degree + 1>> all(octaves * parts);
  all[one].back() = half_root_pi();
  for (int row = one - std::numeric_limits<T>::digits * parts; row < one; ++row) {
    const Real unit = ldexp(Real(1), row / parts - (octaves - 1)), half = Real(1) / (2 * parts);
    const Real centre = unit * (1 + half * (2 * (row % parts) + 1));
    Series z(centre, unit, false);
    auto f = [&](const Real& t) { return z(t) / (1 - centre - unit * t); };
    all[row] = minimax<degree>(f, -half, row == one - 1 ? half - 0x1p-31 : half, 0);
  }
  return all;
}

// An accurate row begins with value and slope, cut to a few bits, and ends with what that took from them.
template <std::size_t columns, std::size_t n>
std::array<Real, columns> accurate(const std::array<Real, n>& p, int value_bits, int slope_bits) {
  std::array<Real, columns> row{leading(value_bits, p[n - 1]), leading(slope_bits, p[n - 2])};
  std::copy(p.begin(), p.end(), row.begin() + 2);
  row[n + 1] -= row[0], row[n] -= row[1];
  return row;
}

template <class T, class Curves, class Row> void write(const std::string& name, const Curves& curves, Row row) {
  for (bool normal : {false, true})
    columns<T>(((normal ? "norminv" : "erfcinv") + name).c_str(), int(curves.size()), [&](int j) {
      auto p = curves[j];
      if (normal)
        for (Real& c : p) c *= sqrt(Real(2));
      return row(p);
    });
}

int main() {
  Real::set_default_prec(192);
  auto plain = [](auto p) { return p; };
  write<double>("_ha", curves<double, 4, 14>(), [](auto p) { return accurate<20>(p, 26, 26); });
  write<double>("_la", curves<double, 4, 11>(), plain);
  write<double>("_ep", curves<double, 16, 3>(), plain);
  write<float>("f_ha", curves<float, 8, 5>(), [](auto p) { return accurate<8>(p, 24, 12); });
  write<float>("f_la", curves<float, 8, 3>(), plain);
  write<float>("f_ep", curves<float, 16, 1>(), plain);

  column("ln_sixteenths", 16, [](int j) { return log(1 + Real(2 * j + 1) / 32); });  // of their middles, from 1 to 2

  // erfcinv y itself for -ln y from 32 to 1024, for the tiny y that are left.
  columns("erfcinv_tail", 36, [](int row) {
    if (row < 16) return std::array<Real, 20>{};
    Real unit = ldexp(Real(1), row / 4 + 1);
    return accurate<20>(minimax<14>(Series(unit * (1.125 + 0.25 * (row % 4)), unit, true), -0.125, 0.125, 0), 26, 26);
  });
}
