// What the inverse error functions share. Each is a simple factor times a smooth function of the distance y to the next
// pole: erfcinv y/(1 - y), or that times sqrt 2. The tables have it as short polynomials.
#pragma once
#include <bit>
#include <limits>

#include "inverse_error_tables.h"
#include "vector_math/exports.h"

inline namespace inverse_error {

template <class T, bool normal> struct Curves;
template <> struct Curves<double, false> {
  static constexpr auto &ha = erfcinv_ha, &la = erfcinv_la, &ep = erfcinv_ep;
};
template <> struct Curves<double, true> { static constexpr auto &ha = norminv_ha, &la = norminv_la, &ep = norminv_ep; };
template <> struct Curves<float, false> {
  static constexpr auto &ha = erfcinvf_ha, &la = erfcinvf_la, &ep = erfcinvf_ep;
};
template <> struct Curves<float, true> {
  static constexpr auto &ha = norminvf_ha, &la = norminvf_la, &ep = norminvf_ep;
};

// Where a table has y: the row, told by the end of y's exponent and the first bits behind it, of which each octave has
// `parts`, and the distance t of y from the middle of that part, in terms of the octave's lower end.
template <class T> struct Place {
  std::conditional_t<sizeof(T) == 8, FourRows, EightRows> row;
  Register<T> t;
};
template <class T> constexpr int octaves = sizeof(T) == 8 ? 64 : 32;
template <class T, int parts> inline Place<T> place(Register<T> y) {
  using Bits = std::conditional_t<sizeof(T) == 8, U4, U8>;
  constexpr int below = std::numeric_limits<T>::digits - std::bit_width(unsigned(parts));
  Bits fraction = Bits(y) & ((u64(1) << below) - 1);
  return {Mask<T>((Bits(y) >> below) & (octaves<T> * parts - 1)),
          Register<T>(fraction | Bits(all(T(1)))) - T(1 + 0.5 / parts)};
}
template <class T, int count, int columns> inline Place<T> place(const T (&)[count][columns], Register<T> y) {
  return place<T, count / octaves<T>>(y);
}

// p, continued by Horner's scheme with the coefficients in the columns from `first` to `last`.
template <class T, int columns>
inline Register<T> continued(Register<T> p, const T (*table)[columns], Place<T> at, int first, int last) {
#pragma GCC unroll 8
  for (int k = first; k <= last; k += 4) {
    auto [a, b, c, d] = rows(table, at.row, k);
    p = fma(p, at.t, a);
    if (k + 1 <= last) p = fma(p, at.t, b);
    if (k + 2 <= last) p = fma(p, at.t, c);
    if (k + 3 <= last) p = fma(p, at.t, d);
  }
  return p;
}

// The value at y.
template <class T, int count, int columns> inline Register<T> curve(const T (&table)[count][columns], Register<T> y) {
  Place<T> at = place(table, y);
  if constexpr (columns == 2) {
    auto [slope, value] = rows(table, at.row);
    return fma(slope, at.t, value);
  } else {
    auto [a, b, c, d] = rows(table, at.row);
    return continued(fma(fma(fma(a, at.t, b), at.t, c), at.t, d), table, at, 4, columns - 1);
  }
}

// x without its last bits.
template <int spare> D4 cut(D4 x) { return D4(L4(x) & -(i64(1) << spare)); }
template <int spare> F8 cut(F8 x) { return F8(I8(x) & -(1 << spare)); }

template <int spare = 0, class T, int columns>
inline Pair<Register<T>> accurate_curve(const T (*table)[columns], Place<T> at) {
  auto [value, slope, a, b] = rows(table, at.row);
  Register<T> p = continued(fma(a, at.t, b), table, at, 4, sizeof(T) == 8 ? 16 : 7);
  Register<T> head = cut<spare>(fma(at.t, slope, value));
  return {head, fma(slope, at.t, value - head) + p};
}

// The less accurate kernels of a function F, which has the factor and the distance. Largest errors found: 3.2 ulp in
// float, 2.7 in double.
template <class F> struct InverseLA : F {
  using typename F::V, typename F::M;
  M lanes(V x, V& y) const {
    y = F::factor(x) * curve(F::Curves::la, F::distance(x));
    return F::rare_lanes(x);
  }
};

// Largest relative errors: 6.7e-5 in float, 7.3e-9 in double.
template <class F> struct InverseEP : F {
  using typename F::V, typename F::M;
  M lanes(V x, V& y) const {
    y = F::factor(x) * curve(F::Curves::ep, F::distance(x));
    return F::rare_lanes(x);
  }
};

}  // namespace inverse_error
