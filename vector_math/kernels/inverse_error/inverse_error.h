// What the inverse error functions share. Each is a simple factor times a smooth function of the distance y to the next
// pole: g(y) = erfcinv y/(1 - y), or that times sqrt 2. The tables have g as short polynomials.
#pragma once
#include "inverse_error_tables.h"
#include "vector_math/exports.h"
#include "vector_math/kernels/inverse_error/layout.h"
#include "vector_math/piecewise.h"

inline namespace inverse_error {

template <class T, bool normal> struct Tables;
template <> struct Tables<float, false> {
  static constexpr auto &ha = vserfcinv_data_ha, &la = vserfcinv_data_la, &ep = vserfcinv_data_ep;
};
template <> struct Tables<float, true> {
  static constexpr auto &ha = vscdfnorminv_data_ha, &la = vscdfnorminv_data_la, &ep = vscdfnorminv_data_ep;
};
template <> struct Tables<double, false> {
  static constexpr auto &ha = vderfcinv_data_ha, &la = vderfcinv_data_la, &ep = vderfcinv_data_ep;
};
template <> struct Tables<double, true> {
  static constexpr auto &ha = vdcdfnorminv_data_ha, &la = vdcdfnorminv_data_la, &ep = vdcdfnorminv_data_ep;
};

// Where a table has y: the row, and the variable of its polynomial.
template <class V> struct Place {
  std::conditional_t<sizeof(ElementOf<V>) == 8, FourRows, EightRows> row;
  V t;
};
template <Fit fit, class V> inline V distance_from_middle(V y) {
  using T = ElementOf<V>;
  constexpr int within_interval = Format<T>::fraction_bits - fit.bits;  // so many of y's last bits
  MaskOf<V> fraction = MaskOf<V>(y) & ((ElementOf<MaskOf<V>>(1) << within_interval) - 1);
  return V(fraction | MaskOf<V>(all(T(1)))) - T(Intervals{fit.bits, 1}.middle(0));
}
template <Fit fit, class V> inline Place<V> place(V y) {
  constexpr int row_mask = (table_octaves<ElementOf<V>> << fit.bits) - 1;
  return {interval_of<Intervals{fit.bits, 0}>(y) & row_mask, distance_from_middle<fit>(y)};
}

// g(y) from a table of LA or EP.
template <Fit fit, class T, int columns> inline Register<T> plain_g(const T (*table)[columns], Register<T> y) {
  auto [row, t] = place<fit>(y);
  if constexpr (fit.degree == 1) {
    auto [slope, value] = rows(table, row);
    return fma(slope, t, value);
  } else {
    return row_polynomial<0, fit.degree>(table, row, t);
  }
}

// g in two parts from a table of high accuracy. The head's last `spare_bits` are 0.
template <int spare_bits = 0, class T, int columns>
inline Pair<Register<T>> accurate_g(const T (*table)[columns], Place<Register<T>> at) {
  using V = Register<T>;
  V value = row_entry<value_column>(table, at.row), slope = row_entry<slope_column>(table, at.row);
  V p = row_polynomial<first_rest_column, first_rest_column + ha_fit<T>.degree>(table, at.row, at.t);
  // value + slope t + p(t)
  V head = without_last_bits<spare_bits>(fma(at.t, slope, value));
  return {head, fma(slope, at.t, value - head) + p};
}

// The less accurate kernels of a function F, which has the factor, the distance y and the tables.
template <class F> struct InverseLA : F {
  using typename F::V, typename F::M;
  M lanes(V x, V& y) const {
    y = F::factor(x) * plain_g<la_fit<typename F::A>>(F::Tables::la, F::distance(x));
    return F::rare_lanes(x);
  }
};
template <class F> struct InverseEP : F {
  using typename F::V, typename F::M;
  M lanes(V x, V& y) const {
    y = F::factor(x) * plain_g<ep_fit<typename F::A>>(F::Tables::ep, F::distance(x));
    return F::rare_lanes(x);
  }
};

}  // namespace inverse_error
