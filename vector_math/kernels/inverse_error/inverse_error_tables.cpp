// g(y) = erfcinv y/(1 - y) as polynomials, each for a small part of an octave of y. They crowd towards the pole at 0,
// so that no logarithm is needed. The normal distribution's inverse has the same, times sqrt 2. The layout is described
// in layout.h.
#include <limits>
#include <string>
#include <vector>

#include "tables.h"
#include "vector_math/kernels/inverse_error/layout.h"

Real half_root_pi() { return sqrt(mpfr::const_pi()) / 2; }

// By Newton's method.
Real erfcinv(const Real& y) {
  Real z = sqrt(-log(y)), step = 1;
  while (abs(step) > 1e-40) {
    step = (erfc(z) - y) * exp(z * z) * half_root_pi();
    z += step;
  }
  return z;
}

// Taylor's series in t of z = erfcinv y for y = centre + unit t or, if `logarithmic`, for -ln y = centre + unit t. It
// follows from the differential equation z'' = z' (2 z z' - decay), where decay is 0 or, if logarithmic, the unit.
struct Series {
  static constexpr int terms = 40;
  std::array<Real, terms> z;  // lowest power first

  Series(const Real& centre, const Real& unit, bool logarithmic) {
    const Real y = logarithmic ? exp(-centre) : centre, decay = logarithmic ? unit : Real(0);
    std::array<Real, terms> slope, bracket;  // the series of z' and of 2 z z' - decay
    z[0] = erfcinv(y);
    slope[0] = unit * half_root_pi() * exp(z[0] * z[0]) * (logarithmic ? y : Real(-1));
    for (int n = 0; n + 1 < terms; ++n) {
      z[n + 1] = slope[n] / (n + 1);
      bracket[n] = n ? Real(0) : -decay;
      for (int k = 0; k <= n; ++k) bracket[n] += 2 * z[k] * slope[n - k];
      Real second_derivative = 0;
      for (int k = 0; k <= n; ++k) second_derivative += bracket[k] * slope[n - k];
      slope[n + 1] = second_derivative / (n + 1);
    }
  }
  Real operator()(const Real& t) const {
    Real sum = 0;
    for (int k = terms; k-- > 0;) sum = sum * t + z[k];
    return sum;
  }
};

Real half_width(const Fit& fit) { return ldexp(Real(0.5), -fit.bits); }  // of an interval, in t
Real octave_start(const Intervals& intervals, int row) { return intervals.start(row & -intervals.per_octave()); }

// All rows of a table. That of y = 1 holds the limit there; arguments closer to it than 2^-32 don't count for the row
// before. Rows for a y below 2^-digits stay empty.
template <class T, Fit fit> auto polynomials() {
  constexpr Intervals intervals = {fit.bits, power_of_two<double>(1 - table_octaves<T>)};
  constexpr int one = intervals.of(1);
  std::vector<std::array<Real, fit.degree + 1>> all(intervals.of(2));
  all[one].back() = half_root_pi();
  for (int row = intervals.of(std::numeric_limits<T>::epsilon() / 2); row < one; ++row) {
    const Real unit = octave_start(intervals, row), centre = intervals.middle(row), half = half_width(fit);
    Series z(centre, unit, false);
    auto g = [&](const Real& t) { return z(t) / (1 - centre - unit * t); };
    all[row] = minimax<fit.degree>(g, -half, row == one - 1 ? half - 0x1p-31 : half, 0);
  }
  return all;
}

// A row of high accuracy, filled up to a multiple of four columns.
template <class T> auto accurate_row(std::array<Real, ha_fit<T>.degree + 1> p) {
  constexpr int degree = ha_fit<T>.degree, value_bits = sizeof(T) == 4 ? 24 : 26, slope_bits = sizeof(T) == 4 ? 12 : 26;
  std::array<Real, (first_rest_column + degree) / 4 * 4 + 4> row{};
  row[value_column] = leading(value_bits, p[degree]);
  row[slope_column] = leading(slope_bits, p[degree - 1]);
  p[degree] -= row[value_column];
  p[degree - 1] -= row[slope_column];
  std::ranges::copy(p, row.begin() + first_rest_column);
  return row;
}

// The tables of both functions for one accuracy.
template <class T, Fit fit, class MakeRow> void write(const std::string& suffix, MakeRow make_row) {
  const auto all = polynomials<T, fit>();
  for (bool normal : {false, true}) {
    const std::string name = (sizeof(T) == 4 ? "vs" : "vd") + std::string(normal ? "cdfnorminv" : "erfcinv") + suffix;
    columns<T>(name.c_str(), int(all.size()), [&](int j) {
      auto p = all[j];
      if (normal)
        for (Real& c : p) c *= sqrt(Real(2));
      return make_row(p);
    });
  }
}
template <class T> void write_all() {
  auto plain_row = [](auto p) { return p; };
  write<T, ha_fit<T>>("_data_ha", accurate_row<T>);
  write<T, la_fit<T>>("_data_la", plain_row);
  write<T, ep_fit<T>>("_data_ep", plain_row);
}

int main() {
  Real::set_default_prec(192);
  write_all<float>();
  write_all<double>();

  column("ln_of_middles", sixteenths.per_octave(), [](int j) { return log(Real(sixteenths.middle(j))); });
  columns("erfcinv_tail", tail_rows, [](int row) {
    constexpr Fit fit = ha_fit<double>;
    const Series z(tail_intervals.middle(row), octave_start(tail_intervals, row), true);
    return accurate_row<double>(minimax<fit.degree>(z, -half_width(fit), half_width(fit), 0));
  });
}
