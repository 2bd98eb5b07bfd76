// Writes the constant tables of one function family as a header, from their formulas, when the library is built.
#pragma once
#include <mpreal.h>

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
