// Polynomials and series of the Bessel functions. The layout is described in layout.h.
#include "tables.h"
#include "vector_math/kernels/bessel/layout.h"

using Function = Real (*)(const Real&);

// The zero of f between a and b, by the secant method.
Real zero_between(Function f, Real a, Real b) {
  Real fa = f(a), fb = f(b);
  while (abs(b - a) > 1e-40) {
    a = b - fb * (b - a) / (fb - fa);
    fa = f(a);
    swap(a, b);
    swap(fa, fb);
  }
  return abs(b) < 1e-30 ? 0 : b;
}

// The polynomial that meets f at the centre and at Chebyshev's nodes. The centre is f's zero if that's near, so that
// results keep their relative accuracy there; f(centre) then counts as rest.
std::array<Real, BesselRow::columns> fitted_row(Function f, const Real& from, const Real& to) {
  constexpr int degree = BesselRow::degree;
  const Real half = (to - from) / 2;
  const bool near_zero = f(from - half) * f(to + half) < 0;
  const Real centre = near_zero ? Real(zero_between(f, from - half, to + half).toDouble()) : from + half;

  std::array<Real, degree + 1> nodes{centre};
  for (int i = 1; i <= degree; ++i) nodes[i] = from + half * (1 + cos(mpfr::const_pi() * (2 * i - 1) / (2 * degree)));
  const auto p = interpolant(nodes, f, centre);

  std::array<Real, BesselRow::columns> row;
  row[BesselRow::centre] = centre;
  std::copy_n(p.begin(), degree, row.begin() + BesselRow::highest);
  row[BesselRow::slope_rest] = split(row[BesselRow::slope]).rest;
  row[BesselRow::value] = near_zero ? 0 : p[degree].toDouble();
  row[BesselRow::value_rest] = p[degree] - row[BesselRow::value];
  return row;
}
auto in_intervals(Function f, Intervals intervals, int i) {
  return fitted_row(f, intervals.start(i), intervals.start(i + 1));
}
auto in_equal_steps(Function f, int i) { return fitted_row(f, Real(i) / rows_per_unit, Real(i + 1) / rows_per_unit); }

void write_j(const char* name, Function f) {
  columns(name, j_rows, [=](int i) { return in_equal_steps(f, i); });
}
void write_y(const char* name, Function f) {
  columns(name, j_rows + y_extra_rows, [=](int i) {
    return i < y_intervals.of(y_intervals_end) ? in_intervals(f, y_intervals, i) : in_equal_steps(f, i - y_extra_rows);
  });
}
void write_i(const char* name, Function f, Intervals intervals) {
  columns(name, intervals.of(modified_tables_end), [=](int i) { return in_intervals(f, intervals, i); });
}

// 2^64 e^-x I_n(x), by the ascending series.
template <int n> Real scaled_i(const Real& x) {
  Real sum = 0, term = ldexp(exp(-x) * (n ? x / 2 : 1), modified_scale), square = x * x / 4;
  for (int k = 1; term > sum * 1e-40; ++k) {
    sum += term;
    term *= square / k / (k + n);
  }
  return sum;
}

// Series for the orders 0 and 1, highest power first.
constexpr int terms = 8;
using Series = std::array<Real, terms>;

// S in Y_n(x) = 2/pi ln x J_n(x) + x^n S(x^2) - n 2/(pi x). With the harmonic numbers H, its term in x^2k is
//   2^(1 - n)/pi (Euler's constant - ln 2 - (H_k + H_(k+n))/2) (-1/4)^k/(k! (k + n)!)
Series y_series(int n) {
  Series c;
  Real harmonic = n ? 0.5 : 0, factor = (n ? 1 : 2) / mpfr::const_pi();
  for (int k = 0; k < terms; ++k) {
    if (k > 0) {
      harmonic += (Real(1) / k + Real(1) / (k + n)) / 2;
      factor /= -4 * k * (k + n);
    }
    c[terms - 1 - k] = factor * (mpfr::const_euler() - log(Real(2)) - harmonic);
  }
  return c;
}

// Of Hankel's series, x^2 (P - 1) from the even terms or x Q from the odd ones, in powers of 1/x^2.
template <int odd> Series hankel_series(int n) {
  Series c;
  Real term = 1;
  for (int k = 1; k <= 2 * terms; ++k) {
    term *= Real(4 * n * n - (2 * k - 1) * (2 * k - 1)) / (8 * k);
    if (k % 2 == odd) c[terms - 1 - (k - 1) / 2] = k & 2 ? -term : term;
  }
  return c;
}

int main() {
  Real::set_default_prec(256);
  write_j("bessel_j0", [](const Real& x) { return besselj0(x); });
  write_j("bessel_j1", [](const Real& x) { return besselj1(x); });
  write_y("bessel_y0", [](const Real& x) { return bessely0(x); });
  write_y("bessel_y1", [](const Real& x) { return bessely1(x); });
  write_i("bessel_i0", scaled_i<0>, i0_intervals);
  write_i("bessel_i1", scaled_i<1>, i1_intervals);
  columns("bessel_y_series", 2, y_series);
  columns("hankel_p", 2, hankel_series<0>);
  columns("hankel_q", 2, hankel_series<1>);
}
