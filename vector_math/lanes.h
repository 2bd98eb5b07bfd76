// Registers of elements. Arithmetic, comparisons, shifts and ?: are the compiler's own vector operators, so a
// lane computation reads like its formula; here stands only what has no operator.
#pragma once
#include <immintrin.h>

#include <bit>
#include <cmath>
#include <limits>
#include <type_traits>

#include "qor/pux_types.h"
#include "support/integers.h"

using F8 = __m256;                                // eight floats
using D4 = __m256d;                               // four doubles
typedef i32 I8 __attribute__((vector_size(32)));  // their bit patterns, and the masks that comparisons give
typedef i64 L4 __attribute__((vector_size(32)));
typedef i32 I4 __attribute__((vector_size(16)));  // small integers, one for each of four doubles
typedef u32 U8 __attribute__((vector_size(32)));  // bit patterns whose sums may wrap
typedef u64 U4 __attribute__((vector_size(32)));

// The type of a register's lanes, which for a single number is its own, and that of the register's masks.
template <class V> constexpr auto first_lane(V v) {
  if constexpr (std::is_arithmetic_v<V>)
    return v;
  else
    return v[0];
}
template <class V> using ElementOf = decltype(first_lane(V{}));
template <class V> using MaskOf = decltype(V{} < V{});

// A number, or a register of numbers, in two parts whose sum is meant. Their arithmetic is in two_part.h.
template <class T> struct Pair { T head, rest; };

using std::fma;  // so that one formula can serve registers and single numbers

inline F8 all(float v) { return _mm256_set1_ps(v); }
inline D4 all(double v) { return _mm256_set1_pd(v); }
inline F8 fma(F8 a, F8 b, F8 c) { return _mm256_fmadd_ps(a, b, c); }
inline D4 fma(D4 a, D4 b, D4 c) { return _mm256_fmadd_pd(a, b, c); }
inline F8 abs(F8 x) { return F8(I8(x) & 0x7fffffff); }
inline D4 abs(D4 x) { return D4(L4(x) & 0x7fffffffffffffff); }
inline F8 sqrt(F8 x) { return _mm256_sqrt_ps(x); }
inline D4 sqrt(D4 x) { return _mm256_sqrt_pd(x); }
inline F8 to_floating(I8 i) { return _mm256_cvtepi32_ps(__m256i(i)); }
inline D4 to_floating(I4 i) { return _mm256_cvtepi32_pd(__m128i(i)); }

// If either operand is a NaN, these give b.
inline F8 max(F8 a, F8 b) { return _mm256_max_ps(a, b); }
inline D4 max(D4 a, D4 b) { return _mm256_max_pd(a, b); }
inline F8 min(F8 a, F8 b) { return _mm256_min_ps(a, b); }
inline D4 min(D4 a, D4 b) { return _mm256_min_pd(a, b); }

// y in the lanes that are on, +0 in the others.
template <class V> V only(MaskOf<V> on, V y) { return V(MaskOf<V>(y) & on); }

// x's sign bit alone, which is also the pattern of a zero with x's sign.
template <class V> MaskOf<V> sign_bit(V x) { return MaskOf<V>(x) & MaskOf<V>(-V{}); }

// y, which has x's sign or none, with x's sign.
template <class V> V with_sign(V y, V x) { return V(MaskOf<V>(y) | sign_bit(x)); }

// y, but -y where x has its sign bit set.
template <class V> V times_sign(V y, V x) { return V(MaskOf<V>(y) ^ sign_bit(x)); }

// x with the last n bits of its fraction cleared: a head whose products with other short numbers are exact.
template <int n, class V> V without_last_bits(V x) { return V(MaskOf<V>(x) & (ElementOf<MaskOf<V>>(-1) << n)); }

// Horner's scheme for a register or a single number, with the coefficient of the highest power first.
template <class V, std::size_t n> inline V polynomial(V x, const ElementOf<V> (&c)[n]) {
  auto coefficient = [&](std::size_t i) {
    if constexpr (std::is_arithmetic_v<V>)
      return c[i];
    else
      return all(c[i]);
  };
  V p = coefficient(0);
#pragma GCC unroll 32
  for (std::size_t i = 1; i < n; ++i) p = fma(p, x, coefficient(i));
  return p;
}
template <class V, std::same_as<ElementOf<V>>... C> inline V polynomial(V x, C... c) { return polynomial(x, {c...}); }

// The same with every product rounded.
template <class V, class... C> inline V unfused_polynomial(V x, ElementOf<V> highest, C... lower) {
  V p = all(highest);
  ((p = p * x + lower), ...);
  return p;
}

// Adding one of these rounds to an integer, which stands in the low bits.
constexpr double to_integer = 0x1.8p+52;
constexpr float to_integer_f = 0x1.8p+23f;

// x rounded to an integer in one of the processor's directions. The inexact flag is raised unless `silently` is added.
enum Direction { to_nearest = 0, downward = 1, upward = 2, toward_zero = 3, silently = 8 };
template <int how> F8 rounded(F8 x) { return _mm256_round_ps(x, how); }
template <int how> D4 rounded(D4 x) { return _mm256_round_pd(x, how); }

// One bit for each lane whose mask is on.
inline unsigned bits(I8 mask) { return unsigned(_mm256_movemask_ps(F8(mask))); }
inline unsigned bits(L4 mask) { return unsigned(_mm256_movemask_pd(D4(mask))); }

// The mask with these bits.
template <class M> M mask_of(unsigned bits) {
  if constexpr (std::is_same_v<M, I8>)
    return (I8{} + i32(bits)) << I8{31, 30, 29, 28, 27, 26, 25, 24} < 0;
  else
    return (L4{} + i64(bits)) << L4{63, 62, 61, 60} < 0;
}

// Rows of a table that begins at row `first`. Those of 32 bits leave their register two at a time.
struct FourRows {
  i64 at[4];
  FourRows(L4 row) : at{row[0], row[1], row[2], row[3]} {}
  FourRows(I4 row, int first) {
    u64 low = u64(_mm_cvtsi128_si64(__m128i(row))), high = u64(_mm_extract_epi64(__m128i(row), 1));
    at[0] = i64(u32(low)) - first;
    at[1] = i64(low >> 32) - first;
    at[2] = i64(u32(high)) - first;
    at[3] = i64(high >> 32) - first;
  }
};
struct EightRows {
  FourRows low, high;
  EightRows(I8 row, int first = 0)
      : low(I4(_mm256_castsi256_si128(__m256i(row))), first),
        high(I4(_mm256_extracti128_si256(__m256i(row), 1)), first) {}
};

// Two columns at once: (head, rest) picked lane by lane.
inline Pair<D4> rows(const double (*table)[2], FourRows row) {
  auto at = [&](int lane) { return _mm_load_pd(table[row.at[lane]]); };
  D4 even = _mm256_set_m128d(at(2), at(0)), odd = _mm256_set_m128d(at(3), at(1));
  return {_mm256_unpacklo_pd(even, odd), _mm256_unpackhi_pd(even, odd)};
}
inline Pair<F8> rows(const float (*table)[2], EightRows row) {
  auto at = [&](i64 i) { return _mm_loadl_pi(_mm_setzero_ps(), reinterpret_cast<const __m64*>(table[i])); };
  auto two = [&](const FourRows& four, int lane) { return _mm_movelh_ps(at(four.at[lane]), at(four.at[lane + 1])); };
  F8 a = _mm256_set_m128(two(row.high, 0), two(row.low, 0)), b = _mm256_set_m128(two(row.high, 2), two(row.low, 2));
  return {_mm256_shuffle_ps(a, b, 0x88), _mm256_shuffle_ps(a, b, 0xdd)};
}

// Four columns at once, from column `from` on.
struct D4Columns {
  D4 first, second, third, fourth;
};
template <int columns> inline D4Columns rows(const double (*table)[columns], FourRows row, int from = 0) {
  auto pair = [&](int column) {
    auto at = [&](int lane) { return _mm_load_pd(table[row.at[lane]] + from + column); };
    D4 even = _mm256_set_m128d(at(2), at(0)), odd = _mm256_set_m128d(at(3), at(1));
    return Pair<D4>{_mm256_unpacklo_pd(even, odd), _mm256_unpackhi_pd(even, odd)};
  };
  auto [first, second] = pair(0);
  auto [third, fourth] = pair(2);
  return {first, second, third, fourth};
}
struct F8Columns {
  F8 first, second, third, fourth;
};
template <int columns> inline F8Columns rows(const float (*table)[columns], EightRows row, int from = 0) {
  auto at = [&](int lane) {
    return _mm256_set_m128(_mm_load_ps(table[row.high.at[lane]] + from), _mm_load_ps(table[row.low.at[lane]] + from));
  };
  F8 a = _mm256_unpacklo_ps(at(0), at(1)), b = _mm256_unpacklo_ps(at(2), at(3));
  F8 c = _mm256_unpackhi_ps(at(0), at(1)), d = _mm256_unpackhi_ps(at(2), at(3));
  return {_mm256_shuffle_ps(a, b, 0x44), _mm256_shuffle_ps(a, b, 0xee), _mm256_shuffle_ps(c, d, 0x44),
          _mm256_shuffle_ps(c, d, 0xee)};
}

// One column.
inline D4 pick(const double* table, FourRows row) {
  return D4{table[row.at[0]], table[row.at[1]], table[row.at[2]], table[row.at[3]]};
}
inline F8 pick(const float* table, EightRows row) {
  auto low = [&](int lane) { return table[row.low.at[lane]]; };
  auto high = [&](int lane) { return table[row.high.at[lane]]; };
  return F8{low(0), low(1), low(2), low(3), high(0), high(1), high(2), high(3)};
}

// One column of 4, 8, 16 or 32 floats, shuffled within registers by the low bits of the row.
template <int n> F8 shuffled(const float* table, I8 row) {
  if constexpr (n == 4) return _mm256_permutevar_ps(_mm256_broadcast_ps((const __m128*)table), __m256i(row));
  if constexpr (n == 8) return _mm256_permutevar8x32_ps(_mm256_load_ps(table), __m256i(row));
  if constexpr (n > 8) {
    I8 half = row << (32 - std::bit_width(unsigned(n / 2)));  // the sign tells which
    return _mm256_blendv_ps(shuffled<n / 2>(table, row), shuffled<n / 2>(table + n / 2, row), F8(half));
  }
}

// The same for one column of 4 doubles.
inline D4 shuffled(const double* table, L4 row) {
  U4 halves = (U4(row) << 1 | U4(row) << 33) + (u64(1) << 32);
  return D4(_mm256_permutevar8x32_ps(_mm256_load_ps(reinterpret_cast<const float*>(table)), __m256i(halves)));
}

// Eight floats as two registers of doubles, and back.
inline D4 lower(F8 x) { return _mm256_cvtps_pd(_mm256_castps256_ps128(x)); }
inline D4 upper(F8 x) { return _mm256_cvtps_pd(_mm256_extractf128_ps(x, 1)); }
inline F8 narrowed(D4 low, D4 high) { return _mm256_set_m128(_mm256_cvtpd_ps(high), _mm256_cvtpd_ps(low)); }

// f, a function of double registers, for registers of either precision.
template <class F, class... V> F8 via_double(F f, F8 x, V... more) {
  return narrowed(f(lower(x), lower(more)...), f(upper(x), upper(more)...));
}
template <class F, class... V> D4 via_double(F f, D4 x, V... more) { return f(x, more...); }

// The lower 32 bits of eight wide lanes, and the upper ones.
inline I8 low_words(L4 low, L4 high) {
  F8 mixed = _mm256_shuffle_ps(F8(low), F8(high), 0x88);
  return I8(_mm256_permute4x64_epi64(__m256i(mixed), 0xd8));
}
inline I8 high_words(L4 low, L4 high) {
  F8 mixed = _mm256_shuffle_ps(F8(low), F8(high), 0xdd);
  return I8(_mm256_permute4x64_epi64(__m256i(mixed), 0xd8));
}

// The first n 32-bit lanes on, the others off.
inline __m256i first(int n) {
  static constexpr i32 window[16] = {-1, -1, -1, -1, -1, -1, -1, -1};
  return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(window + 8 - n));
}

// How elements of type T travel between memory and a register: all lanes, the first n, or one by one, with at(k)
// referring to the element for lane k.
template <class T> struct Lanes;

template <> struct Lanes<float> {
  using Register = F8;
  using Mask = I8;
  static constexpr int count = 8;
  static F8 load(const float* p) { return _mm256_loadu_ps(p); }
  static F8 load(const float* p, int n, float idle) {
    __m256i on = first(n);
    return _mm256_blendv_ps(all(idle), _mm256_maskload_ps(p, on), F8(on));
  }
  static void store(float* p, F8 v) { _mm256_storeu_ps(p, v); }
  static void store(float* p, int n, F8 v) { _mm256_maskstore_ps(p, first(n), v); }
  template <class At> static F8 gather(At at) { return F8{at(0), at(1), at(2), at(3), at(4), at(5), at(6), at(7)}; }
};

template <> struct Lanes<double> {
  using Register = D4;
  using Mask = L4;
  static constexpr int count = 4;
  static D4 load(const double* p) { return _mm256_loadu_pd(p); }
  static D4 load(const double* p, int n, double idle) {
    __m256i on = first(2 * n);
    return _mm256_blendv_pd(all(idle), _mm256_maskload_pd(p, on), D4(on));
  }
  static void store(double* p, D4 v) { _mm256_storeu_pd(p, v); }
  static void store(double* p, int n, D4 v) { _mm256_maskstore_pd(p, first(2 * n), v); }
  template <class At> static D4 gather(At at) { return D4{at(0), at(1), at(2), at(3)}; }
};

// Complex elements: a register of real parts and one of imaginary parts.
template <class V> struct Complex { V re, im; };

template <> struct Lanes<PuxComplex8> {
  using Register = Complex<F8>;
  using Mask = I8;
  static constexpr int count = 8;
  static Register load(const PuxComplex8* p) {
    auto two = [&](int k) { return _mm_loadu_ps(&p[k].re); };
    return parted(_mm256_set_m128(two(4), two(0)), _mm256_set_m128(two(6), two(2)));
  }
  static void store(PuxComplex8* p, Register v) {
    F8 a = _mm256_unpacklo_ps(v.re, v.im), b = _mm256_unpackhi_ps(v.re, v.im);
    _mm256_storeu_ps(&p[0].re, _mm256_permute2f128_ps(a, b, 0x20));
    _mm256_storeu_ps(&p[4].re, _mm256_permute2f128_ps(a, b, 0x31));
  }
  template <class At> static Register gather(At at) {
    auto whole = [&](int k) { return std::bit_cast<double>(at(k)); };
    return parted(F8(D4{whole(0), whole(1), whole(4), whole(5)}), F8(D4{whole(2), whole(3), whole(6), whole(7)}));
  }

 private:
  static Register parted(F8 a, F8 b) { return {_mm256_shuffle_ps(a, b, 0x88), _mm256_shuffle_ps(a, b, 0xdd)}; }
};

template <> struct Lanes<PuxComplex16> {
  using Register = Complex<D4>;
  using Mask = L4;
  static constexpr int count = 4;
  static Register load(const PuxComplex16* p) {
    return gather([&](int k) -> const PuxComplex16& { return p[k]; });
  }
  static void store(PuxComplex16* p, Register v) {
    D4 a = _mm256_unpacklo_pd(v.re, v.im), b = _mm256_unpackhi_pd(v.re, v.im);
    _mm256_storeu_pd(&p[0].re, _mm256_permute2f128_pd(a, b, 0x20));
    _mm256_storeu_pd(&p[2].re, _mm256_permute2f128_pd(a, b, 0x31));
  }
  template <class At> static Register gather(At at) {
    auto whole = [&](int k) { return _mm_loadu_pd(&at(k).re); };
    D4 a = _mm256_set_m128d(whole(2), whole(0)), b = _mm256_set_m128d(whole(3), whole(1));
    return {_mm256_unpacklo_pd(a, b), _mm256_unpackhi_pd(a, b)};
  }
};

// Complex elements as they lie in memory, for functions that treat both parts alike.
template <class T> struct Interleaved {
  using Part = decltype(T::re);
  using Register = typename Lanes<Part>::Register;
  using Mask = typename Lanes<Part>::Mask;
  static constexpr int count = Lanes<Part>::count / 2;
  static Register load(const T* p) { return Lanes<Part>::load(&p->re); }
  static void store(T* p, Register v) { Lanes<Part>::store(&p->re, v); }
  template <class At> static Register gather(At at) {
    return Lanes<Part>::gather([&](int k) { return k % 2 ? at(k / 2).im : at(k / 2).re; });
  }
};

template <class T> using Register = typename Lanes<T>::Register;
template <class T> using Mask = typename Lanes<T>::Mask;

// The bit patterns of a register's floats or doubles. Their sums may wrap.
template <class T> using Patterns = std::conditional_t<sizeof(T) == 4, U8, U4>;

// a where the mask is on, b elsewhere.
template <class M, class V> V select(M mask, V a, V b) { return mask ? a : b; }
template <class M, class V> Complex<V> select(M mask, Complex<V> a, Complex<V> b) {
  return {mask ? a.re : b.re, mask ? a.im : b.im};
}

// |x| > bound, or x isn't a number. Patterns are compared, which raises no flag for a NaN.
template <class V, class T> auto beyond(V x, T bound) { return Mask<T>(abs(x)) > Mask<T>(all(bound)); }

// x, but 0 for an infinity or a NaN.
template <class V> V finite_or_zero(V x) { return only(~beyond(x, std::numeric_limits<ElementOf<V>>::max()), x); }

// For a method that would raise flags for large arguments: |x| up to a bound, and a number at the bound or just above
// it for larger x and NaNs. Only the upper 32 bits of the patterns are limited, as integers: that is faster than min(),
// and raises no flag.
template <class V> V capped_size(V x, ElementOf<V> bound) {
  constexpr u32 lower_half = sizeof bound == 8 ? ~0u : 0;
  U8 size = U8(abs(x)), limit = U8(MaskOf<V>(all(bound)) | lower_half);
  return V(size < limit ? size : limit);
}

// |x| isn't within the bounds, or x isn't a number. The sign bits of the result tell.
template <class V, class T> auto outside(V x, T lower_bound, T upper_bound) {
  Mask<T> size = Mask<T>(abs(x));
  return (size - Mask<T>(all(lower_bound))) | (Mask<T>(all(upper_bound)) - size);
}
