// Writes the constant tables of one function family as a header, from their formulas, when the library is built.
#pragma once
#include <mpreal.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <type_traits>

using Real = mpfr::mpreal;  // a program sets its precision so high that every number written is the nearest one

template <class T> T nearest(const Real& value) {
  if constexpr (std::is_same_v<T, float>)
    return value.toFloat();
  else if constexpr (std::is_same_v<T, double>)
    return value.toDouble();
  else
    return value.toLDouble();
}

// A value rounded to so many significant bits.
inline Real leading(int bits, Real value, mp_rnd_t rounding = MPFR_RNDN) {
  value.set_prec(bits, rounding);
  return value;
}

template <class T> struct Row { T head, rest; };

// The nearest number to a value and what is left, as it is or relative to the number.
template <class T = double> Row<T> split(const Real& value) {
  T head = nearest<T>(value);
  return {head, nearest<T>(value - head)};
}
template <class T = double> Row<T> split_relative(const Real& value) {
  T head = nearest<T>(value);
  return {head, nearest<T>((value - head) / head)};
}
// With a given head.
template <class T = double> Row<T> split(const Real& value, const Real& head) {
  return {nearest<T>(head), nearest<T>(value - head)};
}
// With a head of only so many bits, which keeps products or sums with it exact.
template <class T = double> Row<T> split_short(const Real& value, int bits) {
  return split<T>(value, leading(bits, value));
}

// A literal that is exact, and the text after it.
inline void print(float v, const char* after = "") { std::printf("%af%s", double(v), after); }
inline void print(double v, const char* after = "") { std::printf("%a%s", v, after); }
inline void print(long double v, const char* after = "") { std::printf("%LaL%s", v, after); }
inline const char* type_name(float) { return "float"; }
inline const char* type_name(double) { return "double"; }
inline const char* type_name(long double) { return "long double"; }

constexpr const char* shared = "inline constexpr";
constexpr const char* exported = "const";  // declared in a header before; for a single source

// A table of numbers: formula(j) for 0 <= j < count, each rounded to T.
template <class T = double, class Formula>
void column(const char* name, int count, Formula formula, const char* storage = shared) {
  std::printf("alignas(64) %s %s %s[%d] = {\n", storage, type_name(T()), name, count);
  for (int j = 0; j < count; ++j) {
    std::printf("  ");
    print(nearest<T>(formula(j)), ",\n");
  }
  std::printf("};\n");
}

// A table of two columns, for a formula that gives a Row.
template <class Formula> void rows(const char* name, int count, Formula formula, const char* storage = shared) {
  using T = decltype(formula(0).head);
  std::printf("alignas(64) %s %s %s[%d][2] = {\n", storage, type_name(T()), name, count);
  for (int j = 0; j < count; ++j) {
    auto [head, rest] = formula(j);
    std::printf("  {");
    print(head, ", ");
    print(rest, "},\n");
  }
  std::printf("};\n");
}

// A table of several columns, for a formula that gives an array.
template <class T = double, class Formula> void columns(const char* name, int count, Formula formula) {
  std::printf("alignas(64) %s %s %s[%d][%zu] = {\n", shared, type_name(T()), name, count, formula(0).size());
  for (int j = 0; j < count; ++j) {
    std::printf("  {");
    for (const Real& value : formula(j)) print(nearest<T>(value), ", ");
    std::printf("},\n");
  }
  std::printf("};\n");
}

// The polynomial that meets f at n points, by Newton's divided differences: its coefficients for powers of x - centre,
// highest first.
template <std::size_t n, class F>
std::array<Real, n> interpolant(const std::array<Real, n>& x, F f, const Real& centre) {
  std::array<Real, n> difference, p;
  for (std::size_t i = 0; i < n; ++i) difference[i] = f(x[i]);
  for (std::size_t k = 1; k < n; ++k)
    for (std::size_t i = n - 1; i >= k; --i) difference[i] = (difference[i] - difference[i - 1]) / (x[i] - x[i - k]);
  for (std::size_t i = n; i-- > 0;) {  // p = p (x - x[i]) + difference[i]
    for (std::size_t k = 0; k + 1 < n; ++k) p[k] = p[k + 1] + (centre - x[i]) * p[k];
    p[n - 1] = (centre - x[i]) * p[n - 1] + difference[i];
  }
  return p;
}

// The polynomial of a degree whose largest relative error against f is least, by Remez's algorithm: that error is
// reached at degree + 2 points, with alternate signs, and points and polynomial improve each other. Coefficients are as
// above.
template <int degree, class F>
std::array<Real, degree + 1> minimax(F f, const Real& from, const Real& to, const Real& centre) {
  constexpr int n = degree + 2, rounds = 7;
  std::array<Real, n> x;  // at first the extrema of Chebyshev's polynomial
  for (int i = 0; i < n; ++i) x[i] = (from + to - (to - from) * cos(mpfr::const_pi() * i / (n - 1))) / 2;
  std::array<Real, degree + 1> p;
  for (int round = 0; round < rounds; ++round) {
    if (round > 0) {
      auto ratio = [&](const Real& t) {  // p(t)/f(t)
        Real sum = 0;
        for (const Real& c : p) sum = sum * (t - centre) + c;
        return sum / f(t);
      };
      std::array<Real, n> old = x;
      for (int i = 1; i + 1 < n; ++i) {  // each inner point moves to the vertex of a parabola through three ratios
        Real room = (old[i + 1] - old[i - 1]) / 8, step = room * 0x1p-20;
        Real before = ratio(x[i] - step), here = ratio(x[i]), after = ratio(x[i] + step);
        x[i] += std::clamp<Real>(step * (before - after) / (2 * (before - 2 * here + after)), -room, room);
      }
    }
    // With a = f and b = +-f in turn at the points, p = a - E b has the relative errors +-E there. E = a[0]/b[0] leaves
    // no higher power than the degree.
    auto alternating = [&, sign = 1](const Real& t) mutable {
      sign = -sign;
      return sign * f(t);
    };
    std::array<Real, n> a = interpolant(x, f, centre);
    std::array<Real, n> b = interpolant(x, alternating, centre);
    for (int k = 0; k <= degree; ++k) p[k] = a[k + 1] - a[0] / b[0] * b[k + 1];
  }
  return p;
}
