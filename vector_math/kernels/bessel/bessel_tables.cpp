// Curves and series of the Bessel functions.
#include "tables.h"

// Where a curve begins, for those that follow each other in eighths of octaves: number 0 at 1/2.
Real eighth(int i) { return ldexp(Real(8 + i % 8), i / 8 - 4); }

// f from one point to another in powers of x - centre: the centre, the coefficients from the 12th to the 2nd power, and
// the last two coefficients with what rounding took from them. The centre is f's zero if that's near, and f(centre)
// then counts as rest.
template <class F> std::array<Real, 16> curve(F f, const Real& from, const Real& to) {
  Real half = (to - from) / 2, centre = from + half, a = from - half, b = to + half;
  Real fa = f(a), fb = f(b);
  bool zero = fa * fb < 0;
  if (zero) {
    while (abs(b - a) > 1e-40) {
      Real next = b - fb * (b - a) / (fb - fa);
      a = b, fa = fb, b = next, fb = f(b);
    }
    centre = abs(b) < 1e-30 ? 0 : b.toDouble();
  }
  std::array<Real, 13> x{centre};
  for (int i = 1; i < 13; ++i) x[i] = from + half * (1 + cos(mpfr::const_pi() * (2 * i - 1) / 24));
  auto p = interpolant(x, f, centre);
  std::array<Real, 16> row{centre};
  std::copy_n(p.begin(), 12, row.begin() + 1);
  row[13] = p[11] - p[11].toDouble();
  row[14] = zero ? 0 : p[12].toDouble();
  row[15] = p[12] - row[14];
  return row;
}

// 2^64 e^-x I_n(x).
Real modified(int n, const Real& x) {
  Real sum = 0, term = exp(-x) * (n ? x / 2 : 1) * 0x1p64, square = x * x / 4;
  for (int k = 1; term > sum * 1e-40; ++k) sum += term, term *= square / k / (k + n);
  return sum;
}

int main() {
  Real::set_default_prec(256);

  // J_n from 0 to 38.5, in halves, and Y_n from 1/2 to 4, in eighths of octaves, and on to 38.5, in halves.
  auto first_kind = [](auto f) { return [=](int i) { return curve(f, Real(i) / 2, Real(i + 1) / 2); }; };
  columns("bessel_j0", 77, first_kind([](const Real& x) { return besselj0(x); }));
  columns("bessel_j1", 77, first_kind([](const Real& x) { return besselj1(x); }));
  auto second_kind = [](auto f) {
    return [=](int i) {
      return i < 24 ? curve(f, eighth(i), eighth(i + 1)) : curve(f, Real(i - 16) / 2, Real(i - 15) / 2);
    };
  };
  columns("bessel_y0", 93, second_kind([](const Real& x) { return bessely0(x); }));
  columns("bessel_y1", 93, second_kind([](const Real& x) { return bessely1(x); }));

  // 2^64 e^-x I_n(x) from 12 and from 3 to 768, in eighths of octaves.
  auto scaled = [](int n, int first) {
    return [=](int i) {
      return curve([=](const Real& x) { return modified(n, x); }, eighth(first + i), eighth(first + i + 1));
    };
  };
  columns("bessel_i0", 48, scaled(0, 36));
  columns("bessel_i1", 64, scaled(1, 20));

  // Y_n(x) = 2/pi ln x J_n(x) - n 2/pi/x + x^n times a series in x^2, for n = 0 and 1.
  columns("bessel_y_series", 2, [](int n) {
    std::array<Real, 8> c;
    Real harmonic = n ? 0.5 : 0, factor = (n ? 1 : 2) / mpfr::const_pi();
    for (int k = 0; k < 8; ++k) {
      if (k) harmonic += (Real(1) / k + Real(1) / (k + n)) / 2, factor /= -4 * k * (k + n);
      c[7 - k] = factor * (mpfr::const_euler() - log(Real(2)) - harmonic);
    }
    return c;
  });

  // Hankel's series for n = 0 and 1, without its first term, in powers of 1/x^2: the even terms over 1/x^2, and the odd
  // ones over 1/x.
  auto hankel = [](int odd) {
    return [=](int n) {
      std::array<Real, 8> c;
      Real term = 1;
      for (int k = 1; k <= 16; ++k) {
        term *= Real(4 * n * n - (2 * k - 1) * (2 * k - 1)) / (8 * k);
        if (k % 2 == odd) c[7 - (k - 1) / 2] = k & 2 ? -term : term;
      }
      return c;
    };
  };
  columns("hankel_even", 2, hankel(0));
  columns("hankel_odd", 2, hankel(1));
}
