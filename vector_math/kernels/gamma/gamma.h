// What the gamma functions and exponential integrals share.
#pragma once
#include "gamma_tables.h"
#include "vector_math/kernels/arithmetic/arithmetic.h"
#include "vector_math/kernels/logarithmic/logarithmic.h"
#include "vector_math/scalar.h"

inline namespace gamma_functions {

// Closer to 0 than this, the rests in sums of two parts would underflow.
constexpr double tiny = 0x1p-128;

// x, but 0 for infinities and NaNs: a pole, which lanes leave anyway, and which raises no flag when it's compared.
template <class V> V finite_or_0(V x) { return only(~beyond(x, std::numeric_limits<ElementOf<V>>::max()), x); }

// f of eight floats, computed in double precision.
template <class F, class... V> F8 in_double(F f, V... x) { return narrowed(f(lower(x)...), f(upper(x)...)); }

// ln x for positive normal numbers, to 2 ulp.
inline D4 ln(D4 x) {
  auto [row, R, r] = reduced<1.0, 0x1p-10>(x);
  D4 log = fma(ln_curve(r), r * r, r) + pick(ln_centred, {row, 512});
  return fma(centred_exponent(x, R), all(ln2), log);
}

// A row's polynomial to 60 bits.
template <int count> Pair<D4> curve(const double (&table)[count][16], FourRows row, D4 t) {
  auto [c10, c9, c8, c7] = rows(table, row);
  auto [c6, c5, c4, c3] = rows(table, row, 4);
  auto [c2, slope, value, slope_rest] = rows(table, row, 8);
  D4 bend = fma(fma(fma(fma(fma(fma(fma(fma(c10, t, c9), t, c8), t, c7), t, c6), t, c5), t, c4), t, c3), t, c2);
  D4 line = slope * t, start = value + line, lost = line - (start - value);
  D4 line_rest = fma(slope, t, -line) + fma(slope_rest, t, rows(table, row, 12).first);
  D4 more = fma(t * t, bend, lost + line_rest), head = start + more;
  return {head, more - (head - start)};
}

// a sin(pi a)/pi, up to the sign, to 60 bits.
inline Pair<D4> sine_factor(D4 a) {
  D4 f = a - rounded<downward | silently>(a), d = min(f, 1 - f), nearest = d + 0x1p46;
  auto [sine, rest] = curve(sine_curves, L4(U4(nearest) & 63), d - (nearest - 0x1p46));
  D4 product = a * sine;
  return {product, fma(a, sine, -product) + a * rest};
}

}  // namespace gamma_functions
