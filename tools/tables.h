// Writes the constant tables of one function family as a header, from their formulas, when the library is built.
#pragma once
#include <mpreal.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <type_traits>

using Real = mpfr::mpreal;  // 256 bits: every number written is the nearest one

template <class T> T nearest(const Real& value) {
  if constexpr (std::is_same_v<T, float>)
    return value.toFloat();
  else if constexpr (std::is_same_v<T, double>)
    return value.toDouble();
  else
    return value.toLDouble();
}

template <class T> struct Row { T head, rest; };

// The nearest number to a value and what is left, as it is or relative to the number.
template <class T = double> Row<T> split(const Real& value) {
  T head = nearest<T>(value);
  return {head, nearest<T>(value - head)};
}
template <class T = double> Row<T> splitRelative(const Real& value) {
  T head = nearest<T>(value);
  return {head, nearest<T>((value - head) / head)};
}
// With a head of only so many bits, which keeps products or sums with it exact.
template <class T = double> Row<T> splitShort(const Real& value, int bits) {
  Real head = value;
  head.setPrecision(bits);
  return {nearest<T>(head), nearest<T>(value - head)};
}

inline void print(float v) { std::printf("%af", double(v)); }
inline void print(double v) { std::printf("%a", v); }
inline void print(long double v) { std::printf("%LaL", v); }
inline const char* type_name(float) { return "float"; }
inline const char* type_name(double) { return "double"; }
inline const char* type_name(long double) { return "long double"; }

constexpr const char* shared = "inline constexpr";
constexpr const char* exported = "const";  // declared in a header before; for a single source

// Both for a shorter head: `bits` significant ones, and the rest.
inline Real leading(int bits, Real value, mp_rnd_t rounding = MPFR_RNDN) {
  return value.set_prec(bits, rounding), value;
}
inline Row<double> split(const Real& value, const Real& head) {
  return {nearest<double>(head), nearest<double>(value - head)};
}

// A table of numbers: formula(j) for 0 <= j < count, each rounded to T.
template <class T = double, class Formula>
void column(const char* name, int count, Formula formula, const char* storage = shared) {
  std::printf("alignas(64) %s %s %s[%d] = {\n", storage, type_name(T()), name, count);
  for (int j = 0; j < count; ++j) std::printf("  "), print(nearest<T>(formula(j))), std::printf(",\n");
  std::printf("};\n");
}

// A table of two columns, for a formula that gives a Row.
template <class Formula> void rows(const char* name, int count, Formula formula, const char* storage = shared) {
  using T = decltype(formula(0).head);
  std::printf("alignas(64) %s %s %s[%d][2] = {\n", storage, type_name(T()), name, count);
  for (int j = 0; j < count; ++j) {
    auto [head, rest] = formula(j);
    std::printf("  {"), print(head), std::printf(", "), print(rest), std::printf("},\n");
  }
  std::printf("};\n");
}

// A table of several columns, for a formula that gives an array.
template <class T = double, class Formula> void columns(const char* name, int count, Formula formula) {
  std::printf("alignas(64) %s %s %s[%d][%zu] = {\n", shared, type_name(T()), name, count, formula(0).size());
  for (int j = 0; j < count; ++j) {
    std::printf("  {");
    for (const Real& value : formula(j)) print(nearest<T>(value)), std::printf(", ");
    std::printf("},\n");
  }
  std::printf("};\n");
}

// The polynomial that meets f at n points: its coefficients for powers of x - centre, highest first.
template <std::size_t n, class F> std::array<Real, n> through(const std::array<Real, n>& x, F f, const Real& centre) {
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

// The polynomial of a degree whose largest relative distance from f is least: it reaches that at degree + 2 points,
// with alternate signs. Points and polynomial improve each other. Coefficients are as above.
template <int degree, class F>
std::array<Real, degree + 1> closest(F f, const Real& from, const Real& to, const Real& centre) {
  constexpr int n = degree + 2;
  std::array<Real, n> x;
  for (int i = 0; i < n; ++i) x[i] = (from + to - (to - from) * cos(mpfr::const_pi() * i / (n - 1))) / 2;
  std::array<Real, degree + 1> p;
  for (int round = 0; round < 7; ++round) {
    if (round) {
      auto distance = [&](const Real& t) {
        Real sum = 0;
        for (const Real& c : p) sum = sum * (t - centre) + c;
        return sum / f(t);
      };
      std::array<Real, n> old = x;
      for (int i = 1; i + 1 < n; ++i) {  // to the top of the parabola through three distances
        Real room = (old[i + 1] - old[i - 1]) / 8, step = room * 0x1p-20;
        Real before = distance(x[i] - step), here = distance(x[i]), after = distance(x[i] + step);
        x[i] += std::clamp<Real>(step * (before - after) / (2 * (before - 2 * here + after)), -room, room);
      }
    }
    std::array<Real, n> a = through(x, f, centre);
    std::array<Real, n> b = through(
        x, [&, sign = 1](const Real& t) mutable { return (sign = -sign) * f(t); }, centre);
    for (int k = 0; k <= degree; ++k) p[k] = a[k + 1] - a[0] / b[0] * b[k + 1];  // no higher power is left
  }
  return p;
}
