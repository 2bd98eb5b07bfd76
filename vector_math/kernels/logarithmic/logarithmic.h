// What the logarithms share: their argument becomes a power of two, a number whose logarithm a table holds, and a
// small rest.
#pragma once
#include <cmath>
#include <limits>

#include "logarithmic_tables.h"
#include "vector_math/kernel.h"
#include "vector_math/scalar.h"

inline namespace logarithmic {

// What the vector paths leave: all but the positive normal numbers.
template <class V> auto not_normal(V x) {
  using Limits = std::numeric_limits<std::remove_reference_t<decltype(x[0])>>;
  return (x < Limits::min()) | ~(x <= Limits::max());
}

// Integers as numbers.

// x = 2^exponent (1 + f) with f from -1/3 to 1/3, so that both parts vanish around 1.
constexpr u32 two_thirds = 0x3f2aaaab;  // the pattern of the least 1 + f
struct Centred {
  F8 exponent, f;
};
inline Centred centred(F8 x) {
  U8 t = U8(x) - two_thirds;
  return {to_floating(I8(t) >> 23), F8((t & 0x7fffff) + two_thirds) - 1};
}
// 2^-exponent, but 0 for an exponent of 127.
inline F8 centred_scale(F8 x) { return F8(U8(all(1.0f)) - ((U8(x) - two_thirds) & 0xff800000)); }

// The integer next to c/m, by the processor's estimate of 1/m.
inline I8 near_quotient(float c, F8 m) {
  return I8(_mm256_cvtps_epi32(c == 1 ? _mm256_rcp_ps(m) : c * _mm256_rcp_ps(m)));
}
inline I4 near_quotient(float c, D4 m) {
  __m128 reciprocal = _mm_rcp_ps(_mm256_cvtpd_ps(m));
  return I4(_mm_cvtps_epi32(c == 1 ? reciprocal : c * reciprocal));
}

// The significand of x, taken as m from `unit` to twice that, times an integer R near c/m is c + r. The rest r is small
// and exact, and a table has the logarithm of R.
template <class T, class Row> struct Reduced {
  Row row;  // R
  Register<T> R, r;
};
template <auto c, auto unit, class T = decltype(c)> auto reduced(Register<T> x) {
  constexpr T infinity = std::numeric_limits<T>::infinity();
  Register<T> m = Register<T>((Mask<T>(x) & ~Mask<T>(all(-infinity))) | Mask<T>(all(unit)));
  auto row = near_quotient(float(c), m);
  Register<T> R = to_floating(row);
  return Reduced<T, decltype(row)>{row, R, fma(m, R, all(-c))};
}

// The exponent field of a positive x. The tables `*_biased` take its bias back.
inline F8 biased_exponent(F8 x) { return to_floating(I8(x) >> 23); }
inline D4 biased_exponent(D4 x) { return D4((U4(x) >> 52) | U4(all(0x1p52))) - 0x1p52; }

// The exponent that goes with the tables `*_centred`: from R = 724 down they leave an octave to it.
inline D4 centred_exponent(D4 x, D4 R) {
  return D4(((U4(x) >> 52) - U4(R <= 724)) | U4(all(0x1p52))) - (0x1p52 + 1023);
}

// The elements that the vector paths leave; `log` does the positive ones among them.
template <class T, class Log> int rare_log(T x, T& y, Log log) {
  if (x == 0) return y = -INFINITY, PUX_STATUS_SINGULARITY;
  if (std::isless(x, T(0))) return y = NAN, PUX_STATUS_DOMAIN;
  return y = std::isfinite(x) ? T(log(x)) : x * x, PUX_STATUS_OK;
}

// How `log` takes a positive x apart: 2^exponent (head + rest), the sum from 1 to 2, and a reciprocal of that to a few
// bits, which has its row in the tables `*_rare`. Products of head and reciprocal are exact.
template <class T> struct ScalarReduced {
  T exponent, head, rest, reciprocal;
  int row;
};
template <int head_bits, int reciprocal_bits, class T> ScalarReduced<T> scalar_reduced(T x) {
  auto [m, exponent] = decompose(x);
  T head = std::rint(m * power_of_two<T>(head_bits)) * power_of_two<T>(-head_bits);
  int row = int(std::rint(64 * m)) - 64;
  T reciprocal = T(std::rint((64 << reciprocal_bits) / (64.0 + row)) / (1 << reciprocal_bits));
  return {T(exponent), head, m - head, reciprocal, row};
}

// ln x in double precision.
inline double rare_ln(double x) {
  constexpr double octave = 0x1.62e42fefa38p-1, octave_rest = 0x1.ef35793c7673p-45;  // ln 2
  auto [exponent, head, rest, reciprocal, row] = scalar_reduced<31, 11>(x);
  double a = std::fma(reciprocal, head, -1), b = reciprocal * rest, r = a + b;
  double p = std::fma(-0x1.000b405a2836dp-3, r, 0x1.249c02481059dp-3);
  p = std::fma(std::fma(p, r, -0x1.555555228b38fp-3), r, 0x1.9999997b36c81p-3);
  p = std::fma(std::fma(std::fma(p, r, -0x1.0000000000262p-2), r, 0x1.5555555555613p-2), r, -0.5);
  auto [log_head, log_rest] = ln_rare[row];
  return ((exponent * octave + log_head) + a) + (((exponent * octave_rest + log_rest) + b) + r * (r * p));
}

// log x to another base. The reciprocals' logarithms stand in `logs`; the scale is near 1/ln(base), times a power of
// two, and log(1 + r/scale) = r + r curve(r).
template <class T, int head_bits, int reciprocal_bits> struct RareLog {
  double scale;
  T log2_head, log2_rest;
  const T (&logs)[65][2], (&curve)[8];

  T operator()(T x) const {
    auto [exponent, m, m_rest, reciprocal, row] = scalar_reduced<head_bits, reciprocal_bits>(x);
    T factor = T(scale * reciprocal), factor_head = (Register<T>(Mask<T>(all(factor)) & ~0x1fff))[0];
    T r = std::fma(factor_head, m, -T(scale)), r_rest = std::fma(m, factor - factor_head, factor * m_rest), p = 0;
    for (T c : curve) p = std::fma(p, r + r_rest, c);
    auto [log_head, log_rest] = logs[row];
    T head = exponent * log2_head + log_head, rest = exponent * log2_rest + log_rest;
    return (head + r) + std::fma(r, p, r_rest + std::fma(p, r_rest, rest));
  }
};

constexpr double ln2 = 0x1.62e42fefa39efp-1;
constexpr double ln2_head = 0x1.62e42fefap-1, ln2_rest = 0x1.cf79abc9ep-40;  // products with exponents are exact
constexpr float ln2_f = 0x1.62e43p-1f;

// (ln(1 + r) - r) / r^2 for the r of reduced(), and a quicker one.
inline D4 ln_curve_ep(D4 r) { return polynomial(r, 0x1.55555555543c5p-2, -0x1.ffffffffff81fp-2); }
inline D4 ln_curve(D4 r) {
  return fma(r * r, polynomial(r, 0x1.9999cacdb4d0ap-3, -0x1.0000148058ee1p-2), ln_curve_ep(r));
}
// The quicker one for the f of centred().
inline F8 ln_curve_ep(F8 f) { return polynomial(f, 0x1.c25266p-3f, -0x1.11d1fcp-2f, 0x1.54e2c0p-2f, -0.5f); }

// ln x as a sum that misses it by 2^-62 at most, for positive normal numbers.
inline Pair<D4> accurate_ln(D4 x) {
  auto [row, R, r] = reduced<1.0, 0x1p-10>(x);
  auto [log_head, log_rest] = rows(ln_biased, {row, 512});
  D4 exponent = biased_exponent(x);
  D4 head = fma(exponent, all(ln2_head), log_head), rest = fma(exponent, all(ln2_rest), log_rest);
  D4 sum = r + head, lost = r - (sum - head);
  return {sum, r * r * ln_curve(r) + (rest + lost)};
}

// How the precisions take ln(1 + x).
template <class T> struct OfSum;

template <> struct OfSum<float> {
  static constexpr float unit = 0x1p-8f;   // for reduced()
  static constexpr i32 spare = 0xff;       // bits of the sum without which its product with R is exact
  static constexpr float tiny = 0x1p-12f;  // below it R is a power of two, and no bit is spared

  static constexpr auto& logs = log1pf_biased;
  static constexpr int first = 128;
  static constexpr float ln2_head = 0x1.62e4p-1f, ln2_rest = 0x1.7f7cp-20f;
  static F8 curve(F8 r) { return polynomial(r, 0x1.555672p-2f, -0x1.00006cp-1f); }
};

template <> struct OfSum<double> {
  static constexpr double unit = 0x1p-10;
  static constexpr i64 spare = 0x3ff;
  static constexpr double tiny = 0x1p-31;

  static constexpr auto& logs = ln_biased;
  static constexpr int first = 512;
  static constexpr double ln2_head = ::ln2_head, ln2_rest = ::ln2_rest;
  static D4 curve(D4 r) { return ln_curve(r); }
};

// 1 + x without the spare bits.
template <class T> Register<T> short_sum(Register<T> x) {
  return Register<T>(Mask<T>(x + 1) & (~OfSum<T>::spare | (abs(x) < OfSum<T>::tiny)));
}

// 1 + x - sum, for a sum near 1 + x.
template <class V> V lost_by(V sum, V x) {
  V one = V{} + 1;
  return (max(x, one) - sum) + min(x, one);
}

// R by the power of two with which it's a reciprocal of x.
template <class T> Register<T> scaled_reciprocal(Register<T> R, Register<T> x) {
  Mask<T> exponent = Mask<T>(x) & Mask<T>(all(std::numeric_limits<T>::infinity()));
  return R * Register<T>(Mask<T>(all(T(1))) + Mask<T>(all(OfSum<T>::unit)) - exponent);
}

// The float logarithm for the f of centred(), as low accuracy has it.
inline F8 ln_curve_la(F8 f) {
  return polynomial(f, 0x1.1b09dap-3f, -0x1.35b3c6p-3f, 0x1.1f9624p-3f, -0x1.515a6ep-3f, 0x1.99c32p-3f, -0x1.000b1cp-2f,
                    0x1.555528p-2f, -0.5f);
}

}  // namespace logarithmic
